// The tree table, and the map that shares its panels among threads or ranks.
//
// The top of the elimination tree is a binary tree of separators over D leaves, D a power of two. The panels of all
// leaves are numbered first, then those of the separators in postorder. The table has 2 D pairs (first, last) of panel
// numbers from 1, both included; an empty one is (2, 1). For D = 4:
//
//                 pair 5                      pairs 0 to D - 1        the leaves, ascending
//          pair 6        pair 7               pair D                  all separators together
//       pair 0  pair 1  pair 2  pair 3        pairs D + 1 to 2 D - 1  the separators in pre-order, lower columns first
//  member  3       2       1       0
//
// Member (thread or rank) r owns leaf D - 1 - r; at level l, groups of 2^l members share the separator above their
// leaves. With D = 1 the one member holds both pairs.
#pragma once

#include <bit>

#include "core/range.hpp"
#include "core/types.hpp"

namespace orvo::pds {

/// In the single machine's table the map, `orvo_pds_panel_bounds`, stands from this entry on.
inline constexpr int64_t panel_bounds_offset = 16383;
/// So many leaves fit before it.
inline constexpr int64_t most_leaves = 2048;

/// 1 and the number of times that 2 divides `leaves`
constexpr int64_t level_count(int64_t leaves) { return 1 + std::countr_zero(static_cast<uint64_t>(leaves)); }
/// Entries of a map: pair r * levels + l is the piece of member r at level l.
constexpr int64_t panel_bounds_length(int64_t leaves) { return 2 * leaves * level_count(leaves); }
/// Entries of the single machine's table with its map
constexpr int64_t tree_table_length(int64_t leaves) { return panel_bounds_offset + panel_bounds_length(leaves); }

/// Pair k of a table as a half-open range of panel numbers; an empty pair gives {2, 2}.
template <class I>
constexpr range load_pair(const I* pairs, int64_t k) {
  if (pairs[2 * k] > pairs[2 * k + 1]) return {2, 2};
  return {pairs[2 * k], int64_t{pairs[2 * k + 1]} + 1};
}
template <class I>
constexpr void store_pair(I* pairs, int64_t k, range panels) {
  pairs[2 * k] = static_cast<I>(panels.empty() ? 2 : panels.first);
  pairs[2 * k + 1] = static_cast<I>(panels.empty() ? 1 : panels.last - 1);
}

/// The pair of the node `level` levels above `leaf`; at level 0 the leaf itself
constexpr int64_t pair_above(int64_t leaves, int64_t leaf, int64_t level) {
  if (level == 0) return leaf;
  int64_t pair = leaves + 1;
  // A subtree of `half` leaves has half - 1 separators, which pre-order puts before its sibling.
  for (int64_t half = leaves / 2; half >= (int64_t{1} << level); half /= 2) pair += (leaf & half) != 0 ? half : 1;
  return pair;
}

/// The panels of the group of 2^level members that starts at `first_member`
template <class I>
constexpr range orvo_pds_get_ddist_bounds(const I* tree, int64_t leaves, int64_t first_member, int64_t level) {
  if (leaves == 1) return hull(load_pair(tree, 0), load_pair(tree, 1));
  return load_pair(tree, pair_above(leaves, leaves - 1 - first_member, level));
}

/// Fills the map of one member a leaf: level 0 holds the leaves; above, each separator is cut into one contiguous piece
/// for each member of its group, in their order and of about equal stored entries.
template <class I>
ORVO_CORE_API void orvo_pds_new_pdist_calc(const I* tree, int64_t leaves, const I* super_first_col,
                                           const int64_t* l_col_start, I* panel_bounds);

}  // namespace orvo::pds
