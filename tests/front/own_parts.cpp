// A program that has functions and runtimes of its own under names that our libraries call, too
#include <dirent.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <unistd.h>

#include <atomic>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "core/test_seam.h"
#include "orvo/cluster.h"
#include "orvo/fft.h"
#include "tests/support/solver/grid_matrix.hpp"

static std::atomic<int> close_calls, open_calls, read_calls, readdir_calls, sincos_calls;

#pragma GCC visibility push(default)
extern "C" {

// ISO C leaves these names to programs.
int close(int) {
  ++close_calls;
  return -1;
}

int open(const char*, int, ...) {
  ++open_calls;
  return -1;
}

ssize_t read(int, void*, size_t) {
  ++read_calls;
  return -1;
}

dirent* readdir(DIR*) {
  ++readdir_calls;
  return nullptr;
}

void sincos(double, double*, double*) noexcept { ++sincos_calls; }

// An OpenMP runtime that isn't GCC's, without places
int omp_get_num_places() { return 0; }

// An MPI that our adapter wasn't built for, and that is running
int MPI_Initialized(int* started) {
  *started = 1;
  return 0;
}

int MPI_Finalized(int* ended) {
  *ended = 0;
  return 0;
}

}  // extern "C"
#pragma GCC visibility pop

namespace orvo {
namespace {

const test::grid_matrix<double> grid(ORVO_SOLVER_POSITIVE_DEFINITE, {6, 6, 6});
const orvo_solver_matrix matrix = grid.description();

TEST(own_parts, functions_are_not_taken_for_those_of_the_system) {
  orvo_core_seam.follow_load = true;  // look at other threads and programs
#pragma omp parallel
  close_calls = 0;  // LLVM's OpenMP runtime calls it when it starts
  for (const int64_t length : {100, 1 << 16}) {
    orvo_fft_problem problem = {};
    problem.rank = 1;
    problem.length[0] = length;
    problem.count = 1;
    orvo_fft* fft;
    EXPECT_EQ(orvo_fft_prepare(&problem, &fft), ORVO_FFT_OK);
    orvo_fft_free(fft);
  }

  const std::string directory = testing::TempDir();
  orvo_solver_options options = {};
  options.directory = directory.c_str();
  orvo_solver* solver;
  EXPECT_EQ(orvo_solver_analyse(&matrix, &options, &solver), ORVO_SOLVER_OK);
  EXPECT_EQ(orvo_solver_factor(solver, grid.values.data()), ORVO_SOLVER_OK);
  orvo_solver_release(solver);

  EXPECT_EQ(close_calls, 0);
  EXPECT_EQ(open_calls, 0);
  EXPECT_EQ(read_calls, 0);
  EXPECT_EQ(readdir_calls, 0);
  EXPECT_EQ(sincos_calls, 0);
}

// It first looks when the program opens a parallel region. By then GCC's has come with our libraries, and bound the
// first thread to a single place.
TEST(own_parts, openmp_runtime_finds_all_processors) {
  cpu_set_t allowed;
  ASSERT_EQ(sched_getaffinity(0, sizeof allowed, &allowed), 0);
  const int processors = CPU_COUNT(&allowed);
  if (const char* expected = getenv("ORVO_TEST_PROCESSORS")) {
    EXPECT_EQ(processors, atoi(expected));
    return;
  }
  const std::string program = std::filesystem::read_symlink("/proc/self/exe");
  const std::string command = "OMP_PROC_BIND=true ORVO_TEST_PROCESSORS=" + std::to_string(processors) + " " + program +
                              " --gtest_filter=*processors*";
  EXPECT_EQ(system(command.c_str()), 0);
}

TEST(own_parts, mpi_is_not_taken_for_the_one_that_the_adapter_knows) {
  orvo_cluster* solver;
  EXPECT_EQ(orvo_cluster_analyse(0, &matrix, nullptr, nullptr, &solver), ORVO_SOLVER_NO_MPI);
}

}  // namespace
}  // namespace orvo
