// Whatever fails on the way to the disk gives its status, keeps nothing, and may be tried again.
#include "core/direct_solver/ooc/control.hpp"
#include "tests/support/solver/on_disk.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

// Tests run against a scratch directory and a seam that can make the n-th file call fail.
// live_blocks_ is declared last, so it is read after directory and seam are built, and blocks they
// hold do not count as leaks.
class DiskFailures : public ::testing::Test {
 protected:
  // Runs after the test body, when its solver handles are already destroyed but the directory
  // still exists. Whatever is found here was left behind by a solver.
  void TearDown() override {
    EXPECT_TRUE(directory.empty());
    EXPECT_TRUE(directory.open_files().empty());
    EXPECT_EQ(orvo_core_seam.live_blocks, live_blocks_);
  }

  /// Runs test(options) for the one-thread loop and for teams, with a budget that gives several branches.
  template <class Test>
  void for_each_scheme(Test&& test) {
    for (const int threads : {1, 2, 8}) {
      SCOPED_TRACE(::testing::Message() << "threads " << threads);
      // The scheme is forced, not derived from the thread count: two threads get the one-thread
      // loop, while one thread and eight run as a team.
      seam->scheme = threads == 2 ? pds::one_thread_scheme : pds::whole_team_scheme;
      test(directory.options(threads == 8 ? 400000 : 200000, threads));
    }
  }

  const scratch_directory directory;
  with_answers<orvo_pds_ooc_answers> seam{orvo_pds_ooc_seam};

 private:
  int64_t live_blocks_ = orvo_core_seam.live_blocks;
};

TEST_F(DiskFailures, EveryFileCall) {
  for (const orvo_solver_kind kind : {ORVO_SOLVER_SYMMETRIC, ORVO_SOLVER_GENERAL}) {
    const sparse_system<double> a = pivoting_grid<double>(kind, 5);
    const caller_matrix<double> given(a);
    const std::vector<double> b = random_values<double>(3 * a.n());
    for_each_scheme([&](const orvo_solver_options& options) {
      const solver_handle solver(given.description(), options);
      // Returns the number of calls that an undisturbed run makes.
      const auto fail_each = [&](auto call, auto after_failure) {
        // Makes call n fail for n = 0, 1, 2 and so on, with the same solver throughout, until a
        // run ends before reaching call n. If a run makes 25 calls, rounds 0 to 24 fail, and round
        // 25 succeeds and returns 25.
        for (int64_t n = 0;; ++n) {
          seam->file_calls = 0;
          seam->fail_file_call = n;
          // Alternating two error numbers shows that system_error carries the one from this
          // failure and not one left from the round before.
          seam->file_errno = n % 2 == 0 ? EDQUOT : ENOSPC;
          const orvo_solver_status status = call();
          if (seam->file_calls <= n) {
            EXPECT_EQ(status, ORVO_SOLVER_OK);
            EXPECT_EQ(solver.statistics().system_error, 0);
            return n;
          }
          EXPECT_EQ(status, ORVO_SOLVER_DISK_ERROR) << n;
          EXPECT_EQ(solver.statistics().system_error, seam->file_errno) << n;
          after_failure(n);
        }
      };
      const auto expect_no_file = [&](int64_t n) { EXPECT_TRUE(directory.open_files().empty()) << n; };
      EXPECT_GT(fail_each([&] { return solver.factor(given.values); }, expect_no_file), 20);

      // A solve's first and last call ask whether the device has lost a write. Any other failure keeps the factor.
      std::vector<double> x;
      std::vector<int64_t> losses;
      // Open files mean that the factor has survived, and the next round simply solves again.
      // Otherwise the loss is recorded and the matrix factored anew, without which the following
      // rounds would all end in ORVO_SOLVER_NOT_FACTORED.
      const auto factor_again_if_lost = [&](int64_t n) {
        if (!directory.open_files().empty()) return;
        losses.push_back(n);
        // No call has the number -1, so the repair runs undisturbed. fail_each sets a new number
        // at the start of its next round.
        seam->fail_file_call = -1;
        EXPECT_EQ(solver.solve(b, x, 3, unrefined()), ORVO_SOLVER_NOT_FACTORED);
        EXPECT_EQ(solver.factor(given.values), ORVO_SOLVER_OK);
      };
      const int64_t calls = fail_each([&] { return solver.solve(b, x, 3, unrefined()); }, factor_again_if_lost);
      EXPECT_GT(calls, 3);
      // With 12 calls, for example, only failures of calls 0 and 11 may lose the factor.
      EXPECT_EQ(losses, (std::vector<int64_t>{0, calls - 1}));
      EXPECT_LT(a.backward_error(b, x), 100);

      // Calls are counted from zero and the counter is not reset here, so this picks the second
      // call of the next factorization. Its failure must leave no factor, not even the good one
      // from before.
      seam->fail_file_call = seam->file_calls + 1;
      EXPECT_EQ(solver.factor(given.values), ORVO_SOLVER_DISK_ERROR);
      EXPECT_EQ(solver.solve(b, x), ORVO_SOLVER_NOT_FACTORED);
    });
  }
}

TEST_F(DiskFailures, EveryFileCallOfASolveThatMovesTheRows) {
  sparse_system<double> a(ORVO_SOLVER_GENERAL, 200);
  a.set_ring(1, 0);
  const caller_matrix<double> analysed(a);
  a.set_ring(0, 1);
  const caller_matrix<double> given(a);
  const std::vector<double> b = random_values<double>(a.n());
  // Starts as an error only to enter the loop, which ends with the first n that the solve does not
  // reach.
  orvo_solver_status status = ORVO_SOLVER_DISK_ERROR;
  for (int64_t n = 0; status != ORVO_SOLVER_OK; ++n) {
    // The solver is analysed with one set of values and factored with another. Each round has its
    // own handle, because a failed solve may have lost the factor.
    const solver_handle solver(analysed.description(), directory.options(0, 1));
    ASSERT_EQ(solver.factor(given.values), ORVO_SOLVER_OK);
    seam->file_calls = 0;
    seam->fail_file_call = n;
    std::vector<double> x = b;
    status = solver.solve(x, x);
    ASSERT_EQ(status, seam->file_calls > n ? ORVO_SOLVER_DISK_ERROR : ORVO_SOLVER_OK) << n;
    EXPECT_EQ(solver.statistics().system_error, status == ORVO_SOLVER_OK ? 0 : seam->file_errno) << n;
    // The solve works in place, so after a failure x must still hold the right-hand side unchanged
    // for another try.
    EXPECT_TRUE(status == ORVO_SOLVER_OK ? a.backward_error(b, x) < 100 : x == b) << n;
  }
}

TEST_F(DiskFailures, ALostFactorIsNotReplacedByABetterOne) {
  sparse_system<double> a(ORVO_SOLVER_GENERAL, 200);
  const auto ring = [&](double first, double second) {
    a.set_ring(first, second);
    return caller_matrix<double>(a);
  };
  // The matrix is a temporary that is gone after this statement, so the handle has to take what it
  // needs from the description while it is created.
  const solver_handle solver(ring(1, 0).description(), directory.options(0, 1));
  ASSERT_EQ(solver.factor(ring(0, 1).values), ORVO_SOLVER_OK);
  ASSERT_EQ(solver.factor(ring(1, 0).values), ORVO_SOLVER_OK);
  // The test depends on raised pivots, which give a refined solve a reason to want a better
  // factor.
  ASSERT_GT(solver.statistics().perturbed_pivots, 0);
  const std::vector<double> b(a.n(), 1);
  std::vector<double> x;
  seam->file_calls = 0;
  seam->fail_file_call = 0;
  EXPECT_EQ(solver.solve(b, x), ORVO_SOLVER_DISK_ERROR);
  seam->fail_file_call = -1;
  // Had the failed solve quietly factored again, this one would succeed.
  EXPECT_EQ(solver.solve(b, x, 1, unrefined()), ORVO_SOLVER_NOT_FACTORED);
}

TEST_F(DiskFailures, EveryAllocation) {
  for (const orvo_solver_kind kind : {ORVO_SOLVER_SYMMETRIC, ORVO_SOLVER_SYMMETRIC_PATTERN}) {
    const sparse_system<double> a = pivoting_grid<double>(kind, 4);
    const caller_matrix<double> given(a);
    const std::vector<double> b = random_values<double>(a.n());
    for_each_scheme([&](const orvo_solver_options& options) {
      const solver_handle solver(given.description(), options);
      const orvo_solve_options once = unrefined();
      std::vector<double> x(a.n());
      with_core core;
      // The same idea as with file calls: allocation n fails, for growing n, until one run gets
      // through. The handle is kept, so each failure must leave it fit for the next attempt, and a
      // block lost on the way shows up in TearDown.
      for (int64_t n = 0;; ++n) {
        core->allocations = 0;
        core->fail_allocation = n;
        const orvo_solver_status status =
            orvo_solver_factor_and_solve(solver.get(), given.values.data(), b.data(), x.data(), &once);
        if (status == ORVO_SOLVER_OK) break;
        ASSERT_EQ(status, ORVO_SOLVER_NO_MEMORY) << n;
        ASSERT_GT(core->allocations, n);
      }
      EXPECT_LT(a.backward_error(b, x), 100);

      orvo_solver_status status;
      with_failing_allocations(
          [&] { status = solver.solve(b, x, 1, once); },
          [&](int64_t n) { EXPECT_EQ(status, core->allocations > n ? ORVO_SOLVER_NO_MEMORY : ORVO_SOLVER_OK) << n; });
      EXPECT_LT(a.backward_error(b, x), 100);
    });
  }
}

TEST_F(DiskFailures, AStopIsHeeded) {
  const caller_matrix<double> given(pivoting_grid<double>(ORVO_SOLVER_POSITIVE_DEFINITE, 5));
  for_each_scheme([&](orvo_solver_options options) {
    // Declared before the solver, and so destroyed after it, because the options keep a pointer to
    // it.
    struct listener {
      int stop_at, last;
    } heard;
    options.context = &heard;
    // Without captures the lambda converts to a plain function pointer, so its state arrives
    // through context. Reports must not go backwards, and a result of 1 asks for the stop.
    options.progress = [](void* context, int percent) {
      listener& self = *static_cast<listener*>(context);
      EXPECT_GE(percent, self.last);
      self.last = percent;
      return percent >= self.stop_at ? 1 : 0;
    };
    const solver_handle solver(given.description(), options);
    std::vector<int64_t> written;
    for (const int stop_at : {0, 30}) {
      // Setting last back to 0 lets the order check start afresh for each factorization. A stop_at
      // of 0 stops at the first report, 30 at a later one.
      heard = {stop_at, 0};
      EXPECT_EQ(solver.factor(given.values), ORVO_SOLVER_STOPPED);
      written.push_back(solver.statistics().bytes_written);
    }
    // A percentage does not get to 101, so this run is never asked to stop.
    heard = {101, 0};
    EXPECT_EQ(solver.factor(given.values), ORVO_SOLVER_OK);
    // In a team the reporting thread may get no panel until the end.
    EXPECT_LT(written[options.threads < 8 ? 1 : 0], solver.statistics().bytes_written);
    EXPECT_EQ(heard.last, seam->scheme == pds::one_thread_scheme ? 99 : 100);
  });
}

TEST_F(DiskFailures, MatricesThatCannotBeFactored) {
  for (const orvo_solver_kind kind : all_kinds) {
    SCOPED_TRACE(::testing::Message() << "kind " << kind);
    const sparse_system<double> sound = pivoting_grid<double>(kind, 5);
    const int64_t row = 77;
    sparse_system<double> a = sound;
    // The entries are set to zero and the pattern has to stay as it is, because the handle
    // analysed with this matrix later factors the values of the sound one.
    for (const auto& [j, value] : sound.rows[row]) a.set(row, j, 0);
    for_each_scheme([&](orvo_solver_options options) {
      options.no_matching = true;
      // A raised pivot would let the zero row pass as a perturbed factor instead of an error.
      options.small_pivot = -1;
      const solver_handle solver(caller_matrix<double>(a).description(), options);
      const bool definite = kind == ORVO_SOLVER_POSITIVE_DEFINITE;
      EXPECT_EQ(solver.factor(caller_matrix<double>(a).values),
                definite ? ORVO_SOLVER_NOT_POSITIVE_DEFINITE : ORVO_SOLVER_SINGULAR);
      // Only the definite kind can name the row, and does so in the caller's numbering; the others
      // report -1.
      EXPECT_EQ(solver.statistics().failed_row, definite ? row : -1);
      EXPECT_TRUE(directory.open_files().empty());
      EXPECT_EQ(solver.factor(caller_matrix<double>(sound).values), ORVO_SOLVER_OK);
    });
  }
}

TEST_F(DiskFailures, ARefusedBudgetNamesOneThatWorks) {
  for (const orvo_solver_kind kind : {ORVO_SOLVER_POSITIVE_DEFINITE, ORVO_SOLVER_GENERAL}) {
    const sparse_system<double> a = pivoting_grid<double>(kind, 10);
    const caller_matrix<double> given(a);
    const solver_handle refused(given.description(), directory.options(1, 8));
    seam->file_calls = 0;
    EXPECT_EQ(refused.factor(given.values), ORVO_SOLVER_BUDGET_TOO_SMALL);
    // The refusal has to come before the disk is touched.
    EXPECT_EQ(seam->file_calls, 0);
    const int64_t least = refused.statistics().least_memory_bytes;
    // Half of the reported least must still be refused, so the figure cannot be wildly generous;
    // the same figure in full has to work below.
    EXPECT_EQ(solver_handle(given.description(), directory.options(least / 2, 8)).factor(given.values),
              ORVO_SOLVER_BUDGET_TOO_SMALL);

    const solver_handle solver(given.description(), directory.options(least, 8));
    const std::vector<double> b = random_values<double>(a.n());
    std::vector<double> x;
    ASSERT_EQ(solver.factor(given.values), ORVO_SOLVER_OK);
    ASSERT_EQ(solver.solve(b, x, 1, unrefined()), ORVO_SOLVER_OK);
    EXPECT_LT(a.backward_error(b, x), 100);
  }
}

TEST_F(DiskFailures, BlocksAndLastRowsAreNotSupported) {
  const sparse_system<double> a = pivoting_grid<double>(ORVO_SOLVER_SYMMETRIC, 2);
  const caller_matrix<double> scalars(a), blocks(a, {2});
  // with_last_rows is copied before merge_percent is set, so each of the two options has just one
  // unsupported feature.
  orvo_solver_options merged = directory.options(0, 1), with_last_rows = merged;
  merged.merge_percent = 50;
  const int64_t last = 3;
  with_last_rows.last_rows = &last;
  with_last_rows.last_count = 1;
  // The status is that of the handle itself: the refusal comes at creation, before any values are
  // factored.
  EXPECT_EQ(solver_handle(blocks.description(), directory.options(0, 1)).status, ORVO_SOLVER_NOT_SUPPORTED);
  EXPECT_EQ(solver_handle(scalars.description(), merged).status, ORVO_SOLVER_NOT_SUPPORTED);
  EXPECT_EQ(solver_handle(scalars.description(), with_last_rows).status, ORVO_SOLVER_NOT_SUPPORTED);
}

}  // namespace
