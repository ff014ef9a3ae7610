// The multilevel bisection: a graph is coarsened until it is small, the coarsest one is bisected, and the result is
// refined on every level on the way back. On several ranks the coarsening and the cover are shared; the first bisection
// and the refinement run on a gathered copy, alike on every rank.
#include "cluster_solver/ordering/graph.hpp"

namespace orvo::cluster {
namespace {

constexpr int64_t small_enough = 1000;  // vertices
constexpr int coarsest_level = 8;

enum class coarsening { done, useless, failed };

template <class I>
bool bisect_weighted(order_graph<I>& graph, const thread_group& threads);

/// Sets `part` from the bisection of a coarser graph.
template <class I>
coarsening bisect_coarser(order_graph<I>& graph, const thread_group& threads) {
  if (graph.nvtxs <= small_enough || graph.coarsen_level == coarsest_level) return coarsening::useless;
  vertex_merge<I> pairs(graph);
  order_graph<I> coarse;
  if (!match_heavy_edges(graph, pairs, coarse)) return coarsening::failed;
  if (coarse.nvtxs == graph.nvtxs) return coarsening::useless;
  if (!contract_graph(graph, pairs, coarse, threads) || !bisect_weighted(coarse, threads)) return coarsening::failed;
  for (int64_t v = 0; v < graph.nvtxs; ++v) graph.part[v] = coarse.part[pairs.cmap[v]];
  return coarsening::done;
}

template <class I>
bool bisect_weighted(order_graph<I>& graph, const thread_group& threads) {
  const communicator& comm = graph.comm;
  graph.part = work_buffer<side>(graph.nvtxs);
  if (comm.agree(!graph.part || !graph.vwgt)) return false;
  if (graph.coarsen_level == 1) std::fill_n(graph.vwgt.data(), graph.nvtxs, 1);

  const coarsening projected = bisect_coarser(graph, threads);
  if (projected == coarsening::failed) return false;
  const whole_graph<I> whole(graph);
  if (!whole) return false;
  if (projected == coarsening::useless)
    if (comm.agree(!initial_bisection(whole, graph.part.data())) || !vertex_cover_separator(graph)) return false;
  return !comm.agree(!refine_bisection(whole, graph.part.data()));
}

template <class I>
bool touches(const order_graph<I>& graph, int64_t v, side which) {
  return std::ranges::any_of(graph.neighbours(v), [&](I u) { return graph.part[u] == which; });
}

}  // namespace

template <class I>
bool multilevel_bisection(order_graph<I>& graph, const thread_group& threads) {
  graph.vwgt = work_buffer<I>(graph.nvtxs);
  const bool done = bisect_weighted(graph, threads);
  graph.vwgt = work_buffer<I>();
  return done;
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

#define INSTANTIATE(I)                                                      \
  template bool multilevel_bisection(order_graph<I>&, const thread_group&); \
  template void finalize_separator(order_graph<I>&);
ORVO_CPDS_FOR_EACH_WIDTH(INSTANTIATE)

}  // namespace orvo::cluster
