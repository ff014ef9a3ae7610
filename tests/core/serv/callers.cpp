/*
 * Checks three rules as tables of inputs and expected results: how many cores remain beside busy
 * threads, how many of these a call gets beside others, and whether a team's measured
 * interruptions mean that it was in the way.
 */
#include "core/serv/callers.hpp"

#include <gtest/gtest.h>

using namespace orvo;

TEST(callers, busy_threads_keep_up_to_half_of_the_cores) {
  // With 8 cores, 7 busy threads leave 4 rather than 1, because half of the cores is the floor.
  const struct {
    int64_t busy, cores, left;
  } rows[] = {{0, 8, 8}, {1, 8, 7}, {4, 8, 4}, {7, 8, 4}, {2, 3, 1}, {1, 2, 1}};
  for (const auto& row : rows) EXPECT_EQ(cores_beside(row.busy, row.cores), row.left) << row.busy << ", " << row.cores;
}

TEST(callers, get_what_the_others_leave_but_at_least_an_equal_part) {
  // Six cores held by 3 others leave 8 - 6 = 2, and an equal part is 8 / 4 = 2 as well. Beside 9
  // others the part 8 / 10 falls below one, but the share stays 1.
  const struct {
    int64_t cores_left;
    company others;
    int64_t share;
  } rows[] = {
      {8, {0, 0}, 8}, {8, {1, 1}, 7},  // one that works on its own
      {8, {1, 8}, 4},                  // one that came first
      {8, {3, 6}, 2}, {8, {3, 3}, 5}, {8, {9, 20}, 1}, {0, {0, 0}, 1},
  };
  for (const auto& row : rows)
    EXPECT_EQ(share_of_call(row.cores_left, row.others), row.share) << row.cores_left << ", " << row.others.cores;
}

TEST(callers, tell_a_team_in_the_way_from_a_quiet_machine) {
  constexpr double ms = 1e-3;
  const struct {
    int64_t team, preempted;
    double seconds;
    bool in_the_way;
  } rows[] = {
      // Measured with a pool of 8 threads
      {8, 5, 4.3 * ms, true},
      {8, 11, 0.7 * ms, true},
      {8, 14, 17 * ms, true},
      // Without one; a larger team is interrupted more often
      {8, 2, 1 * ms, false},
      {8, 3, 8 * ms, false},
      {8, 7, 50 * ms, false},
      {64, 16, 8 * ms, false},
  };
  for (const auto& row : rows)
    EXPECT_EQ(was_in_the_way(row.team, row.preempted, row.seconds), row.in_the_way)
        << row.preempted << ", " << row.seconds;
}
