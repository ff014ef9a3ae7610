// How the ranks share a product: the rows of one vector, or else the columns.
#pragma once

#include <algorithm>

#include "core/range.hpp"

namespace orvo::cluster {

/// bounds[0 .. ranks]: blocks of rows with about equal entries. If these run out, the last ranks get one row each.
///   4 ranks; five rows of 4 entries, five of 1 -> 0 2 4 7 10;    two rows of 10, eight of none -> 0 0 1 9 10
template <class I>
void product_row_bounds(const I* starts, int64_t n, int64_t ranks, int64_t* bounds) {
  const int64_t target = (starts[n] - starts[0]) / ranks;
  int64_t found = 0;
  bounds[0] = 0;
  for (int64_t row = 1; row <= n && found < ranks - 1; ++row)
    if (starts[row] - starts[bounds[found]] >= target) bounds[++found] = row;
  const int64_t missing = ranks - 1 - found;
  for (int64_t r = 1; r <= ranks; ++r) {
    const int64_t bound = r <= found ? bounds[r] - missing : n - (ranks - r);
    bounds[r] = std::clamp(bound, bounds[r - 1], n);
  }
}

/// A rank's columns: its run, and perhaps one of those that are left over. Rank 0 keeps its own where they are.
///   10 over 4 -> 0 1;  2 3 8;  4 5 9;  6 7          3 over 4 -> 0;  1;  2;  none
struct column_share {
  range run, extra;
  int64_t size() const { return run.size() + extra.size(); }
};
constexpr column_share product_columns(int64_t columns, int64_t ranks, int64_t rank) {
  const int64_t each = columns / ranks, left = columns % ranks;
  if (each == 0) return {rank < columns ? range{rank, rank + 1} : range{0, 0}, {0, 0}};
  const int64_t extra = ranks * each + rank - 1;
  return {{rank * each, (rank + 1) * each}, 1 <= rank && rank <= left ? range{extra, extra + 1} : range{0, 0}};
}

}  // namespace orvo::cluster
