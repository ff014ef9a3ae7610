// Real faults of the system, and the real peak of memory, each in a process of its own. This one opens no region.
#include "tests/support/process.hpp"

#include <fcntl.h>
#include <malloc.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <csignal>
#include <fstream>
#include <functional>
#include <thread>

#include "core/blas/level3.hpp"
#include "services/team.hpp"
#include "tests/support/solver/grid_matrix.hpp"
#include "tests/support/solver/on_disk.hpp"

using namespace orvo;
using namespace orvo::test;

/// On tmpfs, before Linux 6.11, each signal undoes the whole call. Here one always comes, unless they are blocked.
static bool signals_come = false;
// Takes the place of the C library's function of this name; default visibility lets calls from
// elsewhere in the process find it. While `signals_come` is set, a thread with SIGPROF unblocked
// gets EINTR at every call, so repeating the call alone never gets through.
extern "C" [[gnu::visibility("default")]] int fallocate64(int file, int mode, off64_t offset, off64_t bytes) {
  sigset_t blocked;
  // Without a new set this only reads the mask of the calling thread.
  pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
  if (!signals_come || sigismember(&blocked, SIGPROF))
    return static_cast<int>(syscall(SYS_fallocate, file, mode, offset, bytes));
  errno = EINTR;
  return -1;
}

namespace {

// A status with the system error that came beside it, compared as one, so that a test checks the
// cause of a failure together with its kind.
struct trouble {
  orvo_solver_status status;
  int system_error;
  bool operator==(const trouble&) const = default;
};

const grid_matrix<double> small_grid(ORVO_SOLVER_POSITIVE_DEFINITE, {12, 12, 12});
// Also serves as a limit on the size of files below, which works because the factor takes more
// bytes than this.
constexpr int64_t small_budget = 400000;

// A failed factorization is an ordinary result here. The error is read while the solver still
// exists, after the call that sets it.
trouble factor_with(const orvo_solver_options& options) {
  const solver_handle solver(small_grid.description(), options);
  const orvo_solver_status status = solver.factor(small_grid.values);
  return {status, solver.statistics().system_error};
}

TEST(DiskProcess, AMissingDirectory) {
  const scratch_directory directory;
  // The scratch directory itself exists; only the "/none" below it does not.
  for (const std::string& name : {std::string(directory.name()) + "/none", std::string()})
    for (const bool no_tmpfile : {false, true}) {
      const auto answer = in_process({}, [&] {
        // Set inside the child, so the parent's copy stays as it was for the other tests.
        orvo_pds_ooc_seam.no_tmpfile = no_tmpfile;
        orvo_solver_options options = directory.options(small_budget, 2);
        options.directory = name.c_str();
        return factor_with(options);
      });
      // A process that died gives an empty answer, which equals no `trouble`, so a crash fails
      // here too.
      EXPECT_EQ(answer, (trouble{ORVO_SOLVER_DISK_ERROR, ENOENT}));
    }
}

// The kernel meets growth past RLIMIT_FSIZE with SIGXFSZ, which by default ends the process. EFBIG
// can be reported only where that signal does not kill. With `has_file`, the limit comes after a
// factorization that went well.
TEST(DiskProcess, ALimitOnTheSizeOfFiles) {
  const scratch_directory directory;
  const auto limit_files = [](rlim_t bytes) {
    // Only the soft limit is lowered. An unprivileged process may raise it again, but no higher
    // than the hard one.
    const rlimit limit = {bytes, RLIM_INFINITY};
    setrlimit(RLIMIT_FSIZE, &limit);
  };
  for (const bool has_file : {false, true}) {
    const auto answer = in_process({}, [&] {
      const solver_handle solver(small_grid.description(), directory.options(small_budget, 2));
      if (has_file) solver.factor(small_grid.values);
      limit_files(small_budget);
      const orvo_solver_status limited = solver.factor(small_grid.values);
      // Copied before the limit is lifted and the same solver factors again, which must then
      // succeed.
      const int error = solver.statistics().system_error;
      limit_files(RLIM_INFINITY);
      return std::pair(trouble{limited, error}, solver.factor(small_grid.values));
    });
    EXPECT_EQ(answer, std::pair(trouble{ORVO_SOLVER_DISK_ERROR, EFBIG}, ORVO_SOLVER_OK)) << has_file;
  }
  EXPECT_TRUE(directory.empty());
}

TEST(DiskProcess, TheFileIsPrivateAndASolveNoticesItsEarlyEnd) {
  const scratch_directory directory;
  struct findings {
    struct stat file;
    trouble solve;
  };
  for (const bool no_tmpfile : {false, true}) {
    const auto answer = in_process({}, [&] {
      orvo_pds_ooc_seam.no_tmpfile = no_tmpfile;
      // With no mask left, the mode asked for at creation comes through in full, so 0600 can't be
      // owed to the umask.
      umask(0);
      const solver_handle solver(small_grid.description(), directory.options(small_budget, 2));
      solver.factor(small_grid.values);
      // The file has no name in the directory, so it's reached through the descriptor that the
      // solver holds open.
      const std::filesystem::path file = directory.open_files().at(0);
      findings found;
      stat(file.c_str(), &found.file);
      // To the kernel, a read past the end is no error but returns fewer bytes. The EIO expected
      // below is thus the solver's own finding.
      std::filesystem::resize_file(file, found.file.st_size / 2);
      std::vector<double> x;
      found.solve.status = solver.solve(small_grid.right_hand_sides(2), x, 2);
      found.solve.system_error = solver.statistics().system_error;
      return found;
    });
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->file.st_mode & 0777, 0600u);
    // No links means that no directory entry is left, so the space is freed with the last
    // descriptor.
    EXPECT_EQ(answer->file.st_nlink, 0u);
    EXPECT_EQ(answer->solve, (trouble{ORVO_SOLVER_DISK_ERROR, EIO}));
  }
}

TEST(DiskProcess, AKilledProcessLeavesNoFile) {
  const scratch_directory directory;
  for (const bool no_tmpfile : {false, true}) {
    const auto answer = in_process({}, [&] {
      orvo_pds_ooc_seam.no_tmpfile = no_tmpfile;
      orvo_solver_options options = directory.options(small_budget, 2);
      // SIGKILL can't be caught, so no cleanup runs. The directory is empty afterwards only if the
      // file has lost its name by the time half the work is done.
      options.progress = [](void*, int percent) { return percent >= 50 ? raise(SIGKILL) : 0; };
      return factor_with(options);
    });
    EXPECT_FALSE(answer);
    EXPECT_TRUE(directory.empty());
  }
}

/// With the matrix times `scale`
bool factors(const solver_handle& solver, double scale) {
  std::vector<double> values = small_grid.values;
  for (double& value : values) value *= scale;
  return solver.factor(values) == ORVO_SOLVER_OK;
}

// The factor is that of `scale` times the grid matrix, so x comes out divided by `scale` and is
// multiplied back before the check against the plain matrix. With a factor of scale 2 and a
// `scale` of 3, x would be 1.5 times too large and fail.
bool solves(const solver_handle& solver, double scale) {
  const std::vector<double> b = small_grid.right_hand_sides(1);
  std::vector<double> x;
  if (solver.solve(b, x, 1, unrefined()) != ORVO_SOLVER_OK) return false;
  for (double& value : x) value *= scale;
  return small_grid.backward_error(b, x) < 100 * epsilon<double>;
}

TEST(DiskProcess, WhatIsPrintedWithoutAnOutputDoesNotReachTheFile) {
  const scratch_directory directory;
  for (const bool no_tmpfile : {false, true}) {
    const auto right = in_process({}, [&] {
      orvo_pds_ooc_seam.no_tmpfile = no_tmpfile;
      // The next file opened gets the lowest free descriptor, which is now 1, unless the solver
      // avoids it.
      close(STDOUT_FILENO);
      const solver_handle solver(small_grid.description(), directory.options(small_budget, 2));
      // The order matters: the file must exist before the write, and the solve then shows that the
      // factor is whole. The write must fail, as nothing may be open for writing at descriptor 1.
      return factors(solver, 1) && write(STDOUT_FILENO, "done\n", 5) < 0 && solves(solver, 1);
    });
    EXPECT_EQ(right, true) << no_tmpfile;
  }
}

TEST(DiskProcess, PeriodicSignalsDoNotKeepItFromClaimingSpace) {
  const scratch_directory directory;
  const auto answer = in_process({}, [&] {
    alarm(20);  // a hang ends here
    signals_come = true;
    return factor_with(directory.options(small_budget, 2));
  });
  EXPECT_EQ(answer, (trouble{ORVO_SOLVER_OK, 0}));
}

TEST(DiskProcess, ACancelledThreadEndsAfterItsCall) {
  const scratch_directory directory;
  const auto right = in_process({}, [&] {
    // On the heap, so that the last of the calls can destroy it within a cancelled thread.
    auto solver = std::make_unique<solver_handle>(small_grid.description(), directory.options(small_budget, 2));
    const std::function<bool()> calls[] = {
        [&] { return factors(*solver, 1); },
        [&] { return solves(*solver, 1); },
        [&] { return solver.reset(), true; },
    };
    int done = 0;
    for (const auto& call : calls)
      std::thread([&] {
        // Cancellation is deferred by default: this only leaves a request, which acts at the next
        // cancellation point, such as a read or write. If the call let it act, the thread would
        // end before `++done`.
        pthread_cancel(pthread_self());
        if (call()) ++done;
        // The thread ends here if the request is still pending. If the call lost it, the next line
        // wipes the count, so 3 means that all three calls finished and kept the request.
        pthread_testcancel();
        done = 0;
      }).join();
    return done == 3;
  });
  EXPECT_EQ(right, true);
}

// Scale 1 is factored before the fork. The original then factors 2, the copy's own copy 3, and the
// copy 4, each checking that its factor survived what the others did.
TEST(DiskProcess, OriginalAndCopiesKeepTheirFactorsWhoeverFactorsAnew) {
  const scratch_directory directory;
  const auto right = in_process({}, [&] {
    const solver_handle solver(small_grid.description(), directory.options(small_budget, 2));
    int turn[2];
    if (!factors(solver, 1) || pipe(turn) != 0) return false;
    const pid_t copy = fork();
    if (copy == 0) {
      alarm(20);  // a hang ends here
      // Otherwise the copy would hold a write end itself, and its read would never see the end of
      // the pipe.
      close(turn[1]);
      char none;
      // Nothing is ever written, so 0 comes only when the original closes its end, after its new
      // factorization.
      const bool original_first = read(turn[0], &none, 1) == 0;
      const bool next_copy = copy_gets_through([&] { _exit(factors(solver, 3) && solves(solver, 3) ? 0 : 1); });
      const bool kept = original_first && next_copy && solves(solver, 1);
      _exit(kept && factors(solver, 4) && solves(solver, 4) ? 0 : 1);
    }
    const bool anew = factors(solver, 2);
    close(turn[1]);
    // Stays -1, and fails the test, if the fork failed and there is no child to wait for.
    int status = -1;
    waitpid(copy, &status, 0);
    return anew && status == 0 && solves(solver, 2);
  });
  EXPECT_EQ(right, true);
}

// `name` includes the colon, as in "VmRSS:". The kernel counts in units of 1024 bytes; a name that
// isn't there gives 0.
int64_t status_bytes(const std::string& name) {
  std::ifstream status("/proc/self/status");
  int64_t kilobytes = 0;
  for (std::string word; status >> word;)
    if (word == name) status >> kilobytes;
  return 1024 * kilobytes;
}

TEST(DiskProcess, ThePeakStaysWithinTheBudget) {
  if (under_sanitizer) GTEST_SKIP();
  const scratch_directory directory;
  constexpr int64_t budget = 15 << 20, vectors_code_and_heaps = 5 << 20;
  struct findings {
    int64_t growth, factor_bytes;
    double error;
  };
  for (const orvo_solver_kind kind : {ORVO_SOLVER_POSITIVE_DEFINITE, ORVO_SOLVER_GENERAL}) {
    const auto answer = in_process({}, [&] {
      // An LU keeps both triangles, so a smaller grid is enough for a factor of more than eight
      // budgets.
      const int64_t side = kind == ORVO_SOLVER_GENERAL ? 38 : 45;
      const grid_matrix<double> a(kind, {side, side, side});
      const solver_handle solver(a.description(), directory.options(budget, 8));
      const std::vector<double> b = a.right_hand_sides(1);
      // Filled before the baseline is read, so neither vector counts as growth.
      std::vector<double> x = b;
      // The BLAS has a buffer for each thread, whoever calls it.
      run_team(8, [](int64_t, int64_t team) {
        constexpr int64_t m = 2500, k = 128;
        std::vector<double> in(m * k, 1), out(m * k);
        // Starting together, the threads multiply at the same time, so their buffers must exist
        // side by side before the baseline.
        team_barrier(team);
        for (int round = 0; round < 10; ++round)
          orvo_blas_xgemm('N', 'T', m, k, k, 1.0, in.data(), m, in.data(), m, 0.0, out.data(), m);
      });
      // Gives the freed matrices back to the system. Left in the heap, they would raise the
      // baseline and hide growth.
      malloc_trim(0);
      std::ofstream("/proc/self/clear_refs") << "5";  // resets VmHWM
      const int64_t before = status_bytes("VmRSS:");
      solver.factor(a.values);
      solver.solve(b, x, 1, unrefined());
      // Braces evaluate from left to right, so the peak is read before `backward_error` can add to
      // it.
      return findings{status_bytes("VmHWM:") - before, 8 * solver.statistics().factor_entries, a.backward_error(b, x)};
    });
    ASSERT_TRUE(answer);
    printf("factor %.1f MB, budget %.1f MB, growth %.1f MB\n", 1e-6 * answer->factor_bytes, 1e-6 * budget,
           1e-6 * answer->growth);
    EXPECT_LT(answer->error, 100 * epsilon<double>);
    EXPECT_GT(answer->factor_bytes, 8 * budget);
    // At most 15 + 5 = 20 MiB, while the factor has more than 120 MiB.
    EXPECT_LT(answer->growth, budget + vectors_code_and_heaps);
  }
}

}  // namespace
