// The structure that the analysis gives. That its entry lists are right shows in the tests of the factor.
#include "front/solver/analysis/analysis.hpp"

#include <gtest/gtest.h>

#include "core/direct_solver/panel_map.hpp"
#include "front/solver/analysis/graph.hpp"
#include "front/solver/analysis/supernodes.hpp"
#include "tests/support/settings.hpp"
#include "tests/support/solver/graphs.hpp"

namespace orvo::test {
namespace {

using namespace solver;
using I = int32_t;

// The member a points into lists and values, so a problem must outlive each use of a, and a copy
// would still refer to the arrays of its source.
struct problem {
  graph_lists<I> lists;
  std::vector<double> values;
  orvo_solver_matrix a{};

  problem(const graph& g, orvo_solver_kind kind, int block_size = 1)
      : lists(g, 1, is_one_triangle(kind) ? listed::upper_triangle : listed::with_diagonal),
        values(lists.index.size() * block_size * block_size) {
    std::minstd_rand random;
    for (double& value : values) value = 1 + static_cast<double>(random() % 1000);
    a = {kind,
         ORVO_SOLVER_DOUBLE,
         ORVO_SOLVER_INT32,
         g.size(),
         lists.start.data(),
         lists.index.data(),
         values.data(),
         1,
         block_size,
         0};
  }

  /// By value_of(row, column), from 0
  template <class Values>
  void set_values(Values&& value_of) {
    // This sets one value per entry, so it fits only a block size of 1.
    for (int i = 0; i < a.n; ++i)
      for (I p = lists.start[i] - 1; p < lists.start[i + 1] - 1; ++p) values[p] = value_of(i, lists.index[p] - 1);
  }

  analysis<I> analysed(const analysis_parameters<I>& parameters, int merge_percent = 0) const {
    scaling<double> scales;
    return analyse(checked_matrix<double, I>(a, merge_percent), parameters, scales);
  }
  orvo_solver_status status(const analysis_parameters<I>& parameters = {}, int merge_percent = 0) const {
    return status_of([&] { analysed(parameters, merge_percent); });
  }
};

// s counts from 1, and so do the offsets in super_rows_start, hence the pointer to one before the
// data.
std::vector<I> rows_of(const analysis<I>& plan, int64_t s) {
  const I* const rows = plan.super_rows.data() - 1;
  return {rows + plan.super_rows_start[s - 1], rows + plan.super_rows_start[s]};
}

/// The lists hold all fill, and a source's rows are all in its target.
void expect_lists(const graph& g, const analysis<I>& plan) {
  // The entries serve as indices next, so a broken permutation must stop here. A failed ASSERT
  // leaves only this function, and the caller goes on.
  ASSERT_TRUE(is_permutation_from(plan.col_global_index, 1));
  std::vector<I> place_of(g.size());
  for (I c = 0; c < g.size(); ++c) place_of[plan.col_global_index[c] - 1] = c;
  // Column j gets row perm_q[j] and thus the entries of that row, whose former diagonal entry now
  // lies beside the diagonal. If perm_q starts with 2, 1, vertex 0 is joined to 1 and to the
  // neighbours of 1. An empty perm_q moves nothing.
  graph matched(g.size());
  for (I j = 0; j < g.size(); ++j) {
    const I row = plan.perm_q.empty() ? j : plan.perm_q[j] - 1;
    matched.join(j, row);
    for (const int column : g.neighbours[row]) matched.join(j, column);
  }
  const std::vector<std::set<int>> below = eliminate(matched, place_of);

  // Sources are gathered under their target. Targets have higher numbers than s, so updates[s] is
  // complete when its turn comes.
  std::vector<std::vector<std::pair<I, I>>> updates(plan.num_supernodes + 1);
  for (I s = 1; s <= plan.num_supernodes; ++s) {
    const std::vector<I> rows = rows_of(plan, s);
    ASSERT_EQ(std::ranges::adjacent_find(rows, std::greater_equal{}), rows.end());
    for (I c = plan.super_first_col[s - 1]; c < plan.super_first_col[s]; ++c) {
      ASSERT_EQ(rows[c - plan.super_first_col[s - 1]], c);
      ASSERT_EQ(plan.col_super[c - 1], s);
      // Only containment is asked for, so a supernode may have rows that the fill doesn't need.
      // The search relies on the strictly rising rows checked above.
      for (const int row : below[c - 1]) ASSERT_TRUE(std::ranges::binary_search(rows, row + 1));
    }
    I parent = 0;
    // Each change of supernode between neighbouring rows starts a new target, and the length
    // counts from there to the end. Rows 4 5 9 12, with 4 and 5 in s and 9 and 12 in two others,
    // give lengths 2 and 1. The first target is the parent, which stays 0 if there is none.
    for (auto row = rows.begin() + 1; row < rows.end(); ++row) {
      const I target = plan.col_super[*row - 1];
      if (target == plan.col_super[row[-1] - 1]) continue;
      ASSERT_TRUE(std::ranges::includes(rows_of(plan, target), std::span(row, rows.end())));
      updates[target].emplace_back(s, rows.end() - row);
      if (parent == 0) parent = target;
    }
    ASSERT_EQ(plan.super_parent[s - 1], parent);
    std::vector<std::pair<I, I>> got;
    for (int64_t k = plan.update_start[s - 1]; k < plan.update_start[s]; ++k)
      got.emplace_back(plan.update_super[k], plan.update_len[k]);
    ASSERT_EQ(got, updates[s]);
  }
}

/// The queue has children before parents; the table has every panel once, and its parent in or above its domain.
void expect_schedules(const analysis<I>& plan) {
  ASSERT_TRUE(is_permutation_from(plan.super_order, 1));
  std::vector<bool> taken(plan.num_supernodes + 1);
  // A root has parent 0, and taken[0] stays false, so a root passes at any time.
  for (const I s : plan.super_order) {
    ASSERT_FALSE(taken[plan.super_parent[s - 1]]);
    taken[s] = true;
  }

  const int64_t leaves = plan.dist_threads;
  std::set<int64_t> seen;
  // Each member walks from the top level down to level 0, while above gathers the panels met so
  // far. Upper domains can come up for several members, and the set seen counts their panels once.
  for (int64_t member = 0; member < leaves; ++member) {
    std::set<int64_t> above{0};
    for (int64_t level = pds::level_count(leaves) - 1; level >= 0; --level) {
      const range panels = pds::orvo_pds_get_ddist_bounds(plan.snode_range.data(), leaves, member, level);
      // Going down from the last panel puts a parent into above before its children in the same
      // domain.
      for (int64_t s = panels.last - 1; s >= panels.first; --s) {
        ASSERT_TRUE(above.contains(plan.super_parent[s - 1]));
        ASSERT_TRUE(leaves == 1 || pds::load_pair(plan.snode_range.data(), leaves).holds(s) == (level > 0));
        above.insert(s);
        seen.insert(s);
      }
    }
  }
  EXPECT_EQ(std::ssize(seen), plan.num_supernodes);
}

TEST(analysis, gives_a_closed_structure_for_any_graph) {
  const graph graphs[] = {grid_graph(11, 11, 8),
                          random_graph(500, 800),
                          with_hub(grid_graph(200, 2), 3),
                          side_by_side(grid_graph(20, 20), grid_graph(2, 2), 60),
                          graph(300),
                          grid_graph(1, 1, 1, 50),
                          grid_graph(2, 1),
                          graph(1)};
  for (const graph& g : graphs) {
    for (const orvo_solver_kind kind : {ORVO_SOLVER_POSITIVE_DEFINITE, ORVO_SOLVER_HERMITIAN, ORVO_SOLVER_GENERAL}) {
      SCOPED_TRACE(testing::Message() << g.size() << " vertices, kind " << kind);
      analysis_parameters<I> parameters;
      parameters.threads = kind == ORVO_SOLVER_GENERAL ? 1 : 4 + kind * 2;
      parameters.panels.width = 16;
      const analysis<I> plan = problem(g, kind).analysed(parameters);
      expect_lists(g, plan);
      expect_schedules(plan);
      EXPECT_LE(plan.widest_panel, 16);
    }
  }
}

TEST(analysis, ends_with_the_last_rows_in_panels_of_their_own) {
  const graph g = grid_graph(25, 25);
  // The rows count from 0 and aren't sorted. The grid has 625, so these must end up in places 620
  // to 624 in just this order.
  const std::vector<int64_t> some{600, 3, 77, 4, 310}, all{2, 0, 1};
  for (const bool dense : {false, true}) {
    analysis_parameters<I> parameters;
    parameters.threads = dense ? 4 : 1;
    parameters.last_rows = some;
    parameters.dense_last_rows = dense;
    const analysis<I> plan = problem(g, ORVO_SOLVER_HERMITIAN).analysed(parameters);
    expect_lists(g, plan);
    expect_schedules(plan);
    for (int k = 0; k < 5; ++k) EXPECT_EQ(plan.col_global_index[620 + k], some[k] + 1);
    EXPECT_EQ(plan.super_first_col[plan.col_super[620] - 1], 621);

    parameters.last_rows = all;
    // Without edges, three separate columns need one value each, while a dense end is one block of
    // 3 x 3.
    EXPECT_EQ(problem(graph(3), ORVO_SOLVER_GENERAL).analysed(parameters).l_size, dense ? 9 : 3);
  }
}

TEST(analysis, takes_its_column_counts_from_the_caller) {
  const graph g = grid_graph(15, 15);
  analysis_parameters<I> parameters;
  const analysis<I> own = problem(g, ORVO_SOLVER_POSITIVE_DEFINITE).analysed(parameters);
  int calls = 0;
  // inverse gives each vertex its place, from 1. A count is the number of rows below plus one for
  // the diagonal, added to what counts holds already. Right counts must lead to the same supernode
  // rows as the analysis finds by itself.
  parameters.count_columns = [&](const compressed_rows<I>&, const I*, const I* inverse, const I*, I* counts) {
    ++calls;
    std::vector<I> place_of(inverse, inverse + g.size());
    for (I& place : place_of) --place;
    for (const std::set<int>& below : eliminate(g, place_of)) *counts++ += static_cast<I>(below.size() + 1);
  };
  EXPECT_EQ(problem(g, ORVO_SOLVER_POSITIVE_DEFINITE).analysed(parameters).super_rows, own.super_rows);
  EXPECT_EQ(calls, 1);
}

TEST(analysis, scales_a_symmetric_pattern_only_where_it_may) {
  const problem p(grid_graph(5, 5), ORVO_SOLVER_SYMMETRIC_PATTERN);
  const checked_matrix<double, I> a(p.a, 0);
  for (const bool allowed : {true, false}) {
    analysis_parameters<I> parameters;
    parameters.scale_symmetric_pattern = allowed;
    scaling<double> scales;
    EXPECT_TRUE(std::ranges::is_sorted(analyse(a, parameters, scales).perm_q));
    follow_values(a, scales);
    // 50 is two factors for each of the 25 vertices. Where scaling isn't allowed, follow_values
    // must leave the scales empty.
    EXPECT_EQ(scales.scale.size(), allowed ? 50u : 0u);
  }
}

TEST(analysis, keeps_columns_without_a_pivot_in_one_panel_with_their_partners) {
  // A chain of pairs or triangles without a diagonal, whose links are weak
  for (const orvo_solver_kind kind : {ORVO_SOLVER_HERMITIAN, ORVO_SOLVER_GENERAL}) {
    for (const int size : {2, 3}) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", groups of " << size);
      graph g(600);
      for (int i = 0; i + 1 < 600; ++i) g.join(i, i + 1);
      for (int i = 0; i < 600; i += size) g.join(i, i + size - 1);
      problem p(g, kind);
      p.set_values([=](int i, int j) { return i == j ? 0 : i / size == j / size ? 1 : 0.001; });
      analysis_parameters<I> parameters;
      // A panel has room for one group and one more column, so cuts made by width alone would
      // split groups.
      parameters.panels.width = size + 1;
      const analysis<I> plan = p.analysed(parameters);
      const bool rows_move = kind == ORVO_SOLVER_GENERAL && size == 2;  // the two change places instead
      for (int c = 0; c < 600; ++c) {
        if (rows_move) {
          // c ^ 1 swaps 0 with 1, 2 with 3 and so on. That brings a 1 to each diagonal place, so
          // the pairs needn't stay together.
          EXPECT_EQ(plan.perm_q[c] - 1, c ^ 1);
          continue;
        }
        // c - c % size is the first place of a group: for triangles, places 6, 7 and 8 are all
        // compared with 6. Dividing a column's number by size tells which group of the matrix it
        // is from.
        EXPECT_EQ((plan.col_global_index[c] - 1) / size, (plan.col_global_index[c - c % size] - 1) / size);
        EXPECT_EQ(plan.col_super[c], plan.col_super[c - c % size]);
      }
    }
  }
}

TEST(analysis, eliminates_constraints_after_their_variables) {
  // Constraint k is matched to variable k and ties it to others, but every fourth one has no other, and would come
  // first. Of 900 variables most have so few neighbours that they are left out of the dissection.
  constexpr int constraints = 300;
  for (const int variables : {300, 900}) {
    graph g(variables + constraints);
    for (int k = 0; k < constraints; ++k)
      for (int other = 0; other < (k % 4 == 0 ? 1 : 8); ++other) g.join(variables + k, (k + 107 * other) % variables);
    for (const orvo_solver_kind kind : {ORVO_SOLVER_HERMITIAN, ORVO_SOLVER_GENERAL}) {
      SCOPED_TRACE(testing::Message() << variables << " variables, kind " << kind);
      problem p(g, kind);
      // Variables have 1 on the diagonal, constraints 0, and the entry between constraint k and
      // variable k is 10. A constraint only gets a pivot from variables eliminated before it:
      // variable k alone gives 0 - 10 * 10 / 1 = -100.
      p.set_values([=](int i, int j) { return i == j ? i < variables : std::abs(i - j) == variables ? 10 : 1; });
      analysis_parameters<I> parameters;
      parameters.threads = 4;
      const analysis<I> plan = p.analysed(parameters);
      expect_lists(g, plan);
      expect_schedules(plan);
      EXPECT_TRUE(std::ranges::is_sorted(plan.perm_q));
      const array<I> place = inverse_of<I>(plan.col_global_index, 1);
      for (int k = 0; k < constraints; ++k) EXPECT_GT(place[variables + k], place[k]);
    }
  }
}

TEST(analysis, cuts_supernodes_into_equal_panels) {
  const array<I> one{0, 300}, scalars(300, 1);
  EXPECT_EQ(cut_into_panels(one, scalars, {}, {}), (array<I>{0, 100, 200, 300}));
  // 80,000 / 1000 allows 80 columns, so 300 columns take four panels of 75.
  EXPECT_EQ(cut_into_panels(one, scalars, {1000}, {.entries = 80'000}), (array<I>{0, 75, 150, 225, 300}));
  EXPECT_EQ(cut_into_panels(one, scalars, {1000}, {.entries = 1, .least_width = 100}), (array<I>{0, 100, 200, 300}));
  // A column of 200 scalars can't be cut and stands alone, while the two of 5 share a panel.
  EXPECT_EQ(cut_into_panels<I>({0, 3}, {200, 5, 5}, {}, {}), (array<I>{0, 1, 3}));
}

TEST(analysis, refuses_what_is_malformed) {
  const auto status_after = [](auto&& spoil) {
    problem p(grid_graph(3, 1), ORVO_SOLVER_HERMITIAN);  // columns 1 2 | 2 3 | 3
    spoil(p);
    return p.status();
  };
  // The starts are 1 3 5 6 and the columns 1 2 2 3 3. The cases are, in turn, a column beyond n,
  // one below the diagonal, one given twice, a start greater than the next, and a base that the
  // numbers contradict.
  EXPECT_EQ(status_after([](problem& p) { p.lists.index[3] = 4; }), ORVO_SOLVER_BAD_MATRIX);
  EXPECT_EQ(status_after([](problem& p) { p.lists.index[2] = 1; }), ORVO_SOLVER_BAD_MATRIX);
  EXPECT_EQ(status_after([](problem& p) { p.lists.index[1] = 1; }), ORVO_SOLVER_BAD_MATRIX);
  EXPECT_EQ(status_after([](problem& p) { p.lists.start[1] = 99; }), ORVO_SOLVER_BAD_MATRIX);
  EXPECT_EQ(status_after([](problem& p) { p.a.index_base = 0; }), ORVO_SOLVER_BAD_MATRIX);
  EXPECT_EQ(status_after([](problem& p) { p.values[4] = INFINITY; }), ORVO_SOLVER_BAD_MATRIX);
  EXPECT_EQ(status_after([](problem& p) { p.a.columns = nullptr; }), ORVO_SOLVER_BAD_ARGUMENT);
  EXPECT_EQ(status_after([](problem& p) { p.a.n = -1; }), ORVO_SOLVER_BAD_ARGUMENT);
  // The arrays are only long enough for three rows, so this n must be refused before anything is
  // read by it.
  EXPECT_EQ(status_after([](problem& p) { p.a.n = int64_t{1} << 31; }), ORVO_SOLVER_TOO_LARGE);
  EXPECT_EQ(status_after([](problem& p) { p.values[3] = p.values[4] = 0; }), ORVO_SOLVER_SINGULAR);
  EXPECT_EQ(status_after([](problem& p) { p.a.n = 0; }), ORVO_SOLVER_OK);

  // The rows of a path are all alike, and merge into one block of 50,000^2 values.
  EXPECT_EQ(problem(grid_graph(50'000, 1), ORVO_SOLVER_GENERAL).status({}, 40), ORVO_SOLVER_TOO_LARGE);

  for (const std::vector<int64_t>& rows : {std::vector<int64_t>{1, 1}, {3}, {-1}}) {
    analysis_parameters<I> parameters;
    parameters.last_rows = rows;
    EXPECT_EQ(problem(graph(3), ORVO_SOLVER_GENERAL).status(parameters), ORVO_SOLVER_BAD_ARGUMENT);
  }
}

TEST(analysis, adds_the_diagonal_entries_that_are_missing) {
  // Counted from 0, row 0 has column 2, row 1 has columns 1 and 2, and row 2 is empty. The result
  // counts from 1 and gains (1, 1) and (3, 3) with the value 0. The block size of 0 acts like 1.
  const I start[] = {0, 1, 3, 3}, columns[] = {2, 1, 2};
  const double values[] = {5, 6, 7};
  const checked_matrix<double, I> a(
      {ORVO_SOLVER_SYMMETRIC, ORVO_SOLVER_DOUBLE, ORVO_SOLVER_INT32, 3, start, columns, values, 0, 0, 0}, 0);
  EXPECT_EQ(a.rows.index, (array<I>{1, 3, 2, 3, 3}));
  EXPECT_EQ(a.values, (array<double>{0, 5, 6, 7, 0}));
}

TEST(analysis, reports_every_failed_allocation) {
  analysis_parameters<I> parameters;
  parameters.threads = 2;
  for (const orvo_solver_kind kind : {ORVO_SOLVER_HERMITIAN, ORVO_SOLVER_GENERAL}) {
    for (const int merge_percent : {0, 100}) {
      const problem p(grid_graph(15, 14, 1, 2), kind);
      orvo_solver_status status;
      // More than n allocations mean that the run reached the one that fails, and it must report
      // that. A run that needs no more than n must succeed.
      with_failing_allocations([&] { status = p.status(parameters, merge_percent); },
                               [&](int64_t n) {
                                 EXPECT_EQ(status,
                                           orvo_core_seam.allocations > n ? ORVO_SOLVER_NO_MEMORY : ORVO_SOLVER_OK);
                               });
    }
  }
}

}  // namespace
}  // namespace orvo::test
