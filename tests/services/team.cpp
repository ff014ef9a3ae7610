// Regions and what their threads meet at. Under the thread sanitizer these also show that it knows both barriers.
#include "services/team.hpp"

#include <gtest/gtest.h>

#include <functional>
#include <numeric>
#include <vector>

#include "orvo/blas.h"
#include "orvo/fft.h"
#include "orvo/spblas.h"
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
// Every thread writes the same result, also in whole registers.
TEST(team, the_sanitizer_finds_races) {
  // Large enough for our own kernels: the sanitizer sees nothing of OpenBLAS.
  const int64_t m = 140, n = 140, points = 16384;
  const double one = 1, zero = 0;
  std::vector<double> given(2 * points, 1.0), result(given.size());
  std::vector<int64_t> start(m + 1), column(m, 0);
  std::iota(start.begin(), start.end(), 0);
  orvo_fft_problem problem{};
  problem.rank = 1;
  problem.length[0] = points;
  problem.count = 1;
  orvo_fft* fft;
  ASSERT_EQ(orvo_fft_prepare(&problem, &fft), ORVO_FFT_OK);
  const std::pair<const char*, std::function<void()>> writers[] = {
      {"element", [&] { result[0] += 1; }},
      {"product",
       [&] {
         orvo_blas_dgemm("N", "N", &m, &n, &m, &one, given.data(), &m, given.data(), &m, &zero, result.data(), &m);
       }},
      {"transform", [&] { orvo_fft_run(fft, given.data(), result.data()); }},
      {"sparse product",
       [&] {
         orvo_spblas_orvo_dcsrmm("N", &m, &n, &m, &one, "GLNC", given.data(), column.data(), start.data(),
                                 start.data() + 1, given.data(), &n, &zero, result.data(), &n);
       }},
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  for (const auto& [name, write] : writers) {
    const auto race = [&write = write] {
      run_team(4, [&](int64_t, int64_t team) {
        for (int round = 0; round < 20; ++round) {
          team_barrier(team);
          write();
        }
      });
      exit(0);
    };
    EXPECT_EXIT(race(), testing::ExitedWithCode(66), "data race") << name;
  }
  orvo_fft_free(fft);
}
#endif
