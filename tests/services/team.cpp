// Regions and what their threads meet at. Under the thread sanitizer these also show that it knows both barriers.
#include "services/team.hpp"

#include <gtest/gtest.h>

#include <vector>

#include "tests/support/process.hpp"

using namespace orvo;

TEST(team, one_thread_does_not_wait_for_the_team_of_its_caller) {
  bool passed = false;
  open_region(2, [&](int64_t thread, int64_t) {
    if (thread == 0)
      run_team(1, [&](int64_t, int64_t team) {
        team_barrier(team);
        passed = true;
      });
  });
  EXPECT_TRUE(passed);
}

// Each round every thread reads what all others wrote in the round before: a barrier that lets one through early, or
// does not publish its writes, gives a wrong sum.
TEST(team, barriers_publish_what_was_written_before_them) {
  constexpr int rounds = 200;
  for (const bool grouped : {false, true}) {
    std::vector<int64_t> written[2];
    barrier_cell cell;
    std::atomic<int> wrong{0};
    run_team(4, [&](int64_t thread, int64_t team) {
      const auto meet = [&] { grouped ? group_barrier(cell, thread, team) : team_barrier(team); };
      if (thread == 0)
        for (auto& w : written) w.resize(team);
      meet();
      for (int round = 0; round < rounds; ++round) {
        written[round % 2][thread] = round;
        meet();
        for (const int64_t w : written[round % 2]) wrong += w != round;
      }
    });
    EXPECT_EQ(wrong, 0);
  }
}

#ifdef ORVO_THREAD_SANITIZER
TEST(team, the_sanitizer_finds_a_race) {
  const auto race = [] {
    int64_t sum = 0;
    run_team(4, [&](int64_t thread, int64_t) { sum += thread; });
    exit(sum < 0);
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(race(), testing::ExitedWithCode(66), "data race");
}
#endif
