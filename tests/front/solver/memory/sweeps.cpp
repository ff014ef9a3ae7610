// The four ways of sweeping, on factored grids and without refinement.
#include "front/solver/memory/memory_store.hpp"
#include "front/solver/options.hpp"
#include "tests/support/settings.hpp"
#include "tests/support/solver/grid_matrix.hpp"
#include "tests/support/solver/made_up_factor.hpp"
#include "tests/support/solver/plain_substitution.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

// Grid matrices are factored straight in a memory store, and the sweeps that solve with the factor
// are compared with each other and with a plain substitution. A factored_grid does the analysis,
// scaling and factorization in its constructor, after which its solve functions can be called in
// any order. The plain substitution reads the same factor, so agreement with it tests the sweeps,
// while the backward error also tests the factor. Further tests cover restricted right-hand sides
// and solutions, the choice of threads, and allocations that are counted or made to fail.
constexpr orvo_solver_sweeps all_sweeps[] = {ORVO_SOLVER_FASTEST, ORVO_SOLVER_BY_VECTOR, ORVO_SOLVER_BY_BLOCK,
                                             ORVO_SOLVER_BY_LEVEL};
constexpr orvo_solver_kind all_kinds[] = {ORVO_SOLVER_GENERAL, ORVO_SOLVER_SYMMETRIC_PATTERN,
                                          ORVO_SOLVER_POSITIVE_DEFINITE, ORVO_SOLVER_HERMITIAN, ORVO_SOLVER_SYMMETRIC};

/// A grid, analysed and factored in a store of its own
template <class T, class I>
struct factored_grid {
  // The order of the members matters. The problem is built from the description of a, and the
  // store is built from the problem, so each must be declared before the next.
  with_threads budget;
  grid_matrix<T, I> a;
  solver::problem<T, I> problem;
  solver::memory_store<T, I> store{problem};

  factored_grid(orvo_solver_kind kind, grid g, const orvo_solver_options& options)
      : budget(options.threads), a(kind, g), problem{options, {a.description(), options.merge_percent}, {}, {}} {
    solver::analysis_parameters<I> parameters;
    parameters.threads = options.threads;
    parameters.last_rows = {options.last_rows, static_cast<size_t>(options.last_count)};
    parameters.dense_last_rows = options.last_use != ORVO_SOLVER_PARTIAL_SOLVES;
    // The store already exists but its problem still has an empty plan. The plan and then the
    // scales must be in place before factor reads them.
    problem.plan = analyse(problem.matrix, parameters, problem.scales);
    follow_values(problem.matrix, problem.scales);
    // An ASSERT would not compile in a constructor, since it returns from the function. After a
    // failure here the test goes on.
    EXPECT_EQ(store.factor(0).status, 0);
  }

  // Unless it works in place, x starts as NaN, so an entry that is never written, or is read too
  // early, spoils the result visibly. In place, b and x are the same array.
  std::vector<T> solve(const std::vector<T>& b, const orvo_solve_options& options, bool in_place = false) {
    std::vector<T> x = in_place ? b : std::vector<T>(b.size(), nan_value<T>());
    store.solve(b.size() / a.n, in_place ? x.data() : b.data(), x.data(), options);
    return x;
  }

  // Each step takes the result of the one before. The middle step runs in place and the other two
  // into a new vector, so both ways of calling are covered.
  std::vector<T> solve_in_steps(std::vector<T> x, orvo_solve_options options) {
    for (const orvo_solver_step step : {ORVO_SOLVER_FORWARD, ORVO_SOLVER_MIDDLE, ORVO_SOLVER_BACKWARD}) {
      options.step = step;
      x = solve(x, options, step == ORVO_SOLVER_MIDDLE);
    }
    return x;
  }

  /// The first column of x, by the plain substitution
  std::vector<T> solve_plainly(const std::vector<T>& b) const {
    const solver::analysis<I>& plan = problem.plan;
    const auto& order = plan.scalar_order.empty() ? plan.col_global_index : plan.scalar_order;
    const auto scale = [&](int64_t i) { return problem.scaled() ? problem.scales.scale[i] : 1; };
    // With matched rows the array of scales has two halves, the columns' in the first n places and
    // the rows' in the next n. Otherwise one scale serves both.
    const bool matched = problem.scaled() && plan.unsymmetric;
    std::vector<T> y, x(a.n);
    for (const I column : order) {
      // The plan counts from 1, b and the scales from 0. For column 5 with perm_q[4] = 8, row is
      // 7, and y gets b[7] times scale n + 7.
      const int64_t row = (matched ? plan.perm_q[column - 1] : column) - 1;
      y.push_back(b[row] * scale(matched ? a.n + row : row));
    }
    y = plain_substitution(problem.form(), store.layout(), y);
    // The solution belongs to columns, so it goes back through the order alone, without perm_q,
    // and takes the column scale.
    for (int64_t i = 0; i < a.n; ++i) x[order[i] - 1] = y[i] * scale(order[i] - 1);
    return x;
  }
};

orvo_solver_options on_threads(int threads) {
  orvo_solver_options options = {};
  options.threads = threads;
  return options;
}

orvo_solve_options sweeping(orvo_solver_sweeps sweeps, int operation = ORVO_SOLVER_PLAIN) {
  orvo_solve_options options = {};
  options.sweeps = sweeps;
  options.operation = static_cast<orvo_solver_operation>(operation);
  return options;
}

template <class Types>
class Sweeps : public ::testing::Test {};
using some_types = ::testing::Types<solver_types<float, int64_t>, solver_types<orvo_complex16, int32_t>>;
TYPED_TEST_SUITE(Sweeps, some_types);

TYPED_TEST(Sweeps, AllAgreeWithThePlainSubstitution) {
  using T = typename TypeParam::value;
  for (const orvo_solver_kind kind : all_kinds)
    for (const storage kept : all_storages) {
      orvo_solver_options options = on_threads(4);
      options.merge_percent = kept == storage::variable_blocks ? 100 : 0;
      options.single_pivots = kind == ORVO_SOLVER_HERMITIAN && kept == storage::scalars;
      // Neither single pivots nor unmatched scalar rows can cope with large entries off the diagonal.
      const bool diagonal =
          options.single_pivots || (kind == ORVO_SOLVER_SYMMETRIC_PATTERN && kept == storage::scalars);
      factored_grid<T, typename TypeParam::index> f(kind, {7, 6, 6, diagonal ? 1 : 3, kept == storage::blocks},
                                                    options);
      // The plain result holds the first column only, as the reference for the solves with three
      // columns and with one.
      const std::vector<T> b = f.a.right_hand_sides(3), plain = f.solve_plainly(b);
      for (const orvo_solver_sweeps sweeps : all_sweeps) {
        SCOPED_TRACE(testing::Message() << "kind " << kind << ", storage " << int(kept) << ", sweeps " << sweeps);
        EXPECT_TRUE(same_vector(f.solve(b, sweeping(sweeps)), plain));
        EXPECT_TRUE(same_vector(f.solve({b.begin(), b.begin() + f.a.n}, sweeping(sweeps), true), plain));
        // An even sum gives operation 1 and an odd one 2, which spreads the two over the
        // combinations without running both for each.
        const orvo_solve_options transposed = sweeping(sweeps, 1 + (sweeps + int(kept)) % 2);
        EXPECT_LT(f.a.backward_error(b, f.solve_in_steps(b, transposed), transposed.operation), 50 * epsilon<T>);
      }
    }
}

TYPED_TEST(Sweeps, ALargeFactorGoesThroughTheTree) {
  using T = typename TypeParam::value;
  // Of the layers each is a leaf, and there is no separator.
  for (const grid g : {grid{110, 100}, grid{.nx = 53, .ny = 53, .nz = 4, .in_layers = true}}) {
    factored_grid<T, typename TypeParam::index> f(ORVO_SOLVER_GENERAL, g, on_threads(4));
    const with_core core;
    for (const int64_t nrhs : {1, 2, 5}) {
      const std::vector<T> b = f.a.right_hand_sides(nrhs);
      // This first solve is not counted. Memory that the store acquires once and keeps is then
      // already there.
      f.solve(b, {});
      core->allocations = 0;
      EXPECT_LT(f.a.backward_error(b, f.solve(b, {})), 50 * epsilon<T>);
      // The groups and two vectors a thread for each column; or, by blocks, one a thread. The front has kept its own.
      EXPECT_EQ(core->allocations, nrhs <= 2 ? nrhs * 9 : 4) << g.nx;
    }
  }
}

using real_grid = factored_grid<double, int32_t>;

TEST(Sweeps, LastRows) {
  // Deliberately out of order. The options hold just a pointer to these numbers, so the vector has
  // to outlive the factor.
  const std::vector<int64_t> last_rows = {40, 3, 77, 12, 5};
  for (const orvo_solver_kind kind : {ORVO_SOLVER_GENERAL, ORVO_SOLVER_SYMMETRIC})
    for (const bool schur : {false, true}) {
      orvo_solver_options options = on_threads(2);
      options.last_rows = last_rows.data();
      options.last_count = std::ssize(last_rows);
      options.last_use = schur ? ORVO_SOLVER_SCHUR_AND_FACTOR : ORVO_SOLVER_PARTIAL_SOLVES;
      const int64_t unknowns = schur ? 1 : 2;
      real_grid f(kind, {20, 15, 1, unknowns, true}, options);
      // Keeps the entries of the last rows in each column of v and puts elsewhere in all other
      // places. Rows count grid points: with 2 unknowns, row 40 stands for entries 80 and 81.
      const auto only_last = [&](const std::vector<double>& v, double elsewhere) {
        std::vector<double> kept(v.size(), elsewhere);
        for (size_t at = 0; at < v.size(); at += f.a.n)
          for (const int64_t row : last_rows)
            std::copy_n(&v[at + row * unknowns], unknowns, &kept[at + row * unknowns]);
        return kept;
      };
      const std::vector<double> b = f.a.right_hand_sides(2);
      for (const orvo_solver_sweeps sweeps : all_sweeps)
        for (const int restriction : {0, 1, 2, 3}) {
          SCOPED_TRACE(testing::Message()
                       << "kind " << kind << ", sweeps " << sweeps << ", restriction " << restriction);
          orvo_solve_options how = sweeping(sweeps);
          // The low bit restricts b and the high bit x, so 3 restricts both.
          how.b_in_last_rows = restriction % 2;
          how.x_in_last_rows = restriction / 2;
          const auto wanted = [&](const std::vector<double>& x) { return how.x_in_last_rows ? only_last(x, 0) : x; };
          const std::vector<double> expected = wanted(f.solve(how.b_in_last_rows ? only_last(b, 0) : b, {}));
          // The expected result comes from zeros outside the last rows, but the restricted solve
          // is given NaN there. It can agree only if it never uses those entries.
          const std::vector<double> given = how.b_in_last_rows ? only_last(b, nan_value<double>()) : b;
          EXPECT_TRUE(same_vector(wanted(f.solve(given, how)), expected));
          if (schur && sweeps == ORVO_SOLVER_BY_LEVEL)
            EXPECT_EQ(solver::status_of([&] { f.solve_in_steps(given, how); }), ORVO_SOLVER_NOT_SUPPORTED);
          else
            EXPECT_TRUE(same_vector(wanted(f.solve_in_steps(given, how)), expected));
        }
    }
}

// One thread is due for each full 1e6 of work, at least 1 and at most the 8 asked for: 3.5e6 gives
// 3. Under the second budget, made without the flag, the amount of work no longer counts.
TEST(Sweeps, ThreadsFollowTheWork) {
  const with_threads budget(8, true);
  EXPECT_EQ(solver::deserved_threads(8, 1e3, 1e6), 1);
  EXPECT_EQ(solver::deserved_threads(8, 3.5e6, 1e6), 3);
  EXPECT_EQ(solver::deserved_threads(8, 1e30, 1e6), 8);
  const with_threads fixed(8);
  EXPECT_EQ(solver::deserved_threads(8, 1e3, 1e6), 8);
}

TEST(Sweeps, LackOfMemoryLeavesTheFactorGood) {
  for (const orvo_solver_sweeps sweeps : all_sweeps) {
    real_grid f(ORVO_SOLVER_SYMMETRIC, {20, 15, 1, 2, true}, on_threads(2));
    const std::vector<double> b = f.a.right_hand_sides(2);
    const with_core core;
    orvo_solver_status status = ORVO_SOLVER_NO_MEMORY;
    // Fails the first allocation, then the second, and so on until a solve gets through. If a
    // solve needs 3, the rounds 0, 1 and 2 run out of memory, and in round 3 the count of 3 is not
    // above 3, so the status must be OK. The factor is made once for each way of sweeping, so that
    // last solve also shows that the failures did it no harm.
    for (int64_t failing = 0; status == ORVO_SOLVER_NO_MEMORY; ++failing) {
      core->allocations = 0;
      core->fail_allocation = failing;
      status = solver::status_of(
          [&] { EXPECT_LT(f.a.backward_error(b, f.solve(b, sweeping(sweeps))), 50 * epsilon<double>); });
      EXPECT_EQ(status, core->allocations > failing ? ORVO_SOLVER_NO_MEMORY : ORVO_SOLVER_OK);
    }
  }
}

}  // namespace
