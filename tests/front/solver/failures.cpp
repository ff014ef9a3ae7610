// Trouble gives its status; nothing hangs or leaks, and the next call works.
#include <atomic>
#include <functional>
#include <set>
#include <thread>

#include "services/team.hpp"
#include "tests/support/settings.hpp"
#include "tests/support/solver/sparse_system.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

// Runs each of its tests once per scheme. A test typically builds a solver with `on`, provokes
// trouble, and then calls `works` on the same solver to show that the trouble left nothing behind.
class Failures : public ::testing::TestWithParam<orvo_solver_scheme> {
 protected:
  // All other fields are zero, which stands for the defaults; tests set more on the result.
  orvo_solver_options on(int threads) const {
    orvo_solver_options options = {};
    options.threads = threads;
    options.scheme = GetParam();
    return options;
  }

  // A full round with a new right-hand side. `format` must be the one that the solver was created
  // with, since it decides how the values are laid out. The solve runs only if the factorization
  // succeeded.
  static bool works(const solver_handle& solver, const sparse_system<double>& a, row_format format = {}) {
    const std::vector<double> b = random_values<double>(a.n());
    std::vector<double> x;
    return solver.factor(caller_matrix<double>(a, format).values) == ORVO_SOLVER_OK &&
           solver.solve(b, x) == ORVO_SOLVER_OK && a.backward_error(b, x) < 100;
  }
};
INSTANTIATE_TEST_SUITE_P(Schemes, Failures, ::testing::Values(ORVO_SOLVER_QUEUE, ORVO_SOLVER_TREE_LEVELS));

TEST_P(Failures, TheOneBadPivotIsNamed) {
  const sparse_system<double> a = random_grid<double>(ORVO_SOLVER_POSITIVE_DEFINITE, 7, {2});
  for (const int threads : {1, 8, 80})
    for (const int block_size : {1, 2}) {
      const solver_handle solver(caller_matrix<double>(a, {block_size}).description(), on(threads));
      // Both steps are odd, so the rows alternate between odd and even, and with blocks of 2 each
      // place in a block gets its turn.
      for (int64_t row = 1; row < a.n(); row += threads == 80 ? 301 : 37) {
        sparse_system<double> bad = a;
        // Elimination only subtracts squares from a diagonal entry, so -1 can't become positive,
        // while rows eliminated before it are as in the good matrix. That makes this row the one
        // to be named.
        bad.set(row, row, -1);
        ASSERT_EQ(solver.factor(caller_matrix<double>(bad, {block_size}).values), ORVO_SOLVER_NOT_POSITIVE_DEFINITE);
        // The solver counts rows of blocks: with blocks of 2, row 75 is reported as 75 / 2 = 37.
        ASSERT_EQ(solver.statistics().failed_row, row / block_size) << threads;
      }
      std::vector<double> x(a.n());
      // A failed factorization must leave no factor that a solve would take for a good one.
      EXPECT_EQ(solver.solve(x, x), ORVO_SOLVER_NOT_FACTORED);
      EXPECT_TRUE(works(solver, a, {block_size}));
      // A success clears the row that the last failure named.
      EXPECT_EQ(solver.statistics().failed_row, -1);
    }
}

TEST_P(Failures, AZeroPivotThatMayNotBeRaised) {
  for (const orvo_solver_kind kind : {ORVO_SOLVER_GENERAL, ORVO_SOLVER_SYMMETRIC})
    for (const int no_matching : {0, 1}) {
      const sparse_system<double> a = dominant_grid<double>(kind, 6);
      sparse_system<double> singular = a;
      // The entries become 0 but remain in the pattern, so the values still fit the analysis made
      // for `a`. The loop runs over `a`, not over the matrix that it changes.
      for (const auto& entry : a.rows[100]) singular.set(100, entry.first, 0);
      orvo_solver_options options = on(4);
      // A negative value forbids raising small pivots, so the empty row must end in an error, with
      // and without matching.
      options.small_pivot = -1;
      options.no_matching = no_matching;
      const solver_handle solver(caller_matrix<double>(a).description(), options);
      EXPECT_EQ(solver.factor(caller_matrix<double>(singular).values), ORVO_SOLVER_SINGULAR);
      EXPECT_TRUE(works(solver, a));
    }
}

// Stops at the first call, half way and at the last one. `ear` is reset in place rather than
// replaced, because the options hold its address.
TEST_P(Failures, AStopAtAnyCall) {
  struct listener {
    int stop_at = -1;
    std::vector<int> heard;
  } ear;
  const sparse_system<double> a = dominant_grid<double>(ORVO_SOLVER_GENERAL, 10);
  const caller_matrix<double> stored(a);
  for (const int threads : {1, 4}) {
    orvo_solver_options options = on(threads);
    options.context = &ear;
    options.progress = [](void* context, int percent) {
      // A C callback can't capture, so the listener comes through `context`. Anything but 0 asks
      // for a stop.
      listener& self = *static_cast<listener*>(context);
      self.heard.push_back(percent);
      return percent >= self.stop_at ? 1 : 0;
    };
    const solver_handle solver(stored.description(), options);
    for (const int percent : {0, 50, 100}) {
      ear = {percent, {}};
      const orvo_solver_status status = solver.factor(stored.values);
      // In a team, the calling thread may get no panel late enough to be asked.
      const bool asked = !ear.heard.empty() && ear.heard.back() >= percent;
      EXPECT_TRUE(asked || threads > 1);
      EXPECT_EQ(status, asked ? ORVO_SOLVER_STOPPED : ORVO_SOLVER_OK);
      // With `less_equal` as the order, equal neighbours count as unsorted: 10, 10 fails, so the
      // numbers must strictly ascend.
      EXPECT_TRUE(std::ranges::is_sorted(ear.heard, std::less_equal())) << "a number came twice";

      ear.heard.clear();
      const std::vector<double> b = random_values<double>(a.n());
      std::vector<double> x = b;
      orvo_solve_options unchecked = {};
      unchecked.max_iterations = -1;
      const orvo_solver_status solved =
          orvo_solver_factor_and_solve(solver.get(), stored.values.data(), x.data(), x.data(), &unchecked);
      // The same array is passed for b and x. A stopped call must leave it untouched, and one that
      // finishes must have written the solution there.
      EXPECT_EQ(x == b, solved == ORVO_SOLVER_STOPPED) << percent;
    }
    // No percentage reaches 101, so nothing is stopped any more and the solver must work as if it
    // never had been.
    ear = {101, {}};
    EXPECT_TRUE(works(solver, a));
  }
}

TEST_P(Failures, ProgressIsPrintedUpTo100Once) {
  const caller_matrix<double> stored(dominant_grid<double>(ORVO_SOLVER_GENERAL, 5));
  orvo_solver_options options = on(3);
  options.print_progress = 1;
  const solver_handle solver(stored.description(), options);
  ::testing::internal::CaptureStdout();
  solver.factor(stored.values);
  const std::string line = ::testing::internal::GetCapturedStdout();
  EXPECT_TRUE(line.starts_with("Factored: 0%")) << line;
  // Takes the line from the first " 100%" to its end. A second one, or anything more behind it,
  // makes the rest longer and fails. If there is none, `substr` throws, which fails the test too.
  EXPECT_EQ(line.substr(line.find(" 100%")), " 100%\n");
}

TEST_P(Failures, EveryAllocation) {
  for (const orvo_solver_kind kind : {ORVO_SOLVER_GENERAL, ORVO_SOLVER_SYMMETRIC}) {
    const sparse_system<double> a = dominant_grid<double>(kind, 4, {2});
    const caller_matrix<double> stored(a);
    const std::vector<double> b = random_values<double>(a.n());
    orvo_solver_options options = on(2);
    options.merge_percent = kind == ORVO_SOLVER_SYMMETRIC ? 100 : 0;
    std::vector<double> x;
    // Written by the first function and read by the second, which gets the number of the
    // allocation concerned.
    orvo_solver_status analysed, solved;
    with_failing_allocations(
        [&] {
          const solver_handle solver(stored.description(), options);
          analysed = solver.status;
          x = b;
          // One allocation fails, so a second attempt must succeed.
          for (int attempt = 0; attempt < 2 && analysed == ORVO_SOLVER_OK; ++attempt) {
            // Only a lack of memory is worth another attempt, on the same solver; any other status
            // ends the loop and is judged below.
            solved = orvo_solver_factor_and_solve(solver.get(), stored.values.data(), b.data(), x.data(), nullptr);
            if (solved != ORVO_SOLVER_NO_MEMORY) break;
          }
        },
        [&](int64_t n) {
          // There was no solver then, so `solved` holds nothing of this round and must not be
          // looked at.
          if (analysed == ORVO_SOLVER_NO_MEMORY) return;
          ASSERT_EQ(analysed, ORVO_SOLVER_OK) << n;
          ASSERT_EQ(solved, ORVO_SOLVER_OK) << n;
          EXPECT_LT(a.backward_error(b, x), 100) << n;
        });
  }
}

TEST_P(Failures, EveryAllocationOfASolveWithChangedValues) {
  using T = std::complex<double>;
  sparse_system<T> a = dominant_grid<T>(ORVO_SOLVER_GENERAL, 3);
  const solver_handle solver(caller_matrix<T>(a).description(), on(2));
  ASSERT_EQ(solver.factor(caller_matrix<T>(a).values), ORVO_SOLVER_OK);
  // Raises one entry by a tenth after the factorization, so the solve has to correct what the old
  // factor gives.
  a.set(0, 0, 1.1 * a.at(0, 0));
  const caller_matrix<T> changed(a);
  orvo_solve_options options = {};
  options.changed_values = changed.values.data();
  const std::vector<T> b = random_values<T>(a.n());
  std::vector<T> x;
  orvo_solver_status status = solver.solve(b, x, 1, options);  // what the solver keeps, it takes here
  // The assignment yields x itself, so b and x are one array, filled anew in each round.
  with_failing_allocations([&] { status = solver.solve(x = b, x, 1, options); },
                           [&](int64_t n) {
                             if (status == ORVO_SOLVER_NO_MEMORY) {
                               // A solve in place that runs out of memory must hand back the
                               // right-hand side unharmed, or the caller couldn't try again.
                               ASSERT_EQ(x, b) << n;
                               return;
                             }
                             ASSERT_EQ(status, ORVO_SOLVER_OK) << n;
                             EXPECT_LT(a.backward_error(b, x), 1e5) << n;
                           });
  // The last round must have had all the memory it wanted.
  EXPECT_EQ(status, ORVO_SOLVER_OK);
}

/// A solve that needs another factor than the first
void every_allocation_of_a_second_factor(const sparse_system<double>& a, const caller_matrix<double>& analysed,
                                         const orvo_solver_options& options) {
  const caller_matrix<double> stored(a);
  const std::vector<double> b = random_values<double>(a.n());
  std::vector<double> x;
  orvo_solver_status status;
  bool works_again = true;
  with_failing_allocations(
      [&] {
        const solver_handle solver(analysed.description(), options);
        // A solver that wasn't created reports its own status, so one check covers failures of all
        // three steps.
        status = solver.status == ORVO_SOLVER_OK ? solver.factor(stored.values) : solver.status;
        // Set before the early return, so the check for an untouched x also holds when the
        // factorization fails.
        x = b;
        if (status != ORVO_SOLVER_OK) return;
        status = solver.solve(x, x);
        if (status == ORVO_SOLVER_OK) return;
        std::vector<double> again;  // with the factor at hand
        // A second factor that can't be had must not cost the first one: another solve on the same
        // solver has to succeed.
        works_again = solver.solve(b, again) == ORVO_SOLVER_OK && a.backward_error(b, again) < 100;
      },
      [&](int64_t n) {
        ASSERT_TRUE(status == ORVO_SOLVER_OK || status == ORVO_SOLVER_NO_MEMORY) << n;
        EXPECT_TRUE(works_again) << n;
        // There are just two outcomes: an accurate solution, or the right-hand side as it was.
        EXPECT_TRUE(status == ORVO_SOLVER_OK ? a.backward_error(b, x) < 100 : x == b) << n;
      });
  EXPECT_EQ(status, ORVO_SOLVER_OK);
}

TEST_P(Failures, EveryAllocationOfASolveThatMovesTheRows) {
  // The large entries have left the diagonal since the analysis.
  sparse_system<double> a(ORVO_SOLVER_GENERAL, 200);
  a.set_ring(1, 0);
  // Taken before the ring is changed, so it keeps the values of the analysis.
  const caller_matrix<double> analysed(a);
  a.set_ring(0, 1);
  every_allocation_of_a_second_factor(a, analysed, on(2));
}

TEST_P(Failures, EveryAllocationOfASolveThatRaisesMorePivots) {
  const sparse_system<double> a = saddle_point<double>(4, 25, 1e5);
  orvo_solver_options options = on(2);
  // Without matching, the zeros on the diagonal of the constraints stay there and have to be
  // raised as pivots.
  options.no_matching = 1;
  every_allocation_of_a_second_factor(a, caller_matrix<double>(a), options);
}

TEST_P(Failures, SolversInsideARegionGetShortTeams) {
  const sparse_system<double> a = dominant_grid<double>(ORVO_SOLVER_SYMMETRIC, 8);
  // Each of the two members has a solver of its own that asks for 8 threads; they share only `a`,
  // which they read. A team that waited for all 8 could hang here.
  open_region(2, [&](int64_t, int64_t) {
    const solver_handle solver(caller_matrix<double>(a).description(), on(8));
    EXPECT_TRUE(works(solver, a));
  });
}

// The callback calls the solver again from within its own factorization. The inner call must come
// back with a refusal, neither waiting for the outer one nor spoiling it.
TEST_P(Failures, ASecondCallIsRefused) {
  struct caller {
    orvo_solver* solver;
    const std::vector<double>& values;
    // Starts as OK, so the test also fails if the callback never runs.
    orvo_solver_status second = ORVO_SOLVER_OK;
  };
  const caller_matrix<double> stored(dominant_grid<double>(ORVO_SOLVER_GENERAL, 5));
  caller self{nullptr, stored.values};
  orvo_solver_options options = on(1);
  options.context = &self;
  options.progress = [](void* context, int) {
    caller& self = *static_cast<caller*>(context);
    self.second = orvo_solver_factor(self.solver, self.values.data());
    return 0;
  };
  const solver_handle solver(stored.description(), options);
  // Can be filled in only now, because the options that point to `self` are needed to create the
  // solver.
  self.solver = solver.get();
  EXPECT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  EXPECT_EQ(self.second, ORVO_SOLVER_BUSY);
}

TEST_P(Failures, StatisticsMayBeAskedForMeanwhile) {
  // The solves move the rows, and replace all that the figures come from.
  sparse_system<double> a(ORVO_SOLVER_GENERAL, 200);
  a.set_ring(1, 0);
  const solver_handle solver(caller_matrix<double>(a).description(), on(1));
  // `seen` belongs to the other thread until it is joined and `expected` to this one, so neither
  // set needs a lock.
  std::set<std::pair<int64_t, int64_t>> seen, expected;
  const auto note = [&](auto& figures) {
    const orvo_solver_statistics now = solver.statistics();
    figures.emplace(now.panels, now.factor_entries);
  };
  // Before the other thread starts, so that the figures of the bare analysis count as expected
  // too.
  note(expected);
  std::atomic<bool> done = false;
  std::thread other([&] {
    while (!done) note(seen);
  });
  for (int turn = 0; turn < 20; ++turn) {
    // Swaps the two ring values each turn, (0, 1) and then (1, 0), so the large entries keep
    // moving between places.
    a.set_ring(turn % 2, 1 - turn % 2);
    EXPECT_TRUE(works(solver, a));
    note(expected);
  }
  done = true;
  other.join();
  // Panels and entries are noted as a pair: old panels beside new entries would be a pair that no
  // finished call gave. `includes` needs sorted ranges, which sets are.
  EXPECT_TRUE(std::ranges::includes(expected, seen));
}

TEST(Arguments, TheTextOfABadMatrixNamesItsRow) {
  using matrix_type = caller_matrix<double>;
  // Each case breaks one thing in a good matrix of 27 rows, stored as its upper triangle. Row 26
  // holds just its diagonal entry, the last of all: column 27 is one too far, and column 0 lies
  // below the diagonal. A `start[3]` of 1 ends row 2 before its beginning.
  const struct {
    const char* text;
    void (*spoil)(matrix_type&);
  } cases[] = {
      {"row 26 of the matrix, counted from 0, has a column that is out of range",
       [](matrix_type& a) { a.columns.back() = 27; }},
      {"row 26 of the matrix, counted from 0, has an entry below the diagonal, but only the upper triangle is wanted",
       [](matrix_type& a) { a.columns.back() = 0; }},
      {"row 0 of the matrix, counted from 0, has a column twice, or columns that don't ascend",
       [](matrix_type& a) { std::swap(a.columns[1], a.columns[2]); }},
      {"row 2 of the matrix, counted from 0, ends before it starts", [](matrix_type& a) { a.start[3] = 1; }},
      {"row 0 of the matrix, counted from 0, doesn't start at the index base", [](matrix_type& a) { a.start[0] = 1; }},
      {"row 1 of the matrix, counted from 0, has a value that is not finite",
       [](matrix_type& a) { a.values[4] = INFINITY; }},
  };
  const matrix_type good(dominant_grid<double>(ORVO_SOLVER_SYMMETRIC, 3));
  for (const auto& [text, spoil] : cases) {
    matrix_type a = good;
    spoil(a);
    const solver_handle solver(a.description());
    EXPECT_EQ(solver.status, ORVO_SOLVER_BAD_MATRIX);
    // The text names the row, so it belongs to the latest failure and is asked for before another
    // call can replace it.
    EXPECT_STREQ(orvo_solver_status_text(solver.status), text);
  }
}

TEST(Arguments, IllegalArguments) {
  using matrix_type = caller_matrix<double>;
  using options_type = orvo_solver_options;
  // Static, so that the lambdas can use them without a capture and the pointers in the options
  // stay valid after `spoil` returns.
  static const int64_t twice[] = {1, 1};
  // One past the last row, 26.
  static const int64_t outside[] = {27};
  const struct {
    orvo_solver_status expected;
    const char* text;
    std::function<void(matrix_type&, options_type&)> spoil;
  } cases[] = {
      {ORVO_SOLVER_BAD_ARGUMENT, "index_base must be 0 or 1", [](matrix_type& a, options_type&) { a.format.base = 2; }},
      {ORVO_SOLVER_BAD_ARGUMENT, "threads must be 0 or positive",
       [](matrix_type&, options_type& o) { o.threads = -1; }},
      {ORVO_SOLVER_BAD_ARGUMENT, "merge_percent must be 0 to 100",
       [](matrix_type&, options_type& o) { o.merge_percent = 101; }},
      {ORVO_SOLVER_BAD_ARGUMENT, "last_rows must have last_count rows",
       [](matrix_type&, options_type& o) { o.last_count = 1; }},
      {ORVO_SOLVER_BAD_ARGUMENT, "last_rows must be different rows, from 0 to n - 1",
       [](matrix_type&, options_type& o) {
         o.last_rows = twice;
         o.last_count = 2;
       }},
      {ORVO_SOLVER_BAD_ARGUMENT, "last_rows must be different rows, from 0 to n - 1",
       [](matrix_type&, options_type& o) {
         o.last_rows = outside;
         o.last_count = 1;
       }},
      {ORVO_SOLVER_NOT_SUPPORTED, "these options are not supported, or not together",
       [](matrix_type&, options_type& o) {
         o.keep_diagonals = 1;
         o.scheme = ORVO_SOLVER_TREE_LEVELS;
       }},
      {ORVO_SOLVER_NOT_SUPPORTED, "these options are not supported, or not together",
       [](matrix_type&, options_type& o) {
         o.keep_diagonals = 1;
         o.merge_percent = 50;
       }},
  };
  const matrix_type good(dominant_grid<double>(ORVO_SOLVER_SYMMETRIC, 3));
  for (const auto& c : cases) {
    // A fresh copy for each case, so that no fault carries over. The description is taken after
    // spoiling, as a case may change the format.
    matrix_type a = good;
    options_type options = {};
    c.spoil(a, options);
    const solver_handle solver(a.description(), options);
    EXPECT_EQ(solver.status, c.expected) << c.text;
    EXPECT_STREQ(orvo_solver_status_text(solver.status), c.text);
    // A refusal leaves no solver behind, not a half-made one.
    EXPECT_EQ(solver.get(), nullptr);
  }

  const solver_handle solver(good.description());
  std::vector<double> values = good.values;
  // The pattern was accepted at creation; the values are new at each factorization and have to be
  // checked again.
  values.back() = NAN;
  EXPECT_EQ(solver.factor(values), ORVO_SOLVER_BAD_MATRIX);
  EXPECT_EQ(orvo_solver_factor(solver.get(), nullptr), ORVO_SOLVER_BAD_ARGUMENT);
  EXPECT_EQ(orvo_solver_factor(nullptr, values.data()), ORVO_SOLVER_BAD_ARGUMENT);
  // The call before had the same status for another reason, null values. The text must be that of
  // the latest failure, not a fixed one for the status.
  EXPECT_STREQ(orvo_solver_status_text(ORVO_SOLVER_BAD_ARGUMENT), "solver must not be null");
  ASSERT_EQ(solver.factor(good.values), ORVO_SOLVER_OK);
  // The options named no last rows, so there is no complement to give.
  EXPECT_EQ(orvo_solver_get_schur(solver.get(), values.data()), ORVO_SOLVER_BAD_ARGUMENT);
  std::vector<double> b(27, 1);
  std::vector<double> x;
  EXPECT_EQ(solver.solve(b, x, -1), ORVO_SOLVER_BAD_ARGUMENT);
  // A NaN on the right is not refused as an argument. It shows in the result, which can't be
  // accurate.
  b[3] = NAN;
  EXPECT_EQ(solver.solve(b, x), ORVO_SOLVER_INACCURATE);
}

TEST(Arguments, EachStatusHasATextOfItsOwn) {
  std::set<std::string> texts;
  // Relies on statuses being numbered without gaps and on `ORVO_SOLVER_NOT_INSTALLED` being the
  // last; one added behind it needs a new bound.
  for (int status = ORVO_SOLVER_OK; status <= ORVO_SOLVER_NOT_INSTALLED + 1; ++status) {  // and one unknown
    // `insert` reports false if the text is there already. The set keeps strings, so contents are
    // compared, not pointers.
    EXPECT_TRUE(texts.insert(orvo_solver_status_text(static_cast<orvo_solver_status>(status))).second) << status;
  }
}

TEST(Arguments, AnEmptySystemSucceeds) {
  const caller_matrix<double> stored(sparse_system<double>(ORVO_SOLVER_GENERAL, 0));
  const solver_handle solver(stored.description());
  ASSERT_EQ(solver.status, ORVO_SOLVER_OK);
  // With no rows there is nothing to read or write, so null is accepted for the values, b and x.
  EXPECT_EQ(orvo_solver_factor_and_solve(solver.get(), nullptr, nullptr, nullptr, nullptr), ORVO_SOLVER_OK);
}

}  // namespace
