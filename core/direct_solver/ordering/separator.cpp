// A vertex separator, which METIS finds (metis_adapter/).
//
// METIS only ever sees one connected component, since its time grows with the square of their number. If one holds more
// than half of the weight, that one is cut; all others go whole to the side that is lighter so far.
#include <algorithm>
#include <limits>

#include "core/direct_solver/ordering/adapter.hpp"
#include "core/direct_solver/ordering/ordering.hpp"
#include "core/range.hpp"
#include "core/serv/adapter.hpp"
#include "core/serv/work_buffer.hpp"

namespace orvo::pds {
namespace {

/// Null where it isn't installed. It is opened together with this library. Later the process may have no file number
/// left, no right to the folder, or another version in it. And while the program loads a plugin that solves a system as
/// it starts, the loader has all other threads wait for that, so those of the solve could open nothing.
separator_search* const metis =
    reinterpret_cast<separator_search*>(open_adapter("liborvo_metis.so", "orvo_metis_adapter", lookup::own_first));

/// The connected components of a graph, found breadth first
template <class I>
struct components {
  work_buffer<I> vertices;  // component after component
  work_buffer<I> place;     // of each vertex in that list
  work_buffer<I> start;
  int64_t count = 0;

  bool find(const owned_graph<I>& graph) {
    const int64_t n = graph.vertex_count;
    vertices = work_buffer<I>(n);
    place = work_buffer<I>(n);
    start = work_buffer<I>(n + 1);
    if (!vertices || !place || !start) return false;
    std::fill_n(place.data(), n, -1);
    I listed = 0;
    const auto reach = [&](I v) {
      if (place[v] >= 0) return;
      place[v] = listed;
      vertices[listed++] = v;
    };
    for (I root = 0; root < n; ++root) {
      if (place[root] >= 0) continue;
      start[count++] = listed;
      reach(root);
      for (I next = place[root]; next < listed; ++next)
        std::for_each(graph.adjncy + graph.xadj[vertices[next]], graph.adjncy + graph.xadj[vertices[next] + 1], reach);
    }
    start[count] = listed;
    return true;
  }

  range operator[](int64_t c) const { return {start[c], start[c + 1]}; }

  int64_t weight(const owned_graph<I>& graph, int64_t c) const {
    int64_t sum = 0;
    for (int64_t i = start[c]; i < start[c + 1]; ++i) sum += graph.weights[vertices[i]];
    return sum;
  }
};

/// Sets the sides of the vertices of one component. If METIS leaves them all on one, they all are the separator.
template <class I>
ordering_status cut_component(owned_graph<I>& graph, const components<I>& all, range some, int64_t tries, float balance,
                              int trial) {
  constexpr int64_t most = std::numeric_limits<int32_t>::max();
  if (graph.edge_count > most) return ordering_too_large;
  const int32_t n = static_cast<int32_t>(some.size());
  work_buffer<int32_t> memory(3 * int64_t{n} + 1 + graph.edge_count);
  if (!memory) return ordering_no_memory;
  int32_t* const xadj = memory.data();
  int32_t* const weights = xadj + n + 1;
  int32_t* const side = weights + n;
  int32_t* const adjncy = side + n;

  int32_t edges = 0;
  xadj[0] = 0;
  for (int32_t i = 0; i < n; ++i) {
    const I v = all.vertices[some.first + i];
    for (I k = graph.xadj[v]; k < graph.xadj[v + 1]; ++k)
      adjncy[edges++] = static_cast<int32_t>(all.place[graph.adjncy[k]] - some.first);
    xadj[i + 1] = edges;
    weights[i] = static_cast<int32_t>(graph.weights[v]);
  }

  std::fill_n(side, n, left_side);
  if (n > 1) {
    if (!metis) return ordering_failed;
    const ordering_status status = metis({n, xadj, adjncy, weights, side, tries, balance, trial});
    if (status) return status;
  }
  if (std::count(side, side + n, side[0]) == n) std::fill_n(side, n, in_separator);
  for (int32_t i = 0; i < n; ++i) graph.side[all.vertices[some.first + i]] = side[i];
  return ordered;
}

}  // namespace

bool has_metis() { return metis != nullptr; }

template <class I>
ordering_status orvo_pds_metis_mlevelnodebisectionmultiple(const orvo_pds_metis_ctrl<I>& control, owned_graph<I>& graph,
                                                           float balance, int trial) {
  const int64_t n = graph.vertex_count;
  orvo_serv_free(graph.refinement_storage);
  graph.refinement_storage = static_cast<I*>(orvo_serv_malloc(2 * n * sizeof(I), 64));
  components<I> all;
  if (!graph.refinement_storage || !all.find(graph)) return ordering_no_memory;
  graph.side = graph.refinement_storage;
  graph.separator = graph.side + n;
  graph.separator_count = 0;
  if (n == 0) return ordered;

  int64_t total = 0, heaviest = 0, heaviest_weight = 0;
  for (int64_t c = 0; c < all.count; ++c) {
    const int64_t weight = all.weight(graph, c);
    total += weight;
    if (weight > heaviest_weight) {
      heaviest = c;
      heaviest_weight = weight;
    }
  }

  int64_t side_weight[3] = {};
  const auto deal = [&](int64_t c) {
    const bisection_side side = side_weight[left_side] <= side_weight[right_side] ? left_side : right_side;
    for (int64_t i = all[c].first; i < all[c].last; ++i) graph.side[all.vertices[i]] = side;
    side_weight[side] += all.weight(graph, c);
  };
  if (2 * heaviest_weight > total) {
    const range some = all[heaviest];
    const ordering_status status = cut_component(graph, all, some, control.separator_tries, balance, trial);
    if (status) return status;
    for (int64_t i = some.first; i < some.last; ++i) {
      const I v = all.vertices[i];
      side_weight[graph.side[v]] += graph.weights[v];
      if (graph.side[v] == in_separator) graph.separator[graph.separator_count++] = v;
    }
  } else {
    deal(heaviest);
  }
  for (int64_t c = 0; c < all.count; ++c)
    if (c != heaviest) deal(c);
  return ordered;
}

#define INSTANTIATE(I)                                                                                                \
  template ordering_status orvo_pds_metis_mlevelnodebisectionmultiple(const orvo_pds_metis_ctrl<I>&, owned_graph<I>&, \
                                                                      float, int);
INSTANTIATE(int32_t)
INSTANTIATE(int64_t)

}  // namespace orvo::pds
