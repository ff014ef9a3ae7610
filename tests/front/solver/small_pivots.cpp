// Small pivots: sound ones, those that rounding has made, and matrices that are singular.
#include "tests/support/solver/on_disk.hpp"
#include "tests/support/solver/solved.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

template <class T>
class SmallPivots : public ::testing::Test {};
TYPED_TEST_SUITE(SmallPivots, precisions);

TYPED_TEST(SmallPivots, LongCantileversBendAsTheyShould) {
  // Their small pivots are sound: a force F at the free end bends them by F L^3 / 3 E I.
  using T = TypeParam;
  constexpr int64_t beams = 20;
  // L^3 is about 2 / sqrt(epsilon), which makes roughly 512 elements in double precision and 17 in
  // single. The stiffness at the free end, 3 E I / L^3, is then about 1.5 sqrt(epsilon) E I.
  const int64_t elements = std::cbrt(2 / std::sqrt(epsilon<T>));
  for (const orvo_solver_kind kind : {ORVO_SOLVER_SYMMETRIC, ORVO_SOLVER_GENERAL}) {
    const sparse_system<T> a = cantilevers<T>(kind, beams, elements);
    const caller_matrix<T> stored(a);
    std::vector<T> b(a.n()), x;
    // A beam has two unknowns per element, and the deflection of its free end is the last but one
    // of them.
    const auto free_end = [&](int64_t beam) { return 2 * (beam + 1) * elements - 2; };
    // With elements of length 1, this is the force that bends the free end by exactly 1, which is
    // what x is compared with below.
    for (int64_t k = 0; k < beams; ++k) b[free_end(k)] = 3 * bending_stiffness(k) / std::pow(elements, 3);
    for (const int threads : {1, 8}) {
      SCOPED_TRACE(::testing::Message() << "kind " << kind << ", threads " << threads);
      orvo_solver_options options = {};
      options.threads = threads;
      const solver_handle solver(stored.description(), options);
      ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
      // Only the run with 8 threads is required to report small pivots, at least one for each
      // beam.
      if (threads == 8) {
        EXPECT_GE(solver.statistics().perturbed_pivots, beams);
      }
      EXPECT_EQ(solver.solve(b, x), ORVO_SOLVER_OK);
      // Though pivots were reported as small, the first x has to be good enough without a
      // correction.
      EXPECT_EQ(solver.statistics().iterations, 0);
      for (int64_t k = 0; k < beams; ++k) EXPECT_LT(std::abs(x[free_end(k)] - T(1)), 0.01);
    }
  }
}

TEST(LongCantilever, SwingsAsItShould) {
  // Inverse iteration finds the lowest frequency, (1.875 / L)^4. Rounding x alone leaves a residual as large as b.
  constexpr int64_t elements = 4000;
  const sparse_system<double> a = cantilevers<double>(ORVO_SOLVER_SYMMETRIC, 1, elements);
  orvo_solver_options options = {};
  options.threads = 8;
  const solver_handle solver(caller_matrix<double>(a).description(), options);
  ASSERT_EQ(solver.factor(caller_matrix<double>(a).values), ORVO_SOLVER_OK);
  ASSERT_GT(solver.statistics().perturbed_pivots, 0);
  std::vector<double> b = random_values<double>(a.n()), x;
  double largest = 0;
  // The second mode of a cantilever has about 39 times the eigenvalue of the first, so its share
  // shrinks by that factor in each step and five are plenty.
  for (int step = 0; step < 5; ++step) {
    EXPECT_EQ(solver.solve(b, x), ORVO_SOLVER_OK) << step;
    // As b has a largest entry of 1 after the first step, that of x tends to the reciprocal of the
    // lowest eigenvalue.
    largest = std::abs(*std::ranges::max_element(x, {}, [](double value) { return std::abs(value); }));
    std::ranges::transform(x, b.begin(), [=](double value) { return value / largest; });
  }
  // 1.875^4 is 12.36, so `largest` should be near 4000^4 / 12.36, or 2.1e13.
  EXPECT_NEAR(std::pow(elements, 4) / largest, 12.36, 0.1);
}

TYPED_TEST(SmallPivots, NetworkWithHardlyAnyGround) {
  using T = TypeParam;
  // The last pivot is small but sound. Without any ground the matrix is singular.
  constexpr int64_t side = 8;
  for (const orvo_solver_kind kind : {ORVO_SOLVER_GENERAL, ORVO_SOLVER_SYMMETRIC})
    for (const real_of<T> ground : {std::pow(epsilon<T>, real_of<T>(0.65)), real_of<T>(0)}) {
      sparse_system<T> a(kind, side * side * side);
      // Set before the links, which add to the diagonal. Only node 0 is grounded, so when all
      // other nodes are eliminated, the last one keeps a pivot of about this size: 7e-11 in double
      // precision, 3e-5 in single.
      a.set(0, 0, ground);
      for (int64_t i = 0; i < a.n(); ++i)
        for (const int64_t step : {int64_t{1}, side, side * side}) {
          if (i / step % side == side - 1) continue;
          a.set(i, i + step, -1);
          a.set(i + step, i, -1);
          for (const int64_t k : {i, i + step}) a.set(k, k, a.at(k, k) + T(1));
        }
      const caller_matrix<T> stored(a);
      orvo_solve_options changed = {};
      // These are the very values that were factored, so both ways of solving must come to the
      // same result.
      changed.changed_values = stored.values.data();
      changed.tolerance = most_eps * epsilon<T>;
      for (const int threads : {1, 2, 4}) {
        SCOPED_TRACE(::testing::Message() << "kind " << kind << ", ground " << ground << ", threads " << threads);
        orvo_solver_options options = {};
        options.threads = threads;
        const solver_handle solver(stored.description(), options);
        ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
        EXPECT_EQ(solver.statistics().perturbed_pivots, 1);
        for (const orvo_solve_options& how : {orvo_solve_options{}, changed}) {
          EXPECT_TRUE(solved(solver, a, 1, how));
          if (ground != 0) continue;
          std::vector<T> x;
          // Without ground the rows sum to 0, and so do the columns. Only a b whose entries sum to
          // 0 has a solution, which random ones do not.
          EXPECT_EQ(solver.solve(random_values<T>(a.n()), x, 1, how), ORVO_SOLVER_INACCURATE);
        }
      }
    }
}

TYPED_TEST(SmallPivots, TinyPairOfPivots) {
  using T = TypeParam;
  sparse_system<T> a(ORVO_SOLVER_SYMMETRIC, 3);
  a.set(0, 0, T(1));
  // Unknowns 1 and 2 have zeros on the diagonal, so they can only be eliminated together, as [0 t;
  // t 0] with t = 100 epsilon. Both count as perturbed.
  a.set(1, 2, T(100 * epsilon<T>));
  orvo_solver_options options = {};
  options.no_matching = 1;
  const caller_matrix<T> stored(a);
  const solver_handle solver(stored.description(), options);
  ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  EXPECT_EQ(solver.statistics().perturbed_pivots, 2) << "rounding may have made it";
  EXPECT_TRUE(solved(solver, a));
}

TEST(SinglePrecision, NearlyAccurateAfterARaisedPivot) {
  // The corrections stall at 70 eps: too much to be accepted, and little enough to tempt one not to iterate.
  sparse_system<float> a(ORVO_SOLVER_GENERAL, 2);
  a.set(0, 0, 1);
  a.set(0, 1, 1);
  a.set(1, 0, 1);
  a.set(1, 1, 1 + 0x1p-15F);
  orvo_solver_options options = {};
  // Elimination leaves 2^-15, about 3.1e-5, as the second pivot. That is below this limit of
  // 3.5e-4, so it is raised.
  options.small_pivot = std::sqrt(epsilon<float>);
  const solver_handle solver(caller_matrix<float>(a).description(), options);
  ASSERT_EQ(solver.factor(caller_matrix<float>(a).values), ORVO_SOLVER_OK);
  ASSERT_EQ(solver.statistics().perturbed_pivots, 1);
  const std::vector<float> b = a.times({1, 0.5F});
  std::vector<float> x;
  EXPECT_EQ(solver.solve(b, x), ORVO_SOLVER_OK);
  EXPECT_LE(a.backward_error(b, x), most_eps) << solver.statistics().backward_error / epsilon<float>;
}

TYPED_TEST(SmallPivots, ProductsThatVanishOrOverflow) {
  // A raised pivot makes the first x wrong, and in the caller's units its residual looks fine.
  using T = TypeParam;
  using limits = std::numeric_limits<real_of<T>>;
  // In double precision this is 2^-680, whose square is far below the smallest denormal number, so
  // the products of the first row become 0.
  const real_of<T> tiny = std::ldexp(real_of<T>(1), limits::min_exponent * 2 / 3);
  // 20000 times this is still finite, but the sum of two such moduli overflows.
  const real_of<T> huge = std::ldexp(real_of<T>(1), limits::max_exponent - 15);
  const real_of<T> nearly = 1 + std::sqrt(limits::epsilon());
  const struct {
    real_of<T> a[4], x;
    bool may_be_refused;
  } systems[] = {{{tiny, tiny, 0, 1}, tiny, true}, {{huge, huge, huge, huge * nearly}, 20000, false}};
  for (const auto& system : systems) {
    sparse_system<T> a(ORVO_SOLVER_GENERAL, 2);
    for (int64_t k = 0; k < 4; ++k)
      if (system.a[k] != 0) a.set(k / 2, k % 2, system.a[k]);
    const caller_matrix<T> stored(a);
    orvo_solver_options options = {};
    options.no_matching = 1;  // scaled, the first one would have sound pivots
    const solver_handle solver(stored.description(), options);
    ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
    // Two columns with opposite signs. In the first row of either system the products cancel or
    // vanish, so that entry of b is 0.
    std::vector<T> b = a.times({-system.x, system.x, system.x, -system.x}), x;
    const orvo_solver_status status = solver.solve(b, x, 2);
    // Refusing the first system is allowed, but an x that is reported as OK has to be accurate in
    // every case.
    if (status == ORVO_SOLVER_INACCURATE && system.may_be_refused) continue;
    EXPECT_EQ(status, ORVO_SOLVER_OK);
    EXPECT_LE(a.backward_error(b, x), most_eps);
  }
}

TYPED_TEST(SmallPivots, NoSolutionIsNeverOk) {
  using T = TypeParam;
  // Two rows that are the same, or only so in exact arithmetic, with different right-hand sides
  for (const real_of<T> ratio : {1.0, 0.3})
    for (const double small_pivot : {0.0, -1.0}) {
      sparse_system<T> a = dominant_grid<T>(ORVO_SOLVER_GENERAL, 5);
      a.rows[72] = a.rows[73];
      // A ratio of 1 leaves the rows identical. With 0.3 each entry is rounded by itself, so
      // elimination may leave a tiny remainder instead of 0.
      for (auto& entry : a.rows[72]) entry.second *= ratio;
      const caller_matrix<T> stored(a);
      orvo_solver_options options = {};
      options.small_pivot = small_pivot;
      const solver_handle solver(stored.description(), options);
      const std::vector<T> b = random_values<T>(a.n());
      std::vector<T> x(a.n());
      const orvo_solver_status status =
          orvo_solver_factor_and_solve(solver.get(), stored.values.data(), b.data(), x.data(), nullptr);
      // Either the factorization meets a pivot it cannot use or the solve fails to reach its
      // accuracy, and both are right answers here.
      EXPECT_TRUE(status == ORVO_SOLVER_INACCURATE || status == ORVO_SOLVER_SINGULAR)
          << status << " " << ratio << " " << small_pivot;
    }
}

TEST(NoSolution, IsNoticedInAFreeBody) {
  // Its last pivot is rounding. If that is raised too little, x is so huge that b - A x rounds to 0.
  const double stiffness[3][3] = {{7, -3, -4}, {-3, 6, -3}, {-4, -3, 7}};
  // Each row sums to 0. Eliminated in order, the matrix leaves [33/7 -33/7; -33/7 33/7], whose
  // last pivot is 0 in exact arithmetic, but sevenths are rounded.
  sparse_system<double> a(ORVO_SOLVER_GENERAL, 3);
  for (int64_t i = 0; i < 3; ++i)
    for (int64_t j = 0; j < 3; ++j) a.set(i, j, stiffness[i][j]);
  const caller_matrix<double> stored(a);
  const solver_handle solver(stored.description());
  ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  std::vector<double> x;
  // The loads sum to -1, while a free body can only bear loads that sum to 0.
  EXPECT_EQ(solver.solve({1, -3, 1}, x), ORVO_SOLVER_INACCURATE);
}

TEST(NoSolution, IsNoticedInAPartWithSmallLoads) {
  // Two chains of springs: one is held and has large loads, the other is free.
  constexpr int64_t length = 20;
  for (const orvo_solver_kind kind : {ORVO_SOLVER_GENERAL, ORVO_SOLVER_SYMMETRIC}) {
    sparse_system<double> a(kind, 2 * length);
    for (int64_t i = 0; i < a.n(); ++i) {
      const int64_t place = i % length;
      // Node 0 has 2 although it is an end, for the spring that holds it. Node 20 begins the free
      // chain and has 1, so all of that chain's rows sum to 0.
      a.set(i, i, i == 0 || (0 < place && place < length - 1) ? 2 : 1);
      if (place > 0) a.set(i, i - 1, -1);
      if (place < length - 1) a.set(i, i + 1, -1);
    }
    const caller_matrix<double> stored(a);
    const solver_handle solver(stored.description());
    ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
    std::vector<double> b = random_values<double>(a.n()), x;
    // Beside loads this large, what remains in the free chain is only about 1e-10, so it has to be
    // judged by its own rows.
    for (int64_t i = 0; i < length; ++i) b[i] *= 1e10;
    EXPECT_EQ(solver.solve(b, x), ORVO_SOLVER_INACCURATE) << kind;
  }
}

TEST(SmallPivotsOnDisk, ABudgetForTheFirstOrderIsEnough) {
  // A better order would take more memory. [t I  B; B^T  t I] for a grid, with a tiny t.
  constexpr int64_t side = 20, n = side * side;
  sparse_system<double> a(ORVO_SOLVER_GENERAL, 2 * n);
  const auto join = [&](int64_t i, int64_t j) {
    a.set(i, n + j, 1);
    a.set(n + j, i, 1);
  };
  // B is upper triangular with ones on its diagonal, so the whole matrix is regular although its
  // own diagonal is tiny.
  for (int64_t i = 0; i < n; ++i) {
    a.set(i, i, 1e-12);
    a.set(n + i, n + i, 1e-12);
    join(i, i);
    if (i + side < n) join(i, i + side);
    if (i % side + 1 < side) join(i, i + 1);
  }
  const caller_matrix<double> stored(a);
  orvo_solver_matrix description = stored.description();
  // The first order is thus chosen without knowing how small the diagonal is.
  description.values = nullptr;
  const scratch_directory directory;
  int solves = 0;
  for (double budget = 50'000; budget < 1'000'000; budget *= 1.1) {
    const solver_handle solver(description, directory.options(static_cast<int64_t>(budget), 1));
    const orvo_solver_status status = solver.factor(stored.values);
    // The loop tries 32 budgets from 50 kB up. Those too small for even the first order say
    // nothing about the solves.
    if (status == ORVO_SOLVER_BUDGET_TOO_SMALL) continue;
    ASSERT_EQ(status, ORVO_SOLVER_OK);
    EXPECT_EQ(solver.statistics().least_memory_bytes, 0) << budget;
    const std::vector<double> b(a.n(), 1);
    std::vector<double> x;
    const orvo_solver_status solved = solver.solve(b, x);
    // The first factor may not do for x, but it is there again.
    EXPECT_TRUE(solved == ORVO_SOLVER_OK || solved == ORVO_SOLVER_BUDGET_TOO_SMALL) << budget << ": " << solved;
    // Even after a refused solve, the factor must still serve one that asks for no refinement.
    EXPECT_EQ(solver.solve(b, x, 1, unrefined()), ORVO_SOLVER_OK) << budget;
    if (solved == ORVO_SOLVER_OK) ++solves;
  }
  // Without this, the test would also pass if no budget ever allowed an accurate solve.
  EXPECT_GT(solves, 0);
}

}  // namespace
