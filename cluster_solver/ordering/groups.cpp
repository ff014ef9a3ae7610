// Groups of vertices that are eliminated together, as the unknowns of one grid point
#include "cluster_solver/ordering/graph.hpp"

namespace orvo::cluster {
namespace {

/// Whether the neighbours of two vertices agree to 99 per cent; an edge between the two counts on both sides.
template <class I>
bool alike(const adjacency<I>& graph, I v, I w) {
  constexpr double least_share = 0.99;
  const std::span<const I> a = graph.neighbours(v), b = graph.neighbours(w);
  const double longer = static_cast<double>(std::max(a.size(), b.size()));
  if (longer == 0) return true;
  if (static_cast<double>(std::min(a.size(), b.size())) / longer < least_share) return false;
  int64_t matches = 0;
  for (size_t i = 0, k = 0; i < a.size() && k < b.size();) {
    if (a[i] == w) {
      ++matches;
      ++i;
    } else if (b[k] == v) {
      ++matches;
      ++k;
    } else if (a[i] == b[k]) {
      ++matches;
      ++i;
      ++k;
    } else if (a[i] < b[k]) {
      ++i;
    } else {
      ++k;
    }
  }
  return static_cast<double>(matches) / longer >= least_share;
}

/// Whether v may join the group of `first`. A group counts as one vertex, and fills in if a neighbour goes before it.
/// So its members are coupled already, or have no neighbours: the points of a star are alike, but would become dense.
template <class I>
bool joins(const adjacency<I>& graph, I first, I v) {
  const std::span<const I> around = graph.neighbours(first);
  return (around.empty() || std::ranges::binary_search(around, v)) && alike(graph, first, v);
}

}  // namespace

template <class I>
void group_similar_vertices(const order_graph<I>& graph, vertex_groups<I>& groups, const thread_group& threads) {
  // Each thread finds the first vertex of the run of each vertex in its slice. The last one of a slice stays alone.
  threads.each([&](int64_t member) {
    const range slice = split_even(graph.nvtxs, threads.size(), member);
    for (I v = static_cast<I>(slice.first), first = v; v < slice.last; ++v) {
      if (v == slice.last - 1 || (v != first && !joins(graph, first, v))) first = v;
      groups.group_of[v] = first;
    }
  });
  for (I v = 0; v < graph.nvtxs; ++v) {
    if (groups.group_of[v] == v) groups.starts[groups.count++] = v;
    groups.group_of[v] = static_cast<I>(groups.count - 1);
  }
  groups.starts[groups.count] = static_cast<I>(graph.nvtxs);
}

template <class I>
bool contract_graph(const order_graph<I>& fine, const vertex_groups<I>& groups, order_graph<I>& coarse) {
  coarse.nvtxs = groups.count;
  const work_buffer<I> seen_by(groups.count);
  if (!seen_by || !coarse.allocate_lists({0, groups.count}, fine.entries())) return false;
  std::fill_n(seen_by.data(), groups.count, -1);
  I end = 0;
  for (I g = 0; g < groups.count; ++g) {
    coarse.xadj_memory[g] = end;
    seen_by[g] = g;
    for (I v = groups.starts[g]; v < groups.starts[g + 1]; ++v)
      for (const I u : fine.neighbours(v))
        if (const I other = groups.group_of[u]; std::exchange(seen_by[other], g) != g)
          coarse.adjncy_memory[end++] = other;
  }
  coarse.xadj_memory[groups.count] = end;
  return true;
}

#define INSTANTIATE(I)                                                                                 \
  template void group_similar_vertices(const order_graph<I>&, vertex_groups<I>&, const thread_group&); \
  template bool contract_graph(const order_graph<I>&, const vertex_groups<I>&, order_graph<I>&);
ORVO_CPDS_FOR_EACH_WIDTH(INSTANTIATE)

}  // namespace orvo::cluster
