// Budgets on a machine that other programs use too.
#include "services/budget.hpp"

#include <gtest/gtest.h>
#include <omp.h>
#include <sched.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cmath>
#include <latch>
#include <thread>
#include <vector>

#include "core/serv/machine_load.hpp"
#include "orvo/lapack.h"
#include "platform/system.hpp"
#include "services/reproducibility.hpp"
#include "services/team.hpp"
#include "services/thread_settings.hpp"
#include "tests/support/process.hpp"
#include "tests/support/settings.hpp"
#include "tests/support/system_files.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

/// An idle machine of 8 cores
class idle_machine {
 public:
  // The settings are globals that outlive this object, so its users here run inside in_process.
  // files_ is a member and exists before this body takes its path. The topology is assigned after
  // orvo_serv_ensure_initialized(), so nothing in that call can replace the 8 cores given here.
  idle_machine() {
    orvo_core_seam.follow_load = true;
    orvo_core_seam.system_files = files_.path();
    orvo_core_seam.allowed_processors = "0-7";
    orvo_serv_ensure_initialized();
    orvo_topology = {.logical = 8, .cores = 8, .cpus = 1, .cores_per_cpu = 8, .ht = 0};
    omp_set_num_threads(8);
  }
  const system_files& files() const { return files_; }

 private:
  system_files files_;
};

/// The budget when others hold `held` of its cores, and the team of a region that wants 20 threads
struct answer {
  int64_t budget, team;
  bool operator==(const answer&) const = default;
};

// A load is the difference between two readings of the clocks, so they are written and read twice.
// The first thread_budget() sees them at their start and its answer is dropped; the second comes
// after twice the interval, when the clocks have advanced by what the others would have used.
answer beside(double held) {
  const idle_machine machine;
  const double start = platform::coarse_time();
  const auto show_clocks = [&] {
    // The held cores are spread evenly over 8 processors, at 100 ticks a second. With held = 4 and
    // 1 s gone by, each clock stands at 1 * 4 / 8 * 100 = 50 ticks, which is half of one
    // processor.
    const int64_t ticks = std::lround((platform::coarse_time() - start) * held / 8 * 100);
    std::string times = "cpu  1 2 3 4 5 6 7\n";
    for (int p = 0; p < 10; ++p)  // two of them are not for this process
      times += "cpu" + std::to_string(p) + " " + std::to_string(p < 8 ? ticks : 0) + " 0 0 900 0 0 0 0 0 0\n";
    machine.files().write("proc/stat", times + "intr 5");
  };
  show_clocks();
  thread_budget();
  usleep(static_cast<useconds_t>(2e6 * load_estimate::interval));
  show_clocks();
  answer seen{thread_budget(), 0};
  run_team(20, [&](int64_t thread, int64_t team) {
    // One member alone writes, so the threads do not race for the result.
    if (thread == 0) seen.team = team;
  });
  return seen;
}

}  // namespace

// With 4 of 8 cores held 4 remain, and with 60 held the budget is still 1. ORVO_NUM_THREADS = 3
// with 2 held gives a budget of 3, while the region may have 8 - 2 = 6. With ORVO_DYNAMIC false
// the load does not count and the region gets its 20. Two ranks share the machine as 8 / 2 = 4
// each, even though the clocks show 8 cores held.
TEST(budget, leaves_alone_the_cores_that_others_hold) {
  const struct {
    environment variables;
    double held;
    answer expected;
  } rows[] = {
      {{}, 0, {8, 8}},
      {{}, 4, {4, 4}},
      {{}, 60, {1, 1}},
      {{{"ORVO_NUM_THREADS", "3"}}, 2, {3, 6}},
      {{{"ORVO_DYNAMIC", "false"}}, 4, {8, 20}},
      {{{"ORVO_MPI_PPN", "2"}, {"OMP_NUM_THREADS", "8"}}, 8, {4, 4}},  // the other rank polls
  };
  for (const auto& row : rows)
    EXPECT_EQ(in_process(row.variables, [&] { return beside(row.held); }), row.expected) << row.held;

  // The answer is the one that ORVO_DYNAMIC = false gives: the 4 held cores change nothing,
  // because team sizes that follow the load could change the bits of a result.
  const auto reproducible = in_process({}, [] {
    orvo_core_seam.cbwr = reproduce_automatic;
    return beside(4);
  });
  EXPECT_EQ(reproducible, (answer{8, 20}));
}

namespace {

int64_t budget_after_region() {
  run_team(8, [](int64_t, int64_t) {});
  return thread_budget();
}

/// Calls until the budget lies within these limits and the runtime has at least so many threads. On a busy machine
/// clocks take their time.
bool budget_comes_to(int64_t least, int64_t most, int threads = 1) {
  // Both conditions have to hold in the same round. After 10 s without that the answer is false,
  // so a test fails instead of hanging.
  const double end = platform::exact_time() + 10;
  while (platform::exact_time() < end) {
    const int64_t budget = budget_after_region();
    if (least <= budget && budget <= most && size_of_region(1).opened >= threads) return true;
  }
  return false;
}

using three_steps = std::array<bool, 3>;
constexpr three_steps all_came = {true, true, true};

}  // namespace

TEST(budget, callers_share_the_cores) {
  const auto seen = in_process({}, [] {
    const idle_machine machine;
    three_steps came = {budget_comes_to(8, 8)};
    std::atomic<int> satisfied{0}, done{0};
    std::vector<std::thread> callers;
    for (int k = 0; k < 4; ++k)
      callers.emplace_back([&] {
        // A caller that has its answer goes on calling until all four are done. If it stopped
        // early, the others would have fewer rivals and might see a budget above 4.
        satisfied += budget_comes_to(1, 4);
        ++done;
        while (done < 4) budget_after_region();
      });
    for (std::thread& caller : callers) caller.join();
    came[1] = satisfied == 4;
    came[2] = budget_comes_to(8, 8);  // they have ended
    return came;
  });
  EXPECT_EQ(seen, all_came);
}

TEST(budget, callers_see_each_other_among_many_that_sleep) {
  const auto seen = in_process({}, [] {
    const idle_machine machine;
    constexpr int callers = 4, sleepers = 100;
    // The latches fix the order. `first` lets the sleepers start only after the four callers have
    // called once, `all` holds the callers back until the 100 sleepers have called too, and `end`
    // keeps the sleepers alive until the last caller has finished measuring.
    std::latch first(callers), all(callers + sleepers), end(callers);
    std::atomic<int> satisfied{0};
    std::vector<std::thread> threads;
    for (int k = 0; k < callers; ++k)
      threads.emplace_back([&] {
        thread_budget();
        first.count_down();
        all.arrive_and_wait();
        satisfied += budget_comes_to(1, 4);
        end.count_down();
        while (!end.try_wait()) budget_after_region();
      });
    first.wait();
    for (int k = 0; k < sleepers; ++k)
      threads.emplace_back([&] {
        thread_budget();
        all.count_down();
        end.wait();
      });
    for (std::thread& thread : threads) thread.join();
    return satisfied == callers;
  });
  EXPECT_EQ(seen, true);
}

// They spin for a moment after the region, but belong to the next one.
TEST(budget, threads_of_a_region_are_no_callers) {
  const auto seen = in_process({}, [] {
    const idle_machine machine;
#pragma omp parallel
    // There is no work sharing here: each thread of the region runs the whole loop of 1000 calls.
    // Were they counted as callers, the budget asked for right afterwards would be below 8.
    for (int k = 0; k < 1000; ++k) run_foreign(1, [](int64_t, int64_t) {});
    return thread_budget();
  });
  EXPECT_EQ(seen, 8);
}

// Nothing of such a thread may stay in the list of callers: its memory is gone.
TEST(budget, a_thread_may_first_call_as_it_ends) {
  const auto seen = in_process({}, [] {
    const idle_machine machine;
    pthread_key_t key;
    // The system runs this destructor while a thread ends, and only if the thread's value for the
    // key is not null. That is why the threads store &key, which stays valid because they are
    // joined before key goes out of scope.
    pthread_key_create(&key, [](void*) { thread_budget(); });
    for (int round = 0; round < 3; ++round) {
      std::vector<std::thread> threads;  // more than the system keeps stacks for
      for (int k = 0; k < 50; ++k) threads.emplace_back([&] { pthread_setspecific(key, &key); });
      for (std::thread& thread : threads) thread.join();
      // Slightly longer than the interval, so that the next call looks at the callers afresh
      // rather than relying on its last look. Getting through three rounds is the whole test.
      usleep(static_cast<useconds_t>(1.1e6 * load_estimate::interval));
      thread_budget();  // looks at the callers
    }
    return true;
  });
  EXPECT_EQ(seen, true);
}

TEST(budget, own_busy_threads_keep_their_cores) {
  const auto seen = in_process({}, [] {
    const idle_machine machine;
    three_steps came = {budget_comes_to(8, 8)};
    std::atomic<bool> ended{false};
    std::vector<std::thread> busy;
    for (int k = 0; k < 8; ++k)
      busy.emplace_back([&] {
        while (!ended) {
        }
      });
    // Eight spinning threads of this process halve the budget from 8 to 4, and the runtime must
    // have at least 9 threads open, one more than there are processors.
    came[1] = budget_comes_to(4, 4, 9);  // more than processors: they sleep between regions
    // A smaller number set by the program wins over the 9 at once. It is put back to 8 before the
    // last stage, which could not reach a budget of 8 otherwise.
    omp_set_num_threads(4);
    came[1] = came[1] && size_of_region(1).opened == 4;  // as the program wants
    omp_set_num_threads(8);
    ended = true;
    for (std::thread& thread : busy) thread.join();
    came[2] = budget_comes_to(8, 8);
    return came;
  });
  EXPECT_EQ(seen, all_came);
}

// They sleep while the team works, so nobody is busy then.
TEST(budget, threads_that_work_between_calls_find_the_team_asleep) {
  const auto seen = in_process({}, [] {
    const idle_machine machine;
    // Runs a region and then the pause, round after round, until exactly this many threads are
    // open or 10 s are over. The count is read before the pause, so it tells what the pause of the
    // round before has led to.
    const auto threads_come_to = [](int threads, auto&& pause) {
      const double end = platform::exact_time() + 10;
      while (platform::exact_time() < end) {
        thread_budget();
        run_team(8, [](int64_t, int64_t) {});
        if (size_of_region(1).opened == threads) return true;
        pause();
      }
      return false;
    };
    // The vector joins its threads as it goes out of scope, so the 24 have ended when the next
    // region starts. They are busy only between regions, for about 20 ms each.
    const auto crowd = [] {
      std::vector<std::jthread> threads;
      for (int k = 0; k < 24; ++k)
        threads.emplace_back([] {
          const double end = platform::exact_time() + 0.02;
          while (platform::exact_time() < end) continue;
        });
    };
    const auto rest = [] { usleep(1000); };
    // The elements of a braced list are evaluated from left to right. The crowd thus comes after a
    // quiet stage, and the last stage shows that the ninth thread goes away again.
    return three_steps{threads_come_to(8, rest), threads_come_to(9, crowd), threads_come_to(8, rest)};
  });
  EXPECT_EQ(seen, all_came);
}

TEST(budget, a_pinned_thread_has_the_cores_it_may_use) {
  const auto seen = in_process({}, [] {
    const idle_machine machine;
    // Takes back the "0-7" that idle_machine has set, so that the thread's real affinity counts.
    orvo_core_seam.allowed_processors = nullptr;
    cpu_set_t one;
    CPU_ZERO(&one);
    CPU_SET(sched_getcpu(), &one);
    sched_setaffinity(0, sizeof one, &one);
    return thread_budget();
  });
  EXPECT_EQ(seen, 1);
}

TEST(budget, a_team_pinned_one_by_one_has_the_cores_of_all) {
  const auto seen = in_process({}, [] {
    const idle_machine machine;
    orvo_core_seam.allowed_processors = nullptr;
    cpu_set_t allowed;
    sched_getaffinity(0, sizeof allowed, &allowed);
    std::vector<int> processors;
    for (int p = 0; p < CPU_SETSIZE; ++p)
      if (CPU_ISSET(p, &allowed)) processors.push_back(p);
    // The mask is read before anyone is pinned, and the team is no larger than the list of
    // processors, so the index by thread number below stays in range. Afterwards the calling
    // thread itself may use one processor only, yet the budget must be that of the whole team.
    const auto team = std::min<int>(8, std::ssize(processors));
    omp_set_num_threads(team);
#pragma omp parallel
    {
      cpu_set_t one;
      CPU_ZERO(&one);
      CPU_SET(processors[omp_get_thread_num()], &one);
      sched_setaffinity(0, sizeof one, &one);
    }
    return thread_budget() == team;
  });
  EXPECT_EQ(seen, true);
}

TEST(budget, small_work_stays_on_one_thread) {
  const auto seen = in_process({}, [] {
    const idle_machine machine;
    orvo_core_seam.teams_for_any_work = false;
    std::array<int64_t, 8> budgets;
    // The calls build on each other, so their order matters. Work of 3000 gets 1 thread at first
    // and 8 when it comes again. Work of 200 gets 8 just after a region but 1 after 30 ms of rest,
    // when only the 1000 is still worth a team.
    budgets[0] = thread_budget(0, 5);
    budgets[1] = thread_budget(0, 3000);  // the runtime has no threads yet
    usleep(3000);                         // as long as that took
    budgets[2] = thread_budget(0, 3000);  // together they are worth starting them
    budgets[3] = thread_budget(0, 5);
    run_team(8, [](int64_t, int64_t) {});
    budgets[4] = thread_budget(0, 200);
    budgets[5] = thread_budget(0, 200, 40);  // too little between the waits of a team
    usleep(30000);
    budgets[6] = thread_budget(0, 200);  // they sleep
    budgets[7] = thread_budget(0, 1000);
    return budgets;
  });
  EXPECT_EQ(seen, (std::array<int64_t, 8>{1, 1, 8, 1, 8, 1, 1, 8}));
}

// A caller may allocate while the machine is busy, and call when it no longer is.
TEST(budget, work_arrays_for_later_calls_have_room_for_all_threads) {
  const auto seen = in_process({}, [] {
    constexpr int64_t n = 50, kd = 6, ldab = 2 * kd, query = -1;
    const int64_t budget = beside(60).budget;
    double size;
    int64_t info, threads;
    orvo_lapack_dsbrdbn("L", &n, &kd, nullptr, &ldab, nullptr, nullptr, &size, &query, &info);
    orvo_lapack_dlaspf("T", nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &threads);
    // The query of -1 makes the routine write the size it needs instead of computing. Divided by
    // kd = 6 it must give 8, so at least 48 numbers, although the budget at that moment is 1.
    return std::array<int64_t, 3>{budget, static_cast<int64_t>(size) / kd, threads};
  });
  EXPECT_EQ(seen, (std::array<int64_t, 3>{1, 8, 8}));
}

// Regions of changing size with barriers inside: those who have no part must not be waited for.
TEST(budget, smaller_regions_keep_the_runtime_s_team) {
  const with_threads budget(4);
  std::vector<pthread_t> first(4), again(4);
  for (const int64_t wanted : {4, 2, 3, 4}) {
    std::atomic<int64_t> members{0};
    run_team(wanted, [&](int64_t thread, int64_t team) {
      team_barrier(team);
      (again[thread] ? again : first)[thread] = pthread_self();
      ++members;
      // Without this second barrier a fast member could compare the count before the others have
      // added themselves.
      team_barrier(team);
      EXPECT_EQ(members, team);
    });
    EXPECT_EQ(members, wanted);
  }
}

TEST(budget, a_copy_of_a_process_with_threads_runs_on_one) {
  const with_threads budget(4);
  // Gives the process threads before it is copied; fork() takes along only the calling one.
  run_team(4, [](int64_t, int64_t) {});
  const pid_t child = fork();
  if (child == 0) {
    alarm(20);  // a hang ends here
    int64_t sum = 0;
    run_team(4, [&](int64_t, int64_t team) { sum += team; });
    run_foreign(4, [&](int64_t, int64_t team) { sum += team; });
    // The expected 12 is 10 * 1 for the budget, plus 1 from each of the two regions with a team of
    // one. _exit() keeps the copy from running the test program's own exit handlers.
    _exit(static_cast<int>(10 * thread_budget() + sum));
  }
  int status = 0;
  waitpid(child, &status, 0);
  EXPECT_TRUE(WIFEXITED(status));
  EXPECT_EQ(WEXITSTATUS(status), 12);
}
