// The vector kernels of long lines. There is a set for each vector width, and the processor decides at run time which
// is used.
//
// They work on rows: row i has element i of as many lines as a register has lanes. In a caller's array a row is complex
// numbers side by side; between the passes it has first all real parts and then all imaginary ones.
#pragma once

#include <array>
#include <iterator>

#include "core/fft/records.hpp"
#include "core/range.hpp"

namespace orvo::fft {

/// There is a pass for each of these. It takes about as long for all of them, most of it the way to the second cache
/// and back, so that few large radices are best.
inline constexpr int radices[] = {12, 10, 9, 8, 7, 6, 5, 4, 3, 2};
inline constexpr int radix_count = std::size(radices);

/// Tables with two entries have one for each direction: [way == backward].
template <class R>
struct line_kernels {
  int64_t lanes;

  /// One pass over the r m s rows x(j, q), with w = exp(-2 pi i / (r m)):
  ///   y((r p + k) s + q) = w^(p k)  sum over j < r of  exp(-2 pi i j k / r) x((p + m j) s + q)    p < m, k < r, q < s
  /// `factors` has w^(p k) for k > 0, one p after the other. A caller's array has `pitch` reals from row to row.
  using pass = void(const R* x, int64_t x_pitch, R* y, int64_t y_pitch, int64_t m, int64_t s, const R* factors);
  pass* first[2][radix_count];  // reads a caller's array
  pass* middle[radix_count];
  pass* last[2][radix_count];  // writes a caller's array

  /// Joins the lanes into one line, of which lane j has the elements j, j + lanes, ...:
  ///   y(k + m l) = sum over j < lanes of  exp(-2 pi i j l / lanes) w^(j k) x(k, j)    k < m, l < lanes
  /// `near` has w^(j i) for i < lanes, and `far` w^(j k) for every lanes-th k, both for j > 0.
  void (*join[2])(const R* x, int64_t m, const R* near, const R* far, R* y);

  /// Leads from h complex points x to the half spectrum y of the 2 h reals that they are, or back. Takes the elements
  /// k and h - k for k = 1 + lanes b and those behind it, b in `blocks`.
  ///   y(k) = (x(k) + conj x(h - k)) / 2 - i w^k (x(k) - conj x(h - k)) / 2     w = exp(-2 pi i / (2 h))
  void (*fold[2])(const R* x, int64_t h, range blocks, const R* near, const R* far, R* y);
};

template <class R>
const line_kernels<R>* line_kernels_avx2();
template <class R>
const line_kernels<R>* line_kernels_avx512();

/// The sets for this processor and the present reproducibility mode, the widest first; null where there is none
template <class R>
std::array<const line_kernels<R>*, 2> choose_line_kernels();

}  // namespace orvo::fft
