// The steps of the analysis after the graph, in their order.
#pragma once

#include "front/solver/analysis/graph.hpp"
#include "front/solver/analysis/supernodes.hpp"

namespace orvo::solver {

/// The nodes of a graph in their final order, all from 0. The 2 D - 1 domains follow each other: the leaves, then the
/// separators in postorder.
template <class I>
struct ordered_nodes {
  array<I> node_at;       // each place
  array<I> place_of;      // each node
  array<I> domain_start;  // 2 D places
  column_tree<I> tree;    // by places
};

/// The pairs of the tree table that stand for the domains, in the domains' order
array<int64_t> pairs_of_domains(int64_t leaves);

/// Ordering, elimination tree and counts. The graph's arrays are changed and restored.
template <class I>
ordered_nodes<I> order_nodes(node_graph<I>& graph, const analysis_parameters<I>& parameters, int64_t leaves);

/// Sets the order, the panels and their row lists.
template <class I>
void list_rows(const node_graph<I>& graph, const ordered_nodes<I>& nodes, const analysis_parameters<I>& parameters,
               analysis<I>& plan);

/// From the row lists: each panel's sources and parent, and the order in which panels are handed out
template <class I>
void list_updates(analysis<I>& plan);

/// From the row lists: where the columns lie in L and U, the arrays of block storage, and the sizes
template <class I>
void lay_out_storage(const matrix_pattern<I>& a, analysis<I>& plan);

/// From all of that: where each entry of the matrix goes
template <class I>
void list_entries(const matrix_pattern<I>& a, bool scaled, int64_t threads, analysis<I>& plan);

}  // namespace orvo::solver
