// Nested dissection. The ranks are halved first, each with all its threads; once a graph lives on one rank, the threads
// are. Of an odd number of ranks the last one gets neither side.
//
//   4 ranks, 2 threads       ranks 0 - 3
//                      ranks 0, 1      ranks 2, 3
//                   rank 0    rank 1   ...
//             thread 0  thread 1
#include <bit>

#include "cluster_solver/ordering/graph.hpp"

namespace orvo::cluster {

// The next vertex is always one of the least score: its degree, and the numbered vertices that it reaches through
// numbered ones. The path 0 - 1 - 2 - 3 - 4 is numbered 0, 3, 2, 4, 1.
template <class I>
void order_small_subgraph(const adjacency<I>& leaf, int* place) {
  using vertex_set = uint32_t;
  static_assert(largest_leaf <= 32);
  const int n = static_cast<int>(leaf.held.size());
  vertex_set neighbours[largest_leaf] = {}, reach[largest_leaf] = {}, numbered = 0;
  for (int v = 0; v < n; ++v)
    for (const I u : leaf.neighbours(v)) neighbours[v] |= vertex_set{1} << u;

  for (int k = 0; k < n; ++k) {
    int best = -1, least_score = 0;
    for (int v = 0; v < n; ++v) {
      const int score = static_cast<int>(leaf.degree(v)) + std::popcount(reach[v]);
      if ((numbered >> v & 1) != 0 || (best >= 0 && score >= least_score)) continue;
      best = v;
      least_score = score;
    }
    place[best] = k;
    numbered |= vertex_set{1} << best;
    // It joins all that it reached, and whoever touches these now reaches them all.
    const vertex_set joined = reach[best] | vertex_set{1} << best;
    for (int v = 0; v < n; ++v)
      if ((neighbours[v] & joined) != 0) reach[v] |= joined;
  }
}

namespace {

/// Where a graph stands in the dissection
struct tree_place {
  int64_t level;  // 1 for the top graph
  int64_t index;  // among the graphs of its level
  int64_t first;  // of the numbers that its vertices get
};

template <class I>
class dissector {
 public:
  explicit dissector(const dissection<I>& result) : result_(result) {}

  bool nested_dissection_recursive(order_graph<I>& graph, tree_place at, const thread_group& threads) const {
    if (at.level > 1 && graph.nvtxs <= largest_leaf) return number_leaf(graph, at);
    if (!bisect(graph, threads)) return false;
    finalize_separator(graph);
    work_buffer<I> place(graph.nvtxs);
    if (graph.comm.agree(!place)) return false;
    int64_t size[3] = {};
    for (int64_t v = 0; v < graph.nvtxs; ++v) place[v] = static_cast<I>(size[graph.part[v]]++);
    if (size[side_0] == 0 || size[side_2] == 0) {
      record(graph, at, [](int64_t v) { return v; });
      return true;
    }
    record(graph, at,
           [&](int64_t v) { return graph.part[v] == separator ? size[side_0] + size[side_2] + place[v] : -1; });

    const int64_t index = at.level < result_.levels ? 2 * at.index : 0;
    const tree_place below[] = {{at.level + 1, index, at.first}, {at.level + 1, index + 1, at.first + size[side_0]}};
    if (graph.spread()) return divide_ranks(graph, place, size, below, threads);

    order_graph<I> children[2];
    if (!extract_subgraph(graph, side_0, place.data(), size[side_0], children[0]) ||
        !extract_subgraph(graph, side_2, place.data(), size[side_2], children[1]))
      return false;
    place = work_buffer<I>();
    graph = order_graph<I>();
    bool done[2];
    threads.halves(
        [&](int k, const thread_group& half) { done[k] = nested_dissection_recursive(children[k], below[k], half); });
    return done[0] && done[1];
  }

 private:
  bool divide_ranks(order_graph<I>& graph, const work_buffer<I>& place, const int64_t* size, const tree_place* below,
                    const thread_group& threads) const {
    const int half = graph.comm.size() / 2, mine = graph.comm.rank() / half;
    const owned_communicator ranks = half > 1 ? graph.comm.split(mine) : owned_communicator();
    order_graph<I> child;
    child.comm = ranks;
    if (!distribute_subgraph(graph, side_2, place.data(), size[side_2], {half, 2 * half}, child) ||
        !distribute_subgraph(graph, side_0, place.data(), size[side_0], {0, half}, child))
      return false;
    graph = order_graph<I>();
    return mine > 1 || nested_dissection_recursive(child, below[mine], threads);
  }

  bool number_leaf(const order_graph<I>& graph, tree_place at) const {
    const whole_graph<I> leaf(graph);
    if (!leaf) return false;
    int place[largest_leaf];
    order_small_subgraph(leaf, place);
    record(graph, at, [&](int64_t v) { return place[v]; });
    return true;
  }

  /// Numbers the vertices whose place_of(v) within the graph is not negative. They are the weight of its node, but a
  /// node of the last level has all of its graph.
  template <class PlaceOf>
  void record(const order_graph<I>& graph, tree_place at, PlaceOf&& place_of) const {
    if (graph.comm.rank() != 0) return;
    I weight = 0;
    for (int64_t v = 0; v < graph.nvtxs; ++v) {
      const int64_t place = place_of(v);
      if (place >= 0) result_.order[graph.label[v]] = static_cast<I>(at.first + place);
      if (place >= 0 || at.level == result_.levels) weight += result_.vsize[graph.label[v]];
    }
    if (at.level <= result_.levels)
      result_.node_weights[2 * result_.leaves - (int64_t{1} << at.level) + at.index] = weight;
  }

  const dissection<I>& result_;
};

}  // namespace

template <class I>
bool nested_dissection(const dissection<I>& result, order_graph<I>& top, const thread_group& threads) {
  return dissector<I>(result).nested_dissection_recursive(top, {1, 0, 0}, threads);
}

#define INSTANTIATE(I)                                           \
  template void order_small_subgraph(const adjacency<I>&, int*); \
  template bool nested_dissection(const dissection<I>&, order_graph<I>&, const thread_group&);
ORVO_CPDS_FOR_EACH_WIDTH(INSTANTIATE)

}  // namespace orvo::cluster
