// The look-ahead LU: its panel widths, and how the threads divide the columns from a new panel on.
#pragma once

#include "core/range.hpp"

namespace orvo {

/// The panel width for n columns, in every precision but double; 0: no panels
constexpr int64_t ladder_width(int64_t n) {
  for (const int64_t width : {8192, 4096, 2048, 1024, 128, 32, 8})
    if (width < n) return width;
  return 0;
}

struct lookahead_shares {
  int64_t first;       // columns of thread 0, which begin with the new panel
  int64_t other;       // of each further thread; the last one takes the rest
  bool factors_panel;  // thread 0 has the whole panel, and factors it while the others update
  constexpr bool operator==(const lookahead_shares&) const = default;

  constexpr range of(int64_t thread, int64_t team, range columns) const {
    const int64_t begin = columns.first + (thread == 0 ? 0 : first + (thread - 1) * other);
    if (thread == team - 1) return {begin, columns.last};
    return {begin, begin + (thread == 0 ? first : other)};
  }
};

/// Thread 0 gives up `relief` columns of its even share for the panel of jb:
///   800 over 4, relief 8, jb 32 -> 192 202 202 204
constexpr lookahead_shares share_columns(int64_t columns, int64_t jb, int64_t relief, int64_t team) {
  if (team == 1) return {columns, 0, true};
  const int64_t even = columns / team;
  const int64_t first = even >= jb ? std::max(even - relief, jb) : even;
  return {first, (columns - first) / (team - 1), even >= jb};
}

/// The same in whole fours, for double precision:  -> 192 200 200 208
constexpr lookahead_shares share_columns_in_fours(int64_t columns, int64_t jb, int64_t relief, int64_t team) {
  constexpr int64_t narrow_panel = 8;  // always factored by thread 0
  const auto fours = [](int64_t count) { return count / 4 * 4; };
  if (team == 1) return {columns, 0, true};
  const int64_t even = fours(columns / team);
  if (columns <= jb || (even < jb && jb > narrow_panel)) return {even, even, false};
  const int64_t first = std::max(fours(std::max<int64_t>(even - relief, 0)), jb);
  return {first, fours((columns - first) / (team - 1)), true};
}

}  // namespace orvo
