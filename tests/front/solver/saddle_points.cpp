// Matrices with constraints, whose diagonal entries are 0.
#include "tests/support/solver/on_disk.hpp"
#include "tests/support/solver/solved.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

template <class T>
class SaddlePoints : public ::testing::Test {};
TYPED_TEST_SUITE(SaddlePoints, precisions);

TYPED_TEST(SaddlePoints, WithItsInertia) {
  using T = TypeParam;
  const sparse_system<T> a = saddle_point<T>(8, 200);
  const caller_matrix<T, int64_t> stored(a, {.base = 1});
  const solver_handle solver(stored.description());
  ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  EXPECT_TRUE(solved(solver, a));
  const orvo_solver_statistics figures = solver.statistics();
  EXPECT_EQ(figures.perturbed_pivots, 0);
  EXPECT_EQ(figures.positive_pivots, 512);
  EXPECT_EQ(figures.negative_pivots, 200);
}

TYPED_TEST(SaddlePoints, AnalysedWithOtherValuesOrNone) {
  using T = TypeParam;
  const caller_matrix<T> stored(saddle_point<T>(8, 200));
  const std::vector<T> ones(stored.values.size(), 1);
  for (const T* known : {ones.data(), static_cast<const T*>(nullptr)}) {
    orvo_solver_matrix description = stored.description();
    description.values = known;
    const solver_handle solver(description);
    ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
    EXPECT_EQ(solver.statistics().perturbed_pivots, 0);
    EXPECT_EQ(solver.statistics().negative_pivots, 200);
  }
}

TYPED_TEST(SaddlePoints, GivenAsGeneral) {
  sparse_system<TypeParam> a = saddle_point<TypeParam>(8, 200);
  a.kind = ORVO_SOLVER_GENERAL;
  const caller_matrix<TypeParam> stored(a);
  const solver_handle solver(stored.description());
  ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  EXPECT_EQ(solver.statistics().perturbed_pivots, 0);
  EXPECT_TRUE(solved(solver, a));
}

TEST(SaddlePoint, ScalesFollowTheValues) {
  // As in an interior-point method: the diagonal spreads from one factorization to the next.
  sparse_system<double> a = saddle_point<double>(8, 200);
  for (int64_t i = 0; i < 512; ++i)
    for (auto& [j, value] : a.rows[i])
      if (j < 512 && j != i) value = 0;
  const solver_handle solver(caller_matrix<double>(a).description());
  const auto powers = random_values<double>(512);
  for (const double spread : {0, 3, 6}) {
    for (int64_t i = 0; i < 512; ++i) a.set(i, i, std::pow(10, spread * powers[i]));
    ASSERT_EQ(solver.factor(caller_matrix<double>(a).values), ORVO_SOLVER_OK);
    EXPECT_TRUE(solved(solver, a)) << spread;
  }
}

TEST(SaddlePoint, StrongConstraintsNeedLargerPivots) {
  // Unmatched, their pivots are rounding errors with large entries below them. Only in the second factor are they
  // raised by enough.
  const sparse_system<double> a = saddle_point<double>(5, 50, 1e5);
  const scratch_directory directory;
  for (orvo_solver_options options : {orvo_solver_options{}, directory.options(0, 2)}) {
    options.no_matching = 1;
    const solver_handle solver(caller_matrix<double>(a).description(), options);
    ASSERT_EQ(solver.factor(caller_matrix<double>(a).values), ORVO_SOLVER_OK);
    for (const int64_t nrhs : {1, 3}) {
      EXPECT_TRUE(solved(solver, a, nrhs)) << (options.directory ? "on disk" : "in memory");
      EXPECT_LE(solver.statistics().iterations, 5);
    }
  }
}

TEST(SaddlePoint, RefinementMakesRaisedPivotsGood) {
  // Unmatched, the constraints that are eliminated early have pivots of 0. Columns differ in the steps that they need,
  // and there are more of them than are refined at a time.
  const sparse_system<double> a = saddle_point<double>(5, 40);
  const caller_matrix<double> stored(a);
  orvo_solver_options options = {};
  options.no_matching = 1;
  const solver_handle solver(stored.description(), options);
  ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  ASSERT_GT(solver.statistics().perturbed_pivots, 0);

  constexpr int64_t nrhs = 70;
  std::vector<double> b = random_values<double>(a.n() * nrhs);
  std::fill_n(b.begin() + a.n(), a.n(), 0);
  std::vector<double> x = b;
  EXPECT_EQ(solver.solve(x, x, nrhs), ORVO_SOLVER_OK);
  EXPECT_LE(a.backward_error(b, x), most_eps);
  EXPECT_GT(solver.statistics().iterations, 0);
  EXPECT_LE(solver.statistics().backward_error, most_eps * epsilon<double>);

  orvo_solve_options unrefined = {};
  unrefined.max_iterations = -1;
  EXPECT_EQ(solver.solve(b, x, nrhs, unrefined), ORVO_SOLVER_OK);
  EXPECT_GT(a.backward_error(b, x), 1e4);
  EXPECT_LT(a.backward_error(b, x), 1e12);  // without any right digit it would be 4e15
  EXPECT_EQ(solver.statistics().backward_error, -1);
}

}  // namespace
