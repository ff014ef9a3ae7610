// The entries of a Cholesky factor, counted by row subtrees: row r of L holds the nodes on the paths of the elimination
// tree from the entries of row r of the matrix up to r. Threads take chunks of rows and count the columns each for
// itself.
#pragma once

#include <algorithm>
#include <atomic>

#include "core/serv/work_buffer.hpp"
#include "services/split.hpp"
#include "services/team.hpp"

namespace orvo::pds {

/// Each thread keeps counts of its own, and all together stay within 512 MB.
constexpr int64_t counting_team(int64_t n, int64_t budget, int64_t bytes_a_row = 8) {
  constexpr int64_t most_bytes = 512'000'000, most_threads = 16;
  while (budget > 1 && bytes_a_row * n * budget > most_bytes) budget /= 2;
  return std::min(budget, most_threads);
}

/// The contents of all arrays count from Base.
template <class I, int Base = 1>
struct permuted_pattern {
  int64_t n;
  const I* row_ptr;
  const I* col_idx;
  const I* perm;
  const I* iperm;
  const I* parent;
};

/// Adds 1 to the count of column k for each entry (r, k) of L left of the diagonal, and returns their number. `mark`
/// holds the last row that visited each node, at first 0.
template <class I, int Base>
I count_row(const permuted_pattern<I, Base>& a, I r, I* mark, I* counts) {
  const I old = a.perm[r - Base] - Base;
  I found = 0;
  for (int64_t p = a.row_ptr[old] - Base; p < a.row_ptr[old + 1] - Base; ++p) {
    for (I k = a.iperm[a.col_idx[p] - Base]; k < r && mark[k - Base] != r; k = a.parent[k - Base]) {
      mark[k - Base] = r;
      ++counts[k - Base];
      ++found;
    }
  }
  return found;
}

/// A team and its work arrays; false without memory
template <class I>
class row_counter {
 public:
  row_counter(int64_t n, int64_t most_threads)
      : threads(std::clamp<int64_t>(ceil_div(n, chunk), 1, most_threads)), counts_(threads * n), marks_(threads * n) {}
  explicit operator bool() const { return counts_ && marks_; }

  /// Counts the rows r for which takes(r) holds: their entries left of the diagonal into rowcount, unless that is null;
  /// all their entries are added to colcount, and their number is returned.
  template <int Base, class Takes>
  int64_t count(const permuted_pattern<I, Base>& a, std::type_identity_t<I>* rowcount, I* colcount,
                Takes&& takes) const {
    const int64_t n = a.n;
    std::atomic<int64_t> next{0}, sum{0};
    run_team(threads, [&](int64_t t, int64_t team) {
      I* const own_counts = &counts_[t * n];
      I* const mark = &marks_[t * n];
      std::fill_n(own_counts, n, 0);
      std::fill_n(mark, n, 0);
      int64_t own_sum = 0;
      for (int64_t first = next.fetch_add(chunk); first < n; first = next.fetch_add(chunk)) {
        // From the last row on: those are the longest.
        for (int64_t i = n - 1 - first; i >= std::max<int64_t>(n - first - chunk, 0); --i) {
          if (!takes(i + Base)) continue;
          const I found = count_row(a, static_cast<I>(i + Base), mark, own_counts);
          if (rowcount) rowcount[i] = found;
          ++own_counts[i];
          own_sum += found + 1;
        }
      }
      sum += own_sum;
      team_barrier(team);

      const range mine = split_even(n, team, t);
      for (int64_t other = 0; other < team; ++other)
        for (int64_t k = mine.first; k < mine.last; ++k) colcount[k] += counts_[other * n + k];
    });
    return sum;
  }

  int64_t threads;

 private:
  static constexpr int64_t chunk = 100;
  work_buffer<I> counts_, marks_;
};

}  // namespace orvo::pds
