// The map of panels to any number of ranks, and what a rank then stores
#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "cluster_solver/rank_factor.hpp"

namespace orvo::pds {
namespace {

/// Panels of one column and random heights; a third of the nodes have none.
struct random_tree {
  // Both arrays are one-based and end with a closing entry, so their length is the number of the
  // next panel to be added.
  std::vector<int32_t> table, first_col{1};
  std::vector<int64_t> col_start{1};
  std::mt19937 random;

  random_tree(int64_t leaves, int seed) : table(4 * leaves), random(seed) {
    for (int64_t leaf = 0; leaf < leaves; ++leaf) add_node(leaf);
    const int64_t first_separator = std::ssize(first_col);
    // A separator is added as soon as its last leaf is passed, so children come before parents.
    // With four leaves, leaf 1 brings the node above leaves 0 and 1; leaf 3 brings the one above 2
    // and 3, then the root. The pair at index `leaves` spans all separators.
    for (int64_t leaf = 1; leaf < leaves; leaf += 2)
      for (int64_t level = 1; level < level_count(leaf + 1); ++level) add_node(pair_above(leaves, leaf, level));
    store_pair(table.data(), leaves, {first_separator, std::ssize(first_col)});
  }
  void add_node(int64_t pair) {
    const int64_t first = std::ssize(first_col);
    for (int panels = random() % 3 == 0 ? 0 : 1 + random() % 9; panels > 0; --panels) {
      first_col.push_back(first_col.back() + 1);
      col_start.push_back(col_start.back() + 1 + random() % 20);
    }
    // An empty node stores {first, first}. The first node of a new tree with two panels stores {1,
    // 3}.
    store_pair(table.data(), pair, {first, std::ssize(first_col)});
  }
};

// Builds the map for one random tree, then checks who owns each panel, how the ranks split down
// the tree, and that the ranks' pieces add up to the whole factor.
void check_map(int64_t ranks, int64_t leaves, int seed) {
  SCOPED_TRACE(testing::Message() << ranks << " ranks, " << leaves << " leaves, seed " << seed);
  const random_tree tree(leaves, seed);
  const int64_t levels = level_count(leaves), panels = std::ssize(tree.first_col) - 1;
  std::vector<int32_t> map(2 * ranks * levels), heap(4 * leaves);
  orvo_pds_new_pdist_calc(tree.table.data(), leaves, ranks, tree.first_col.data(), tree.col_start.data(), map.data(),
                          heap.data());
  orvo_pds_pdist_update(ranks, levels, map.data());

  // A node's panels go to its own ranks, in their order; its children share these between them.
  EXPECT_EQ(load_pair(heap.data(), 0), (range{0, ranks}));
  for (int64_t level = 0; level < levels; ++level) {
    for (int64_t leaf = 0; leaf < leaves; leaf += int64_t{1} << level) {
      // Nodes are numbered as in a heap with the root at 0. With four leaves, leaf 2 on level 1
      // gives 1 + 1 = 2, whose children 5 and 6 are leaves 2 and 3. The tree's table counts leaves
      // from the other end, hence leaves - 1 - leaf below.
      const int64_t node = (leaves >> level) - 1 + (leaf >> level);
      const range members = load_pair(heap.data(), node);
      const range own = orvo_pds_get_ddist_bounds(tree.table.data(), leaves, leaves - 1 - leaf, level);
      for (int64_t s = own.first, before = 0; s < own.last; ++s) {
        int64_t found = 0;
        const int64_t owner = orvo_pds_rank_of_panel(s, map.data(), ranks, found, levels - 1, levels);
        // A rank that has a node to itself has everything beneath it too, so only shared nodes
        // need to be found at their own level.
        EXPECT_TRUE(members.holds(owner) && owner >= before && (found == level || members.size() == 1));
        before = owner;
      }
      if (level == 0) continue;
      const range earlier = load_pair(heap.data(), 2 * node + 1), later = load_pair(heap.data(), 2 * node + 2);
      EXPECT_EQ(hull(earlier, later), members);
      // Five ranks, for instance, must fall into two and three. A single rank cannot be split and
      // goes to both children.
      EXPECT_LE(std::abs(earlier.size() - later.size()), 1);
      EXPECT_TRUE(members.size() == 1 || later.last == earlier.first);
    }
  }

  // Every panel is stored once.
  const factor_structure<int32_t> f{.super_first_col = tree.first_col.data(), .l_col_start = tree.col_start.data()};
  std::vector<int> holders(panels);
  int64_t stored = 0;
  for (int64_t rank = 0; rank < ranks; ++rank) {
    const auto mine = cluster::rank_pieces::of(f, false, map.data(), levels, rank);
    stored += mine.size().l;
    for (int64_t s = 1; s <= panels; ++s)
      if (mine.holds(s)) ++holders[s - 1];
  }
  EXPECT_EQ(holders, std::vector<int>(panels, 1));
  // The sum of the sizes also catches a rank that holds the right panels but counts wrong heights;
  // col_start begins at 1, hence the - 1.
  EXPECT_EQ(stored, tree.col_start.back() - 1);
}

// Includes rank counts that are no power of two and ones above the number of leaves.
TEST(rank_map, gives_every_panel_to_one_rank_of_its_node) {
  for (int64_t ranks = 1; ranks <= 9; ++ranks)
    for (const int64_t leaves : {1, 2, 4, 8, 16})
      for (int seed = 0; seed < 10; ++seed) check_map(ranks, leaves, seed);
}

}  // namespace
}  // namespace orvo::pds
