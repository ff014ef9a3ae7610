// Pieces of work that a team shares
#include "services/shared_pieces.hpp"

#include <gtest/gtest.h>

#include <vector>

#include "services/team.hpp"

using namespace orvo;

TEST(shared_pieces, each_is_done_once) {
  for (const auto& [pieces, threads] : {std::pair{0, 3}, {2, 5}, {4, 4}, {101, 1}, {101, 7}, {1000, 260}}) {
    std::vector<std::atomic<int>> done(pieces);
    shared_pieces shared;
    run_team(threads, [&, pieces = pieces](int64_t t, int64_t team) {
      shared.work_off(pieces, t, team, [&](int64_t piece) { ++done.at(piece); });
    });
    for (const auto& count : done) ASSERT_EQ(count, 1) << pieces << " over " << threads;
  }
}

// Thread 1 of 3 does its own pieces 2 and 3 in order, then takes those of thread 2 from the back,
// 5 and 4, then 1 and 0. Thread 0 comes later and adds nothing, so no entry is below 10.
TEST(shared_pieces, a_thread_begins_with_its_own_and_leaves_nothing_to_a_late_one) {
  shared_pieces shared;
  std::vector<int64_t> order;
  for (const int64_t t : {1, 0}) shared.work_off(6, t, 3, [&](int64_t piece) { order.push_back(10 * t + piece); });
  EXPECT_EQ(order, (std::vector<int64_t>{12, 13, 15, 14, 11, 10}));
}
