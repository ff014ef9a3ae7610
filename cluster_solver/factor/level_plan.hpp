// What a rank does on each level of the tree: a pure function of the tables that all ranks hold alike.
//
//   level 2    root         ranks 0 1 2    pieces | 0 | 1 | 2 |            exchange, pipeline
//   level 1    separators   rank 2: local       ranks 0 1: | 0 | 1 |       exchange, pipeline
//   level 0    leaves       2     2             1     0                    local
//
// A *node* is a leaf or a separator with the ranks that share it, a *piece* what one rank holds on one level.
// Supernodes count from 1.
#pragma once

#include "cluster_solver/rank_factor.hpp"

namespace orvo::cluster {

/// Whether the tables of a tree with so many leaves can be read at all
constexpr bool is_leaf_count(int64_t leaves) {
  return leaves >= 1 && std::has_single_bit(static_cast<uint64_t>(leaves)) &&
         pds::level_count(leaves) <= rank_pieces::most_levels;
}

/// The two tables of orvo_pds_new_pdist_calc; it owns neither.
template <class I>
struct rank_map {
  int64_t ranks = 1;
  int64_t leaves = 1;
  const I* panel_bounds = nullptr;
  const I* tree_ranks = nullptr;

  int64_t levels() const { return pds::level_count(leaves); }
  range piece(int64_t rank, int64_t level) const { return pds::load_pair(panel_bounds, rank * levels() + level); }

  /// The ranks of the node that `rank` has on a level, as split_levels groups them; empty if it has none
  range node_of(int64_t rank, int64_t level) const {
    const int64_t nodes = leaves >> level;
    for (int64_t node = 2 * nodes - 2; node >= nodes - 1; --node)
      if (const range members = pds::load_pair(tree_ranks, node); members.holds(rank)) return members;
    return {0, 0};
  }

  /// The leaves, from 0, that a rank has, alone or with others
  range leaves_of(int64_t rank) const {
    range found{0, 0};
    for (int64_t leaf = 0; leaf < leaves; ++leaf)
      if (pds::load_pair(tree_ranks, leaves - 1 + leaf).holds(rank)) found = hull(found, {leaf, leaf + 1});
    return found;
  }
};

enum class level_form {
  skipped,   // the rank has no node, or the node no supernodes
  local,     // the rank is alone in its node
  pipeline,  // a shared leaf
  exchange   // a shared separator: the updates from below are summed, then comes the pipeline
};

struct level_plan {
  level_form form = level_form::skipped;
  range ranks = {0, 0};       // of the node; rank r is number r - ranks.first in the level's communicator
  range supernodes = {0, 0};  // the pieces of all these
  range piece = {0, 0};       // this rank's
};

template <class I>
level_plan plan_level(const rank_map<I>& map, int64_t rank, int64_t level) {
  level_plan plan;
  plan.ranks = map.node_of(rank, level);
  plan.piece = map.piece(rank, level);
  for (int64_t r = plan.ranks.first; r < plan.ranks.last; ++r)
    plan.supernodes = hull(plan.supernodes, map.piece(r, level));
  if (plan.supernodes.empty()) return plan;
  if (plan.ranks.size() == 1)
    plan.form = level_form::local;
  else
    plan.form = level == 0 ? level_form::pipeline : level_form::exchange;
  return plan;
}

/// One rank's share of the check of a map. If it holds on all ranks, every supernode lies in exactly one piece, and the
/// pieces of a node follow each other in the order of its ranks.
template <class I>
bool is_sound(const rank_map<I>& map, int64_t rank, int64_t supernodes) {
  if (!is_leaf_count(map.leaves)) return false;
  const int64_t pairs = map.ranks * map.levels();
  int64_t held = 0;
  for (int64_t pair = 0; pair < pairs; ++pair) {
    const range piece = pds::load_pair(map.panel_bounds, pair);
    if (!piece.empty() && !range{1, supernodes + 1}.holds(piece)) return false;
    held += piece.size();
  }
  if (held != supernodes) return false;

  for (int64_t level = 0; level < map.levels(); ++level) {
    const range mine = map.piece(rank, level), node = map.node_of(rank, level);
    if (!range{0, map.ranks}.holds(node) || (node.empty() && !mine.empty())) return false;
    for (int64_t pair = 0; pair < pairs; ++pair)
      if (pair != rank * map.levels() + level && !overlap(mine, pds::load_pair(map.panel_bounds, pair)).empty())
        return false;

    range so_far{0, 0};
    for (int64_t r = node.first; r < node.last; ++r) {
      const range piece = map.piece(r, level);
      if (map.node_of(r, level) != node) return false;
      if (!piece.empty() && !so_far.empty() && piece.first != so_far.last) return false;
      so_far = hull(so_far, piece);
    }
  }
  return true;
}

/// The room that a rank's messages need: for another rank's piece of a shared separator, or for one of its supernodes
/// in a shared leaf. The rank's own pieces are summed and sent where they lie.
template <class I>
value_counts buffer_length(const rank_map<I>& map, int64_t rank, const pds::factor_structure<I>& f, bool has_u) {
  value_counts longest;
  const auto include = [&](range supernodes) {
    const value_counts values = values_in(f, has_u, supernodes);
    longest = {std::max(longest.l, values.l), std::max(longest.u, values.u)};
  };
  for (int64_t level = 0; level < map.levels(); ++level) {
    const range node = map.node_of(rank, level);
    for (int64_t r = node.first; r < node.last; ++r)
      if (r != rank) in_blocks(map.piece(r, level), level == 0 ? 1 : 0, include);
  }
  return longest;
}

/// Two ranks of so many threads or more may divide them into as many groups, one for each of their leaves.
inline constexpr int64_t quarters = 4;

/// The team of the drivers that take the analysis from rank 0. A budget of 7 gives 4 threads on two ranks, else 7.
constexpr int64_t team_for_quarters(int64_t budget, int64_t n, int64_t ranks) {
  const int64_t threads = std::max<int64_t>(std::min(budget, n), 1);
  return ranks == 2 && threads >= quarters ? threads / quarters * quarters : threads;
}

/// Whether the team that came works on a level of the form `local` at the leaves in quarters
template <class I>
bool in_quarters(const rank_map<I>& map, int64_t rank, int64_t team) {
  return map.ranks == 2 && team % quarters == 0 && map.leaves_of(rank).size() == quarters;
}

}  // namespace orvo::cluster
