// The bisection of one graph. Of one that is spread, every rank gathers a copy and finds the same separator in it.
#include "cluster_solver/ordering/graph.hpp"
#include "direct_solver/ordering/separator.hpp"

namespace orvo::cluster {
namespace {

template <class I>
bool touches(const order_graph<I>& graph, int64_t v, side which) {
  return std::ranges::any_of(graph.neighbours(v), [&](I u) { return graph.part[u] == which; });
}

/// Whether a sample of the vertices has so many that are alike, as the unknowns of one grid point, that merging pays
template <class I>
bool has_alike_vertices(const pds::adjacency<I>& graph) {
  const int64_t step = std::max<int64_t>(graph.n / 200, 1);
  int64_t sampled = 0, alike = 0;
  for (int64_t v = 0; v < graph.n; v += step, ++sampled) {
    const auto is_like_v = [&](I u) { return graph.degree(u) == graph.degree(v) && graph.key(u) == graph.key(v); };
    if (std::any_of(graph.adjncy + graph.xadj[v], graph.adjncy + graph.xadj[v + 1], is_like_v)) ++alike;
  }
  return 4 * alike > sampled;
}

}  // namespace

// Alike vertices count as one, and are never cut apart.
template <class I>
bool bisect(order_graph<I>& graph, const thread_group& threads) {
  constexpr float balance = 1.1f;
  constexpr side class_of[] = {side_0, side_2, separator};  // by pds::bisection_side
  const int64_t n = graph.nvtxs;
  const whole_graph<I> whole(graph);
  if (!whole) return false;
  graph.part = work_buffer<side>(n);
  const work_buffer<I> weights(n), start(n + 1), members(n);
  pds::owned_graph<I> merged;
  pds::cut found;
  bool done = graph.part && weights && start && members;
  if (done) {
    std::fill_n(weights.data(), n, 1);
    pds::graph_view<I> view{n, whole.xadj, whole.xadj + 1, whole.adjncy, weights.data()};
    if (const pds::adjacency<I> lists{n, whole.xadj, whole.adjncy}; has_alike_vertices(lists)) {
      done = pds::orvo_pds_metis_compressgraph(lists, merged, start.data(), members.data()) == pds::ordered;
      view = {merged.vertex_count, merged.xadj, merged.xadj + 1, merged.adjncy, merged.weights};
    }
    done = done && pds::find_separator(orvo_pds_metis_ctrl<I>(), view, balance, found, threads) == pds::ordered;
  }
  if (graph.comm.agree(!done)) return false;
  if (merged.vertex_count == 0 || merged.vertex_count == n) {
    for (int64_t v = 0; v < n; ++v) graph.part[v] = class_of[found.sides[v]];
    return true;
  }
  for (int64_t v = 0; v < merged.vertex_count; ++v)
    for (I k = start[v]; k < start[v + 1]; ++k) graph.part[members[k]] = class_of[found.sides[v]];
  return true;
}

template <class I>
void finalize_separator(order_graph<I>& graph) {
  side* const part = graph.part.data();
  for (int64_t v = graph.held.first; v < graph.held.last; ++v) {
    if (part[v] != separator) continue;
    if (!touches(graph, v, side_0))
      part[v] = side_2;
    else if (!touches(graph, v, side_2))
      part[v] = side_0;
  }
  if (!graph.spread()) return;

  // Two ranks may have moved the ends of one edge to opposite sides. The lower end goes back.
  graph.share(part);
  for (int64_t v = graph.held.first; v < graph.held.last; ++v) {
    if (part[v] == separator) continue;
    const side other = opposite(part[v]);
    if (std::ranges::any_of(graph.neighbours(v), [&](I u) { return u > v && part[u] == other; })) part[v] = separator;
  }
  graph.share(part);
}

#define INSTANTIATE(I)                                        \
  template bool bisect(order_graph<I>&, const thread_group&); \
  template void finalize_separator(order_graph<I>&);
ORVO_CPDS_FOR_EACH_WIDTH(INSTANTIATE)

}  // namespace orvo::cluster
