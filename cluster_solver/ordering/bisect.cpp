// The bisection of one graph. Of one that is spread, every rank gathers a copy and finds the same separator in it.
#include "cluster_solver/ordering/graph.hpp"
#include "direct_solver/ordering/separator.hpp"

namespace orvo::cluster {
namespace {

template <class I>
bool touches(const order_graph<I>& graph, int64_t v, side which) {
  return std::ranges::any_of(graph.neighbours(v), [&](I u) { return graph.part[u] == which; });
}

}  // namespace

template <class I>
bool bisect(order_graph<I>& graph, const thread_group& threads) {
  constexpr float balance = 1.1f;
  constexpr side class_of[] = {side_0, side_2, separator};  // by pds::bisection_side
  const int64_t n = graph.nvtxs;
  const whole_graph<I> whole(graph);
  if (!whole) return false;
  graph.part = work_buffer<side>(n);
  const work_buffer<I> weights(n);
  pds::cut found;
  bool done = graph.part && weights;
  if (done) {
    std::fill_n(weights.data(), n, 1);
    const pds::graph_view<I> view{n, whole.xadj, whole.xadj + 1, whole.adjncy, weights.data()};
    done = pds::find_separator(orvo_pds_metis_ctrl<I>(), view, balance, found, threads) == pds::ordered;
  }
  if (graph.comm.agree(!done)) return false;
  for (int64_t v = 0; v < n; ++v) graph.part[v] = class_of[found.sides[v]];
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
