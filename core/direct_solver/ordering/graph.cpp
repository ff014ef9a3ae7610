// Graph records made from a caller's graph or from a part of another record: whole, pruned, compressed, split.
#include <algorithm>
#include <numeric>

#include "core/direct_solver/ordering/ordering.hpp"
#include "core/serv/work_buffer.hpp"

namespace orvo::pds {
namespace {

/// The graph on `count` vertices of `whole`, with weights 1 and labels 0, 1, ...: vertex v is chosen(v) there, and a
/// neighbour u becomes renamed(u), or is left out if that is negative.
template <class I, class Chosen, class Renamed>
ordering_status induce(adjacency<I> whole, int64_t count, Chosen chosen, Renamed renamed, owned_graph<I>& graph) {
  int64_t most_edges = 0;
  for (int64_t v = 0; v < count; ++v) most_edges += whole.degree(chosen(v));
  if (!graph.allocate(count, most_edges)) return ordering_no_memory;

  I edges = 0;
  graph.xadj[0] = 0;
  for (int64_t v = 0; v < count; ++v) {
    const int64_t old = chosen(v);
    const I end = whole.xadj[old + 1];
    for (I k = whole.xadj[old]; k < end; ++k) {
      const I neighbour = renamed(whole.adjncy[k]);
      if (neighbour >= 0) graph.adjncy[edges++] = neighbour;
    }
    graph.xadj[v + 1] = edges;
  }
  graph.edge_count = edges;
  std::fill_n(graph.weights, count, 1);
  std::iota(graph.label, graph.label + count, 0);
  return ordered;
}

/// Lists the classes of alike vertices and returns their number, or -1 without memory. Alike vertices are neighbours,
/// so each first member finds the others in its own list.
template <class I>
int64_t find_alike(adjacency<I> whole, I* class_of, I* start, I* members) {
  const int64_t n = whole.n;
  work_buffer<uint64_t> key(n);
  work_buffer<I> seen_by(n);
  if (!key || !seen_by) return -1;
  for (int64_t v = 0; v < n; ++v) key[v] = whole.key(v);
  std::fill_n(seen_by.data(), n, -1);
  std::fill_n(class_of, n, -1);

  I classes = 0, listed = 0;
  for (I v = 0; v < n; ++v) {
    if (class_of[v] >= 0) continue;
    start[classes] = listed;
    members[listed++] = v;
    class_of[v] = classes;
    for (I k = whole.xadj[v]; k < whole.xadj[v + 1]; ++k) {
      const I u = whole.adjncy[k];
      if (key[u] != key[v] || class_of[u] >= 0 || whole.degree(u) != whole.degree(v)) continue;
      if (seen_by[v] != v) {
        seen_by[v] = v;
        for (I j = whole.xadj[v]; j < whole.xadj[v + 1]; ++j) seen_by[whole.adjncy[j]] = v;
      }
      const auto shared = [&](I w) { return seen_by[w] == v; };
      if (!std::all_of(whole.adjncy + whole.xadj[u], whole.adjncy + whole.xadj[u + 1], shared)) continue;
      members[listed++] = u;
      class_of[u] = classes;
    }
    ++classes;
  }
  start[classes] = listed;
  return classes;
}

}  // namespace

template <class I>
ordering_status orvo_pds_metis_setupgraph(adjacency<I> whole, owned_graph<I>& graph) {
  const auto same = [](int64_t v) { return static_cast<I>(v); };
  return induce(whole, whole.n, same, same, graph);
}

template <class I>
ordering_status orvo_pds_metis_prunegraph(adjacency<I> whole, float factor, owned_graph<I>& graph, I* kept_first) {
  const int64_t n = whole.n;
  work_buffer<I> renamed(n);
  if (!renamed) return ordering_no_memory;
  const double limit = static_cast<double>(factor) * whole.xadj[n] / std::max<int64_t>(n, 1);
  I kept = 0;
  int64_t pruned_from = n;
  for (I v = 0; v < n; ++v) {
    if (whole.degree(v) > limit) {
      renamed[v] = -1;
      kept_first[--pruned_from] = v;
    } else {
      renamed[v] = kept;
      kept_first[kept++] = v;
    }
  }
  // Among themselves the pruned vertices go by their degree too: the densest one last.
  std::sort(kept_first + kept, kept_first + n,
            [&](I u, I v) { return std::pair(whole.degree(u), u) < std::pair(whole.degree(v), v); });
  return induce(
      whole, kept, [&](int64_t v) { return kept_first[v]; }, [&](I u) { return renamed[u]; }, graph);
}

template <class I>
ordering_status orvo_pds_metis_compressgraph(adjacency<I> whole, owned_graph<I>& graph, I* start, I* members) {
  work_buffer<I> class_of(whole.n);
  if (!class_of) return ordering_no_memory;
  const int64_t classes = find_alike(whole, class_of.data(), start, members);
  if (classes < 0) return ordering_no_memory;
  if (classes >= useful_compression * whole.n) return orvo_pds_metis_setupgraph(whole, graph);

  // A vertex next to one member of a class is next to all: the graph of the first members is that of the classes.
  const auto first_member = [&](int64_t c) { return members[start[c]]; };
  const auto renamed = [&](I u) { return first_member(class_of[u]) == u ? class_of[u] : I{-1}; };
  if (const ordering_status status = induce(whole, classes, first_member, renamed, graph)) return status;
  for (int64_t c = 0; c < classes; ++c) graph.weights[c] = start[c + 1] - start[c];
  return ordered;
}

template <class I>
ordering_status orvo_pds_metis_splitgraphorder(const owned_graph<I>& graph, bisection_side side, owned_graph<I>& part) {
  const int64_t n = graph.vertex_count;
  work_buffer<I> renamed(n), chosen(n);
  if (!renamed || !chosen) return ordering_no_memory;
  I count = 0;
  for (I v = 0; v < n; ++v) {
    renamed[v] = graph.side[v] == side ? count : I{-1};
    if (graph.side[v] == side) chosen[count++] = v;
  }
  const ordering_status status = induce(
      adjacency<I>{n, graph.xadj, graph.adjncy}, count, [&](int64_t v) { return chosen[v]; },
      [&](I u) { return renamed[u]; }, part);
  if (status) return status;
  for (I v = 0; v < count; ++v) {
    part.weights[v] = graph.weights[chosen[v]];
    part.label[v] = graph.label[chosen[v]];
  }
  return ordered;
}

#define INSTANTIATE(I)                                                                          \
  template ordering_status orvo_pds_metis_setupgraph(adjacency<I>, owned_graph<I>&);            \
  template ordering_status orvo_pds_metis_prunegraph(adjacency<I>, float, owned_graph<I>&, I*); \
  template ordering_status orvo_pds_metis_compressgraph(adjacency<I>, owned_graph<I>&, I*, I*); \
  template ordering_status orvo_pds_metis_splitgraphorder(const owned_graph<I>&, bisection_side, owned_graph<I>&);
INSTANTIATE(int32_t)
INSTANTIATE(int64_t)

}  // namespace orvo::pds
