// Cuppen's divide and conquer for a symmetric tridiagonal matrix. Rank-one tears cut it into leaves, which the threads
// solve side by side; then neighbours are merged level by level. While a level has many merges each runs on one thread,
// and the last ones, where the time is, each have the whole team.
//
// The eigenvectors of the tridiagonal matrix grow in the diagonal blocks of q. Otherwise the merges keep a history,
// and multiply the vectors of a dense matrix, if there is one, in qstore; q is then their scratch.
#include <bit>
#include <numeric>

#include "blas/level3/gemm/gemm.hpp"
#include "core/blas/level3.hpp"
#include "lapack/auxiliary/auxiliary.hpp"
#include "lapack/divide_conquer/merge.hpp"

using namespace orvo;

namespace {

/// C = A B with B real. A complex matrix is a real one with twice as many rows.
template <class T>
void multiply_by_real(matrix_view<T> a, matrix_view<real_of<T>> b, matrix_view<T> c, int64_t threads) {
  using R = real_of<T>;
  if (a.rows == 0 || b.cols == 0) return;
  constexpr int64_t parts = is_complex<T> ? 2 : 1;
  const auto gemm = threads > 1 ? orvo_blas_gemm<R> : orvo_blas_xgemm<R>;
  gemm('N', 'N', parts * a.rows, b.cols, b.rows, 1, reinterpret_cast<R*>(a.data), parts * a.ld, b.data, b.ld, 0,
       reinterpret_cast<R*>(c.data), parts * c.ld);
}

template <class T>
class divide_and_conquer {
  using R = real_of<T>;

 public:
  /// q and qstore have the rows that are used.
  divide_and_conquer(eigenvectors wanted, const division_plan& plan, R* d, R* e, matrix_view<T> q,
                     matrix_view<T> qstore, R* work, int64_t* iwork, int64_t threads)
      : in_place_(wanted == eigenvectors::of_tridiagonal),
        plan_(plan),
        threads_(threads),
        d_(d),
        e_(e),
        q_(q),
        qstore_(qstore),
        callers_{work, iwork},
        indxq_(iwork + 4 * plan.n + 3) {
    if (!in_place_) lay_out_history();
    if (plan.threaded_leaves) allocate_scratch();
  }

  /// Returns info
  int64_t run() {
    tear();
    solve_leaves();
    for (int64_t level = 1; level <= plan_.levels && !failure_; ++level) merge_level(level);
    if (failure_) return failure_.number();
    sort();
    return 0;
  }

 private:
  struct scratch {
    R* work;
    int64_t* iwork;
  };

  /// The published layout of work and iwork; what is left of work remains scratch.
  void lay_out_history() {
    const int64_t n = plan_.n, per_level = n * std::bit_width(static_cast<uint64_t>(n - 1));
    history_.levels = plan_.levels;
    history_.prmptr = indxq_ + n;
    history_.perm = history_.prmptr + per_level;
    history_.qptr = history_.perm + per_level;
    history_.givptr = history_.qptr + n + 2;
    history_.givcol = history_.givptr + per_level;
    history_.givnum = callers_.work;
    history_.q = history_.givnum + 2 * per_level;
    callers_.work = history_.q + n * n + 1;

    const int64_t leaves = plan_.parts(0);
    if (leaves > 1) {
      std::fill_n(history_.prmptr, leaves + 1, 1);
      std::fill_n(history_.givptr, leaves + 1, 1);
    }
    history_.qptr[0] = 1;
    for (int64_t leaf = 0; leaf < leaves; ++leaf) {
      const int64_t order = plan_.part(0, leaf).size();
      history_.qptr[leaf + 1] = history_.qptr[leaf] + order * order;
    }
  }

  /// Each thread gets what the largest leaf or merge needs that it may meet alone.
  void allocate_scratch() {
    constexpr int64_t alignment = 32;
    int64_t level = 0;
    while (level < plan_.levels && plan_.parts(level + 1) >= plan_.least_threaded_merges) ++level;
    const int64_t order = plan_.largest_part(level);
    work_stride_ = round_up(std::max(stedc_work(in_place_ ? order : plan_.largest_part(0)), 3 * order), alignment);
    iwork_stride_ = round_up(stedc_iwork(order), alignment);
    own_work_ = work_buffer<R>(threads_ * work_stride_);
    own_iwork_ = work_buffer<int64_t>(threads_ * iwork_stride_);
  }
  bool has_scratch() const { return own_work_ && own_iwork_; }
  scratch scratch_of(int64_t thread) const {
    return {&own_work_[thread * work_stride_], &own_iwork_[thread * iwork_stride_]};
  }

  /// T = diag(T1, T2) + |e| v v^T at every border between two leaves
  void tear() const {
    for (int64_t leaf = 1; leaf < plan_.parts(0); ++leaf) {
      const int64_t row = plan_.part(0, leaf).first;
      d_[row - 1] -= std::abs(e_[row - 1]);
      d_[row] -= std::abs(e_[row - 1]);
    }
  }

  matrix_view<R> diagonal_block(range rows) const {
    if constexpr (is_complex<T>)
      return {};
    else
      return q_.block(rows, rows);
  }

  /// The solvers of the leaves may take a NaN for a split, and return finite eigenvalues without a word.
  bool holds_nan(range rows) const {
    const auto is_nan = [](R x) { return std::isnan(x); };
    return std::any_of(d_ + rows.first, d_ + rows.last, is_nan) ||
           std::any_of(e_ + rows.first, e_ + rows.last - 1, is_nan);
  }

  void solve_leaves() {
    const bool side_by_side = has_scratch();
    const int64_t leaves = plan_.parts(0);
    lapack_dynamic_loop(side_by_side ? std::min(threads_, leaves) : 1, leaves, [&](int64_t leaf, int64_t thread) {
      const range rows = plan_.part(0, leaf);
      if (failure_.number() < plan_.failure_in(rows)) return;
      if (holds_nan(rows)) return failure_.report(plan_.failure_in(rows));
      const matrix_view<R> z = in_place_ ? diagonal_block(rows) : history_.vectors(leaf, rows.size());
      const auto [work, iwork] = side_by_side ? scratch_of(thread) : callers_;
      R *d = d_ + rows.first, *e = e_ + rows.first;
      const bool divided = side_by_side && rows.size() >= plan_.least_divided_leaf;
      if ((divided ? orvo_lapack_stedc(d, e, z, work, iwork) : orvo_lapack_steqr(d, e, z, work)) != 0)
        return failure_.report(plan_.failure_in(rows));
      if (!in_place_) multiply_by_real(q_.columns(rows), z, qstore_.columns(rows), side_by_side ? 1 : threads_);
      std::iota(indxq_ + rows.first, indxq_ + rows.last, 1);
    });
  }

  /// The published laed1; returns info
  int64_t merge_in_place(range rows, scratch own, int64_t threads) const {
    const int64_t n = rows.size(), n1 = n / 2;
    const matrix_view<R> q = diagonal_block(rows);
    R* d = d_ + rows.first;
    int64_t* indxq = indxq_ + rows.first;
    // The scratch is cut into vectors of n elements; q2 takes the rest of it.
    R *z = own.work, *dlamda = z + n, *w = dlamda + n, *q2 = w + n;
    int64_t *indx = own.iwork, *indxc = indx + n, *counts = indxc + n, *indxp = counts + n;
    R rho = e_[rows.first + n1 - 1];
    for (int64_t j = 0; j < n; ++j) z[j] = q(j < n1 ? n1 - 1 : n1, j);

    const int64_t k =
        orvo_lapack_laed2<R>({n, n1, d, q, indxq, &rho, z, dlamda, w, q2, indx, indxc, indxp, counts}, threads);
    if (k > 0) {
      R* s = packed_vectors<R>(n, n1, counts, q2).finished.data;
      if (const int64_t info = orvo_lapack_laed3(k, n1, d, q, rho, dlamda, q2, indxc, counts, w, s, threads))
        return info;
    }
    sort_merged(n, k, d, indxq);
    return 0;
  }

  /// The published laed7. `turn` is the merge of this level that may extend the history.
  int64_t merge_with_history(int64_t level, int64_t index, std::atomic<int64_t>& turn, scratch own,
                             int64_t threads) const {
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
    spin_wait([&] { return turn.load(std::memory_order_acquire) == index; });
    const secular_equation<R> equation = merge.deflate();
    turn.store(index + 1, std::memory_order_release);

    if (const int64_t info = solve<R>(equation, nullptr, n > largest_sequential_secular<R> ? threads : 1)) return info;
    multiply_by_real(merge.copy, equation.vectors, merge.vectors, threads);
    sort_merged(n, equation.k, merge.d, merge.indxq);
    return 0;
  }
  static matrix_view<T> columns_if_used(matrix_view<T> x, range columns) { return x.rows > 0 ? x.columns(columns) : x; }

  /// All merges of a level are made even after one has failed, so that none waits for its turn in vain.
  void merge_level(int64_t level) {
    const int64_t merges = plan_.parts(level);
    const bool side_by_side = has_scratch() && merges >= plan_.least_threaded_merges;
    const int64_t threads_each = side_by_side ? 1 : threads_;
    std::atomic<int64_t> turn{0};
    lapack_dynamic_loop(side_by_side ? std::min(threads_, merges) : 1, merges, [&](int64_t index, int64_t thread) {
      const range rows = plan_.part(level, index);
      const scratch own = side_by_side ? scratch_of(thread) : callers_;
      const int64_t info = in_place_ ? merge_in_place(rows, own, threads_each)
                                     : merge_with_history(level, index, turn, own, threads_each);
      if (info != 0) failure_.report(plan_.failure_in(rows));
    });
  }

  /// Puts the eigenvalues into ascending order, and their vectors into q.
  void sort() const {
    const int64_t n = plan_.n;
    // The rotations of a deflation may leave close eigenvalues out of order by a rounding error.
    for (int64_t next = 1; next < n; ++next)
      for (int64_t i = next; i > 0 && d_[indxq_[i] - 1] < d_[indxq_[i - 1] - 1]; --i)
        std::swap(indxq_[i], indxq_[i - 1]);
    R* values = callers_.work;
    for (int64_t i = 0; i < n; ++i) values[i] = d_[indxq_[i] - 1];
    std::copy_n(values, n, d_);
    if (q_.rows == 0) return;

    matrix_view<T> unsorted = qstore_;
    if constexpr (!is_complex<T>)
      if (in_place_) {
        unsorted = {callers_.work, n, n, n};
        orvo_lapack_lacpy('A', n, n, q_.data, q_.ld, unsorted.data, n);
      }
    lapack_region(threads_, [&](int64_t thread, int64_t team) {
      const range mine = split_remainder_first(n, team, thread);
      for (int64_t j = mine.first; j < mine.last; ++j) std::copy_n(unsorted.at(0, indxq_[j] - 1), q_.rows, q_.at(0, j));
    });
  }

  const bool in_place_;
  const division_plan plan_;
  const int64_t threads_;
  R *const d_, *const e_;
  const matrix_view<T> q_, qstore_;
  scratch callers_;
  int64_t* const indxq_;  // for the rows of each subproblem, the order that sorts its eigenvalues
  merge_history<R> history_{};
  work_buffer<R> own_work_;
  work_buffer<int64_t> own_iwork_;
  int64_t work_stride_ = 0, iwork_stride_ = 0;
  first_failure failure_;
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
  if (icompq == 1 && qsiz < std::max<int64_t>(0, n)) return 2;
  if (n < 0) return 3;
  if (ldq < std::max<int64_t>(1, n)) return 7;
  if (ldqs < std::max<int64_t>(1, n)) return 9;
  return 0;
}

template <class T>
int64_t orvo_lapack_laed0(int64_t icompq, int64_t qsiz, int64_t n, real_of<T>* d, real_of<T>* e, T* q, int64_t ldq,
                          T* qstore, int64_t ldqs, real_of<T>* work, int64_t* iwork) {
  if (const int64_t position = refused_by_laed0(icompq, qsiz, n, ldq, ldqs))
    return refuse<T>("LAED0", is_complex<T> ? position - 1 : position);
  if (n == 0) return 0;

  const auto wanted = static_cast<eigenvectors>(icompq);
  if (wanted == eigenvectors::of_tridiagonal) orvo_lapack_laset('A', n, n, T(0), T(0), q, ldq);
  const int64_t threads = lapack_budget();
  const division_plan plan = plan_division<T>(wanted, n, threads);
  const int64_t dense_rows = wanted == eigenvectors::of_dense ? qsiz : 0;
  const int64_t q_rows = wanted == eigenvectors::of_tridiagonal ? n : dense_rows;
  return divide_and_conquer<T>(wanted, plan, d, e, {q, q_rows, n, ldq}, {qstore, dense_rows, n, ldqs}, work, iwork,
                               threads)
      .run();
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
