// The entries of a Cholesky factor, counted by row subtrees: row r of L holds the nodes on the paths of the elimination
// tree from the entries of row r of the matrix up to r. The arrays' contents count from 1.
#pragma once

#include <algorithm>
#include <cstdint>

namespace orvo::pds {

/// Each thread keeps n counts of its own, and all together stay within 512 MB.
constexpr int64_t counting_team(int64_t n, int64_t budget) {
  constexpr int64_t most_bytes = 512'000'000, most_threads = 16;
  while (budget > 1 && 8 * n * budget > most_bytes) budget /= 2;
  return std::min(budget, most_threads);
}

template <class I>
struct permuted_pattern {
  int64_t n;
  const I* row_ptr;
  const I* col_idx;
  const I* perm;
  const I* iperm;
  const I* parent;
};

/// Adds 1 to counts[k - 1] for each entry (r, k) of L left of the diagonal, and returns their number. `mark` holds the
/// last row that visited each node, at first 0.
template <class I>
I count_row(const permuted_pattern<I>& a, I r, I* mark, I* counts) {
  const I old = a.perm[r - 1];
  I found = 0;
  for (int64_t p = a.row_ptr[old - 1] - 1; p < a.row_ptr[old] - 1; ++p) {
    for (I k = a.iperm[a.col_idx[p] - 1]; k < r && mark[k - 1] != r; k = a.parent[k - 1]) {
      mark[k - 1] = r;
      ++counts[k - 1];
      ++found;
    }
  }
  return found;
}

}  // namespace orvo::pds
