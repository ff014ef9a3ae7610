// The factor on disk beside our own in memory and MUMPS's on disk.   disk [WORD]   only the cases that hold it
//
// The files lie in $TMPDIR or /tmp, and are kept out of the system's cache. MUMPS is given our order and runs in a
// process of its own, on 1 and on all BLAS threads; its better time counts.
// In memory our solve has all threads; on disk it has one for each right-hand side.
#include <fcntl.h>

#include <filesystem>
#include <string>
#include <thread>

#include "bench/support/direct_solvers.hpp"
#include "bench/support/ratio.hpp"
#include "orvo/serv.h"

using namespace orvo;
using namespace orvo::bench;

namespace {

const struct {
  const char* name;
  orvo_solver_kind kind;
  test::grid grid;
  int64_t share;  // the budget is the factor's size over this
} cases[] = {
    {"Cholesky 64^3", ORVO_SOLVER_POSITIVE_DEFINITE, {64, 64, 64}, 8},
    {"LDL 64^3", ORVO_SOLVER_SYMMETRIC, {64, 64, 64}, 8},
    {"LU 50^3", ORVO_SOLVER_GENERAL, {50, 50, 50}, 8},
    {"Cholesky 1000^2", ORVO_SOLVER_POSITIVE_DEFINITE, {1000, 1000}, 3},
};

const std::string directory = std::filesystem::temp_directory_path();

/// Sends what this process writes there to the disk at once, and lets the system forget it.
class uncached_files {
 private:
  static void forget_files() {
    std::error_code gone;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd", gone)) {
      if (std::filesystem::read_symlink(entry, gone).parent_path() != directory) continue;
      const int file = std::stoi(entry.path().filename());
      sync_file_range(file, 0, 0, SYNC_FILE_RANGE_WRITE | SYNC_FILE_RANGE_WAIT_AFTER);
      posix_fadvise(file, 0, 0, POSIX_FADV_DONTNEED);
    }
  }

  std::jthread thread_{[](const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      forget_files();
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
  }};
};

struct times {
  double factorization = INFINITY, solve = INFINITY;

  template <class Factor, class Solve>
  void try_once(Factor&& factor, Solve&& solve_one) {
    factorization = std::min(factorization, seconds(factor));
    for (int round = 0; round < 2; ++round) solve = std::min(solve, seconds(solve_one));
  }
};

/// What the process for MUMPS does
void time_mumps(const grid_matrix<double>& a, int threads) {
  orvo_solver_options options = {};
  options.directory = directory.c_str();
  own_solver<double> ours(a, options);
  ours.analyse();
  setenv("MUMPS_OOC_TMPDIR", directory.c_str(), 1);
  mumps_solver<double> mumps(a, ours.order());
  mumps.control(22) = 1;  // the factor goes to disk
  mumps.analyse();
  const std::vector<double> b = a.right_hand_sides(1);
  times best;
  for (const int blas_threads : {threads, 1}) {
    set_peer_blas_threads(blas_threads);
    best.try_once([&] { mumps.factor(); }, [&] { mumps.solve(1, b.data()); });
  }
  printf("%g %g\n", best.factorization, best.solve);
}

}  // namespace

int main(int count, char** arguments) {
  const uncached_files uncached;
  if (count == 3) {
    const auto& c = cases[std::stoul(arguments[1])];
    time_mumps({c.kind, c.grid}, std::stoi(arguments[2]));
    return 0;
  }
  const int threads = orvo_serv_get_max_threads();
  print_peer_blas();
  for (const auto& c : cases) {
    if (count > 1 && std::string(c.name).find(arguments[1]) == std::string::npos) continue;
    const grid_matrix<double> a(c.kind, c.grid);
    const std::vector<double> b = a.right_hand_sides(1);
    std::vector<double> x(a.n);
    own_solver<double> in_memory(a, {});
    in_memory.analyse();
    const int64_t factor_bytes = 8 * in_memory.statistics().factor_entries;
    orvo_solver_options options = {};
    options.directory = directory.c_str();
    options.memory_bytes = factor_bytes / c.share;
    own_solver<double> on_disk(a, options);
    on_disk.analyse();

    times memory, disk;
    for (int round = 0; round < 3; ++round) {
      memory.try_once([&] { in_memory.factor(); }, [&] { in_memory.solve(1, b.data(), x.data()); });
      disk.try_once([&] { on_disk.factor(); }, [&] { on_disk.solve(1, b.data(), x.data()); });
    }
    insist(a.backward_error(b, x) < 1e-13, "the check of our x");
    on_disk.factor();
    printf("%s: %.0f MB within %.0f MB, %.0f MB read; factorization %.3f s, solve %.3f s\n", c.name,
           1e-6 * factor_bytes, 1e-6 * options.memory_bytes, 1e-6 * on_disk.statistics().bytes_read, disk.factorization,
           disk.solve);
    const auto compare = [&](const char* who, const times& theirs) {
      printf("    %-14s factorization %.3f s, ratio %.2f; solve %.3f s, ratio %.2f\n", who, theirs.factorization,
             theirs.factorization / disk.factorization, theirs.solve, theirs.solve / disk.solve);
      fflush(stdout);
    };
    compare("ours in memory", memory);
    const auto [factorization, solve] = ask_own_copy(true, std::to_string(&c - cases) + " " + std::to_string(threads));
    compare("MUMPS on disk", {factorization, solve});
  }
}
