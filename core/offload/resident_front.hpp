// A packed front that lies whole on one card, as the host and the card's kernel both see it. Panel p has the columns
// from p nb on and the rows from there down, as a plain block; its rows are padded to those of a front whose order is
// a multiple of 240. What lies above the diagonal or in the padding has no meaning.
//
// Each panel has two flag words. The host sets its arrival word to 1 when it has written the panel. Its progress word
// begins at 0 and goes through
//
//     a panel with pivots    p    the card: the diagonal block has all its updates (not for p = 0)
//                            p+1  the host: that block is factored
//                            p+2  the card: the panel is final
//     any other panel        the number of panels with pivots: it is final
#pragma once

#include "core/lapack/basics.hpp"
#include "core/lapack/cholesky/packed_front.hpp"

namespace orvo {

/// Also the argument block of "?spffrt_worker_v2", which runs on the buffers: panels, progress words, arrival words,
/// its own work area
struct resident_front {
  front_form form;
  int64_t n, ncolm, nb;

  constexpr int64_t panels() const { return ceil_div(n, nb); }
  constexpr int64_t panels_with_pivots() const { return ceil_div(ncolm, nb); }
  constexpr range columns(int64_t p) const { return nth_block(n, nb, p); }
  constexpr range rows(int64_t p) const { return {p * nb, n}; }
  /// How many columns of a panel with pivots are eliminated
  constexpr int64_t pivots(int64_t p) const { return std::min(nb, ncolm - p * nb); }

  constexpr int64_t padded_order() const { return round_up(n, 240); }
  constexpr int64_t ld(int64_t p) const { return padded_order() - p * nb; }
  /// The elements before panel p, all panels counted with nb columns. For n = 241, nb = 240: 0, 240 * 480, 240 * 720
  constexpr int64_t offset(int64_t p) const { return offset(p, padded_order()); }
  /// The same if the first panel had so many rows
  constexpr int64_t offset(int64_t p, int64_t rows) const { return nb * (p * rows - nb * (p * (p - 1) / 2)); }

  static constexpr int64_t arrived = 1;
  static constexpr int64_t block_ready(int64_t p) { return p; }
  static constexpr int64_t block_factored(int64_t p) { return p + 1; }
  constexpr int64_t finished(int64_t p) const { return p < panels_with_pivots() ? p + 2 : panels_with_pivots(); }
};

/// The kernel's name after its precision letter
template <class T>
inline constexpr const char* resident_front_kernel =
    std::is_same_v<T, float> ? "spffrt2_worker_v2" : "spffrt_worker_v2";

/// w(j, k) = -a(k, k) a(j, k) for some rows j of the eliminated columns `a` of a panel. With it the columns that have
/// these numbers in the front receive the elimination as A w^T. w has no gaps.
template <class T>
void form_multipliers(matrix_view<T> a, range rows, T* w) {
  for (int64_t k = 0; k < a.cols; ++k) {
    const T factor = -a(k, k);
    for (int64_t j = 0; j < rows.size(); ++j) w[j + k * rows.size()] = factor * a(rows.first + j, k);
  }
}

}  // namespace orvo
