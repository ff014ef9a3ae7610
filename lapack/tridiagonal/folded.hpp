// How the columns of a triangle are divided: into 2 p pieces, of which every thread takes a short and a long one.
#pragma once

#include <array>

#include "core/range.hpp"

namespace orvo {

/// The far piece of thread t, with the long columns, and its near piece. The width is even; the far piece of thread 0
/// takes what is left.       upper, 400 over 3 -> 330..400 and 0..66, 264..330 and 66..132, 198..264 and 132..198
constexpr std::array<range, 2> folded_pieces(bool upper, int64_t m, int64_t p, int64_t t) {
  const int64_t width = m / (4 * p) * 2;
  const range near{t * width, (t + 1) * width};
  const range far{(2 * p - t - 1) * width, t == 0 ? m : (2 * p - t) * width};
  if (upper) return {far, near};
  return {range{m - far.last, m - far.first}, range{m - near.last, m - near.first}};
}

}  // namespace orvo
