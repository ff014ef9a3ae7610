#include <dlfcn.h>
#include <gtest/gtest.h>
#include <limits.h>
#include <link.h>
#include <omp.h>
#include <sys/resource.h>

#include <filesystem>
#include <thread>

#include "orvo/fft.h"
#include "tests/support/process.hpp"
#include "tests/support/solver/on_disk.hpp"

using namespace orvo::test;

/// Opens the adapter, and makes a plan in it for a prime length.
static void prepare() {
  orvo_fft_problem problem = {};
  problem.kind = ORVO_FFT_COMPLEX;
  problem.rank = 1;
  problem.length[0] = 1009;
  problem.count = 1;
  orvo_fft* fft;
  if (orvo_fft_prepare(&problem, &fft) != ORVO_FFT_OK) abort();
  orvo_fft_free(fft);
}

TEST(adapter, serves_copies_of_the_process_that_are_made_while_other_threads_open_or_use_it) {
  if (under_sanitizer) GTEST_SKIP() << "its own allocator may be locked in a copy";
  for (int round = 0; round < 15; ++round) {
    const auto done = in_process({}, [] {
      std::thread other([] {
        for (int plan = 0; plan < 10; ++plan) prepare();
      });
      bool all = true;
      for (int copy = 0; copy < 3; ++copy) all = all && copy_gets_through(prepare);
      other.join();
      return all;
    });
    ASSERT_EQ(done, true);
  }
}

TEST(adapter, opens_while_the_process_ends) {
  if (under_sanitizer) GTEST_SKIP() << "the adapter has the loader start the sanitizer a second time";
  // The last streams are flushed after all libraries have ended.
  const auto flush = [](void*, const char*, size_t) -> ssize_t {
    prepare();
    _exit(0);
  };
  EXPECT_TRUE(copy_gets_through([&] {
    omp_get_max_threads();  // the runtime of LLVM 17 hangs at the end of a copy that hasn't used it
    FILE* const last = fopencookie(nullptr, "w", {.read = nullptr, .write = flush, .seek = nullptr, .close = nullptr});
    fputc('x', last);
    exit(1);
  }));
}

/// Has METIS order a system.
static bool analyses() {
  const sparse_system<double> a = dominant_grid<double>(ORVO_SOLVER_POSITIVE_DEFINITE, 20);
  return solver_handle(caller_matrix<double>(a).description()).status == ORVO_SOLVER_OK;
}

TEST(adapter, of_metis_is_open_before_its_first_use) {
  if (under_sanitizer) GTEST_SKIP() << "it opens files itself, and goes through the libraries when a thread starts";
  const auto without_files = in_process({}, [] {
    omp_get_max_threads();  // LLVM's runtime opens a file when it starts
    const rlimit none = {};
    setrlimit(RLIMIT_NOFILE, &none);
    return analyses();
  });
  EXPECT_EQ(without_files, true);

  // While the program goes through its libraries, or loads one, no other thread can open any.
  const auto busy = [](dl_phdr_info*, size_t, void*) {
    std::thread(analyses).join();
    return 1;
  };
  EXPECT_TRUE(copy_gets_through([&] { dl_iterate_phdr(busy, nullptr); }));
}

TEST(adapter, is_found_where_a_link_to_the_core_leads) {
  const std::string core = "liborvo_core.so.1", program = std::filesystem::read_symlink("/proc/self/exe");
  char folder[PATH_MAX];
  ASSERT_EQ(dlinfo(dlopen(core.c_str(), RTLD_NOW | RTLD_NOLOAD), RTLD_DI_ORIGIN, folder), 0);
  const scratch_directory links;
  std::filesystem::create_symlink(folder + ("/" + core), links.name() + ("/" + core));
  const std::string command =
      std::string("LD_LIBRARY_PATH=") + links.name() + " " + program + " --gtest_filter=*metis*";
  EXPECT_EQ(system(command.c_str()), 0);
}
