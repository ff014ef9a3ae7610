// How the copies and norms divide the columns of a triangle: a short and a long piece for everyone.
#pragma once

#include <array>

#include "services/split.hpp"

namespace orvo {

/// The part that a thread takes. In a team of whole fours, neighbours take parts four apart:  8 -> 0 4 1 5 2 6 3 7
constexpr int64_t orvo_lapack_part_index(int64_t thread, int64_t team) {
  if (team % 4 != 0) return thread;
  return thread / (team / 4) + 4 * (thread % (team / 4));
}

/// A piece of the first half of the columns and the mirrored piece of the second, in whole granules:
///   12 columns, 3 parts -> 0 0 1 1 2 2 | 2 2 1 1 0 0
constexpr std::array<range, 2> orvo_lapack_mirrored_split(range columns, int64_t parts, int64_t part,
                                                          int64_t granule = 1) {
  const int64_t middle = columns.first + columns.size() / 2;
  const range left = split_granules(middle - columns.first, granule, parts, part);
  const range right = split_granules(columns.last - middle, granule, parts, parts - 1 - part);
  return {left.moved_by(columns.first), right.moved_by(middle)};
}

}  // namespace orvo
