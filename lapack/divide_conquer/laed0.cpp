// Cuppen's divide and conquer for a symmetric tridiagonal matrix, in two forms. The eigenvectors of the tridiagonal
// matrix itself grow in place. Those of a dense matrix, or the eigenvalues alone, take merges that keep a history.
#include <bit>

#include "blas/level3/gemm/gemm.hpp"
#include "core/blas/level3.hpp"
#include "lapack/auxiliary/auxiliary.hpp"
#include "lapack/divide_conquer/division.hpp"

using namespace orvo;

namespace {

/// The eigenvectors grow in the diagonal blocks of q. Each merge is the published laed1.
template <class R>
class division_in_place final : public division<R> {
  using typename division<R>::scratch;
  using division<R>::plan_, division<R>::d_, division<R>::e_, division<R>::indxq_, division<R>::callers_;

 public:
  division_in_place(const division_plan& plan, int64_t threads, R* d, R* e, matrix_view<R> q, R* work, int64_t* iwork)
      : division<R>(plan, threads, d, e, work, iwork), q_(q) {}

 private:
  int64_t merge_work(int64_t order) const override { return stedc_work(order); }

  // The eigenvectors of a subproblem occupy its own rows and columns of q, so merges of one level
  // touch separate blocks.
  matrix_view<R> diagonal_block(range rows) const { return q_.block(rows, rows); }
  matrix_view<R> vectors_of_leaf(int64_t leaf) const override { return diagonal_block(plan_.part(0, leaf)); }

  // Joins the two halves of a part, which must have been split at n / 2. For rows {0, 10}, n1 is 5
  // and rho is e_[4], the element whose absolute value tear() took from d_[4] and d_[5].
  int64_t merge(int64_t level, int64_t index, scratch own, int64_t threads) override {
    const range rows = plan_.part(level, index);
    const int64_t n = rows.size(), n1 = n / 2;
    const matrix_view<R> q = diagonal_block(rows);
    R* d = d_ + rows.first;
    int64_t* indxq = indxq_ + rows.first;
    // The scratch is cut into vectors of n elements; q2 takes the rest of it.
    R *z = own.work, *dlamda = z + n, *w = dlamda + n, *q2 = w + n;
    // Four vectors of n elements, which in the caller's iwork end before indxq_ begins at 4 n + 3.
    int64_t *indx = own.iwork, *indxc = indx + n, *counts = indxc + n, *indxp = counts + n;
    R rho = e_[rows.first + n1 - 1];
    // The last row of the upper block's eigenvectors, then the first row of the lower block's: for
    // n = 10, q(4, 0..4) and q(5, 5..9). This is the vector of the rank-one update, seen in the
    // basis of the two halves.
    for (int64_t j = 0; j < n; ++j) z[j] = q(j < n1 ? n1 - 1 : n1, j);

    // k is the order of the secular equation that deflation leaves. rho goes in by address, and
    // laed3 below uses the value that laed2 leaves there.
    const int64_t k =
        orvo_lapack_laed2<R>({n, n1, d, q, indxq, &rho, z, dlamda, w, q2, indx, indxc, indxp, counts}, threads);
    // With k = 0 everything has deflated and there is no equation to solve.
    if (k > 0) {
      // The place of s within q2 depends on counts, so it can be found only after laed2 has filled
      // them.
      R* s = packed_vectors<R>(n, n1, counts, q2).finished.data;
      if (const int64_t info = orvo_lapack_laed3(k, n1, d, q, rho, dlamda, q2, indxc, counts, w, s, threads))
        return info;
    }
    // Needed for k = 0 too, as the next level reads indxq as the sorted order of this whole part.
    sort_merged(n, k, d, indxq);
    return 0;
  }

  // Columns can't be permuted onto themselves, so q is first copied to work, which must hold n * n
  // elements. sort_values() has used the same space, but its result is in d_ by now.
  void sort_vectors() const override {
    const int64_t n = plan_.n;
    const matrix_view<R> unsorted{callers_.work, n, n, n};
    orvo_lapack_lacpy('A', n, n, q_.data, q_.ld, unsorted.data, n);
    this->copy_sorted(unsorted, q_);
  }

  const matrix_view<R> q_;
};

/// C = A B with B real. A complex matrix is a real one with twice as many rows.
template <class T>
void multiply_by_real(matrix_view<T> a, matrix_view<real_of<T>> b, matrix_view<T> c, int64_t threads) {
  using R = real_of<T>;
  // There are no rows if only eigenvalues are wanted.
  if (a.rows == 0 || b.cols == 0) return;
  // As B is real, the real and imaginary parts of A combine alike and can pass as separate rows: a
  // complex 3 x 4 matrix with ld 5 becomes a real 6 x 4 one with ld 10.
  constexpr int64_t parts = is_complex<T> ? 2 : 1;
  // The number of threads only selects the routine; it isn't passed on.
  const auto gemm = threads > 1 ? orvo_blas_gemm<R> : orvo_blas_xgemm<R>;
  gemm('N', 'N', parts * a.rows, b.cols, b.rows, 1, reinterpret_cast<R*>(a.data), parts * a.ld, b.data, b.ld, 0,
       reinterpret_cast<R*>(c.data), parts * c.ld);
}

/// The merges keep a history, from which later ones get the rows of eigenvectors that they need. They multiply the
/// vectors of a dense matrix in qstore, with q as scratch; both have no rows if only eigenvalues are wanted. Each merge
/// is the published laed7.
template <class T>
class division_with_history final : public division<real_of<T>> {
  using R = real_of<T>;
  using typename division<R>::scratch;
  using division<R>::plan_, division<R>::d_, division<R>::e_, division<R>::indxq_, division<R>::callers_;

 public:
  division_with_history(const division_plan& plan, int64_t threads, R* d, R* e, matrix_view<T> q, matrix_view<T> qstore,
                        R* work, int64_t* iwork)
      : division<R>(plan, threads, d, e, work, iwork), q_(q), qstore_(qstore), next_merge_(plan.parts(0)) {
    // Has to happen before run(), because it moves callers_.work past the history.
    lay_out_history();
  }

 private:
  /// The published layout of work and iwork; what is left of work remains scratch.
  void lay_out_history() {
    // The factor is log2(n) rounded up: 10 for n = 1000 and 1024, 11 for n = 1025. For n = 1 it is
    // 0.
    const int64_t n = plan_.n, per_level = n * std::bit_width(static_cast<uint64_t>(n - 1));
    history_.levels = plan_.levels;
    history_.prmptr = indxq_ + n;
    history_.perm = history_.prmptr + per_level;
    history_.qptr = history_.perm + per_level;
    history_.givptr = history_.qptr + n + 2;
    history_.givcol = history_.givptr + per_level;
    history_.givnum = callers_.work;
    history_.q = history_.givnum + 2 * per_level;
    // Scratch begins after givnum and the n * n + 1 elements of q. Without this step sort_values()
    // and merges on the caller's scratch would overwrite the history.
    callers_.work = history_.q + n * n + 1;

    const int64_t leaves = plan_.parts(0);
    // A single leaf is not merged and needs no such entries. With n = 1 there would be no room for
    // them either, since per_level is 0.
    if (leaves > 1) {
      std::fill_n(history_.prmptr, leaves + 1, 1);
      std::fill_n(history_.givptr, leaves + 1, 1);
    }
    history_.qptr[0] = 1;
    // Pointers count from 1, and a leaf takes a full square: orders 25 and 26 give 1, 626, 1302.
    // As the places are fixed beforehand, leaves can be solved in any order; the last pointer is
    // where the merges go on.
    for (int64_t leaf = 0; leaf < leaves; ++leaf) {
      const int64_t order = plan_.part(0, leaf).size();
      history_.qptr[leaf + 1] = history_.qptr[leaf] + order * order;
    }
  }

  int64_t merge_work(int64_t order) const override { return 3 * order; }

  matrix_view<R> vectors_of_leaf(int64_t leaf) const override {
    return history_.vectors(leaf, plan_.part(0, leaf).size());
  }
  // Turns the caller's columns in q into eigenvector columns in qstore. From here on the current
  // vectors are in qstore, and q is free for the merges.
  void use_vectors_of_leaf(int64_t leaf, int64_t threads) const override {
    const range columns = plan_.part(0, leaf);
    multiply_by_real(q_.columns(columns), vectors_of_leaf(leaf), qstore_.columns(columns), threads);
  }

  int64_t merge(int64_t level, int64_t index, scratch own, int64_t threads) override {
    const range rows = plan_.part(level, index);
    const int64_t n = rows.size();
    const recorded_merge<T> merge{.history = history_,
                                  .level = level,
                                  .index = index,
                                  .n = n,
                                  .d = d_ + rows.first,
                                  .rho = e_[rows.first + n / 2 - 1],
                                  .indxq = indxq_ + rows.first,
                                  .vectors = columns_if_used(qstore_, rows),
                                  .copy = columns_if_used(q_, rows),
                                  .work = own.work,
                                  .iwork = own.iwork};
    const int64_t number = history_.number(level, index);
    // Deflation extends the history where the previous merge ended, so merges take turns by
    // number; with 4 leaves the first merge has number 4. They must be handed out in ascending
    // order, or a thread could wait for a merge that nobody has begun.
    spin_wait([&] { return next_merge_.load(std::memory_order_acquire) == number; });
    const secular_equation<R> equation = merge.deflate();
    // Passes the turn on before the costly part, which can then overlap with other merges. It also
    // comes before the return on failure, so a failed merge doesn't block the ones after it. The
    // release makes the new history visible to the next merge's acquire.
    next_merge_.store(number + 1, std::memory_order_release);

    if (const int64_t info = solve<R>(equation, nullptr, n > largest_sequential_secular<R> ? threads : 1)) return info;
    // The product of the columns in q with the vectors of the secular equation goes back to
    // qstore.
    multiply_by_real(merge.copy, equation.vectors, merge.vectors, threads);
    sort_merged(n, equation.k, merge.d, merge.indxq);
    return 0;
  }
  // A matrix without rows is passed on as it is, so no offset is taken into an array that isn't
  // used.
  static matrix_view<T> columns_if_used(matrix_view<T> x, range columns) { return x.rows > 0 ? x.columns(columns) : x; }

  void sort_vectors() const override {
    if (q_.rows > 0) this->copy_sorted(qstore_, q_);
  }

  const matrix_view<T> q_, qstore_;
  merge_history<R> history_{};
  std::atomic<int64_t> next_merge_;  // the one that may extend the history
};

template <class T>
division_plan plan_division(eigenvectors wanted, int64_t n, int64_t threads) {
  if (threads == 1) return plan_sequential_division(n);
  if (is_complex<T>) return plan_complex_division(n, threads);
  return plan_real_division(wanted, n, threads, tuned<T>(ispec::leaf_size, "LAED0", 0, 0, 0, 0));
}

/// The positions of the real routine
int64_t refused_by_laed0(int64_t icompq, int64_t qsiz, int64_t n, int64_t ldq, int64_t ldqs) {
  if (icompq < 0 || icompq > 2) return 1;
  // The vectors of a dense matrix have qsiz rows, at least as many as the tridiagonal matrix; in
  // the other modes qsiz is ignored.
  if (icompq == 1 && qsiz < std::max<int64_t>(0, n)) return 2;
  if (n < 0) return 3;
  if (ldq < std::max<int64_t>(1, n)) return 7;
  if (ldqs < std::max<int64_t>(1, n)) return 9;
  return 0;
}

template <class T>
int64_t orvo_lapack_laed0(int64_t icompq, int64_t qsiz, int64_t n, real_of<T>* d, real_of<T>* e, T* q, int64_t ldq,
                          T* qstore, int64_t ldqs, real_of<T>* work, int64_t* iwork) {
  // The complex routine has no icompq, so its positions are one lower: a negative n is 3 for real
  // types and 2 for complex ones.
  if (const int64_t position = refused_by_laed0(icompq, qsiz, n, ldq, ldqs))
    return refuse<T>("LAED0", is_complex<T> ? position - 1 : position);
  if (n == 0) return 0;

  const auto wanted = static_cast<eigenvectors>(icompq);
  constexpr double regions = 12;  // the leaves and the merges of a small matrix, one after the other
  const int64_t threads = lapack_budget<T>(division_speed, static_cast<double>(n) * n, regions);
  const division_plan plan = plan_division<T>(wanted, n, threads);
  if constexpr (!is_complex<T>)
    if (wanted == eigenvectors::of_tridiagonal) {
      // Leaves and merges work on diagonal blocks, but sort_vectors() copies whole columns, so the
      // rest of q has to be zero from the start.
      orvo_lapack_laset('A', n, n, T(0), T(0), q, ldq);
      return division_in_place<T>(plan, threads, d, e, {q, n, n, ldq}, work, iwork).run();
    }
  // Zero rows switch off the work on vectors in q and qstore, while the history is still kept for
  // the eigenvalues.
  const int64_t rows = wanted == eigenvectors::of_dense ? qsiz : 0;
  return division_with_history<T>(plan, threads, d, e, {q, rows, n, ldq}, {qstore, rows, n, ldqs}, work, iwork).run();
}

}  // namespace

#define EXPORT_REAL(p, T)                                                                                     \
  void orvo_lapack_##p##laed0(const int64_t* icompq, const int64_t* qsiz, const int64_t* n, T* d, T* e, T* q, \
                              const int64_t* ldq, T* qstore, const int64_t* ldqs, T* work, int64_t* iwork,    \
                              int64_t* info) {                                                                \
    *info = orvo_lapack_laed0(*icompq, *qsiz, *n, d, e, q, *ldq, qstore, *ldqs, work, iwork);                 \
  }
ORVO_FOR_EACH_REAL(EXPORT_REAL)

#define EXPORT_COMPLEX(p, T)                                                                                         \
  void orvo_lapack_##p##laed0(const int64_t* qsiz, const int64_t* n, real_of<T>* d, real_of<T>* e, T* q,             \
                              const int64_t* ldq, T* qstore, const int64_t* ldqs, real_of<T>* rwork, int64_t* iwork, \
                              int64_t* info) {                                                                       \
    *info = orvo_lapack_laed0(1, *qsiz, *n, d, e, q, *ldq, qstore, *ldqs, rwork, iwork);                             \
  }
ORVO_FOR_EACH_COMPLEX(EXPORT_COMPLEX)
