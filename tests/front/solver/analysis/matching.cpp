/*
 * Holds the matching and the scaling to answers found by other means. Small random graphs have
 * their cheapest assignment found by trying all permutations, and cheapest_matching must agree in
 * status, cost and duals. For the scaling, matrix_of wraps a generated pattern without values, so
 * set_values has to come before follow_values or match_and_scale.
 */
#include "front/solver/analysis/matching.hpp"

#include <gtest/gtest.h>

#include <numeric>
#include <random>

#include "front/solver/analysis/scaling.hpp"
#include "tests/support/solver/graphs.hpp"

namespace orvo::test {
namespace {

using namespace solver;
// Real costs stay below 999 / 7 - 5, about 138, so seven of them never come near no_edge / 2. A
// least sum above that means every permutation needs a missing edge.
constexpr double no_edge = 1e9;

TEST(matching, is_the_cheapest_of_all_permutations) {
  std::minstd_rand random;
  int singular = 0;
  for (int trial = 0; trial < 700; ++trial) {
    const int n = 1 + trial % 7, distinct_costs = trial % 2 == 0 ? 3 : 1000;
    std::vector<double> dense(n * n, no_edge);
    cost_graph<int32_t> graph{{0}, {}};
    for (int k = 0; k < n * n; ++k) {
      if (random() % 5 < 3) {
        dense[k] = static_cast<double>(random() % distinct_costs) / 7 - 5;
        // Entry k is row k / n and column k % n: for n = 3, entry 5 is row 1, column 2. The edge
        // keeps the column, and start closes a row after its last column.
        graph.edges.push_back({dense[k], k % n, k});
      }
      if (k % n == n - 1) graph.start.push_back(static_cast<int32_t>(graph.edges.size()));
    }
    const auto cost_of = [&](const auto& row_of_column) {
      double sum = 0;
      for (int j = 0; j < n; ++j) sum += dense[row_of_column[j] * n + j];
      return sum;
    };
    std::vector<int> rows(n);
    std::iota(rows.begin(), rows.end(), 0);
    double least = cost_of(rows);
    while (std::ranges::next_permutation(rows).found) least = std::min(least, cost_of(rows));

    matching<int32_t> found;
    const orvo_solver_status status = status_of([&] { found = cheapest_matching(graph); });
    ASSERT_EQ(status, least > no_edge / 2 ? ORVO_SOLVER_SINGULAR : ORVO_SOLVER_OK) << trial;
    if (status != ORVO_SOLVER_OK) {
      ++singular;
      continue;
    }
    ASSERT_TRUE(is_permutation_from(found.row_of_column, 0));
    ASSERT_NEAR(cost_of(found.row_of_column), least, 1e-9) << trial;
    for (int k = 0; k < n * n; ++k) {
      // The duals bound the cost of any permutation from below, as long as no slack is negative.
      // Zero slack on the matched edges makes that bound tight, which proves the matching
      // cheapest.
      const double slack = dense[k] - found.row_dual[k / n] - found.column_dual[k % n];
      ASSERT_GT(slack, -1e-9);
      ASSERT_TRUE(slack < 1e-9 || found.row_of_column[k % n] != k / n);
    }
  }
  EXPECT_GT(singular, 50);
}

checked_matrix<double, int32_t> matrix_of(const graph_lists<int32_t>& lists, orvo_solver_kind kind) {
  orvo_solver_matrix a{};
  a.kind = kind;
  a.n = std::ssize(lists.start) - 1;
  a.row_start = lists.start.data();
  a.columns = lists.index.data();
  return {a, 0};
}

TEST(scaling, follows_the_values_when_they_drift) {
  for (const orvo_solver_kind kind : {ORVO_SOLVER_GENERAL, ORVO_SOLVER_HERMITIAN}) {
    const graph_lists<int32_t> lists(random_graph(200, 500), 0,
                                     is_one_triangle(kind) ? listed::upper_triangle : listed::with_diagonal);
    checked_matrix<double, int32_t> a = matrix_of(lists, kind);
    std::minstd_rand random;
    std::vector<double> values(lists.index.size());
    scaling<double> scales;
    scales.wanted = true;
    for (int round = 0; round < 2; ++round) {
      for (double& value : values) value = std::pow(10.0, static_cast<double>(random() % 1200) / 100 - 6);
      a.set_values(values.data());
      const double largest = follow_values(a, scales);
      EXPECT_TRUE(0.5 <= largest && largest <= 2) << largest;
    }

    const array<double> before = scales.scale;
    for (double& value : values) value *= 1000;
    a.set_values(values.data());
    // The largest scaled entry was at least 0.5, so a common factor of 1000 takes it to at least
    // 500 if the scales are left alone.
    EXPECT_GE(follow_values(a, scales), 500);
    EXPECT_EQ(scales.scale, before);
  }
}

TEST(scaling, is_given_up_where_it_would_overflow) {
  graph_lists<int32_t> lists(grid_graph(2000, 1), 0, listed::upper_triangle);
  std::vector<double> values(lists.index.size());
  // Along the chain a 1 on the diagonal is followed by a -4 beside it, so each column scale would
  // have to be at most a quarter of the one before. After 2000 rows that is 4^-1999, far below the
  // range of double.
  for (size_t p = 0; p < values.size(); ++p) values[p] = p % 2 == 0 ? 1 : -4;
  checked_matrix<double, int32_t> a = matrix_of(lists, ORVO_SOLVER_GENERAL);
  a.set_values(values.data());
  scaling<double> scales;
  match_and_scale(a, scales);
  EXPECT_EQ(scales.scale, array<double>(4000, 1));
}

}  // namespace
}  // namespace orvo::test
