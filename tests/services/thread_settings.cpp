// The environment is read once per process: each question here is asked in a new one.
#include "services/thread_settings.hpp"

#include <gtest/gtest.h>
#include <omp.h>

#include <array>
#include <new>
#include <thread>
#include <vector>

#include "orvo/blas.h"
#include "orvo/fft.h"
#include "orvo/jacobian.h"
#include "orvo/poisson.h"
#include "orvo/serv.h"
#include "orvo/threaders.h"
#include "platform/processors.hpp"
#include "services/team.hpp"
#include "services/topology.hpp"
#include "tests/support/process.hpp"

using orvo::test::environment;
using orvo::test::in_process;

namespace {

// The machine and the OpenMP runtime behind all budgets here, whatever the real ones are
constexpr int cores = 16, runtime = 12;

// Initialisation goes first, so that the fixed numbers written after it are the ones that stand.
void prepare() {
  orvo_serv_ensure_initialized();
  orvo_topology.cores = cores;
  omp_set_num_threads(runtime);
}

using budgets = std::array<int32_t, 5>;  // global, BLAS, FFT, VML, ZOVUVOD

// The index in the array is the number of the domain. This is meant to run inside in_process,
// since it changes the topology and the OpenMP setting of the whole process.
budgets ask_budgets() {
  prepare();
  budgets all;
  for (int domain = 0; domain < 5; ++domain) all[domain] = orvo_serv_domain_get_max_threads(domain);
  return all;
}

// Names the variables of a row in the message of a failed check.
std::string to_string(const environment& variables) {
  std::string text;
  for (const auto& [name, value] : variables) text += name + "=" + value + "  ";
  return text;
}

}  // namespace

TEST(thread_settings, environment_sets_the_budgets) {
  // Without a usable setting the budget is the runtime's 12; a request above the 16 cores is cut
  // to 16 as long as dynamic mode is on.
  constexpr budgets preset = {runtime, runtime, runtime, runtime, runtime},
                    capped = {cores, cores, cores, cores, cores};
  // Text that is no number gives 1, while 0 counts as not set. Quotes and a trailing blank around
  // false are accepted, but False is not, so there 20 is still cut to 16. A domain's own entry
  // beats ORVO_DOMAIN_ALL wherever it stands in the list. In the last row ORVO_NUM_THREADS=6 beats
  // ORVO_DOMAIN_ALL=2, the entry in small letters has no effect, and only ORVO_DOMAIN_ZOVUVOD=5
  // holds.
  const std::pair<environment, budgets> rows[] = {
      {{}, preset},
      {{{"ORVO_NUM_THREADS", "7"}}, {7, 7, 7, 7, 7}},
      {{{"ORVO_NUM_THREADS", "abc"}}, {1, 1, 1, 1, 1}},
      {{{"ORVO_NUM_THREADS", "0"}}, preset},
      {{{"ORVO_NUM_THREADS", "20"}}, capped},
      {{{"ORVO_NUM_THREADS", "99999999999999999999"}}, capped},
      {{{"ORVO_NUM_THREADS", "20"}, {"ORVO_DYNAMIC", "False"}}, capped},
      {{{"ORVO_NUM_THREADS", "20"}, {"ORVO_DYNAMIC", "'false' "}}, {20, 20, 20, 20, 20}},
      {{{"ORVO_DOMAIN_NUM_THREADS", "ORVO_DOMAIN_ALL=2, ORVO_DOMAIN_BLAS=4"}}, {2, 4, 2, 2, 2}},
      {{{"ORVO_DOMAIN_NUM_THREADS", "ORVO_DOMAIN_BLAS 4;ORVO_DOMAIN_VML = x"}}, {runtime, 4, runtime, 1, runtime}},
      {{{"ORVO_DOMAIN_NUM_THREADS", "orvo_domain_fft=3:ORVO_DOMAIN_ZOVUVOD=5 ORVO_DOMAIN_ALL=2"},
        {"ORVO_NUM_THREADS", "6"}},
       {6, 6, 6, 6, 5}},
  };
  for (const auto& [variables, expected] : rows)
    EXPECT_EQ(in_process(variables, ask_budgets), expected) << to_string(variables);
}

TEST(thread_settings, a_value_that_cannot_be_read_is_reported) {
  // Each bad entry of the domain list has a line of its own: an unknown name and a count that is a
  // word make two. A trailing blank is enough for ORVO_NUM_THREADS to be reported.
  const std::pair<environment, int64_t> rows[] = {
      {{{"ORVO_NUM_THREADS", "4"}, {"ORVO_DYNAMIC", "true"}, {"ORVO_DOMAIN_NUM_THREADS", "ORVO_DOMAIN_BLAS=2"}}, 0},
      {{{"ORVO_NUM_THREADS", "4 "}}, 1},
      {{{"ORVO_DYNAMIC", "no"}}, 1},
      {{{"ORVO_DOMAIN_NUM_THREADS", "BLAS=2, ORVO_DOMAIN_FFT=two"}}, 2},
  };
  for (const auto& [variables, expected] : rows) {
    const auto lines = in_process(variables, [] {
      // Capturing starts before prepare, because the variables are read, and the complaints
      // printed, during initialisation.
      testing::internal::CaptureStderr();
      prepare();
      const std::string printed = testing::internal::GetCapturedStderr();
      return std::ranges::count(printed, '\n');
    });
    EXPECT_EQ(lines, expected) << to_string(variables);
  }
}

TEST(thread_settings, ranks_on_one_node_share_its_cores) {
  // A rank count of -1 means that none was found. With 4 ranks and thread level 1 the budget is 16
  // / 4 = 4, with the other levels here it is 1. Explicit thread counts win over this split. The
  // pin mapping counts only with a colon after its number: "4:0,1,2,3" gives 4, while a bare "4"
  // leaves the 3 of the next variable.
  const struct {
    environment variables;
    int ranks, budget;
  } rows[] = {
      {{}, -1, runtime},
      {{{"Q_MPI_NUMBER_OF_MPI_PROCESSES_PER_NODE", "4"}}, 4, 1},
      {{{"Q_MPI_NUMBER_OF_MPI_PROCESSES_PER_NODE", "4"}, {"Q_MPI_THREAD_LEVEL", "1"}}, 4, 4},
      {{{"Q_MPI_NUMBER_OF_MPI_PROCESSES_PER_NODE", "4"}, {"Q_MPI_THREAD_LEVEL", "4"}}, 4, 1},
      {{{"Q_MPI_NUMBER_OF_MPI_PROCESSES_PER_NODE", "4"}, {"OMP_NUM_THREADS", "12"}}, 4, runtime},
      {{{"Q_MPI_NUMBER_OF_MPI_PROCESSES_PER_NODE", "4"}, {"ORVO_NUM_THREADS", "9"}}, 4, 9},
      {{{"MPI_LOCALNRANKS", "40"}, {"Q_MPI_THREAD_LEVEL", "3"}}, 40, 1},
      {{{"Q_MPI_PIN_MAPPING", "4:0,1,2,3"}, {"OMPI_COMM_WORLD_LOCAL_SIZE", "3"}}, 4, 1},
      {{{"Q_MPI_PIN_MAPPING", "4"}, {"OMPI_COMM_WORLD_LOCAL_SIZE", "3"}}, 3, 1},
      {{{"ORVO_MPI_PPN", "2 "}, {"MPI_LOCALNRANKS", "-1"}}, -1, runtime},
  };
  for (const auto& row : rows) {
    // Asked in a process of its own, so the rank count must be right even when no budget was asked
    // for before.
    EXPECT_EQ(in_process(row.variables, orvo_serv_mpi_get_ppn), row.ranks) << to_string(row.variables);
    const auto budget = in_process(row.variables, [] { return ask_budgets()[0]; });
    EXPECT_EQ(budget, row.budget) << to_string(row.variables);
  }
}

TEST(thread_settings, setters_win_over_the_environment) {
  const environment variables = {{"ORVO_NUM_THREADS", "8"}, {"ORVO_DOMAIN_NUM_THREADS", "ORVO_DOMAIN_BLAS=2"}};
  // The setters run before prepare does, so what they set must also survive the fixed topology and
  // the new OpenMP count.
  const auto answer = in_process(variables, [] {
    orvo_serv_set_num_threads(3);
    orvo_serv_set_num_threads(-2);  // changes nothing
    // Setting 0 succeeds and takes away the domain's own count: BLAS ends with the global 3, not
    // with the 2 of the environment. Negative counts and domains outside 0 to 4 are refused with
    // 0.
    const bool results = orvo_serv_domain_set_num_threads(0, ORVO_DOMAIN_BLAS) == 1 &&
                         orvo_serv_domain_set_num_threads(-1, ORVO_DOMAIN_BLAS) == 0 &&
                         orvo_serv_domain_set_num_threads(4, 5) == 0 && orvo_serv_domain_set_num_threads(4, -1) == 0;
    orvo_serv_orvo_domain_set_num_threads(5, ORVO_DOMAIN_FFT);
    // If a setter gave a wrong result, the budgets stay all zero, which can't equal the expected
    // ones.
    return results ? ask_budgets() : budgets{};
  });
  EXPECT_EQ(answer, (budgets{3, 3, 5, 3, 3}));
}

TEST(thread_settings, own_count_of_a_thread_wins_over_everything) {
  const auto answer = in_process({{"ORVO_DOMAIN_NUM_THREADS", "ORVO_DOMAIN_BLAS=2"}}, [] {
    std::array<int, 6> seen;
    // The setter returns the count that it replaces: first 0, then 6.
    seen[0] = orvo_serv_set_num_threads_local(6);
    seen[1] = orvo_serv_set_num_threads_local(20);
    prepare();
    // The own count of 20 is neither cut to the 16 cores nor replaced by the 2 for BLAS.
    seen[2] = orvo_serv_domain_get_max_threads(ORVO_DOMAIN_BLAS);
    // inside a region only the thread that has a count of its own gets more than one
    orvo::run_team(2, [&](int64_t thread, int64_t) { seen[3 + thread] = orvo_serv_get_max_threads(); });
    // Zero gives up the own count, so the environment's 2 for BLAS holds again.
    orvo_serv_set_num_threads_local(0);
    seen[5] = orvo_serv_domain_get_max_threads(ORVO_DOMAIN_BLAS);
    return seen;
  });
  EXPECT_EQ(answer, (std::array{0, 6, 20, 20, 1, 2}));
}

TEST(thread_settings, questions_about_the_machine_and_the_region) {
  const auto answer = in_process({}, [] {
    // Asked first so that the machine has been counted before made-up numbers replace the result;
    // the questions below must then answer from these.
    orvo_serv_get_ncpus();
    orvo_topology = {.logical = 48, .cores = 24, .cpus = 3, .cores_per_cpu = 8, .ht = 1};
    // Thread 1 answers for the inside of the region; the same question after the region must give
    // 0 again.
    int32_t inside = 0;
    orvo::open_region(2, [&](int64_t thread, int64_t) {
      if (thread == 1) inside = orvo_serv_omp_in_parallel();
    });
    return std::array{orvo_serv_get_nlogicalcores(), orvo_serv_get_ncpus(),
                      orvo_serv_get_ncorespercpu(),  orvo_serv_get_ht(),
                      orvo_serv_omp_in_parallel(),   inside};
  });
  EXPECT_EQ(answer, (std::array{48, 3, 8, 1, 0, 1}));
  EXPECT_EQ(orvo_vml_serv_openmp_get_num_procs(), omp_get_num_procs());
}

TEST(thread_settings, a_hundred_threads_ask_first) {
  // A race shows only now and then, hence ten rounds, each in a new process because a first call
  // happens once in each.
  for (int round = 0; round < 10; ++round) {
    const auto wrong = in_process({{"ORVO_NUM_THREADS", "5"}, {"ORVO_DYNAMIC", "false"}}, [] {
      // Holds the threads back until all of them exist, so that their first calls meet.
      std::atomic<bool> start{false};
      std::atomic<int> wrong{0};
      std::vector<std::thread> threads;
      for (int t = 0; t < 100; ++t)
        threads.emplace_back([&, t] {
          while (!start) std::this_thread::yield();
          // Odd threads begin with the settings and even ones with the topology, so both ways into
          // the initialisation run against each other.
          if (t % 2) wrong += orvo_serv_get_max_threads() != 5 || orvo_serv_get_dynamic() != 0;
          wrong += orvo_serv_get_nlogicalcores() < 1 || orvo_serv_get_ncpus() < 1;
          wrong += orvo_serv_get_max_threads() != 5;
        });
      start = true;
      for (auto& t : threads) t.join();
      return wrong.load();
    });
    EXPECT_EQ(wrong, 0);
  }
}

#ifndef ORVO_THREAD_SANITIZER  // that brings these operators itself
// Of the whole program, the library too
static std::atomic<bool> without_memory{false};
// One per thread, so a hook stops only the thread that set it and the others go on allocating.
static thread_local void (*before_allocation)() = nullptr;

[[gnu::noinline]] void* operator new(size_t bytes) {
  if (before_allocation) before_allocation();
  if (without_memory) throw std::bad_alloc();
  // operator new must not return null even for 0 bytes, which malloc(0) may do, so at least one
  // byte is requested.
  if (void* block = malloc(bytes > 0 ? bytes : 1)) return block;
  throw std::bad_alloc();
}
// Blocks now come from malloc, so delete must be replaced to match, in the plain and in the sized
// form.
[[gnu::noinline]] void operator delete(void* block) noexcept { free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept { free(block); }

TEST(thread_settings, a_first_call_without_memory_goes_on) {
  // The calls below are plain function pointers and can't capture, so everything that they use is
  // static.
  static constexpr int64_t n = 10, squared = 100, inc = 1;
  static double x[squared] = {}, y[squared] = {}, step = 1e-5;
  static constexpr orvo_poisson_axis axis = {n, 0, 1, ORVO_END_VALUE, ORVO_END_VALUE};
  static constexpr orvo_poisson_problem equation = {false, false, 2, {axis, axis}, 0};
  static orvo_fft_problem line = {};
  line.rank = 1;
  line.length[0] = n;
  line.count = 1;
  static orvo_poisson* solver;
  static orvo_fft* fft;
  const struct {
    const char* name;
    void (*call)();
  } first_calls[] = {
      {"query", [] { orvo_serv_get_max_threads(); }},
      {"axpy", [] { orvo_blas_daxpy(&squared, &step, x, &inc, y, &inc); }},
      {"gemm", [] { orvo_blas_dgemm("N", "N", &n, &n, &n, &step, x, &n, x, &n, &step, y, &n); }},
      {"transform", [] { orvo_fft_prepare(&line, &fft); }},
      {"Poisson equation", [] { orvo_poisson_prepare(&equation, &solver); }},
      {"Jacobian", [] { orvo_trs_djacobi([](int64_t*, int64_t*, double*, double*) {}, &n, &n, y, x, &step); }},
  };
  using namespace orvo::platform;
  for (const auto& row : first_calls) {
    const auto seen = in_process({}, [&row] {
      // Set in the child process only. The call has to return rather than let bad_alloc escape,
      // and the count asked for while memory is still missing falls back to 1.
      without_memory = true;
      row.call();
      const int32_t first = orvo_serv_get_nlogicalcores();
      without_memory = false;
      // The fallback must not be kept: with memory back, the same question gives the real count,
      // limited by the quota.
      return std::pair(first, orvo_serv_get_nlogicalcores());
    });
    EXPECT_EQ(seen, std::pair(1, std::min(GetActiveProcessorCount(), GetProcessorQuota()))) << row.name;
  }
}

TEST(thread_settings, processors_are_counted_again_after_a_count_without_memory) {
  const auto seen = in_process({}, [] {
    // Here orvo_core_seam makes the count fail instead of operator new. It isn't reset between the
    // two questions, yet the second must give the real number.
    orvo_core_seam.allocations = orvo_core_seam.fail_allocation = 0;
    const int32_t first = orvo_serv_get_nlogicalcores();
    return std::pair(first, orvo_serv_get_nlogicalcores());
  });
  using namespace orvo::platform;
  EXPECT_EQ(seen, std::pair(1, std::min(GetActiveProcessorCount(), GetProcessorQuota())));
}

TEST(thread_settings, a_copy_made_during_the_first_call_can_call) {
  const auto answer = in_process({{"ORVO_NUM_THREADS", "5"}, {"ORVO_DYNAMIC", "false"}}, [] {
    static std::atomic<bool> halfway{false};
    std::thread([] {
      // Stops this thread for good inside the first allocation of its first call, in the middle of
      // initialisation. It never ends, so it is detached instead of joined.
      before_allocation = [] {
        halfway = true;
        for (;;) pause();
      };
      orvo_serv_get_max_threads();
    }).detach();
    while (!halfway) std::this_thread::yield();
    // The copy contains only the thread that made it. If it waited for the stopped thread to
    // finish the initialisation, it would wait forever; the alarm then ends it, and the missing
    // answer becomes 0 instead of 5.
    return in_process({{"ORVO_NUM_THREADS", "5"}, {"ORVO_DYNAMIC", "false"}},
                      [] {
                        alarm(20);  // ends a call that hangs
                        return orvo_serv_get_max_threads();
                      })
        .value_or(0);
  });
  EXPECT_EQ(answer, 5);
}
#endif
