// Who does what in the factorization by tree levels.
#pragma once

#include <array>

#include "core/direct_solver/panel_map.hpp"

namespace orvo::pds {

/// A tree table of one or two leaves
template <class I>
struct folded_tree {
  int64_t leaves = 1;
  std::array<I, 8> pairs = {};
};

/// Any tree table as one of at most two leaves: each half of the subtrees becomes one leaf, the second half first, and
/// all that lies above them becomes the root. Subtrees (1,2) (3,5) (2,1) (6,6) (7,9) below (10,12) give (6,9) (1,5)
/// (10,12) (10,12).
template <class I>
folded_tree<I> fold_subtrees(const I* subtree_bounds, int64_t subtrees) {
  folded_tree<I> tree;
  tree.leaves = std::min<int64_t>(subtrees, 2);
  if (subtrees <= 2) {
    std::copy_n(subtree_bounds, 4 * subtrees, tree.pairs.begin());
    return tree;
  }
  const auto joined = [&](range half) {
    range panels = {0, 0};
    for (int64_t k = half.first; k < half.last; ++k) panels = hull(panels, load_pair(subtree_bounds, k));
    return panels.first == 0 ? range{0, 0} : panels;
  };
  store_pair(tree.pairs.data(), 0, joined({subtrees / 2, subtrees}));
  store_pair(tree.pairs.data(), 1, joined({0, subtrees / 2}));
  store_pair(tree.pairs.data(), 2, load_pair(subtree_bounds, subtrees));
  store_pair(tree.pairs.data(), 3, load_pair(subtree_bounds, subtrees));
  return tree;
}

struct tree_team {
  int64_t lanes;    // threads that share a panel, meant to be those of one core
  int64_t threads;  // that work
  int64_t groups;   // at level 0; with fewer than there are leaves, one group takes these in turn

  bool operator==(const tree_team&) const = default;
};

/// The lanes follow the thread settings, by which the caller has sized its work space; the rest follows the team that
/// came. Settings and team of 163 on two leaves give 4 lanes and two groups of 80 threads.
constexpr tree_team plan_tree_team(int64_t settings, int64_t team, int64_t leaves) {
  constexpr int64_t two_lanes_from = 80;
  constexpr int64_t four_lanes_from = 160;
  int64_t lanes = 1;
  if (settings >= two_lanes_from) lanes = settings >= four_lanes_from ? 4 : 2;
  if (team < lanes * leaves) lanes = 1;
  if (team < leaves) return {1, 1, 1};
  return {lanes, team / (lanes * leaves) * (lanes * leaves), leaves};
}

}  // namespace orvo::pds
