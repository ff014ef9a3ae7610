// Columns joined into supernodes, and supernodes cut into panels. All numbers count from 0 here.
#pragma once

#include "front/solver/analysis/analysis.hpp"

namespace orvo::solver {

/// An elimination tree in its final numbering. A node stands for one or more scalar columns.
template <class I>
struct column_tree {
  array<I> parent;  // -1 for a root
  array<I> count;   // nodes in a node's column of the factor, itself included
  array<I> width;   // a node's scalar columns
  /// Ascending, from 0 to the number of nodes: no supernode crosses one of these. They may repeat.
  array<I> borders;

  int64_t size() const { return std::ssize(parent); }
};

/// The first node of each supernode, and the number of nodes. A supernode is a path of the tree, so its row list is its
/// own nodes followed by those of the last one's column. `relax` lets it store some zeros to get wider.
template <class I>
array<I> find_supernodes(const column_tree<I>& tree, bool relax);

/// The same for panels. heights[s] is the scalar height of supernode s; it may be empty if limits.entries is not set.
template <class I>
array<I> cut_into_panels(const array<I>& first_node, const array<I>& width, const array<int64_t>& heights,
                         const panel_limits& limits);

}  // namespace orvo::solver
