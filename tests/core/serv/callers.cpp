#include "core/serv/callers.hpp"

#include <gtest/gtest.h>

using namespace orvo;

TEST(callers, busy_threads_keep_up_to_half_of_the_cores) {
  const struct {
    int64_t busy, cores, left;
  } rows[] = {{0, 8, 8}, {1, 8, 7}, {4, 8, 4}, {7, 8, 4}, {2, 3, 1}, {1, 2, 1}};
  for (const auto& row : rows) EXPECT_EQ(cores_beside(row.busy, row.cores), row.left) << row.busy << ", " << row.cores;
}

TEST(callers, get_what_the_others_leave_but_at_least_an_equal_part) {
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
