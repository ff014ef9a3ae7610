/*
 * Compares the residual b - A x of a system made from a checked matrix with one that is summed
 * entry by entry in complex long double. The system reads the matrix in the storage format under
 * test and applies the operation itself, while the reference walks the rows of a copy that
 * with_operation has already transformed. A mistake in the format or the operation therefore shows
 * as well as a sum that is too narrow.
 */
#include "front/solver/refinement/checked_solve.hpp"

#include "tests/support/solver/sparse_system.hpp"

using namespace orvo;
using namespace orvo::test;

template <class T>
class CheckedSolve : public ::testing::Test {};
TYPED_TEST_SUITE(CheckedSolve, precisions);

// b is A x but for rounding, so a residual that is summed in working precision has no right digit.
TYPED_TEST(CheckedSolve, SubtractsInAWiderType) {
  using T = TypeParam;
  using wide = std::complex<long double>;
  for (const orvo_solver_kind kind : all_kinds)
    for (const row_format format : {row_format{}, row_format{2, false}, row_format{2, true}})
      for (const auto operation : {ORVO_SOLVER_PLAIN, ORVO_SOLVER_TRANSPOSED, ORVO_SOLVER_CONJUGATE_TRANSPOSED}) {
        const sparse_system<T> a = random_grid<T>(kind, 4, {2}), applied = a.with_operation(operation);
        const caller_matrix<T> stored(a, format);
        orvo_solver_matrix description = stored.description();
        description.values = stored.values.data();
        solver::checked_matrix<T, int32_t> matrix(description, 0);
        array<real_of<T>> moduli;
        const auto system = solver::system_of(matrix, moduli, operation, 1, nullptr);

        const std::vector<T> x = random_values<T>(a.n()), b = applied.times(x);
        std::vector<T> r(a.n());
        system.subtract_wide(b.data(), x.data(), r.data());
        for (int64_t i = 0; i < a.n(); ++i) {
          wide expected = b[i];
          for (const auto& [j, value] : applied.rows[i]) expected -= wide(value) * wide(x[j]);
          // The residual is itself about as large as epsilon, so an error of a hundredth of that
          // leaves it roughly two right digits.
          EXPECT_LE(std::abs(wide(r[i]) - expected), 1e-2 * epsilon<T>) << kind << " " << operation << " " << i;
        }
      }
}
