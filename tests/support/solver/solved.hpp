// Whether the C interface solves a system, judged by the backward error.
#pragma once

#include "tests/support/solver/sparse_system.hpp"

namespace orvo::test {

// Draws a solution, forms the right-hand side from it and accepts the solver's answer when the
// status is good and the backward error is at most 100 eps; solves first analyses and factors the
// matrix, then hands over to solved.
inline constexpr double most_eps = 100;

template <class T>
::testing::AssertionResult solved(const solver_handle& solver, const sparse_system<T>& a, int64_t nrhs = 1,
                                  const orvo_solve_options& options = {}) {
  const sparse_system<T> applied = a.with_operation(options.operation);
  const std::vector<T> b = applied.times(random_values<T>(a.n() * nrhs));
  std::vector<T> x;
  // The handle fills x with NaN before the call, so an entry that the solver leaves unwritten
  // makes the error infinite.
  const orvo_solver_status status = solver.solve(b, x, nrhs, options);
  const double error = applied.backward_error(b, x);
  if (status == ORVO_SOLVER_OK && error <= most_eps) return ::testing::AssertionSuccess();
  return ::testing::AssertionFailure() << orvo_solver_status_text(status) << ", " << error << " eps, kind " << a.kind;
}

template <class T>
::testing::AssertionResult solves(const sparse_system<T>& a, const orvo_solver_options& options = {}) {
  const caller_matrix<T> stored(a);
  const solver_handle solver(stored.description(), options);
  // The factorization is tried only after a successful analysis; otherwise the status of the
  // analysis is reported.
  const orvo_solver_status status = solver.status == ORVO_SOLVER_OK ? solver.factor(stored.values) : solver.status;
  if (status != ORVO_SOLVER_OK)
    return ::testing::AssertionFailure() << orvo_solver_status_text(status) << ", kind " << a.kind;
  return solved(solver, a);
}

}  // namespace orvo::test
