// Smaller graphs of the same shape: vertices are merged with their like, or along heavy edges.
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

/// The unpaired neighbour on this rank at the heaviest edge, the first of equals; or -1
template <class I>
I heaviest_partner(const order_graph<I>& graph, const I* cmap, int64_t v) {
  constexpr int64_t weight_limit = 8192;
  I partner = -1, heaviest = 0;
  const range entries = graph.entries_of(v);
  for (int64_t j = entries.first; j < entries.last; ++j) {
    const I u = graph.adjncy[j];
    if (graph.edge_weight(j) <= heaviest || !graph.held.holds(u) || cmap[u] >= 0) continue;
    if (graph.vwgt[v] + graph.vwgt[u] >= weight_limit) continue;
    partner = u;
    heaviest = graph.edge_weight(j);
  }
  return partner;
}

/// Writes the lists of some of this rank's coarse vertices from entry `end` on, and their lengths. Parallel edges
/// become one, of their summed weight. `where` has room for an entry's place for every coarse vertex.
template <class I>
void merge_lists(const order_graph<I>& fine, const vertex_merge<I>& merged, range some, I end, I* where,
                 const order_graph<I>& coarse) {
  I* const lists = coarse.adjncy_memory.data();
  I* const weights = coarse.adjwgt.data();
  std::fill_n(where, coarse.nvtxs, -1);
  for (int64_t c = some.first; c < some.last; ++c) {
    const I start = end;
    for (I m = merged.starts[c]; m < merged.starts[c + 1]; ++m) {
      const range entries = fine.entries_of(merged.members[m]);
      for (int64_t j = entries.first; j < entries.last; ++j) {
        const I u = merged.cmap[fine.adjncy[j]];
        if (u == coarse.held.first + c) continue;
        if (where[u] < start) {
          where[u] = end++;
          lists[where[u]] = u;
          if (weights) weights[where[u]] = 0;
        }
        if (weights) weights[where[u]] += fine.edge_weight(j);
      }
    }
    coarse.xadj_memory[c + 1] = end - start;
  }
}

}  // namespace

template <class I>
void group_similar_vertices(const order_graph<I>& fine, vertex_merge<I>& groups, const thread_group& threads) {
  // Each thread finds the first vertex of the run of each vertex in its slice. The last one of a slice stays alone.
  threads.each([&](int64_t member) {
    const range slice = split_even(fine.nvtxs, threads.size(), member);
    for (I v = static_cast<I>(slice.first), first = v; v < slice.last; ++v) {
      if (v == slice.last - 1 || (v != first && !joins(fine, first, v))) first = v;
      groups.cmap[v] = first;
    }
  });
  for (I v = 0; v < fine.nvtxs; ++v) {
    if (groups.cmap[v] == v) groups.starts[groups.count++] = v;
    groups.cmap[v] = static_cast<I>(groups.count - 1);
    groups.members[v] = v;
  }
  groups.starts[groups.count] = static_cast<I>(fine.nvtxs);
}

template <class I>
bool match_heavy_edges(const order_graph<I>& fine, vertex_merge<I>& pairs, order_graph<I>& coarse) {
  const communicator& comm = fine.comm;
  coarse.comm = comm;
  coarse.coarsen_level = fine.coarsen_level + 1;
  coarse.vtxdist = work_buffer<I>(comm.size() + 1);
  if (comm.agree(!pairs || !coarse.vtxdist)) return false;

  // The vertices are visited in strides, so that the pairs of a grid don't all lie in one direction.
  constexpr int64_t stride = 10;
  const range held = fine.held;
  I* const cmap = pairs.cmap.data();
  std::fill(cmap + held.first, cmap + held.last, -1);
  I end = 0;
  for (int64_t offset = 0; offset < stride; ++offset) {
    for (int64_t v = held.first + offset; v < held.last; v += stride) {
      if (cmap[v] >= 0) continue;
      const I c = static_cast<I>(pairs.count++);
      pairs.starts[c] = end;
      cmap[v] = c;
      pairs.members[end++] = static_cast<I>(v);
      if (const I partner = heaviest_partner(fine, cmap, v); partner >= 0) {
        cmap[partner] = c;
        pairs.members[end++] = partner;
      }
    }
  }
  pairs.starts[pairs.count] = end;

  comm.allgather(static_cast<I>(pairs.count), &coarse.vtxdist[1]);
  lengths_to_starts(coarse.vtxdist.data(), comm.size());
  coarse.nvtxs = coarse.vtxdist[comm.size()];
  coarse.held = {coarse.vtxdist[comm.rank()], coarse.vtxdist[comm.rank() + 1]};
  for (int64_t v = held.first; v < held.last; ++v) cmap[v] += coarse.vtxdist[comm.rank()];
  fine.share(cmap);
  return true;
}

// Each thread writes its lists where they would begin if no edge were lost, and the leader then closes the gaps.
template <class I>
bool contract_graph(const order_graph<I>& fine, const vertex_merge<I>& merged, order_graph<I>& coarse,
                    const thread_group& threads) {
  const int64_t team = threads.size();
  const work_buffer<I> where(team * coarse.nvtxs), first_entry(team + 1);
  bool has_memory = where && first_entry && coarse.allocate_lists(coarse.held, fine.entries());
  if (fine.vwgt) {
    coarse.vwgt = work_buffer<I>::zeroed(coarse.nvtxs);
    coarse.adjwgt = work_buffer<I>(fine.entries());
    has_memory = has_memory && coarse.vwgt && coarse.adjwgt;
  }
  if (fine.comm.agree(!has_memory)) return false;
  if (fine.vwgt)
    for (int64_t v = 0; v < fine.nvtxs; ++v) coarse.vwgt[merged.cmap[v]] += fine.vwgt[v];

  const auto share_of = [&](int64_t member) { return split_even(merged.count, team, member); };
  first_entry[0] = 0;
  for (int64_t member = 1; member < team; ++member) {
    first_entry[member] = first_entry[member - 1];
    for (I m = merged.starts[share_of(member - 1).first]; m < merged.starts[share_of(member).first]; ++m)
      first_entry[member] += static_cast<I>(fine.degree(merged.members[m]));
  }
  threads.each([&](int64_t member) {
    merge_lists(fine, merged, share_of(member), first_entry[member], &where[member * coarse.nvtxs], coarse);
  });

  lengths_to_starts(coarse.xadj_memory.data(), merged.count);
  for (int64_t member = 1; member < team; ++member) {
    const I start = coarse.xadj[share_of(member).first], count = coarse.xadj[share_of(member).last] - start;
    for (I* entries : {coarse.adjncy_memory.data(), coarse.adjwgt.data()})
      if (entries && start < first_entry[member])
        std::copy(entries + first_entry[member], entries + first_entry[member] + count, entries + start);
  }
  return true;
}

#define INSTANTIATE(I)                                                                                \
  template void group_similar_vertices(const order_graph<I>&, vertex_merge<I>&, const thread_group&); \
  template bool match_heavy_edges(const order_graph<I>&, vertex_merge<I>&, order_graph<I>&);          \
  template bool contract_graph(const order_graph<I>&, const vertex_merge<I>&, order_graph<I>&, const thread_group&);
ORVO_CPDS_FOR_EACH_WIDTH(INSTANTIATE)

}  // namespace orvo::cluster
