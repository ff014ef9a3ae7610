// gbtrf: the LU factorization of a band matrix, a panel at a time. The active part at one step:
//
//        panel   A12 is inside the band     A13 only below its diagonal
//       [ A11    A12                        A13 ]    as many rows as the panel has columns
//       [ A21    A22                        A23 ]    kl more, whose last ones lie in the band only above a diagonal
//
// The calling thread copies the panel into a dense block and factors it there. Then the threads divide the columns on
// its right, and each does all there is to do in its own: interchanges, triangular solve and product.
#include "core/lapack/lu.hpp"
#include "lapack/frame.hpp"

using namespace orvo;

namespace {

/// Up to so many columns the unblocked kernel gets the call.
constexpr int64_t few_columns = 200;
constexpr int64_t widest_panel = 64;
/// Multiplications that are worth a thread
constexpr int64_t work_of_thread = 100'000;

constexpr int64_t refused_by_gbtrf(int64_t m, int64_t n, int64_t kl, int64_t ku, int64_t ldab) {
  if (m < 0) return 1;
  if (n < 0) return 2;
  if (kl < 0) return 3;
  if (ku < 0) return 4;
  return ldab < 2 * kl + ku + 1 ? 6 : 0;
}

template <class T>
class band_lu {
 public:
  band_lu(int64_t m, int64_t n, int64_t kl, int64_t ku, T* ab, int64_t ldab, int64_t* ipiv, int64_t nb)
      : a_{ab + kl + ku, m, n, ldab - 1},
        kl_(kl),
        ku_(ku),
        kv_(kl + ku),
        ipiv_(ipiv),
        nb_(nb),
        panel_(std::min(m, kl + nb) * nb),
        work13_(nb * nb) {}
  explicit operator bool() const { return panel_ && work13_; }

  int64_t run(int64_t threads) {
    lu_result result;
    clear_fill_in({0, kv_});
    const int64_t k = std::min(a_.rows, a_.cols);
    for (int64_t j = 0; j < k; j += nb_) {
      const range columns = {j, std::min(j + nb_, k)};
      const int64_t height = std::min(a_.rows, columns.last + kl_) - j;
      const matrix_view<T> l = {panel_.data(), height, columns.size(), height};

      clear_fill_in({columns.first + kv_, columns.last + kv_});
      result.append({factor_panel(columns, l)}, j);
      if (asked_to_stop<T>("GBTRF", 0, columns.last)) return ORVO_LAPACK_STOPPED;
      update(columns, l, threads);
      store_panel(columns, l);
    }
    return result.zero_pivot;
  }

 private:
  /// The kl superdiagonals that interchanges may fill
  void clear_fill_in(range columns) {
    for (int64_t j = columns.first; j < std::min(columns.last, a_.cols); ++j)
      for (int64_t i = std::max<int64_t>(j - kv_, 0); i < j - ku_; ++i) a_(i, j) = T(0);
  }

  /// The rows of column c of a panel that lie in the band
  int64_t band_height(matrix_view<T> l, int64_t c) const { return std::min(l.rows, c + kl_ + 1); }

  /// Returns the first zero pivot in the panel.
  int64_t factor_panel(range columns, matrix_view<T> l) {
    const int64_t j = columns.first;
    for (int64_t c = 0; c < l.cols; ++c) {
      T* const end = std::copy_n(a_.at(j, j + c), band_height(l, c), l.at(0, c));
      std::fill(end, l.at(l.rows, c), T(0));
    }
    const int64_t zero_pivot = orvo_lapack_xgetrf(l.rows, l.cols, l.data, l.ld, ipiv_ + j);
    make_pivots_global(ipiv_, columns);
    const int64_t last_pivot_row = *std::max_element(ipiv_ + columns.first, ipiv_ + columns.last);
    reach_ = std::clamp(last_pivot_row + ku_, reach_, a_.cols);
    return zero_pivot;
  }

  /// In the band the multipliers stay in the rows where they arose: the later interchanges are undone.
  void store_panel(range columns, matrix_view<T> l) {
    const int64_t j = columns.first;
    for (int64_t c = 0; c < l.cols; ++c) {
      for (int64_t i = l.cols - 1; i > c; --i) std::swap(l(i, c), l(ipiv_[j + i] - 1 - j, c));
      std::copy_n(l.at(0, c), band_height(l, c), a_.at(j, j + c));
    }
  }

  void update(range panel, matrix_view<T> l, int64_t threads) {
    const int64_t count = reach_ - panel.last;
    const int64_t corner = std::min(reach_, panel.first + kv_);  // the first column of A13
    const int64_t worth = count * l.rows * l.cols * (is_complex<T> ? 4 : 1) / work_of_thread;
    lapack_region(std::min(threads, worth), [&](int64_t thread, int64_t team) {
      const range own = split_granules(count, 4, team, thread).moved_by(panel.last);
      if (const range inside = overlap(own, {panel.last, corner}); !inside.empty()) {
        interchange_rows(a_, ipiv_, panel, inside);
        solve_and_multiply(panel, l, a_.block(panel, inside), inside);
      }
      if (const range cut = overlap(own, {corner, reach_}); !cut.empty())
        update_corner(panel, l, cut, work13_.data() + (cut.first - corner) * nb_);
    });
  }

  /// U = L11^-1 U, and the rows below it -= L21 U
  void solve_and_multiply(range panel, matrix_view<T> l, matrix_view<T> u, range columns) {
    solve_unit_lower<T>(l, u);
    subtract_product<T>(l.from(l.cols, 0), u, a_.block({panel.last, panel.first + l.rows}, columns));
  }

  /// Columns of A13 go through a dense block, with zeros above the band.
  void update_corner(range panel, matrix_view<T> l, range columns, T* work) {
    const matrix_view<T> u = {work, panel.size(), columns.size(), nb_};
    const auto stored = [&](int64_t c) { return range{columns.first + c - kv_, panel.last}; };
    for (int64_t c = 0; c < u.cols; ++c) {
      const range rows = stored(c);
      interchange_rows(a_, ipiv_, rows, {columns.first + c, columns.first + c + 1});
      T* const top = std::fill_n(u.at(0, c), rows.first - panel.first, T(0));
      std::copy_n(a_.at(rows.first, columns.first + c), rows.size(), top);
    }
    solve_and_multiply(panel, l, u, columns);
    for (int64_t c = 0; c < u.cols; ++c) {
      const range rows = stored(c);
      std::copy_n(u.at(rows.first - panel.first, c), rows.size(), a_.at(rows.first, columns.first + c));
    }
  }

  const matrix_view<T> a_;  // the matrix by its own rows and columns; only the band may be touched
  const int64_t kl_, ku_, kv_;
  int64_t* const ipiv_;
  const int64_t nb_;
  work_buffer<T> panel_, work13_;
  int64_t reach_ = 0;  // the rows of U so far end before this column
};

template <class T>
int64_t orvo_lapack_gbtrf(int64_t m, int64_t n, int64_t kl, int64_t ku, T* ab, int64_t ldab, int64_t* ipiv) {
  if (const int64_t position = refused_by_gbtrf(m, n, kl, ku, ldab)) return refuse<T>("GBTRF", position);
  if (m == 0 || n == 0) return 0;
  if (n <= few_columns) return orvo_lapack_gbtf2(m, n, kl, ku, ab, ldab, ipiv);
  const double elements_of_l = static_cast<double>(std::min(m, n)) * kl;
  const double microseconds = band_lu_speed.microseconds<T>(elements_of_l * (kl + ku), elements_of_l);
  if (const int64_t threads = lapack_budget(microseconds); threads > 1) {
    const int64_t nb = std::min(tuned<T>(ispec::block_size, "GBTRF", m, n, kl, ku), widest_panel);
    if (nb <= 1 || nb > kl) return orvo_lapack_gbtf2(m, n, kl, ku, ab, ldab, ipiv);
    if (band_lu<T> lu(m, n, kl, ku, ab, ldab, ipiv, nb); lu) return lu.run(threads);
  }
  return orvo_lapack_xgbtrf(m, n, kl, ku, ab, ldab, ipiv);
}

}  // namespace

#define EXPORT(p, T)                                                                                           \
  void orvo_lapack_##p##gbtrf(const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku, T* ab, \
                              const int64_t* ldab, int64_t* ipiv, int64_t* info) {                             \
    *info = orvo_lapack_gbtrf(*m, *n, *kl, *ku, ab, *ldab, ipiv);                                              \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
