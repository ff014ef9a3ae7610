/*
 * Checks three steps of analysing a symmetric sparse matrix: listing the neighbours of each row,
 * counting the entries of the factor, and mapping the matrix values to their places in it. Small
 * graphs supply the patterns, and the expected answers are worked out independently, by plain
 * elimination or by a search through the lists. Indices handed to the library count from 1, while
 * the graphs and the eliminated columns count from 0, so many lines shift by one.
 */
#include <gtest/gtest.h>

#include <numeric>

#include "direct_solver/symbolic/counts.hpp"
#include "orvo/pds_analysis.h"
#include "tests/support/settings.hpp"
#include "tests/support/solver/graphs.hpp"

namespace orvo::test {
namespace {

using numbers = std::vector<int64_t>;

/// From 1
struct permutation {
  // The two are inverses: perm[k - 1] is the original row at place k, and iperm gives the place of
  // an original row. For example, perm 3, 1, 2 goes with iperm 2, 3, 1.
  numbers perm, iperm;

  permutation(int n, bool shuffled) : perm(n), iperm(n) {
    std::iota(perm.begin(), perm.end(), 1);
    // The generator has its default seed, so a given n gets the same order on every run with the
    // same library.
    if (shuffled) std::shuffle(perm.begin(), perm.end(), std::minstd_rand());
    for (int k = 0; k < n; ++k) iperm[perm[k] - 1] = k + 1;
  }
};

TEST(adjacency, all_three_ways_give_the_graph) {
  for (const graph& g : {graph(1), with_hub(graph(3), 0), random_graph(10, 12), random_graph(300, 700)}) {
    const graph_lists<int64_t> expected(g, 1);
    // The pairs stand for full lists, one triangle with a team, and one triangle sequentially.
    for (const auto& [one_triangle, sequential] : {std::pair<int64_t, int64_t>{0, 0}, {1, 0}, {1, 1}}) {
      const graph_lists<int64_t> a(g, 1, one_triangle ? listed::upper_triangle : listed::with_diagonal);
      const int64_t n = g.size(), threads = 3;
      numbers start(n + 1), index(expected.index.size()), work(2 * n + 2);
      orvo_pds_ladj_mod_zovuvod(&n, nullptr, nullptr, &threads, &sequential, a.start.data(), a.index.data(), nullptr,
                                start.data(), index.data(), work.data(), &one_triangle);
      EXPECT_EQ(start, expected.start);
      EXPECT_EQ(index, expected.index);
    }
  }
}

TEST(counts, agree_with_elimination) {
  // The team must shrink as the first argument grows: 16, then 4, then 1. This is settled at
  // compile time.
  static_assert(pds::counting_team(1'000'000, 64) == 16 && pds::counting_team(10'000'000, 16) == 4 &&
                pds::counting_team(100'000'000, 16) == 1);
  const with_threads team(3);
  for (const graph& g : {graph(1), with_hub(graph(3), 0), random_graph(450, 600)}) {
    const int64_t n = g.size();
    const permutation p(n, n > 3);
    const std::vector<std::set<int>> below = eliminate(g, p.iperm, 1);
    numbers parent(n), expected_rows(n), expected_columns(n);
    constexpr int64_t before = 10;  // the columns' counts are added to
    for (int k = 0; k < n; ++k) {
      // The parent of a column is its first row below the diagonal, moved to count from 1. A
      // column with nothing below is a root and gets 0.
      parent[k] = below[k].empty() ? 0 : *below[k].begin() + 1;
      // Columns count their diagonal entry, hence the extra 1. Rows below don't, which is why the
      // total adds n to their sum.
      expected_columns[k] = before + below[k].size() + 1;
      for (const int row : below[k]) ++expected_rows[row];
    }

    const graph_lists<int64_t> a(g, 1, listed::with_diagonal);
    numbers rows(n), columns;
    int64_t total = 0, status = -1;
    with_failing_allocations(
        [&] {
          // The call adds to the columns, so each run needs the starting value again, or counts of
          // an earlier run would remain in the sum.
          columns.assign(n, before);
          orvo_pds_lnnt_zovuvod(&n, a.start.data(), a.index.data(), p.perm.data(), p.iperm.data(), parent.data(),
                                &total, rows.data(), columns.data(), nullptr, &status);
        },
        [&](int64_t failed) { EXPECT_EQ(status, orvo_core_seam.allocations > failed ? 1 : 0); });
    EXPECT_EQ(rows, expected_rows);
    EXPECT_EQ(columns, expected_columns);
    EXPECT_EQ(total, std::accumulate(rows.begin(), rows.end(), n));
  }
}

/// The map into a factor that is one dense supernode
struct dense_map {
  numbers full_ptr, full_idx, full_src, start, source, target, row;

  dense_map(const graph_lists<int64_t>& a, const permutation& p) {
    // The ends 1 and n + 1 make columns 1 to n a single supernode.
    const int64_t n = p.perm.size(), entries = a.index.size(), one = 1, ends[] = {1, n + 1};
    full_ptr = start = numbers(n + 1);
    // Mirroring one triangle doubles its entries except the n diagonal ones: 4 entries with n = 3
    // give 5.
    full_idx = full_src = numbers(2 * entries - n);
    source = target = row = numbers(entries);
    numbers work_a(n), work_b(n);
    orvo_pds_invs_perm_mod_zovuvod(&n, a.start.data(), a.index.data(), p.perm.data(), p.iperm.data(), &one, ends,
                                   nullptr, ends, permutation(n, false).perm.data(), &one, source.data(),
                                   full_ptr.data(), full_idx.data(), full_src.data(), work_a.data(), work_b.data(),
                                   nullptr, start.data(), target.data(), row.data(), &one);
  }
};

TEST(value_map, of_a_small_matrix) {
  graph g(3);
  g.join(0, 2);
  const dense_map map({g, 1, listed::upper_triangle}, {3, false});
  // The triangle holds (1,1), (1,3), (2,2) and (3,3) as entries 1 to 4. Entry 2 shows up in rows 1
  // and 3 of the full pattern, negative in row 1, where the row's original number is below the
  // column's. Its target is place 3 of the dense 3 by 3 block, with the same sign.
  EXPECT_EQ(map.full_ptr, (numbers{1, 3, 4, 6}));
  EXPECT_EQ(map.full_idx, (numbers{1, 3, 2, 1, 3}));
  EXPECT_EQ(map.full_src, (numbers{1, -2, 3, 2, 4}));
  EXPECT_EQ(map.start, (numbers{1, 3, 4, 5}));
  EXPECT_EQ(map.source, (numbers{1, 2, 3, 4}));
  EXPECT_EQ(map.target, (numbers{1, -3, 5, 9}));
}

TEST(value_map, sorts_the_rows_and_places_every_entry_under_a_permutation) {
  const int n = 60;
  const graph g = with_hub(random_graph(n, 150), 17);
  const graph_lists<int64_t> a(g, 1, listed::upper_triangle);
  const permutation p(n, true);
  const dense_map map(a, p);
  // Only the upper triangle is stored, so the smaller index is the row. The search runs on to the
  // end of the whole list, so u and w must be equal or neighbours; otherwise it could hit a later
  // row.
  const auto position_of = [&](int64_t u, int64_t w) {
    const auto [row, column] = std::minmax(u, w);
    return std::find(a.index.begin() + a.start[row - 1] - 1, a.index.end(), column) - a.index.begin() + 1;
  };

  int64_t at = 0, mapped = 0;
  for (int64_t k = 1; k <= n; ++k) {
    ASSERT_EQ(map.full_ptr[k - 1], at + 1);
    ASSERT_EQ(map.start[k - 1], mapped + 1);
    for (int64_t j = 1; j <= n; ++j) {
      const int64_t u = p.perm[k - 1], w = p.perm[j - 1], sign = u < w ? -1 : 1;
      if (u != w && !g.neighbours[u - 1].contains(w - 1)) continue;
      ASSERT_EQ(map.full_idx[at], j);
      ASSERT_EQ(map.full_src[at++], sign * position_of(u, w));
      // The full pattern has both halves, but the map into the factor has only places from the
      // diagonal on, so the two counters advance separately.
      if (j < k) continue;
      ASSERT_EQ(map.source[mapped], position_of(u, w));
      ASSERT_EQ(map.row[mapped], w);
      // The factor is numbered by permuted places, n to a column: k = 2 and j = 5 with n = 60 give
      // 65. The sign still follows the original numbers.
      ASSERT_EQ(map.target[mapped++], sign * ((k - 1) * n + j));
    }
  }
}

}  // namespace
}  // namespace orvo::test
