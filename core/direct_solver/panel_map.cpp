#include "core/direct_solver/panel_map.hpp"

namespace orvo::pds {
namespace {

/// Cuts `panels` into `pieces` runs of about equal stored entries and calls take(piece, run) for each, in order.
template <class I, class Take>
void cut_by_entries(range panels, int64_t pieces, const I* super_first_col, const int64_t* l_col_start, Take&& take) {
  const auto entries_before = [&](int64_t s) { return l_col_start[super_first_col[s - 1] - 1]; };
  const int64_t start = panels.empty() ? 0 : entries_before(panels.first);
  const int64_t total = panels.empty() ? 0 : entries_before(panels.last) - start;
  int64_t first = panels.first;
  for (int64_t piece = 0; piece < pieces; ++piece) {
    // A panel goes to the piece that holds its middle.
    const int64_t end = start + total * (piece + 1) / pieces;
    int64_t last = first;
    while (last < panels.last && entries_before(last) + entries_before(last + 1) <= 2 * end) ++last;
    take(piece, range{first, last});
    first = last;
  }
}

/// Hands the nodes of the tree to the members, from the root down.
template <class I>
struct dealer {
  const I* tree;
  int64_t leaves;
  const I* super_first_col;
  const int64_t* l_col_start;
  I *panel_bounds, *tree_ranks;

  /// A node is known by its level and the first leaf below it.
  range panels_of(int64_t level, int64_t leaf) const {
    return orvo_pds_get_ddist_bounds(tree, leaves, leaves - 1 - leaf, level);
  }

  /// Stored in a node and all below it
  int64_t entries_of(int64_t level, int64_t leaf) const {
    int64_t entries = 0;
    if (const range own = panels_of(level, leaf); !own.empty())
      entries = l_col_start[super_first_col[own.last - 1] - 1] - l_col_start[super_first_col[own.first - 1] - 1];
    if (level == 0) return entries;
    return entries + entries_of(level - 1, leaf) + entries_of(level - 1, leaf + (int64_t{1} << (level - 1)));
  }

  /// `joined`: a lone member has so many leaves that its separators of one level are not contiguous.
  void deal(int64_t level, int64_t leaf, range members, bool joined) const {
    if (tree_ranks) {
      const int64_t node = (leaves >> level) - 1 + (leaf >> level);
      tree_ranks[2 * node] = static_cast<I>(members.first);
      tree_ranks[2 * node + 1] = static_cast<I>(members.last - 1);
    }
    joined = joined || (members.size() == 1 && level >= 3);
    const int64_t piece_level = joined ? std::min<int64_t>(level, 1) : level;
    cut_by_entries(panels_of(level, leaf), members.size(), super_first_col, l_col_start, [&](int64_t k, range panels) {
      const int64_t pair = (members.first + k) * level_count(leaves) + piece_level;
      store_pair(panel_bounds, pair, hull(load_pair(panel_bounds, pair), panels));
    });
    if (level == 0) return;

    const int64_t later_leaf = leaf + (int64_t{1} << (level - 1));
    range earlier = members, later = members;
    if (members.size() > 1) {
      int64_t later_share = members.size() / 2;
      if (members.size() % 2 == 1 && entries_of(level - 1, later_leaf) >= entries_of(level - 1, leaf)) ++later_share;
      later.last = earlier.first = members.first + later_share;
    }
    deal(level - 1, leaf, earlier, joined);
    deal(level - 1, later_leaf, later, joined);
  }
};

}  // namespace

template <class I>
void orvo_pds_new_pdist_calc(const I* tree, int64_t leaves, int64_t members, const I* super_first_col,
                             const int64_t* l_col_start, I* panel_bounds, I* tree_ranks) {
  const int64_t levels = level_count(leaves);
  for (int64_t pair = 0; pair < members * levels; ++pair) store_pair(panel_bounds, pair, {});
  if (tree_ranks) store_pair(tree_ranks, 2 * leaves - 1, {});
  dealer<I>{tree, leaves, super_first_col, l_col_start, panel_bounds, tree_ranks}.deal(levels - 1, 0, {0, members},
                                                                                       false);
}

template <class I>
void orvo_pds_new_pdist_calc(const I* tree, int64_t leaves, const I* super_first_col, const int64_t* l_col_start,
                             I* panel_bounds) {
  orvo_pds_new_pdist_calc<I>(tree, leaves, leaves, super_first_col, l_col_start, panel_bounds, nullptr);
}

#define INSTANTIATE(I)                                                                    \
  template void orvo_pds_new_pdist_calc(const I*, int64_t, const I*, const int64_t*, I*); \
  template void orvo_pds_new_pdist_calc(const I*, int64_t, int64_t, const I*, const int64_t*, I*, I*);
INSTANTIATE(int32_t)
INSTANTIATE(int64_t)

}  // namespace orvo::pds
