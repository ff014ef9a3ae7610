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
#include <initializer_list>

#include "core/range.hpp"
#include "core/types.hpp"

namespace orvo::pds {

/// In the single machine's table the map, `panel_bounds`, stands from this entry on.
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

/// The same for any number of members, with members * level_count(leaves) pairs. The m members of a node divide into
/// m / 2 and the rest, the larger share going to the child with more stored entries. A lone member keeps both children,
/// and has one piece for its nodes of a level; with 8 leaves or more, one piece on level 1 for all its separators.
///
/// `tree_ranks` (2 * leaves pairs, may be null) gets the first and last member of each node. It is a heap: pair q has
/// the children 2 q + 1 (lower columns, higher members) and 2 q + 2; leaf j is leaves - 1 + j.
/// For 3 members on 4 leaves it may be   (0,2);   (2,2) (0,1);   (2,2) (2,2) (1,1) (0,0).
template <class I>
ORVO_CORE_API void orvo_pds_new_pdist_calc(const I* tree, int64_t leaves, int64_t members, const I* super_first_col,
                                           const int64_t* l_col_start, I* panel_bounds, I* tree_ranks);

/// For two members with four leaves each: joins a member's pieces of levels 1 and 2 on level 1. Else it does nothing.
template <class I>
constexpr void orvo_pds_pdist_update(int64_t members, int64_t levels, I* panel_bounds) {
  if (members != 2 || levels != level_count(8)) return;
  for (const int64_t pair : {int64_t{1}, levels + 1}) {
    store_pair(panel_bounds, pair, hull(load_pair(panel_bounds, pair), load_pair(panel_bounds, pair + 1)));
    store_pair(panel_bounds, pair + 1, {});
  }
}

/// The member whose piece holds panel s on one of the levels `level` to last_level, and then `level` is that one; or
/// -1.
template <class I>
constexpr int64_t orvo_pds_rank_of_panel(int64_t s, const I* panel_bounds, int64_t members, int64_t& level,
                                         int64_t last_level, int64_t levels) {
  for (int64_t l = level; l <= last_level; ++l) {
    for (int64_t member = 0; member < members; ++member) {
      if (!load_pair(panel_bounds, member * levels + l).holds(s)) continue;
      level = l;
      return member;
    }
  }
  return -1;
}

}  // namespace orvo::pds
