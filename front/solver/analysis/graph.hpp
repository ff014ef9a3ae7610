// The graph that is ordered. Its nodes are the matrix's (block) columns, or small groups of them that must stay in one
// panel.
#pragma once

#include "front/solver/analysis/analysis.hpp"

namespace orvo::solver {

template <class I>
struct node_graph {
  compressed_rows<I> edges;  // both ways, without loops
  array<I> width;            // a node's scalar columns
  /// The caller's columns that each node stands for; without any arrays if node v is column v.
  compressed_rows<I> members;
  /// The node that each has to follow, to get a pivot from it; -1 for none. Without any followers empty.
  array<I> leader;
  array<I> row_at;  // the row that moves to the place of each column, from 0; empty where all stay

  int64_t size() const { return edges.size(); }
  bool grouped() const { return !members.start.empty(); }
};

/// `matched` may be empty.
template <class I>
node_graph<I> graph_of(const matrix_pattern<I>& a, matched_columns<I> matched,
                       const analysis_parameters<I>& parameters);

/// The graph of the `count` nodes that get a new number, from 0; -1 leaves a node out.
template <class I>
compressed_rows<I> subgraph(const compressed_rows<I>& edges, const array<I>& renamed, int64_t count, int64_t threads);

/// inverse[order[k] - base] = k, from 0
template <class I>
array<I> inverse_of(const array<I>& order, I base = 0) {
  array<I> inverse(order.size());
  for (I k = 0; k < std::ssize(order); ++k) inverse[order[k] - base] = k;
  return inverse;
}

/// The same numbers, counted from 1
template <class I>
array<I> from_one(array<I> numbers) {
  for (I& number : numbers) ++number;
  return numbers;
}

}  // namespace orvo::solver
