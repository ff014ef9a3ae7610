// Columns whose diagonal entry is too small for a pivot, and what the order does for them. Their matched entry a(i,j)
// is large:
//
//   [ a(i,i)  a(i,j) ]     Once the strong column i is eliminated, the weak column j has the pivot
//   [ a(j,i)  a(j,j) ]     a(j,j) - a(j,i) a(i,j) / a(i,i). If both are weak, they can be a 2 x 2 pivot of one panel.
#pragma once

#include "front/solver/analysis/graph.hpp"

namespace orvo::solver {

/// The row of a general matrix that goes to the place of each column, from 0. Where rows can stay they had better: on a
/// grid, moved rows may turn the elimination into a recurrence that grows exponentially. Those that move do so along
/// whole cycles of the matching, and `matched` then has them on the diagonal. `all_move` leaves no choice.
template <class I>
array<I> place_rows(const compressed_rows<I>& pattern, bool all_move, matched_columns<I>& matched);

/// Gives each weak column a leader, or a node in common with its neighbours on the matching's cycle. The nodes of
/// `graph` are the columns before.
template <class I>
void provide_pivots(const matched_columns<I>& matched, bool symmetric, int64_t threads, node_graph<I>& graph);

/// Joins the nodes that hold one of these columns, and those that have to follow one of them, to the last node of all.
template <class I>
void postpone(std::span<const I> columns, int64_t threads, node_graph<I>& graph);

}  // namespace orvo::solver
