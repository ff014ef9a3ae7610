// What a rank does on each level, from tables written by hand
// ranks: 1
#include "cluster_solver/factor/level_plan.hpp"

#include <gtest/gtest.h>

#include <numeric>

namespace orvo::cluster {
namespace {

// Three ranks on four leaves; rank 0 has no piece of the root.
const std::vector<int32_t> bounds = {5, 6, 8, 8, 2, 1, /**/ 4, 4, 9, 9, 10, 11, /**/ 1, 3, 7, 7, 12, 12};
// Pairs of first and last rank, both included, from the root down to the four leaves. A pair such
// as 2, 1 is empty.
const std::vector<int32_t> tree_ranks = {0, 2, /**/ 2, 2, 0, 1, /**/ 2, 2, 2, 2, 1, 1, 0, 0, /**/ 2, 1};
// In the bounds each rank has one pair of supernodes for each level, the leaves first, counting
// from 1 with the last included. The plans below give the same as half-open ranges: 1, 3 becomes
// {1, 4}.
const rank_map<int32_t> three{3, 4, bounds.data(), tree_ranks.data()};

// Three ranks on two leaves
const std::vector<int32_t> shared_bounds = {4, 6, 2, 1, /**/ 7, 12, 2, 1, /**/ 1, 3, 2, 1};
const std::vector<int32_t> shared_ranks = {0, 2, /**/ 2, 2, 0, 1, /**/ 2, 1};
// Ranks 0 and 1 share the second leaf, with supernodes 4 to 12 between them, and nobody has a
// piece of the root.
const rank_map<int32_t> shared_leaf{3, 2, shared_bounds.data(), shared_ranks.data()};

TEST(LevelPlan, Forms) {
  const struct {
    const rank_map<int32_t>& map;
    int64_t rank, level;
    level_form form;
    range ranks, supernodes;
  } cases[] = {{three, 2, 0, level_form::local, {2, 3}, {1, 4}},
               {three, 2, 1, level_form::local, {2, 3}, {7, 8}},
               {three, 1, 1, level_form::exchange, {0, 2}, {8, 10}},
               {three, 0, 2, level_form::exchange, {0, 3}, {10, 13}},
               {shared_leaf, 1, 0, level_form::pipeline, {0, 2}, {4, 13}}};
  for (const auto& c : cases) {
    const level_plan plan = plan_level(c.map, c.rank, c.level);
    EXPECT_EQ(plan.form, c.form);
    EXPECT_EQ(plan.ranks, c.ranks);
    EXPECT_EQ(plan.supernodes, c.supernodes);
  }
  // The root has no supernodes in this map, so the level is left out.
  EXPECT_EQ(plan_level(shared_leaf, 2, 1).form, level_form::skipped);
  EXPECT_EQ(three.leaves_of(2), (range{0, 2}));
}

TEST(LevelPlan, Buffers) {
  // A dense factor of order 12 in single columns: supernode s has 13 - s values.
  std::vector<int32_t> first_col(13);
  // Supernodes and columns coincide here. The starts count from 1: 1, 13, 24 and so on up to 79,
  // behind the 78 values.
  std::iota(first_col.begin(), first_col.end(), 1);
  std::vector<int64_t> starts{1};
  for (int64_t height = 12; height > 0; --height) starts.push_back(starts.back() + height);
  const pds::factor_structure<int32_t> f{.super_first_col = first_col.data(), .l_col_start = starts.data()};
  // The buffer has room for the largest piece of an exchange, not for their sum: at the root
  // supernodes 10 and 11 of rank 1 take 3 + 2 values.
  EXPECT_EQ(buffer_length(three, 0, f, false).l, 3 + 2);
  EXPECT_EQ(buffer_length(three, 2, f, false).l, 3 + 2);
  // A pipeline needs room for one supernode at a time; the largest of 4 to 12 is 4, with 13 - 4 =
  // 9 values. Rank 2 works alone on its leaf and needs none.
  EXPECT_EQ(buffer_length(shared_leaf, 1, f, false).l, 9);
  EXPECT_EQ(buffer_length(shared_leaf, 2, f, false).l, 0);
}

TEST(LevelPlan, UnsoundMaps) {
  const auto sound_on_all = [](const std::vector<int32_t>& pairs, int64_t leaves = 4) {
    const rank_map<int32_t> map{3, leaves, pairs.data(), tree_ranks.data()};
    return is_sound(map, 0, 12) && is_sound(map, 1, 12) && is_sound(map, 2, 12);
  };
  // Takes the table by value, so each case changes a copy and bounds stays intact.
  const auto with_piece = [](std::vector<int32_t> pairs, int64_t pair, range piece) {
    pds::store_pair(pairs.data(), pair, piece);
    return pairs;
  };
  EXPECT_TRUE(sound_on_all(bounds));
  EXPECT_FALSE(sound_on_all(bounds, 3));
  EXPECT_FALSE(sound_on_all(with_piece(bounds, 0, {5, 6}))) << "a gap";
  // Supernodes 4 and 5 replace 5 and 6. The total is still 12, so counting alone would not find
  // this.
  EXPECT_FALSE(sound_on_all(with_piece(bounds, 0, {4, 6}))) << "a gap and an overlap";
  // Ranks 0 and 1 swap their supernodes on the middle level. Everything is covered once, but the
  // map is still refused.
  EXPECT_FALSE(sound_on_all(with_piece(with_piece(bounds, 1, {9, 10}), 4, {8, 9}))) << "not in the order of the ranks";
}

TEST(LevelPlan, Teams) {
  // With 2 as the last argument a team of 7 shrinks to 4, while 3 stays 3; with 3 as the last
  // argument 7 stays whole. The second argument is a limit: 10 is first cut to 6 and then to 4.
  EXPECT_EQ(team_for_quarters(7, 100, 2), 4);
  EXPECT_EQ(team_for_quarters(3, 100, 2), 3);
  EXPECT_EQ(team_for_quarters(7, 100, 3), 7);
  EXPECT_EQ(team_for_quarters(10, 6, 2), 4);
}

}  // namespace
}  // namespace orvo::cluster
