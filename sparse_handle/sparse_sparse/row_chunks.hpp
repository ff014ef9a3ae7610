// How the rows of a sparse product are dealt out for its fill: pure functions.
#pragma once

#include <algorithm>

#include "core/types.hpp"

namespace orvo::handles {

inline constexpr int64_t chunks_a_thread = 4;

/// Long rows are dealt out in chunks of about equally many entries; of short ones each thread takes an equal number.
constexpr bool fills_in_chunks(int64_t rows, int64_t entries) {
  constexpr int64_t long_row = 150;
  return rows > 0 && entries / rows > long_row;
}

/// Writes chunks + 1 borders. A chunk ends before the first row that starts beyond its share of the entries, and a row
/// ends at most one chunk:      starts 0 1 100 101 102, 4 chunks of 26   ->   0 2 3 4 4
template <class I>
void row_chunks(int64_t rows, const I* start, int64_t chunks, I* border) {
  const int64_t share = ceil_div(start[rows] - start[0], chunks);
  border[0] = 0;
  int64_t next = 1;
  for (int64_t i = 0; i < rows; ++i)
    if (start[i] - start[0] > share * next) border[next++] = static_cast<I>(i);
  std::fill(border + next, border + chunks + 1, static_cast<I>(rows));
}

}  // namespace orvo::handles
