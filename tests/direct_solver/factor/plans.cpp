// The tables and plans around the factorization, and the solver's thread queries.
#include <gtest/gtest.h>

#include <vector>

#include "core/direct_solver/ready_queue.hpp"
#include "direct_solver/factor/tree_plan.hpp"
#include "orvo/pds.h"
#include "tests/support/settings.hpp"

using namespace orvo;
using namespace orvo::pds;
using numbers = std::vector<int32_t>;

// The expected team is the given one rounded down to a multiple of the first number times the
// third: 163 becomes 160 with 4 and 2, and 79 becomes 72. A single worker gets one leaf, even if
// two are asked for.
TEST(TreePlan, Teams) {
  const struct {
    int64_t budget, team, leaves;
    tree_team expected;
  } cases[] = {{1, 1, 1, {1, 1, 1}},
               {1, 1, 2, {1, 1, 1}},
               {3, 3, 2, {1, 2, 2}},
               {79, 79, 2, {1, 78, 2}},
               {80, 80, 2, {2, 80, 2}},
               {100, 100, 2, {2, 100, 2}},
               {159, 159, 1, {2, 158, 1}},
               {163, 163, 2, {4, 160, 2}},
               // Short teams never have more workers than the budget's lanes allow work space for.
               {160, 79, 2, {4, 72, 2}},
               {160, 7, 2, {1, 6, 2}},
               {160, 1, 2, {1, 1, 1}}};
  for (const auto& c : cases)
    EXPECT_EQ(plan_tree_team(c.budget, c.team, c.leaves), c.expected) << c.budget << " " << c.team;
}

// Bounds are pairs of first and last panel, and a pair such as 2, 1 is empty. In the second case
// five subtrees become two leaves, 6-9 and 1-5; the pair above them, 10-12, is repeated in the
// last place.
TEST(TreePlan, Fold) {
  const auto folded = [](const numbers& bounds, int64_t subtrees) {
    const folded_tree<int32_t> tree = fold_subtrees(bounds.data(), subtrees);
    return numbers(tree.pairs.begin(), tree.pairs.begin() + 4 * tree.leaves);
  };
  EXPECT_EQ(folded({1, 4, 5, 5}, 1), (numbers{1, 4, 5, 5}));
  EXPECT_EQ(folded({1, 2, 3, 5, 2, 1, 6, 6, 7, 9, 10, 12}, 5), (numbers{6, 9, 1, 5, 10, 12, 10, 12}));
  EXPECT_EQ(folded({2, 1, 2, 1, 1, 3, 2, 1, 4, 4}, 4), (numbers{1, 3, 2, 1, 4, 4, 4, 4}));
  EXPECT_EQ(folded({0, 3, 4, 5, 6, 7, 8, 8}, 3), (numbers{4, 7, 2, 1, 8, 8, 8, 8}));
}

// Leaves come first, with a negative sign. In the range from 3 up to but not including 6, panel 3
// counts as a leaf, since its children 1 and 2 lie outside.
TEST(ReadyQueue, LeavesFirstAndOnlyTheRangeCounts) {
  const numbers parent = {3, 3, 5, 5, 0};
  const auto queue_of = [&](range panels) {
    numbers queue(5, 0);
    // The 99s show that the function resets the counts of children itself.
    std::vector<int64_t> children(5, 99);
    fill_ready_queue(panels, parent.data(), queue.data(), children.data());
    return queue;
  };
  EXPECT_EQ(queue_of({1, 6}), (numbers{-1, -2, -4, 3, 5}));
  EXPECT_EQ(queue_of({1, 3}), (numbers{-1, -2, 0, 0, 0}));
  EXPECT_EQ(queue_of({3, 6}), (numbers{0, 0, -3, -4, 5}));
}

TEST(PanelMap, SeparatorsAreCutByTheirEntries) {
  // Four leaves, the third empty; the separators 4 and 5-6 below the root 7-10, whose first panel is the heaviest.
  const numbers tree = {1, 1, 2, 2, 2, 1, 3, 3, 4, 10, 7, 10, 4, 4, 5, 6};
  const numbers first_col = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
  // The differences are the entries of the panels. Those of the root have 6, 3, 2 and 1, so a
  // quarter is 3: panel 7 stands alone, then 8, then 9 and 10 together.
  const std::vector<int64_t> col_start = {1, 2, 3, 4, 5, 8, 11, 17, 20, 22, 23};
  numbers map(panel_bounds_length(4));
  orvo_pds_new_pdist_calc(tree.data(), 4, first_col.data(), col_start.data(), map.data());
  // Each group belongs to one leaf: its own panels, then its part of the separator and of the
  // root. Separator 4 is a single panel, so one of its two leaves gets the empty pair 2, 1.
  EXPECT_EQ(map, (numbers{3, 3, 5, 5, 7, 7, /**/ 2, 1, 6, 6, 2, 1, /**/ 2, 2, 2, 1, 8, 8, /**/ 1, 1, 4, 4, 9, 10}));
  EXPECT_EQ(orvo_pds_get_ddist_bounds(tree.data(), 4, 2, 1), (range{4, 5}));
}

TEST(ThreadQueries, GiveTheSolversBudget) {
  const test::with_threads all(8);
  orvo_serv_domain_set_num_threads(3, ORVO_DOMAIN_ZOVUVOD);
  for (const auto query : {orvo_pds_get_proc_zovuvod, orvo_pds_get_proc_zovuvod_omp_kvx}) {
    int64_t threads = -1;
    query(&threads);
    EXPECT_EQ(threads, 3);
  }
  for (const auto query : {orvo_pds_lp64_get_proc_zovuvod, orvo_pds_lp64_get_proc_zovuvod_omp_kvx}) {
    // The second number must stay -1: a query that wrote 64 bits would overwrite it.
    numbers threads = {-1, -1};
    query(threads.data());
    EXPECT_EQ(threads, (numbers{3, -1}));
  }
  EXPECT_EQ(orvo_pds_get_dynamic_zovuvod(), 0);
  orvo_serv_set_dynamic(1);
  EXPECT_EQ(orvo_pds_get_dynamic_zovuvod(), 1);
  EXPECT_EQ(orvo_pds_lp64_get_dynamic_zovuvod(), 1);

  const int32_t cores = orvo_serv_get_ncorespercpu() * orvo_serv_get_ncpus();
  EXPECT_EQ(orvo_pds_zovuvod_max_threads(), cores);
  EXPECT_EQ(orvo_pds_lp64_zovuvod_max_threads(), cores);
}
