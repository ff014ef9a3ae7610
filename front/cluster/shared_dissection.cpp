/*
 * Orders a graph that rank 0 holds with the work of all ranks. Rank 0 first merges alike nodes and
 * broadcasts the smaller graph, then each rank describes its own slice of the vertices to the
 * layer's ordering step. Rank 0 finally expands the vertex order into one of the original nodes,
 * and the others return an empty result. Allocations run inside on_root() or together(), so that a
 * failure on one rank leaves no other waiting in a broadcast.
 */
#include "front/cluster/shared_dissection.hpp"

#include <numeric>

#include "core/direct_solver/ordering/ordering.hpp"
#include "core/direct_solver/panel_map.hpp"
#include "front/cluster/distributed_analysis.hpp"
#include "front/cluster/layer_calls.hpp"
#include "services/split.hpp"

namespace orvo::cluster {
namespace {

// Serves row starts and column indices alike, since both count from 1: starts 1, 3, 4 become 0, 2,
// 3. The caller's arrays stay as they are.
template <class I>
array<I> from_zero(const array<I>& from_one) {
  array<I> result(from_one.size());
  std::transform(from_one.begin(), from_one.end(), result.begin(), [](I k) { return k - 1; });
  return result;
}

/// A graph whose alike nodes, as the unknowns of one grid point, are one vertex
template <class I>
struct merged_graph {
  pds::owned_graph<I> graph;
  array<I> start, members;  // vertex v stands for members[start[v]] to members[start[v + 1] - 1]

  // Both arrays are sized for the case that no nodes are alike. It may throw, so it has to run
  // inside a guarded step.
  explicit merged_graph(const solver::compressed_rows<I>& edges) : start(edges.size() + 1), members(edges.size()) {
    const array<I> xadj = from_zero(edges.start), adjncy = from_zero(edges.index);
    const pds::adjacency<I> whole{edges.size(), xadj.data(), adjncy.data()};
    const auto status = pds::orvo_pds_metis_compressgraph(whole, graph, start.data(), members.data());
    require(status == pds::ordered, ORVO_SOLVER_NO_MEMORY);
    // If nothing was merged, each vertex is made to stand for the node of its own number, so
    // expand() needs no special case.
    if (graph.vertex_count < edges.size()) return;
    std::iota(start.begin(), start.end(), 0);
    std::iota(members.begin(), members.end(), 0);
  }

  // With start 0, 2, 3 and members 0, 2, 1, the vertex order 1, 0 becomes the node order 1, 0, 2.
  // Merged nodes stay adjacent and share their vertex's domain.
  solver::dissected<I> expand(const solver::dissected<I>& vertices) const {
    solver::dissected<I> nodes;
    nodes.node_at.reserve(members.size());
    nodes.domain_at.reserve(members.size());
    for (size_t place = 0; place < vertices.node_at.size(); ++place) {
      const I v = vertices.node_at[place];
      // The end is formed from data() because start[v + 1] may be members.size(), which is no
      // valid subscript.
      nodes.node_at.insert(nodes.node_at.end(), &members[start[v]], members.data() + start[v + 1]);
      // Growing to the new length fills just the places added for this vertex.
      nodes.domain_at.resize(nodes.node_at.size(), vertices.domain_at[place]);
    }
    return nodes;
  }
};

}  // namespace

// `edges` is read on rank 0 only. `merged` stays empty elsewhere, and so also tells the ranks
// apart below.
template <class R, class I>
solver::dissected<I> dissect_on_all_ranks(const job& agreed, int64_t leaves, const solver::compressed_rows<I>* edges) {
  const communicator& comm = agreed.comm;
  const int ranks = comm.size();
  std::optional<merged_graph<I>> merged;
  I sizes[2] = {};
  on_root(comm, [&] {
    const pds::owned_graph<I>& graph = merged.emplace(*edges).graph;
    sizes[0] = graph.vertex_count;
    sizes[1] = graph.edge_count;
  });
  comm.bcast(sizes, 2);
  const I n = sizes[0], entries = sizes[1];

  array<I> starts, neighbours, own_starts, first_rows, places, node_weights;
  together(comm, [&] {
    starts.resize(n + 1);
    neighbours.resize(entries);
    own_starts.resize(n + 1);
    first_rows.resize(ranks + 1);
    places.resize(n);
    node_weights.resize(2 * leaves);
  });
  if (merged) {
    std::copy_n(merged->graph.xadj, n + 1, starts.data());
    std::copy_n(merged->graph.adjncy, entries, neighbours.data());
  }
  comm.bcast(starts.data(), n + 1);
  comm.bcast(neighbours.data(), entries);

  for (int r = 0; r < ranks; ++r) first_rows[r] = static_cast<I>(split_even(n, ranks, r).first);
  first_rows[ranks] = n;
  const range mine = split_even(n, ranks, comm.rank());
  // The loop includes mine.last to store the end of the last row. For starts 0, 2, 5, 7, 8 and
  // vertices 2 and 3, own_starts gets 0, 2, 3.
  for (int64_t v = mine.first; v <= mine.last; ++v) own_starts[v - mine.first] = starts[v] - starts[mine.first];

  structure<I> s = {};  // borrows these arrays
  s.comm = comm.handle();
  s.num_threads = agreed.options.threads;
  s.num_domains = static_cast<I>(leaves);
  s.num_levels = static_cast<I>(pds::level_count(leaves));
  s.n = n;
  s.first = static_cast<I>(mine.first);
  // Inclusive, unlike the end of `mine`.
  s.last = static_cast<I>(mine.last - 1);
  s.nloc = static_cast<I>(mine.size());
  s.vtxdist = first_rows.data();
  s.offd_ptr_local = own_starts.data();
  // Points into the shared array, where own_starts counts from; the neighbours keep their numbers
  // in the whole graph.
  s.offd_col_local = neighbours.data() + starts[mine.first];
  s.perm = places.data();
  require_ordered(comm, analysis_calls<R, I>::ordering(&s, node_weights.data()));
  if (!merged) return {};
  return merged->expand(leaves_first(s, node_weights));
}

// C is unused, as the ordering sees no values.
#define INSTANTIATE(copy, R, C, I) \
  template solver::dissected<I> dissect_on_all_ranks<R, I>(const job&, int64_t, const solver::compressed_rows<I>*);
ORVO_PDS_FOR_EACH_COPY(INSTANTIATE)

}  // namespace orvo::cluster
