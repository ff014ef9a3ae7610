// Graphs made from graphs: the whole of one that is spread over ranks, and the children of a bisected one.
#include "cluster_solver/ordering/graph.hpp"

namespace orvo::cluster {

// Gathers a spread graph's lists on every rank, or cuts one side out of a bisected graph and
// renumbers it, in place or over some of the ranks. Across ranks both follow one pattern: list
// lengths are written one slot up, exchanged and summed to starts, after which each rank can work
// out where any other's entries lie. `part`, `label` and `place` cover all vertices on each rank,
// so only lengths and lists travel. The ranks agree on memory before data moves, so that a failure
// ends the call on all of them.
template <class I>
whole_graph<I>::whole_graph(const order_graph<I>& graph) : nvtxs(graph.nvtxs) {
  adjacency<I>& lists = *this;
  if (!graph.spread()) {
    // Borrowed, so `graph` must keep its lists for as long as this object is used.
    lists = graph;
    return;
  }
  xadj_memory_ = work_buffer<I>(nvtxs + 1);
  adjncy_memory_ = work_buffer<I>(graph.comm.total(graph.entries()));
  // `xadj` is still null here, which is how the caller learns of the failure, on each rank alike.
  if (graph.comm.agree(!xadj_memory_ || !adjncy_memory_)) return;

  I* const starts = xadj_memory_.data();
  for (int64_t v = graph.held.first; v < graph.held.last; ++v) starts[v + 1] = static_cast<I>(graph.degree(v));
  graph.share(starts + 1);
  lengths_to_starts(starts, nvtxs);
  std::copy_n(graph.adjncy, graph.entries(), &adjncy_memory_[starts[graph.held.first]]);
  graph.comm.share(adjncy_memory_.data(), [&](int rank) { return starts[graph.first_of(rank)]; });
  lists = {{0, nvtxs}, starts, adjncy_memory_.data()};
}

namespace {

/// Copies the lists of this rank's vertices of one side, in the child's numbers and without the separator, and calls
/// done(child vertex, entries so far) after each.
template <class I, class Done>
void copy_lists(const order_graph<I>& parent, side which, const I* place, I* lists, Done&& done) {
  I end = 0;
  for (int64_t v = parent.held.first; v < parent.held.last; ++v) {
    if (parent.part[v] != which) continue;
    // No edge joins the sides, so a neighbour outside the separator is on this side and its place
    // is a child number.
    for (const I u : parent.neighbours(v))
      if (parent.part[u] != separator) lists[end++] = place[u];
    done(place[v], end);
  }
}

/// The entries that copy_lists may write
template <class I>
int64_t entries_of_side(const order_graph<I>& parent, side which) {
  // An upper bound: a vertex with 5 neighbours, 2 of them in the separator, counts 5 but writes 3.
  int64_t entries = 0;
  for (int64_t v = parent.held.first; v < parent.held.last; ++v)
    if (parent.part[v] == which) entries += parent.degree(v);
  return entries;
}

template <class I>
bool inherit_labels(const order_graph<I>& parent, side which, const I* place, int64_t size, order_graph<I>& child) {
  child.nvtxs = size;
  child.label = work_buffer<I>(size);
  if (!child.label) return false;
  for (int64_t v = 0; v < parent.nvtxs; ++v)
    if (parent.part[v] == which) child.label[place[v]] = parent.label[v];
  return true;
}

}  // namespace

// Needs a parent that is not spread, since only held vertices are copied. Places rise with v, so
// the child's vertices come as 0, 1, 2 and each call sets the next start.
template <class I>
bool extract_subgraph(const order_graph<I>& parent, side which, const I* place, int64_t size, order_graph<I>& child) {
  if (!child.allocate_lists({0, size}, entries_of_side(parent, which))) return false;
  child.xadj_memory[0] = 0;
  copy_lists(parent, which, place, child.adjncy_memory.data(), [&](I c, I end) { child.xadj_memory[c + 1] = end; });
  return inherit_labels(parent, which, place, size, child);
}

// The targets get equal blocks of the child's vertices. Those that a rank holds in the parent are consecutive in the
// child too, so all that it has for one target is one message, whose length both know from the degrees.
template <class I>
bool distribute_subgraph(const order_graph<I>& parent, side which, const I* place, int64_t size, range targets,
                         order_graph<I>& child) {
  const communicator& comm = parent.comm;
  const int me = comm.rank();
  const work_buffer<I> starts(size + 1), sources(comm.size() + 1), outgoing(entries_of_side(parent, which));
  if (comm.agree(!starts || !sources || !outgoing)) return false;

  // Rank r has the child's vertices from sources[r] on.
  for (int r = 0; r < comm.size(); ++r)
    sources[r + 1] =
        static_cast<I>(std::count(&parent.part[parent.first_of(r)], &parent.part[parent.first_of(r + 1)], which));
  lengths_to_starts(sources.data(), comm.size());
  I before = 0;
  copy_lists(parent, which, place, outgoing.data(),
             [&](I c, I end) { starts[c + 1] = end - std::exchange(before, end); });
  // From here on `starts` describes the child's lists as one long array, on targets and other
  // ranks alike.
  comm.share(&starts[1], [&](int r) { return sources[r]; });
  lengths_to_starts(starts.data(), size);

  const auto block_of = [&](int64_t target) { return split_even(size, targets.size(), target - targets.first); };
  // Stays true on a rank that is no target, which has nothing to allocate but must still join the
  // agreement.
  bool has_memory = true;
  if (targets.holds(me)) {
    const range mine = block_of(me);
    child.vtxdist = work_buffer<I>(targets.size() + 1);
    has_memory = child.vtxdist && child.allocate_lists(mine, starts[mine.last] - starts[mine.first]) &&
                 inherit_labels(parent, which, place, size, child);
  }
  if (comm.agree(!has_memory)) return false;
  if (targets.holds(me)) {
    for (int64_t k = 0; k < targets.size(); ++k) child.vtxdist[k] = static_cast<I>(block_of(targets.first + k).first);
    child.vtxdist[targets.size()] = static_cast<I>(size);
    // Runs through held.last to set the closing entry too; the subtraction makes the rank's own
    // starts begin at 0.
    for (int64_t c = child.held.first; c <= child.held.last; ++c)
      child.xadj_memory[c - child.held.first] = starts[c] - starts[child.held.first];
  }

  // All ranks walk the pairs in the same order, so sends and receives can't wait on each other in
  // a circle.
  for (int target = static_cast<int>(targets.first); target < targets.last; ++target) {
    for (int source = 0; source < comm.size(); ++source) {
      // With sources 0, 3, 6, 8, 10 and two targets, the blocks are 0 - 4 and 5 - 9. Rank 1 has
      // vertices 3 - 5, and sends 3 and 4 to the first target, 5 to the second.
      const range moved = overlap(block_of(target), {sources[source], sources[source + 1]});
      if (moved.empty() || (me != source && me != target)) continue;
      const int64_t first = starts[moved.first], count = starts[moved.last] - first;
      // `first` counts in the child's whole array, while `outgoing` begins at this rank's first
      // vertex and the target's memory at its block.
      const I* from = me == source ? &outgoing[first - starts[sources[me]]] : nullptr;
      I* to = me == target ? &child.adjncy_memory[first - starts[child.held.first]] : nullptr;
      if (source == target)
        std::copy_n(from, count, to);
      else if (me == source)
        comm.send(from, count, target, tag::child_graph);
      else
        comm.recv(to, count, source, tag::child_graph);
    }
  }
  return true;
}

#define INSTANTIATE(I)                                                                             \
  template class whole_graph<I>;                                                                   \
  template bool extract_subgraph(const order_graph<I>&, side, const I*, int64_t, order_graph<I>&); \
  template bool distribute_subgraph(const order_graph<I>&, side, const I*, int64_t, range, order_graph<I>&);
ORVO_CPDS_FOR_EACH_WIDTH(INSTANTIATE)

}  // namespace orvo::cluster
