// The ordering of the graph in the solver's record. On one process it is that of its groups of like vertices.
#include <memory>
#include <numeric>

#include "cluster_solver/ordering/graph.hpp"

namespace orvo::cluster {
namespace {

/// The record's graph, with borrowed lists
template <class I>
bool wrap_graph(const structure<I>& s, const communicator& comm, order_graph<I>& graph) {
  static_cast<adjacency<I>&>(graph) = {{s.first, int64_t{s.first} + s.nloc}, s.offd_ptr_local, s.offd_col_local};
  graph.nvtxs = s.n;
  if (comm.size() == 1) return true;
  graph.comm = comm;
  graph.vtxdist = work_buffer<I>(comm.size() + 1);
  if (graph.vtxdist) std::copy_n(s.vtxdist, comm.size() + 1, graph.vtxdist.data());
  return static_cast<bool>(graph.vtxdist);
}

/// Replaces a graph by that of its groups, and sets their sizes.
template <class I>
bool build_group_graph(order_graph<I>& graph, I* vsize, const thread_group& threads) {
  vertex_groups<I> groups(graph.nvtxs);
  if (!groups) return false;
  group_similar_vertices(graph, groups, threads);
  if (groups.count == graph.nvtxs) return true;
  for (int64_t g = 0; g < groups.count; ++g) vsize[g] = groups.starts[g + 1] - groups.starts[g];
  order_graph<I> grouped;
  if (!contract_graph(graph, groups, grouped)) return false;
  graph = std::move(grouped);
  return true;
}

/// From the places of the groups to those of their rows, which are consecutive in both orders. `start` is work space.
template <class I>
void expand_order(const I* order, const I* vsize, int64_t groups, I* start, I* position) {
  for (int64_t g = 0; g < groups; ++g) start[order[g] + 1] = vsize[g];
  lengths_to_starts(start, groups);
  for (int64_t g = 0; g < groups; ++g) {
    std::iota(position, position + vsize[g], start[order[g]]);
    position += vsize[g];
  }
}

template <class I>
bool order_rows(structure<I>& s, const communicator& comm, I* node_weights, const thread_group& threads) {
  const int64_t nodes = 2 * int64_t{s.num_domains};
  order_graph<I> graph;
  const work_buffer<I> order = work_buffer<I>::zeroed(s.n), vsize(s.n), start(int64_t{s.n} + 1);
  if (comm.agree(!order || !vsize || !start || !wrap_graph(s, comm, graph))) return false;
  std::fill_n(vsize.data(), s.n, 1);
  if (!graph.spread() && !build_group_graph(graph, vsize.data(), threads)) return false;

  const int64_t groups = graph.nvtxs;
  graph.label = work_buffer<I>(groups);
  if (comm.agree(!graph.label)) return false;
  std::iota(&graph.label[0], &graph.label[groups], 0);
  const dissection<I> result{order.data(), vsize.data(), node_weights, s.num_domains, s.num_levels};
  if (comm.agree(!nested_dissection(result, graph, threads))) return false;

  // Every number was written on one rank, and is 0 on the others.
  comm.allreduce(order.data(), order.data(), groups);
  comm.allreduce(node_weights, node_weights, nodes);
  expand_order(order.data(), vsize.data(), groups, start.data(), s.perm);
  return true;
}

template <class I>
int32_t orvo_cpds_my_metis_omp(structure<I>& s, I* node_weights) {
  const communicator comm(s.comm);
  std::fill_n(node_weights, 2 * int64_t{s.num_domains}, 0);
  if (s.n < 1) return 0;
  const int64_t threads = std::max<int64_t>(s.num_threads, 1);
  const work_buffer<thread_group::cell> cells(2 * threads);
  if (comm.agree(!cells)) return status_no_memory;
  std::uninitialized_default_construct_n(cells.data(), 2 * threads);

  bool done = false;
  run_team(threads, [&](int64_t t, int64_t team) {
    thread_group::form(cells.data(), t, team,
                       [&](const thread_group& all) { done = order_rows(s, comm, node_weights, all); });
  });
  return done ? 0 : status_no_memory;
}

}  // namespace

#define EXPORT(infix, R, C, I)                                                                 \
  extern "C" ORVO_API int32_t orvo_cpds_##infix##my_metis_omp(void* record, I* node_weights) { \
    return orvo_cpds_my_metis_omp(*static_cast<structure<I>*>(record), node_weights);          \
  }
ORVO_PDS_FOR_EACH_COPY(EXPORT)

}  // namespace orvo::cluster
