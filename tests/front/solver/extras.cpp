// What the solver gives besides x: the Schur complement, the diagonals, the order; and solves with changed values.
#include "tests/support/solver/sparse_system.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

/// The matrix in this order, after Gaussian elimination of its first `steps` rows
template <class T>
matrix<T> eliminated(const sparse_system<T>& a, const std::vector<int64_t>& order, int64_t steps) {
  // Entry (i, j) is that of rows `order[i]` and `order[j]`, so rows and columns move alike. No
  // pivots are sought: the caller's order must give nonzero ones.
  matrix<T> dense(a.n(), a.n());
  for (int64_t j = 0; j < a.n(); ++j)
    for (int64_t i = 0; i < a.n(); ++i) dense(i, j) = a.at(order[i], order[j]);
  // After this loop the block from `steps` on is the Schur complement, and with all n steps the
  // diagonal holds the pivots. Entries below the diagonal in eliminated columns keep old values.
  // For [4 2; 2 5] and one step, `factor` is 2 / 4 = 0.5 and the last entry becomes 5 - 2 * 0.5 =
  // 4.
  for (int64_t k = 0; k < steps; ++k)
    for (int64_t j = k + 1; j < a.n(); ++j) {
      const T factor = dense(k, j) / dense(k, k);
      for (int64_t i = k + 1; i < a.n(); ++i) dense(i, j) -= dense(i, k) * factor;
    }
  return dense;
}

// `order[k]` is the row of the caller's matrix that is eliminated as number k.
std::vector<int64_t> order_of(const solver_handle& solver, int64_t n) {
  std::vector<int64_t> order(n);
  EXPECT_EQ(orvo_solver_get_order(solver.get(), order.data()), ORVO_SOLVER_OK);
  return order;
}

template <class T>
class Extras : public ::testing::Test {};
TYPED_TEST_SUITE(Extras, precisions);

TYPED_TEST(Extras, SchurComplement) {
  using T = TypeParam;
  constexpr int64_t size = 140;  // more than one panel
  for (const orvo_solver_kind kind : all_kinds)
    for (const orvo_solver_last_rows use : {ORVO_SOLVER_SCHUR_ONLY, ORVO_SOLVER_SCHUR_AND_FACTOR}) {
      SCOPED_TRACE(::testing::Message() << "kind " << kind << ", use " << use);
      const sparse_system<T> a = dominant_grid<T>(kind, 6);
      const int64_t first = a.n() - size;
      std::vector<int64_t> last;
      // The rows must differ. The grid has 6 * 6 * 6 = 216 rows, which shares no factor with 35,
      // so 140 steps repeat none: 0, 35, ..., 210, then 245 - 216 = 29. They are scattered and not
      // ascending, so a solver that sorted them would be noticed.
      for (int64_t k = 0; k < size; ++k) last.push_back(k * 35 % a.n());
      orvo_solver_options options = {};
      options.threads = 3;
      options.last_rows = last.data();
      options.last_count = size;
      options.last_use = use;
      const caller_matrix<T> stored(a);
      const solver_handle solver(stored.description(), options);
      ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);

      const std::vector<int64_t> order = order_of(solver, a.n());
      // The last rows must come at the end, and in the order in which they were given.
      ASSERT_TRUE(std::equal(last.begin(), last.end(), order.begin() + first));
      const matrix<T> dense = eliminated(a, order, first);
      matrix<T> by_rows(size, size), expected(size, size);
      // The solver writes the complement row by row, but `matrix` is stored by columns, so row i,
      // column j arrives at (j, i). The expected one is transposed to match, which matters for the
      // unsymmetric kinds.
      for (int64_t j = 0; j < size; ++j)
        for (int64_t i = 0; i < size; ++i) expected(j, i) = dense(first + i, first + j);
      ASSERT_EQ(orvo_solver_get_schur(solver.get(), by_rows.ptr()), ORVO_SOLVER_OK);
      EXPECT_TRUE(near(by_rows, expected, 50));

      const std::vector<T> b = random_values<T>(a.n());
      std::vector<T> x;
      // With the complement alone, the last rows have no factor, so a solve must be refused. With
      // the factor as well, the whole system is solved as usual.
      if (use == ORVO_SOLVER_SCHUR_ONLY) {
        EXPECT_EQ(solver.solve(b, x), ORVO_SOLVER_NOT_SUPPORTED);
      } else {
        EXPECT_EQ(solver.solve(b, x), ORVO_SOLVER_OK);
        EXPECT_LE(a.backward_error(b, x), 100);
      }
    }
}

TEST(SchurComplement, OfASaddlePoint) {
  // With last rows nothing is matched, so some constraints have a pivot of 0 with large entries below it.
  const sparse_system<double> a = saddle_point<double>(4, 5, 1e5);
  const caller_matrix<double> stored(a);
  const std::vector<int64_t> last = {5, 8};
  orvo_solver_options options = {};
  options.threads = 1;
  options.last_rows = last.data();
  options.last_count = std::ssize(last);
  options.last_use = ORVO_SOLVER_SCHUR_ONLY;
  const solver_handle solver(stored.description(), options);
  ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  // Makes sure that the case is met at all: without a raised pivot the test would show nothing
  // new.
  ASSERT_GT(solver.statistics().perturbed_pivots, 0);
  double s[4];
  ASSERT_EQ(orvo_solver_get_schur(solver.get(), s), ORVO_SOLVER_OK);

  // [A11 A12; A21 A22] x = [0; S x2]
  const double x2[] = {1, 2};
  std::vector<double> b(a.n()), x;
  // `s` is stored by rows, so row i is `s[2 * i]` and `s[2 * i + 1]`. All other entries of b stay
  // 0. Eliminating the other rows then leaves S x2 on the right, so a solver that knows nothing of
  // last rows must find 1 and 2 in rows 5 and 8.
  for (int i = 0; i < 2; ++i) b[last[i]] = s[2 * i] * x2[0] + s[2 * i + 1] * x2[1];
  const solver_handle whole(stored.description());
  ASSERT_EQ(whole.factor(stored.values), ORVO_SOLVER_OK);
  ASSERT_EQ(whole.solve(b, x), ORVO_SOLVER_OK);
  for (int i = 0; i < 2; ++i) EXPECT_NEAR(x[last[i]], x2[i], 1e-6);
}

TYPED_TEST(Extras, Diagonals) {
  using T = TypeParam;
  for (const orvo_solver_kind kind : all_kinds) {
    SCOPED_TRACE(::testing::Message() << "kind " << kind);
    // Rows and columns of very different size, so that scales which were not undone would show
    sparse_system<T> a = dominant_grid<T>(kind, 5);
    // The remainder is taken before the shift, so weights run from 1 to 64: row 8 gets 1 << 1 = 2.
    // Weighting rows and columns alike keeps a symmetric matrix symmetric and a positive definite
    // one positive definite.
    const auto weight = [](int64_t i) { return real_of<T>(1 << i % 7); };
    for (int64_t i = 0; i < a.n(); ++i)
      for (auto& [j, value] : a.rows[i]) value *= weight(i) * weight(j);
    orvo_solver_options options = {};
    options.keep_diagonals = 1;
    const caller_matrix<T> stored(a);
    const solver_handle solver(stored.description(), options);
    ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
    std::vector<T> diagonal(a.n()), pivots(a.n());
    ASSERT_EQ(orvo_solver_get_diagonals(solver.get(), diagonal.data(), pivots.data()), ORVO_SOLVER_OK);

    // Interchanges inside a panel move the pivots, but their product is the determinant; of an LU, but for its sign.
    const std::vector<int64_t> order = order_of(solver, a.n());
    const matrix<T> dense = eliminated(a, order, a.n());
    // Gathers the quotient of the two determinants pivot by pivot, since either product alone
    // could leave the range of the type.
    std::complex<double> ratio = 1;
    for (int64_t k = 0; k < a.n(); ++k) {
      EXPECT_EQ(diagonal[k], a.at(order[k], order[k]));
      ratio *= pivots[k] / dense(k, k);
      // This kind needs no interchanges, so each pivot must agree by itself, not just the product.
      if (kind == ORVO_SOLVER_POSITIVE_DEFINITE) {
        EXPECT_LE(std::abs(pivots[k] / dense(k, k) - T(1)), 50 * epsilon<T>);
      }
    }
    // An interchange of rows alone flips the sign of the determinant. In the kinds stored as one
    // triangle, rows and columns move together and the sign stays.
    if (!a.one_triangle() && ratio.real() < 0) ratio = -ratio;
    EXPECT_LE(std::abs(ratio - 1.0), 10 * a.n() * epsilon<T>);
  }
}

// The factor always belongs to the first matrix, while each solve is for a changed one, so the
// factor only steers the iterations towards the answer.
TYPED_TEST(Extras, ChangedValues) {
  using T = TypeParam;
  for (const orvo_solver_kind kind : {ORVO_SOLVER_GENERAL, ORVO_SOLVER_POSITIVE_DEFINITE, ORVO_SOLVER_SYMMETRIC}) {
    const sparse_system<T> a = dominant_grid<T>(kind, 6);
    const caller_matrix<T> stored(a);
    const solver_handle solver(stored.description());
    ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
    // An ordinary column, a zero one, and one whose squares would overflow
    std::vector<T> b = random_values<T>(3 * a.n());
    for (int64_t i = 0; i < a.n(); ++i) {
      b[a.n() + i] = 0;
      b[2 * a.n() + i] *= std::numeric_limits<real_of<T>>::max() / 1000;
    }

    // Solves for a copy in which each entry is changed by a random part of itself, scaled by
    // `change`. The error is measured against that copy, under the same operation, and only when
    // the solver claims success.
    const auto solve_with = [&](real_of<T> change, orvo_solver_operation operation, int max_iterations) {
      sparse_system<T> changed = a;
      random_numbers<real_of<T>> next;
      for (int64_t i = 0; i < a.n(); ++i)
        for (const auto& [j, value] : a.rows[i]) changed.set(i, j, value * (1 + change * next()));
      const caller_matrix<T> now(changed);
      orvo_solve_options options = {};
      options.operation = operation;
      options.changed_values = now.values.data();
      options.max_iterations = max_iterations;
      std::vector<T> x;
      const orvo_solver_status status = solver.solve(b, x, 3, options);
      if (status == ORVO_SOLVER_OK) {
        // Looser than for a plain solve: for an epsilon of 2^-52 the bound is 10 * 2^13 = 81920.
        EXPECT_LE(changed.with_operation(operation).backward_error(b, x), 10 * std::pow(epsilon<T>, -0.25)) << kind;
      }
      return status;
    };
    EXPECT_EQ(solve_with(0, ORVO_SOLVER_PLAIN, 0), ORVO_SOLVER_OK);
    EXPECT_EQ(solve_with(0.01, ORVO_SOLVER_PLAIN, 0), ORVO_SOLVER_OK);
    // Shows that the old factor alone did not give the answer. The limit of 0 passed above
    // therefore doesn't mean no iterations.
    EXPECT_GT(solver.statistics().iterations, 1);
    EXPECT_EQ(solve_with(0.01, ORVO_SOLVER_CONJUGATE_TRANSPOSED, 0), ORVO_SOLVER_OK);
    // Changes this large can't be made up for in a single iteration, and the solver must say so
    // rather than return OK.
    EXPECT_EQ(solve_with(0.5, ORVO_SOLVER_PLAIN, 1), ORVO_SOLVER_INACCURATE);
  }
}

// Two masses that a stiff spring joins, on soft ones. Half as soft, they move half as far, which a loose tolerance
// doesn't see.
TYPED_TEST(Extras, ChangedValuesWithinALooseTolerance) {
  using T = TypeParam;
  // Both rows add up to 1 / softness, so for b = (1, 1) both masses move by `softness`: 1.001 *
  // 1000 - 1000 = 1.
  const auto on_springs = [](real_of<T> softness) {
    sparse_system<T> a(ORVO_SOLVER_SYMMETRIC, 2);
    a.set(0, 0, 1 + 1 / softness);
    a.set(0, 1, -1);
    a.set(1, 1, 1 + 1 / softness);
    return caller_matrix<T>(a);
  };
  const caller_matrix<T> soft = on_springs(1000), stiffer = on_springs(500);
  const solver_handle solver(soft.description());
  ASSERT_EQ(solver.factor(soft.values), ORVO_SOLVER_OK);
  const std::vector<T> b = {1, 1};
  std::vector<T> x;
  orvo_solve_options options = {};
  options.changed_values = stiffer.values.data();
  // The old answer of 1000 leaves 1 - (1.002 * 1000 - 1000) = -1 in the stiffer system. Against
  // entries and solution of about 2000 together that is 0.0005, well within 0.01, so a solver that
  // went by the tolerance alone would return 1000 instead of 500.
  options.tolerance = 0.01;
  EXPECT_EQ(solver.solve(b, x, 1, options), ORVO_SOLVER_OK);
  for (const T entry : x) EXPECT_LE(std::abs(entry - T(500)), 50);
  // Turns the correction off: the solution is that of the factored matrix, 1000, and still counts
  // as OK.
  options.max_iterations = -1;
  EXPECT_EQ(solver.solve(b, x, 1, options), ORVO_SOLVER_OK);
  for (const T entry : x) EXPECT_LE(std::abs(entry - T(1000)), 1) << "not corrected";
}

}  // namespace
