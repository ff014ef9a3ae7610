// The steps that reduce a symmetric matrix to a band, as both the host and the card's kernel go through them. One step
// of the lower form, with panels of nb = 2 columns and kd = 3 off-diagonals; the upper form is its mirror image, and
// begins in the last column:
//
//     b                  b  belongs to the band already
//     b b                p  the panel, which is factored as Q R, with Q = I - Y V^T
//     b b b              c  the side block, kd - nb columns: C = Q^T C
//     p p c t            t  the trailing matrix: A_t = Q^T A_t Q
//     p p c t t
//     p p c t t t
#pragma once

#include "core/range.hpp"
#include "core/types.hpp"

namespace orvo {

struct band_step {
  range panel, side;  // their columns
  range trailing;     // the rows of all three blocks, and the columns of A_t
  range rest;         // the rows and columns that lie beyond the panel

  /// Only the last panel may have fewer rows than columns.
  constexpr int64_t reflectors() const { return std::min(panel.size(), trailing.size()); }

  // The step word on the card. Each step has two requests, which the kernel tells apart by their order.
  constexpr int64_t request() const { return panel.first; }
  constexpr int64_t answer() const { return -panel.first - 1; }
};

/// Also the argument block of "?syrdb_worker", which runs on the buffers: step word, A, X or W, V, Y. The last three
/// have the leading dimension n.
struct band_stage {
  bool upper;
  int64_t n, kd, nb, lda;

  static constexpr int64_t no_request = -1;  // the step word before the first step

  /// A step needs a trailing matrix of order 2.
  constexpr int64_t steps() const { return ceil_div(std::max<int64_t>(n - kd - 1, 0), nb); }

  constexpr band_step step(int64_t s) const {
    const auto span = [&](int64_t first, int64_t last) {
      return upper ? range{n - last, n - first} : range{first, last};
    };
    const int64_t i = s * nb;
    return {span(i, i + nb), span(i + nb, i + kd), span(i + kd, n), span(i + nb, n)};
  }

  constexpr char uplo() const { return upper ? 'U' : 'L'; }
};

}  // namespace orvo
