// The single-shift QZ iteration of Moler and Stewart. The calling thread looks for splits and chooses the shifts; wide
// sweeps and the updates of Q and Z run on the team. All indices count from 0.
#include "core/blas/level1.hpp"
#include "lapack/qz/qz.hpp"

using namespace orvo;

namespace {

template <class T>
class qz_iteration {
  using R = real_of<T>;

 public:
  qz_iteration(const pencil<T>& pair, range active, bool schur, T* alpha, T* beta, rotation_recorder<T>& sets,
               int64_t threads)
      : pair_(pair),
        h_(pair.a),
        t_(pair.b),
        active_(active),
        schur_(schur),
        alpha_(alpha),
        beta_(beta),
        sets_(sets),
        threads_(threads),
        least_team_width_(tuned<T>(ispec::crossover, "HGEQZ", pair.order(), threads)),
        h_size_(h_.block(active, active)),
        t_size_(t_.block(active, active)),
        last_(active.last - 1),
        first_row_(schur ? 0 : active.first),
        columns_end_(schur ? pair.order() : active.last) {}

  /// Returns info
  int64_t run() {
    constexpr int64_t passes_per_eigenvalue = 30;
    for (int64_t j = active_.last; j < pair_.order(); ++j) read_eigenvalue(j);
    for (int64_t pass = 0; last_ >= active_.first && pass < passes_per_eigenvalue * active_.size(); ++pass) {
      const int64_t first = find_block();
      if (first == last_)
        deflate();
      else
        sweep(first);
    }
    const bool converged = last_ < active_.first;
    if (converged)
      for (int64_t j = 0; j < active_.first; ++j) read_eigenvalue(j);
    sets_.apply();
    return converged ? 0 : last_ + 1;
  }

 private:
  /// What counts as zero in a matrix, and the factor that brings its norm to 1
  struct size {
    explicit size(matrix_view<T> x) {
      const R norm = orvo_lapack_lanhs(x);
      tolerance = std::max(safe_minimum<T>, std::numeric_limits<R>::epsilon() * norm);
      scale = 1 / std::max(safe_minimum<T>, norm);
    }
    R tolerance, scale;
  };
  T scaled_h(int64_t i, int64_t j) const { return h_size_.scale * h_(i, j); }
  T scaled_t(int64_t i, int64_t j) const { return t_size_.scale * t_(i, j); }

  /// Whether the pair splits above row j
  bool splits(int64_t j) const {
    if (j == active_.first) return true;
    if (!(magnitude(h_(j, j - 1)) <= h_size_.tolerance)) return false;
    h_(j, j - 1) = 0;
    return true;
  }

  /// The first row of the unreduced block that ends in the last row; T has no zero on the diagonal of a block of
  /// several rows.
  int64_t find_block() {
    if (splits(last_)) return last_;
    if (std::abs(t_(last_, last_)) <= t_size_.tolerance) {
      t_(last_, last_) = 0;
      return split_off_infinity();
    }
    for (int64_t j = last_ - 1;; --j) {
      const bool at_top = splits(j);
      if (std::abs(t_(j, j)) < t_size_.tolerance) {
        t_(j, j) = 0;
        sets_.apply();  // the chases below rotate Q and Z at once
        // Two small subdiagonal elements in a row are as good as a split.
        if (at_top || magnitude(h_(j, j - 1)) * (h_size_.scale * magnitude(h_(j + 1, j))) <=
                          magnitude(h_(j, j)) * (h_size_.scale * h_size_.tolerance))
          return split_at_top(j, at_top);
        chase_zero_down(j);
        return split_off_infinity();
      }
      if (at_top) return j;
    }
  }

  /// A rotation that is applied at once, in H and T from the given columns on and in Q
  void rotate_rows_now(const rotation_run<T>& rotation, int64_t in_h, int64_t in_t) const {
    rotate_rows(rotation, h_, {in_h, columns_end_});
    rotate_rows(rotation, t_, {in_t, columns_end_});
    rotate_left_vectors(rotation, pair_.q, {0, pair_.q.rows});
  }

  /// T(top, top) = 0 in the first row of a block: row rotations split off infinite eigenvalues while there are any.
  int64_t split_at_top(int64_t top, bool exact_split) {
    for (int64_t j = top; j < last_; ++j) {
      const rotation_run<T> rotation = sets_.left().eliminate(j, h_(j, j), h_(j + 1, j));
      rotate_rows_now(rotation, j + 1, j + 1);
      if (j == top && !exact_split) h_(j, j - 1) *= *rotation.c;
      if (magnitude(t_(j + 1, j + 1)) >= t_size_.tolerance) return j + 1;
      t_(j + 1, j + 1) = 0;
    }
    return split_off_infinity();
  }

  /// Moves a zero on the diagonal of T from row `top` to the last row.
  void chase_zero_down(int64_t top) const {
    for (int64_t j = top; j < last_; ++j) {
      rotate_rows_now(sets_.left().eliminate(j, t_(j, j + 1), t_(j + 1, j + 1)), j - 1, j + 2);
      const rotation_run<T> rotation = sets_.right().eliminate(j - 1, h_(j + 1, j), h_(j + 1, j - 1));
      rotate_columns(rotation, h_, {first_row_, j + 1});
      rotate_columns(rotation, t_, {first_row_, j});
      rotate_columns(rotation, pair_.z, {0, pair_.z.rows});
    }
  }

  /// T(last, last) = 0: a column rotation clears H(last, last - 1).
  int64_t split_off_infinity() {
    const int64_t j = last_ - 1;
    const rotation_run<T> rotation = sets_.right().eliminate(j, h_(last_, last_), h_(last_, j));
    rotate_columns(rotation, h_, {first_row_, last_});
    rotate_columns(rotation, t_, {first_row_, last_});
    sets_.left().c[j] = 1;
    sets_.left().s[j] = 0;
    sets_.close({j, last_});
    return last_;
  }

  /// Scales column j so that T(j, j) is real and not negative.
  void read_eigenvalue(int64_t j) {
    const R modulus = std::abs(t_(j, j));
    if (modulus <= safe_minimum<T>) {
      t_(j, j) = 0;
    } else {
      const T phase = std::conj(t_(j, j) / modulus);
      t_(j, j) = modulus;
      h_(j, j) *= phase;
      if (schur_) {
        orvo_blas_xscal(j, phase, t_.at(0, j), 1);
        orvo_blas_xscal(j, phase, h_.at(0, j), 1);
      }
      if (pair_.z.rows > 0) sets_.close({j, j}, phase);
    }
    alpha_[j] = h_(j, j);
    beta_[j] = t_(j, j);
  }

  void deflate() {
    read_eigenvalue(last_--);
    sweeps_ = 0;
    exceptional_shift_ = 0;
    if (schur_) return;
    columns_end_ = last_ + 1;
    if (first_row_ > last_) first_row_ = active_.first;
  }

  /// A shift for the scaled pair, and H(j, j) - shift T(j, j) in the last row but one
  struct shift {
    T value, residue;
  };

  /// Wilkinson's: the eigenvalue of the last 2 x 2 block of H T^-1 that is nearer to its last element
  shift ordinary_shift() const {
    const int64_t j = last_ - 1, l = last_;
    const T u12 = scaled_t(j, l) / scaled_t(l, l);
    const T ad11 = scaled_h(j, j) / scaled_t(j, j);
    const T ad21 = scaled_h(l, j) / scaled_t(j, j);
    const T ad22 = scaled_h(l, l) / scaled_t(l, l);
    const T abi12 = (scaled_h(j, l) - scaled_t(j, l) * ad11) / scaled_t(l, l);
    const T x = R(0.5) * (u12 * ad21 - (ad22 - ad11));
    const T y = std::sqrt(x * x + abi12 * ad21);
    const T w = std::abs(ad11 - (x + y) - ad22) < std::abs(ad11 - (x - y) - ad22) ? x + y : x - y;
    return {ad11 - w, w * scaled_t(j, j)};
  }

  shift next_shift() {
    constexpr int64_t sweeps_until_exception = 10;
    if (++sweeps_ % sweeps_until_exception != 0) return ordinary_shift();
    const int64_t j = last_ - 1;
    exceptional_shift_ += scaled_h(last_, j) / scaled_t(j, j);
    return {exceptional_shift_, scaled_h(j, j) - exceptional_shift_ * scaled_t(j, j)};
  }

  /// Whether a sweep may begin in row j, with `head` on the shifted diagonal: what it puts into H(j + 1, j - 1) is
  /// negligible.
  bool may_start(int64_t j, T head) const {
    R diagonal = magnitude(head), below = h_size_.scale * magnitude(h_(j + 1, j));
    if (const R larger = std::max(diagonal, below); larger < 1 && larger != 0) {
      diagonal /= larger;
      below /= larger;
    }
    return magnitude(h_(j, j - 1)) * below <= diagonal * h_size_.tolerance;
  }

  void sweep(int64_t first) {
    if (!schur_) first_row_ = first;
    const shift sigma = next_shift();
    const auto head_at = [&](int64_t j) { return scaled_h(j, j) - sigma.value * scaled_t(j, j); };
    int64_t start = last_ - 1;
    while (start > first && !may_start(start, head_at(start))) --start;

    T head = first == last_ - 1 ? sigma.residue : head_at(start);
    T below = scaled_h(start + 1, start);
    sets_.left().eliminate(start, head, below);

    const qz_sweep<T> chase{h_, t_, {start, last_}, first_row_, columns_end_, sets_.left(), sets_.right()};
    if (columns_end_ - 1 - start < least_team_width_)
      chase.run();
    else
      run_on_team(chase, threads_);
    sets_.close(chase.steps);
  }

  const pencil<T> pair_;
  const matrix_view<T> h_, t_;
  const range active_;
  const bool schur_;
  T *const alpha_, *const beta_;
  rotation_recorder<T>& sets_;
  const int64_t threads_, least_team_width_;
  const size h_size_, t_size_;

  int64_t last_;                     // the last row whose eigenvalue is not known
  int64_t first_row_, columns_end_;  // how far rotations reach; without the Schur form only over the block at hand
  int64_t sweeps_ = 0;               // since the last deflation
  T exceptional_shift_ = 0;
};

template <class T>
int64_t refused_by_hgeqz(char job, char compq, char compz, int64_t ilo, int64_t ihi, const pencil<T>& pair,
                         int64_t lwork) {
  const int64_t n = pair.order();
  if (upper(job) != 'E' && upper(job) != 'S') return 1;
  if (!is_vector_option(compq)) return 2;
  if (!is_vector_option(compz)) return 3;
  if (n < 0) return 4;
  if (ilo < 1) return 5;
  if (ihi > n || ihi < ilo - 1) return 6;
  if (pair.a.ld < n) return 8;
  if (pair.b.ld < n) return 10;
  if (pair.q.ld < std::max<int64_t>(1, pair.q.rows)) return 14;
  if (pair.z.ld < std::max<int64_t>(1, pair.z.rows)) return 16;
  if (lwork < std::max<int64_t>(1, n) && lwork != work_query) return 18;
  return 0;
}

template <class T>
int64_t orvo_lapack_hgeqz(char job, char compq, char compz, int64_t ilo, int64_t ihi, const pencil<T>& pair, T* alpha,
                          T* beta, T* work, int64_t lwork, real_of<T>* rwork) {
  const int64_t n = pair.order();
  store_work_size(work, n);
  if (const int64_t position = refused_by_hgeqz(job, compq, compz, ilo, ihi, pair, lwork))
    return refuse<T>("HGEQZ", position);
  if (lwork == work_query || n == 0) return 0;

  // Beside a NaN no element ever counts as zero, and all passes would be made in vain.
  const range active{ilo - 1, ihi};
  const auto holds_nan = [&](matrix_view<T> x) { return std::isnan(orvo_lapack_lanhs(x.block(active, active))); };
  if (holds_nan(pair.a) || holds_nan(pair.b)) {
    orvo_lapack_xhgeqz(job, compq, compz, ihi + 1, ihi, pair, alpha, beta, work, lwork, rwork);
    return ihi;
  }

  int64_t threads = lapack_budget();
  if (threads > 1 && orvo_serv_get_dynamic())
    threads = std::min(threads, tuned<T>(ispec::threads, "HGEQZ", n, threads));
  if (threads > 1) {
    const int64_t nb = std::max<int64_t>(1, tuned<T>(ispec::block_size, "HGEQZ", n, threads));
    if (rotation_recorder<T> sets(iteration_stage, pair, nb, threads); sets) {
      start_vectors(compq, pair.q);
      start_vectors(compz, pair.z);
      return qz_iteration<T>(pair, {ilo - 1, ihi}, upper(job) == 'S', alpha, beta, sets, threads).run();
    }
  }
  return orvo_lapack_xhgeqz(job, compq, compz, ilo, ihi, pair, alpha, beta, work, lwork, rwork);
}

}  // namespace

#define EXPORT(p, T)                                                                                                 \
  void orvo_lapack_##p##hgeqz(const char* job, const char* compq, const char* compz, const int64_t* n,               \
                              const int64_t* ilo, const int64_t* ihi, T* h, const int64_t* ldh, T* t,                \
                              const int64_t* ldt, T* alpha, T* beta, T* q, const int64_t* ldq, T* z,                 \
                              const int64_t* ldz, T* work, const int64_t* lwork, real_of<T>* rwork, int64_t* info) { \
    const pencil<T> pair{{h, *n, *n, *ldh},                                                                          \
                         {t, *n, *n, *ldt},                                                                          \
                         vectors_if_wanted(*compq, q, *n, *ldq),                                                     \
                         vectors_if_wanted(*compz, z, *n, *ldz)};                                                    \
    *info = orvo_lapack_hgeqz(*job, *compq, *compz, *ilo, *ihi, pair, alpha, beta, work, *lwork, rwork);             \
  }
ORVO_FOR_EACH_COMPLEX(EXPORT)
