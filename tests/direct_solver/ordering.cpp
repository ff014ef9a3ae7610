/*
 * Runs the nested dissection on many kinds of graphs and checks the order and the ranges of its
 * domains. Most tests go through order(), which calls the routine for the chosen index width and
 * returns all results as one comparable value. A run with one thread is checked for validity, and
 * runs with larger teams must equal it exactly. Further tests compare the fill with that of METIS,
 * call the recursion directly and make allocations fail.
 */
#include <gtest/gtest.h>
#include <metis.h>

#include <array>

#include "core/direct_solver/panel_map.hpp"
#include "direct_solver/ordering/dissection.hpp"
#include "orvo/pds_analysis.h"
#include "services/team.hpp"
#include "tests/support/settings.hpp"
#include "tests/support/solver/graphs.hpp"

namespace orvo::test {
namespace {

struct request {
  int threads = 1, domains = 8, base = 0;
  int flags = 1, pruning = -1;
};

// The default comparison covers all the fields, so equal orders also agree in their ranges, domain
// count and error.
template <class I>
struct ordering {
  std::vector<I> perm, iperm, ranges;
  I domains, error = 0;

  bool operator==(const ordering&) const = default;
};

// Calls the routine on a copy of the lists and then checks that it left them unchanged, even after
// an error. The ranges have room for two pairs per leaf after rounding up to a power of two: 3
// domains give 4 leaves and 16 numbers.
template <class I = int32_t>
ordering<I> order(const graph& g, request asked = {}) {
  const graph_lists<I> given(g, asked.base);
  graph_lists<I> lists = given;
  const I n = g.size(), base = asked.base, threads = asked.threads;
  const I options[8] = {1, 3, 1, 2, 0, asked.flags, asked.pruning, 1};
  const size_t leaves = std::bit_ceil(static_cast<size_t>(asked.domains));
  ordering<I> o{std::vector<I>(n), std::vector<I>(n), std::vector<I>(4 * leaves), asked.domains};
  const auto call = [&](auto routine) {
    routine(&n, lists.start.data(), lists.index.data(), &base, options, o.perm.data(), o.iperm.data(), &threads,
            o.ranges.data(), &o.domains, &o.error);
  };
  if constexpr (sizeof(I) == 4)
    call(orvo_pds_lp64_metis_nodend_zovuvod_zep);
  else
    call(orvo_pds_metis_nodend_zovuvod_zep);
  EXPECT_TRUE(lists.start == given.start && lists.index == given.index);
  return o;
}

/// A permutation; the ranges hold every place once; an edge stays in its domain or leads to one above it.
template <class I>
void expect_dissection(const graph& g, const ordering<I>& o, int base = 0) {
  ASSERT_EQ(o.error, 0);
  ASSERT_TRUE(is_permutation_from(o.perm, base));
  // perm leads from a place to its vertex and iperm from a vertex to its place, both counted from
  // base; one must undo the other.
  for (int v = 0; v < g.size(); ++v) ASSERT_EQ(o.perm[o.iperm[v] - base], v + base);

  // Notes which pair of the ranges holds each place. The exchange fails if a place was taken
  // before, and at() throws for a place outside the graph.
  std::vector<int> pair_at(g.size(), -1);
  for (int pair = 0; pair < 2 * o.domains; ++pair)
    for (I place = std::max<I>(o.ranges[2 * pair], base); place <= o.ranges[2 * pair + 1]; ++place)
      ASSERT_EQ(std::exchange(pair_at.at(place - base), pair), -1);
  // No place may be left over, and the pair with the number o.domains must hold none.
  ASSERT_EQ(std::ranges::count(pair_at, -1) + std::ranges::count(pair_at, o.domains), 0);

  // Collects, for each leaf, the pairs of ranges on its way to the top, as combinations of a lower
  // and an equal or higher one. An edge between leaves 0 and 1 would give (0, 1), which is not
  // among them, so it fails below.
  std::set<std::pair<int64_t, int64_t>> below_and_above;
  for (int leaf = 0; leaf < o.domains; ++leaf)
    for (int low = 0; low < pds::level_count(o.domains); ++low)
      for (int high = low; high < pds::level_count(o.domains); ++high)
        below_and_above.emplace(pds::pair_above(o.domains, leaf, low), pds::pair_above(o.domains, leaf, high));
  for (int v = 0; v < g.size(); ++v) {
    for (const int u : g.neighbours[v]) {
      const auto [early, late] = std::minmax(o.iperm[u], o.iperm[v]);
      ASSERT_TRUE(below_and_above.contains({pair_at[early - base], pair_at[late - base]}));
    }
  }
}

TEST(ordering, dissects_any_graph_alike_on_any_team) {
  const std::pair<const char*, graph> graphs[] = {
      {"grid", grid_graph(14, 14, 14)},
      {"alike vertices", grid_graph(25, 25, 1, 3)},
      {"small parts above the leaves", grid_graph(23, 23)},
      {"random", random_graph(1500, 2500)},
      {"without a good cut", graph_of_hubs(4000, 12000)},
      {"grid with hubs", with_hub(with_hub(grid_graph(40, 40), 7), 900)},
      {"star", with_hub(graph(700), 0)},
      {"tree", random_tree(5000)},
      {"long and thin", grid_graph(4, 1500)},
      {"many of them", side_by_side(grid_graph(2, 300), grid_graph(2, 300), 7)},
      {"components", side_by_side(grid_graph(30, 30), grid_graph(3, 2), 100)},
      {"no edges", graph(1000)},
      {"clique", grid_graph(1, 1, 1, 230)},
      {"two vertices", grid_graph(2, 1)},
      {"one vertex", graph(1)},
      {"nothing", graph(0)}};
  const request requests[] = {{},
                              {.domains = 3, .base = 1, .flags = 0},
                              {.domains = 1, .pruning = 100},
                              {.base = 1, .pruning = 100},
                              {.domains = 2, .pruning = 5},
                              {.domains = 4, .flags = 3}};
  for (const auto& [name, g] : graphs) {
    // Taken by value, as the number of threads is changed after the reference run and must not
    // carry over to the next graph.
    for (request asked : requests) {
      SCOPED_TRACE(testing::Message() << name << ", " << asked.domains << " domains, pruning " << asked.pruning);
      const ordering<int32_t> alone = order(g, asked);
      expect_dissection(g, alone, asked.base);
      asked.threads = asked.base == 0 ? 8 : 3;
      EXPECT_TRUE(order(g, asked) == alone);
    }
    expect_dissection(g, order<int64_t>(g, {.threads = 2}));
  }
}

TEST(ordering, cuts_large_graphs_alike_on_any_team) {
  // In the first one the points have diagonal neighbours too, so that it isn't cut as a grid.
  graph triangles = grid_graph(180, 130);
  // Joins each point to the one before it in the previous row. Points in the first column are left
  // out, as p - 181 would be the far end of a row two above.
  for (int p = 181; p < triangles.size(); ++p)
    if (p % 180 > 0) triangles.join(p, p - 181);
  for (const graph& g : {triangles, grid_graph(30, 30, 30), with_hub(graph(25000), 3)}) {
    const ordering<int32_t> alone = order(g);
    expect_dissection(g, alone);
    for (const int threads : {3, 8}) EXPECT_TRUE(order(g, {.threads = threads}) == alone);
  }
}

TEST(ordering, keeps_alike_vertices_together_and_dense_ones_last) {
  const ordering<int32_t> merged = order(grid_graph(20, 20, 1, 3));
  // Vertices 3k to 3k + 2 belong to one point, and so must each three successive places. Place 7,
  // for example, is compared with place 6.
  for (int place = 0; place < 1200; ++place) ASSERT_EQ(merged.perm[place] / 3, merged.perm[place / 3 * 3] / 3);
  EXPECT_EQ(order(with_hub(grid_graph(30, 30), 5), {.pruning = 100}).perm.back(), 5);
}

// Starts the recursion itself on a record built here, without the preparation that order() goes
// through. It must yield the same places and ranges, empty the record's storage and restore
// OpenMP's number of active levels.
template <class I, class Recursion>
void expect_the_same_from_nested_regions(const graph& g, Recursion recursion) {
  const ordering<I> expected = order<I>(g, {.flags = 0});
  const graph_lists<I> lists(g, 0);
  pds::owned_graph<I> record;
  ASSERT_EQ(pds::orvo_pds_metis_setupgraph<I>({g.size(), lists.start.data(), lists.index.data()}, record), 0);
  orvo_pds_metis_ctrl<I> control;
  std::vector<I> places(g.size()), ranges(32, -1);
  I error = 0;
  const int levels = omp_get_max_active_levels();
  recursion(&control, &record, places.data(), 1.1f, g.size(), ranges.data(), 0, 8, 1, 4, 8, &error);
  EXPECT_EQ(error, 0);
  EXPECT_EQ(record.storage, nullptr);
  EXPECT_EQ(omp_get_max_active_levels(), levels);
  EXPECT_EQ(places, expected.iperm);
  EXPECT_EQ(ranges, expected.ranges);
}

TEST(ordering, nested_regions_and_short_teams_give_the_same_order) {
  const graph g = grid_graph(50, 50);
  expect_the_same_from_nested_regions<int32_t>(g, orvo_pds_lp64_metis_mlevelnesteddissection_zovuvod);
  expect_the_same_from_nested_regions<int64_t>(g, orvo_pds_metis_mlevelnesteddissection_zovuvod);

  const ordering<int64_t> expected = order<int64_t>(g, {.flags = 0});
  // Both threads of an outer region ask for a team of 8 at the same time, so the inner regions may
  // get fewer threads than planned.
  open_region(2, [&](int64_t, int64_t) { EXPECT_TRUE(order<int64_t>(g, {.threads = 8, .flags = 0}) == expected); });
  EXPECT_TRUE(order<int64_t>(g, {.threads = 128, .flags = 0}) == expected);
  static_assert(pds::plan_groups(3) == pds::group_plan{2, 1} && pds::plan_groups(100) == pds::group_plan{32, 1} &&
                pds::plan_groups(1000) == pds::group_plan{32, 4});
}

/// A plane with a row of long teeth
graph comb_graph(int teeth, int length) {
  // Each row has 10 * teeth points. The first ten rows stay whole; below them only every tenth
  // column keeps its edges, and the other points remain as vertices without neighbours.
  graph g = grid_graph(10 * teeth, length + 10);
  for (int p = 100 * teeth; p < g.size(); ++p) {
    if (p % 10 != 0) continue;
    // The edge is erased at its other end first, while the list of p still tells where these ends
    // are.
    for (const int u : g.neighbours[p]) g.neighbours[u].erase(p);
    g.neighbours[p].clear();
  }
  return g;
}

/// A cube of difference formulas that reach three points along each axis
graph far_reaching_grid(int side) {
  graph g(side * side * side);
  for (int p = 0; p < g.size(); ++p) {
    // p / stride % side is the coordinate along the axis, and the bound keeps a step from running
    // into the next row. With a side of 12, point 11 gets no edge to 12.
    for (const int stride : {1, side, side * side})
      for (int step = 1; step <= 3 && p / stride % side + step < side; ++step) g.join(p, p + step * stride);
  }
  return g;
}

// Counts the entries of the factor for an order given as vertex to place, with one more per column
// for the diagonal.
double fill(const graph& g, const std::vector<int32_t>& place_of) {
  double entries = 0;
  for (const std::set<int>& rows : eliminate(g, place_of)) entries += rows.size() + 1;
  return entries;
}

TEST(ordering, fills_about_as_little_as_metis) {
  // The number is the largest allowed ratio to the fill of METIS with its default options: at 0.9
  // the order must save more than a tenth.
  const std::pair<graph, double> cases[] = {{grid_graph(90, 90), 1.15},
                                            {grid_graph(16, 16, 16), 0.9},
                                            {side_by_side(graph(300), grid_graph(16, 16, 16)), 0.9},  // fixed unknowns
                                            {far_reaching_grid(12), 1.1},
                                            {comb_graph(16, 60), 1.15},
                                            {grid_graph(2, 4000), 1.15},
                                            {random_tree(4000), 1.01},
                                            {graph_of_hubs(4000, 12000), 0.85}};  // has no good cut
  for (const auto& [g, allowed] : cases) {
    graph_lists<idx_t> lists(g, 0);
    idx_t n = g.size();
    std::vector<idx_t> perm(n), iperm(n);
    ASSERT_EQ(METIS_NodeND(&n, lists.start.data(), lists.index.data(), nullptr, nullptr, perm.data(), iperm.data()),
              METIS_OK);
    EXPECT_LT(fill(g, order(g).iperm), allowed * fill(g, iperm));
  }
}

TEST(ordering, dissects_a_mesh_beside_many_fixed_unknowns) {
  constexpr int fixed = 9000;
  const graph mesh = grid_graph(16, 16, 16), both = side_by_side(graph(fixed), mesh);
  const double alone = fill(mesh, order(mesh, {.domains = 1}).iperm);
  // A fixed unknown has no edges and adds just its diagonal entry, hence the 9000 on top. The mesh
  // itself may fill 5 percent more than it does alone.
  EXPECT_LT(fill(both, order(both, {.domains = 1}).iperm), 1.05 * alone + fixed);
}

TEST(ordering, cuts_a_star_with_tails_at_its_hub) {
  // To cut off one of the tails costs as little, but would leave nearly everything in one leaf.
  graph g = side_by_side(with_hub(graph(1000), 0), grid_graph(60, 1), 2);
  g.join(1, 1000);
  g.join(2, 1060);
  const ordering<int32_t> o = order(g, {.domains = 2});
  // The ends are inclusive, so each leaf must hold at least 402 of the 1120 vertices. A cut that
  // splits off a tail of 60 would fail.
  for (const int leaf : {0, 1}) EXPECT_GT(o.ranges[2 * leaf + 1] - o.ranges[2 * leaf], 400);
}

TEST(ordering, leaves_the_programs_random_numbers_alone) {
  srand(5);
  const int expected = rand();
  // Seeds again, so that the next number equals the expected one unless the ordering has drawn
  // from or reseeded the same generator.
  srand(5);
  order(grid_graph(30, 30), {.threads = 2});
  EXPECT_EQ(rand(), expected);
}

TEST(ordering, reports_every_failed_allocation) {
  const graph g = grid_graph(32, 32, 1, 2);
  for (const request asked : {request{.threads = 4, .base = 1}, request{.pruning = 100}}) {
    const ordering<int32_t> expected = order(g, asked);
    ordering<int32_t> got;
    // If the run made more than n allocations, the failure was met and an error must be reported.
    // Otherwise nothing failed, and the result must equal the undisturbed one.
    with_failing_allocations(
        [&] { got = order(g, asked); },
        [&](int64_t n) { EXPECT_TRUE(orvo_core_seam.allocations > n ? got.error != 0 : got == expected); });
  }
}

}  // namespace
}  // namespace orvo::test
