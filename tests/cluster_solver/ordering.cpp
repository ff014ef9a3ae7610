// The distributed graph and its nested dissection
// ranks: 6
#include <numeric>
#include <random>

#include "cluster_solver/ordering/graph.hpp"
#include "front/cluster/distributed_analysis.hpp"
#include "front/cluster/layer_calls.hpp"
#include "tests/support/solver/cluster_system.hpp"

namespace orvo::cluster {
namespace {

using namespace orvo::test;

struct graph {
  std::string name;
  int n;
  std::vector<std::pair<int, int>> edges = {};
};

/// All unknowns of a node are coupled to each other and to those of its neighbours.
graph grid(int side, int unknowns = 1) {
  // Each edge is pushed once, from the later vertex to an earlier one. A neighbour exists where
  // the coordinate along a step is above 0: with side 3, node 4 has 4 / 1 % 3 = 1 and 4 / 3 % 3 =
  // 1, so it is joined to nodes 3 and 1, but 4 / 9 % 3 = 0 gives it none in the third direction.
  graph g{"grid", side * side * side * unknowns};
  for (int v = 0; v < g.n; ++v) {
    const int node = v / unknowns;
    for (int u = node * unknowns; u < v; ++u) g.edges.push_back({u, v});
    for (const int step : {1, side, side * side})
      for (int k = 0; k < unknowns && node / step % side > 0; ++k) g.edges.push_back({v, (node - step) * unknowns + k});
  }
  return g;
}

graph shuffled(graph g) {
  std::vector<int> name(g.n);
  std::iota(name.begin(), name.end(), 0);
  // The generator has its default seed, so the same graph comes out on each run.
  std::shuffle(name.begin(), name.end(), std::mt19937());
  // The pair on the right holds copies, so both names are looked up before u or v is overwritten.
  for (auto& [u, v] : g.edges) std::tie(u, v) = std::pair(name[u], name[v]);
  g.name = "shuffled " + g.name;
  return g;
}

graph arrow(int n) {
  graph g{"arrow", n};
  for (int v = 1; v < n; ++v) g.edges.push_back({0, v});
  return g;
}

graph cliques(int count, int size) {
  graph g{"cliques", count * size};
  for (int v = 0; v < g.n; ++v)
    for (int u = v - v % size; u < v; ++u) g.edges.push_back({u, v});
  return g;
}

graph side_by_side(graph a, const graph& b) {
  // The vertices of b move up by a.n, which may therefore grow only after this loop.
  for (const auto& [u, v] : b.edges) a.edges.push_back({a.n + u, a.n + v});
  a.name += " beside " + b.name;
  a.n += b.n;
  return a;
}

/// A rank's record up to the ordering. With whole rows each edge stands in one of its two rows; rank 1 has no rows.
template <class I>
struct ordered_graph {
  structure<I> s = {};
  std::vector<I> weights;

  ordered_graph(const communicator& comm, const graph& g, int threads, bool whole_rows) {
    range mine = split_even(g.n, comm.size(), comm.rank());
    // Rank 1 hands its rows to rank 2, whose range then begins where that of rank 1 did. The
    // ranges stay consecutive and still cover all rows.
    if (comm.size() > 2 && comm.rank() == 1) mine.last = mine.first;
    if (comm.size() > 2 && comm.rank() == 2) mine.first = split_even(g.n, comm.size(), 1).first;
    std::vector<std::pair<int, int>> entries;
    // Every row gets its diagonal element, so no row is empty. The loop that fills s.ia relies on
    // this.
    for (int i = mine.first; i < mine.last; ++i) entries.push_back({i, i});
    for (const auto& [u, v] : g.edges) {
      // A whole row keeps the edge as the graph wrote it, on either side of the diagonal.
      // Otherwise the smaller vertex is the row, which leaves the upper triangle only.
      const std::pair entry = whole_rows ? std::pair(u, v) : std::pair(std::min(u, v), std::max(u, v));
      if (mine.holds(entry.first)) entries.push_back(entry);
    }
    std::ranges::sort(entries);

    s.comm = comm.handle();
    s.num_threads = threads;
    s.full_rows = whole_rows;
    s.num_domains = 8;
    s.num_levels = 4;
    s.n = g.n;
    s.first = mine.first;
    // The last row is inclusive, so a rank without rows has last = first - 1.
    s.last = mine.last - 1;
    s.nloc = mine.size();
    for (I** some : {&s.ia, &s.offd_ptr_local, &s.offd_ptr, &s.full_ptr, &s.t_colptr, &s.counters, &s.count_buf,
                     &s.perm, &s.vtxdist, &s.ranges})
      provide(*some, g.n + 2 * comm.size());
    for (I** some : {&s.ja, &s.t_row}) provide(*some, entries.size());
    provide(s.srccount, comm.size() * mine.size());
    s.ia[0] = 0;
    // With the entries sorted by row, the last one of a row leaves its end in s.ia. A row without
    // entries would keep an unset end.
    for (size_t k = 0; k < entries.size(); ++k) {
      s.ja[k] = entries[k].second;
      s.ia[entries[k].first - mine.first + 1] = k + 1;
    }
    // A heap of 8 leaves has 15 nodes. Their sizes stand level by level with the leaves first, and
    // the root comes at 14.
    weights.resize(2 * s.num_domains, -1);
    EXPECT_EQ((analysis_calls<double, I>::graph(&s)), 0);
  }
  ~ordered_graph() { release_arrays(s); }

  int32_t order() { return analysis_calls<double, I>::ordering(&s, weights.data()); }

  /// Appends the node, as its place in a heap from 1, of each position of a subtree.
  void list_nodes(int node, std::vector<int>& nodes) const {
    const int first_of_level = std::bit_floor(static_cast<unsigned>(node));
    if (node < s.num_domains)
      for (const int child : {2 * node, 2 * node + 1}) list_nodes(child, nodes);
    // Both subtrees are listed before their separator, which is the order of the positions. With 8
    // domains, node 8 finds its size at 16 - 24 + 8 = 0, node 4 at 16 - 12 + 4 = 8, and node 1 at
    // 16 - 3 + 1 = 14.
    nodes.insert(nodes.end(), weights[2 * s.num_domains - 3 * first_of_level + node], node);
  }
};

template <class I>
void check_order(const communicator& comm, const graph& g, int threads, bool whole_rows) {
  SCOPED_TRACE(testing::Message() << g.name << " of " << g.n << ", " << threads << " threads");
  ordered_graph<I> result(comm, g, threads, whole_rows);
  // Each edge is counted from both of its ends, whichever triangle it was given in.
  EXPECT_EQ(result.s.offd_ptr[g.n], 2 * std::ssize(g.edges));
  EXPECT_EQ(result.order(), 0);
  const std::vector<I> position(result.s.perm, result.s.perm + g.n);
  // Both comparisons involve all ranks, so they come before the return that leaves the rest to
  // rank 0.
  EXPECT_TRUE(same_on_all(comm, position));
  EXPECT_TRUE(same_on_all(comm, result.weights));
  if (comm.rank() != 0) return;

  std::vector<int> node_at;
  result.list_nodes(1, node_at);
  ASSERT_TRUE(is_permutation(position));
  // The loop below indexes node_at by position, so a wrong length has to stop the test here.
  ASSERT_EQ(std::ssize(node_at), g.n);
  // An edge may only join a node to itself or to one of its ancestors, and an ancestor has the
  // later positions. Halving climbs to the parent: from 9 over 4 to 2 meets a separator 2, whereas
  // a separator 3 is missed at 2 and the check fails.
  for (const auto& [u, v] : g.edges) {
    int below = node_at[std::min(position[u], position[v])];
    const int above = node_at[std::max(position[u], position[v])];
    while (below > above) below /= 2;
    ASSERT_EQ(below, above) << "an edge between unrelated nodes";
  }
  // The top separator of all these is small, and the sides are about equal, unless the graph is small.
  EXPECT_LE(result.weights[14], std::max(g.n / 8, 40));
  // Climbing stops at 2 or 3, the two sides of the top separator. The separator itself is node 1
  // and counts for neither.
  const auto on_first_side = std::ranges::count_if(node_at, [](int node) {
    while (node > 3) node /= 2;
    return node == 2;
  });
  // The 2197 vertices of grid(13) allow 439 on either side of 1098. Up to 100 vertices the margin
  // is n, so any split passes.
  EXPECT_NEAR(on_first_side, g.n / 2, g.n > 100 ? g.n / 5 : g.n);
}

TEST(ordering, is_a_nested_dissection) {
  const graph graphs[] = {grid(13),        shuffled(grid(12)),
                          grid(9, 3),      grid(3),
                          cliques(1, 40),  shuffled(cliques(300, 6)),
                          arrow(30),       {"diagonal", 1},
                          {"diagonal", 3}, side_by_side(grid(12), arrow(500))};
  on_ranks({-1, 2, 3, 4, 6}, [&](const communicator& comm) {
    for (const graph& g : graphs) {
      // The second call has the opposite row storage, so up to three ranks see every graph both
      // ways.
      check_order<int32_t>(comm, g, comm.size() > 3 ? 1 : 3, comm.size() % 2 == 0);
      if (comm.size() <= 3) check_order<int64_t>(comm, g, comm.size() == 1 ? 8 : 1, comm.size() % 2 != 0);
    }
  });
  with_awkward_messages awkward;
  on_ranks({4}, [](const communicator& comm) { check_order<int32_t>(comm, grid(6), 2, false); });
}

/// A step that is quadratic in the components, or in the last level, would take minutes.
TEST(ordering, copes_with_many_lone_vertices) {
  on_ranks({2}, [](const communicator& comm) {
    for (const graph& g : {graph{"diagonal", 200'000}, arrow(200'000)}) check_order<int32_t>(comm, g, 1, false);
  });
}

TEST(ordering, keeps_the_unknowns_of_a_node_together_on_one_process) {
  on_ranks({-1}, [](const communicator& comm) {
    ordered_graph<int32_t> result(comm, grid(6, 3), 1, false);
    // The unknowns of a node must take consecutive positions in their given order. For v = 4 the
    // node starts at 3, so perm[4] has to be perm[3] + 1.
    ASSERT_EQ(result.order(), 0);
    // The very last vertex is a group by itself.
    for (int v = 0; v < result.s.n - 1; ++v) EXPECT_EQ(result.s.perm[v], result.s.perm[v - v % 3] + v % 3);
  });
}

TEST(ordering, cuts_a_grid_alike_with_one_and_three_unknowns) {
  on_ranks({2}, [](const communicator& comm) {
    ordered_graph<int32_t> single(comm, grid(12), 1, false), triple(comm, grid(12, 3), 1, false);
    ASSERT_EQ(single.order(), 0);
    ASSERT_EQ(triple.order(), 0);
    // Sizes count unknowns, so the same cut through nodes is three times as large.
    EXPECT_EQ(triple.weights[14], 3 * single.weights[14]);
  });
}

TEST(ordering, numbers_a_leaf_by_degree_and_reach) {
  // This is the path 0-1-2-3-4. Its ends have degree 1 and take the first two places. The other
  // three tie at degree 2, and the middle vertex goes before 1 and 3.
  const int32_t xadj[] = {0, 1, 3, 5, 7, 8}, adjncy[] = {1, 0, 2, 1, 3, 2, 4, 3};
  std::vector<int> place(5);
  order_small_subgraph<int32_t>({{0, 5}, xadj, adjncy}, place.data());
  EXPECT_EQ(place, (std::vector{0, 3, 2, 4, 1}));
}

/// The graph is large enough to be coarsened. All its first allocations fail, and a sample of the later ones.
TEST(ordering, fails_on_all_ranks_without_memory) {
  on_ranks({-1, 4}, [](const communicator& comm) {
    // The record is built before any allocation fails and is used again for each attempt, so a
    // failed ordering must leave it fit for another.
    ordered_graph<int32_t> result(comm, grid(11), 2, false);
    int32_t status = 0;
    // Memory runs out on the last rank alone, yet every rank has to return the status.
    const auto check = [&](bool failed) { EXPECT_EQ(status, failed ? status_no_memory : 0); };
    with_failing_allocations_on(
        comm, comm.size() - 1, {40, 67}, [&] { status = result.order(); }, check);
  });
}

}  // namespace
}  // namespace orvo::cluster
