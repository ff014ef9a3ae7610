// From a cut to a separator: vertices are taken greedily, the one with the most uncovered cut edges first, until those
// that are left don't touch each other. Each rank proposes its own vertices, and all keep the same counts.
#include "cluster_solver/ordering/graph.hpp"

namespace orvo::cluster {
namespace {

template <class I>
class cut_cover {
 public:
  explicit cut_cover(order_graph<I>& graph)
      : graph_(graph),
        part_(graph.part.data()),
        uncovered_(graph.nvtxs),
        heap_(graph.held.size()),
        message_(graph.spread() ? graph.nvtxs : 0) {}
  explicit operator bool() const { return uncovered_ && heap_ && message_; }

  void run() {
    count_cut_edges();
    while (take_best() > 1) continue;
    for (int r = 0; r < graph_.comm.size(); ++r) {
      if (r == graph_.comm.rank()) cover_lone_edges();
      graph_.comm.bcast(uncovered_.data(), graph_.nvtxs, r);
      graph_.comm.bcast(taken_from_, 3, r);
    }
    for (int64_t v = 0; v < graph_.nvtxs; ++v)
      if (uncovered_[v] == taken) part_[v] = separator;
  }

 private:
  static constexpr I taken = -2;
  /// A vertex and its count at the time it was entered; counts only fall. Of equals the highest vertex comes first.
  struct proposal {
    I count, vertex;
    auto operator<=>(const proposal&) const = default;
  };

  void count_cut_edges() {
    for (I v = static_cast<I>(graph_.held.first); v < graph_.held.last; ++v) {
      uncovered_[v] =
          static_cast<I>(std::ranges::count_if(graph_.neighbours(v), [&](I u) { return part_[u] != part_[v]; }));
      if (uncovered_[v] > 0) heap_[heap_size_++] = {uncovered_[v], v};
    }
    std::make_heap(&heap_[0], &heap_[heap_size_]);
    graph_.share(uncovered_.data());
  }

  /// This rank's vertex with the most uncovered edges; a count of 0 if there is none
  proposal best_here() {
    while (heap_size_ > 0 && heap_[0].count != uncovered_[heap_[0].vertex]) {
      std::pop_heap(&heap_[0], &heap_[heap_size_--]);
      proposal& stale = heap_[heap_size_];
      stale.count = uncovered_[stale.vertex];
      if (stale.count > 0) std::push_heap(&heap_[0], &heap_[++heap_size_]);
    }
    return heap_size_ > 0 ? heap_[0] : proposal{0, -1};
  }

  /// Takes the best of all proposals, of equals that of the lowest rank, and returns how many edges it covers.
  int64_t take_best() {
    const communicator& comm = graph_.comm;
    const proposal own = best_here();
    const int64_t bid = comm.greatest(int64_t{own.count} * comm.size() + comm.size() - 1 - comm.rank());
    const int64_t count = bid / comm.size();
    const int winner = comm.size() - 1 - static_cast<int>(bid % comm.size());
    if (count == 0) return 0;

    // The winner tells the vertex, and the other ends of its uncovered edges.
    const auto cover_edge_to = [&](I u) { --uncovered_[u]; };
    I chosen = own.vertex;
    if (comm.rank() == winner) {
      I* next = message_.data();
      for (const I u : graph_.neighbours(chosen)) {
        if (part_[u] == part_[chosen] || uncovered_[u] == taken) continue;
        cover_edge_to(u);
        if (graph_.spread()) *next++ = u;
      }
      if (graph_.spread()) *next = chosen;
    }
    if (graph_.spread()) comm.bcast(message_.data(), count + 1, winner);
    if (comm.rank() != winner) {
      std::for_each(&message_[0], &message_[count], cover_edge_to);
      chosen = message_[count];
    }
    take(chosen);
    return count;
  }

  /// Each edge that is left gets its end on the side that has given fewer vertices so far.
  void cover_lone_edges() {
    for (I v = static_cast<I>(graph_.held.first); v < graph_.held.last; ++v) {
      if (uncovered_[v] != 1) continue;
      for (const I u : graph_.neighbours(v)) {
        if (uncovered_[u] != 1 || part_[u] == part_[v]) continue;
        const side giver = taken_from_[side_2] > taken_from_[side_0] ? side_0 : side_2;
        uncovered_[u] = uncovered_[v] = 0;
        take(part_[v] == giver ? v : u);
        break;
      }
    }
  }

  void take(I v) {
    uncovered_[v] = taken;
    ++taken_from_[part_[v]];
  }

  const order_graph<I>& graph_;
  side* part_;
  work_buffer<I> uncovered_;  // each vertex's cut edges that are not yet covered, or `taken`
  work_buffer<proposal> heap_;
  int64_t heap_size_ = 0;
  work_buffer<I> message_;
  int64_t taken_from_[3] = {};  // by side
};

}  // namespace

template <class I>
bool vertex_cover_separator(order_graph<I>& graph) {
  cut_cover<I> cover(graph);
  if (graph.comm.agree(!cover)) return false;
  cover.run();
  return true;
}

#define INSTANTIATE(I) template bool vertex_cover_separator(order_graph<I>&);
ORVO_CPDS_FOR_EACH_WIDTH(INSTANTIATE)

}  // namespace orvo::cluster
