// The graphs of the nested dissection, and the steps on them.
//
//   driver -> groups -> dissect -+-> bisect, by the separators of the direct solver
//                                +-> children, on one process or on half the ranks each -> dissect, or a leaf
//
// The leader of a thread group makes these calls. A step that returns a bool is false for lack of memory, and then on
// all ranks of its graph.
#pragma once

#include <span>

#include "cluster_solver/steps.hpp"
#include "direct_solver/ordering/thread_group.hpp"

namespace orvo::cluster {

using pds::thread_group;

/// What a bisection makes of a vertex. No edge joins the two sides.
using side = int32_t;
inline constexpr side side_0 = 0, separator = 1, side_2 = 2;
constexpr side opposite(side one) { return side_2 - one; }

/// Adjacency lists of consecutive vertices; it owns nothing.
template <class I>
struct adjacency {
  range held = {0, 0};
  const I* xadj = nullptr;  // from 0
  const I* adjncy = nullptr;

  range entries_of(int64_t v) const { return {xadj[v - held.first], xadj[v - held.first + 1]}; }
  int64_t degree(int64_t v) const { return entries_of(v).size(); }
  std::span<const I> neighbours(int64_t v) const { return {adjncy + entries_of(v).first, adjncy + entries_of(v).last}; }
  int64_t entries() const { return xadj[held.size()]; }
};

/// One graph as one rank sees it: the lists of its own vertices, and all other arrays for all vertices
template <class I>
struct orvo_cpds_order_graph : adjacency<I> {
  communicator comm;  // of the ranks that hold it; without MPI if that is one
  int64_t nvtxs = 0;
  work_buffer<I> vtxdist;  // with several ranks: the first vertex of each, and nvtxs
  work_buffer<I> label;    // the number of each vertex in the top graph
  work_buffer<side> part;

  work_buffer<I> xadj_memory, adjncy_memory;  // empty if the lists are borrowed

  bool spread() const { return comm.size() > 1; }
  /// The first vertex of a rank, or nvtxs
  int64_t first_of(int rank) const {
    if (spread()) return vtxdist[rank];
    return rank == 0 ? 0 : nvtxs;
  }

  /// Room for the lists of the vertices `vertices`
  bool allocate_lists(range vertices, int64_t room) {
    xadj_memory = work_buffer<I>(vertices.size() + 1);
    adjncy_memory = work_buffer<I>(room);
    static_cast<adjacency<I>&>(*this) = {vertices, xadj_memory.data(), adjncy_memory.data()};
    return xadj_memory && adjncy_memory;
  }
  /// Every rank gives the others its own vertices' entries of an array.
  template <class T>
  void share(T* of_vertices) const {
    if (spread()) comm.share(of_vertices, [&](int rank) { return first_of(rank); });
  }
};

template <class I>
using order_graph = orvo_cpds_order_graph<I>;

/// All lists of a graph, on each of its ranks; false without memory
template <class I>
class whole_graph : public adjacency<I> {
 public:
  explicit whole_graph(const order_graph<I>& graph);
  explicit operator bool() const { return this->xadj != nullptr; }

  int64_t nvtxs;

 private:
  work_buffer<I> xadj_memory_, adjncy_memory_;
};

/// Vertex v belongs to group group_of[v]; group g are the vertices from starts[g] to starts[g + 1] - 1.
template <class I>
struct vertex_groups {
  work_buffer<I> group_of, starts;
  int64_t count = 0;

  explicit vertex_groups(int64_t vertices) : group_of(vertices), starts(vertices + 1) {}
  explicit operator bool() const { return group_of && starts; }
};

/// Finds runs of coupled vertices with much the same neighbours, as the unknowns of one grid point. One process only.
template <class I>
void group_similar_vertices(const order_graph<I>& graph, vertex_groups<I>& groups, const thread_group& threads);

/// The graph of the groups
template <class I>
bool contract_graph(const order_graph<I>& fine, const vertex_groups<I>& groups, order_graph<I>& coarse);

/// Sets `part`, alike on all ranks, to two sides of about equal size and a small separator.
template <class I>
bool bisect(order_graph<I>& graph, const thread_group& threads);

/// Gives separator vertices that touch only one side to that side.
template <class I>
void finalize_separator(order_graph<I>& graph);

/// The graph of one side. place[v] is the number of v among the vertices of its class, `size` that of the side's.
template <class I>
bool extract_subgraph(const order_graph<I>& parent, side which, const I* place, int64_t size, order_graph<I>& child);

/// The same for a graph on several ranks. The child goes to the ranks `targets`, whose communicator it has already.
template <class I>
bool distribute_subgraph(const order_graph<I>& parent, side which, const I* place, int64_t size, range targets,
                         order_graph<I>& child);

/// A graph of no more vertices is not bisected.
inline constexpr int64_t largest_leaf = 25;

/// place[v] = where vertex v of a leaf comes in its order, from 0
template <class I>
void order_small_subgraph(const adjacency<I>& leaf, int* place);

/// What all graphs of one ordering share. A rank writes the numbers and weights of the graphs on which it is rank 0.
template <class I>
struct dissection {
  I* order;         // the place of each vertex of the top graph
  const I* vsize;   // the rows that each stands for
  I* node_weights;  // rows in each node; those of level l, from 1 at the root, begin at 2 leaves - 2^l
  int64_t leaves, levels;
};

/// Orders the top graph: side 0, then side 2, then the separator, and so on. False on the ranks that know of a failure.
template <class I>
bool nested_dissection(const dissection<I>& result, order_graph<I>& top, const thread_group& threads);

}  // namespace orvo::cluster

/// X(index type)
#define ORVO_CPDS_FOR_EACH_WIDTH(X) X(int32_t) X(int64_t)
