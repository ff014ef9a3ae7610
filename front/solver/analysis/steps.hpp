// The steps of the analysis after the graph, in their order.
#pragma once

#include "core/direct_solver/panel_map.hpp"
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

/// The order of the nested dissection (order.cpp). The graph's arrays are changed and restored.
template <class I>
dissected<I> first_order(node_graph<I>& graph, const analysis_parameters<I>& parameters, int64_t leaves);

/// The final order from a first one, in which `parent` and `count` are given; `width` is by nodes. The places from
/// `free` on stay as they are.
template <class I>
ordered_nodes<I> in_postorder_by_domain(const dissected<I>& first, const array<I>& parent, const array<I>& count,
                                        const array<I>& width, int64_t leaves, I free);

/// The 2 D pairs of the tree table. first_panel(d) is the panel, from 1, with which domain d begins, or the next one
/// that is not empty; it is asked for d = 1 to 2 D - 1 in turn.
template <class I, class FirstPanel>
void fill_tree_table(I* table, int64_t leaves, int64_t panel_count, FirstPanel&& first_panel) {
  const int64_t beyond = panel_count + 1;
  const array<int64_t> pairs = pairs_of_domains(leaves);
  range panels{1, 1};
  for (int64_t domain = 0; domain < std::ssize(pairs); ++domain) {
    panels = {panels.last, first_panel(domain + 1)};
    pds::store_pair(table, pairs[domain], panels);
    if (domain == leaves - 1) pds::store_pair(table, leaves, {panels.last, beyond});
  }
  if (leaves == 1) {
    // There is no separator, so the last panel stands in for one.
    pds::store_pair(table, 0, {1, beyond - 1});
    pds::store_pair(table, 1, {beyond - 1, beyond});
  }
}

/// The operations that factor a panel: a column of h rows costs h^2, and twice that with U.
inline double panel_flops(int64_t height, int64_t width, bool has_u) {
  const auto sum_of_squares = [](double up_to) { return up_to * (up_to + 1) * (2 * up_to + 1) / 6; };
  return (has_u ? 2 : 1) * (sum_of_squares(height) - sum_of_squares(height - width));
}

/// The first order, elimination tree, counts, and the final order (tree.cpp)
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
