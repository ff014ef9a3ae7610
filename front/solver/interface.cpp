// The C interface of the direct solver: the checks that need no types, and exceptions turned into statuses.
#include "front/solver/matrix.hpp"
#include "front/solver/options.hpp"
#include "front/solver/solver.hpp"

namespace orvo::solver {

namespace {

// Claims the solver through its busy flag, runs the step under status_of, and publishes the
// statistics before it clears the flag, also when the step failed. A second call in the meantime,
// even one from within the step, doesn't wait: it gets BUSY.
template <class Step>
orvo_solver_status with_solver(const orvo_solver* solver, Step&& step) {
  // Goes through status_of although nothing is run, so that the demand becomes the text of
  // BAD_ARGUMENT.
  if (!solver) return status_of([] { require_argument(false, "solver must not be null"); });
  // The acquire pairs with the release below: whoever gets the flag sees all that the previous
  // call wrote. BUSY leaves the flag set, since it belongs to the other call.
  if (solver->busy.exchange(true, std::memory_order_acquire)) return ORVO_SOLVER_BUSY;
  const orvo_solver_status status = status_of(step);
  // Must come before the flag is cleared, while no other call can change what get_statistics
  // reads.
  solver->statistics.set(solver->get_statistics());
  solver->busy.store(false, std::memory_order_release);
  return status;
}

}  // namespace
}  // namespace orvo::solver

using namespace orvo::solver;

orvo_solver_status orvo_solver_analyse(const orvo_solver_matrix* a, const orvo_solver_options* options,
                                       orvo_solver** solver) {
  // Comes before all checks, so that the caller finds null and no stale pointer when one of them
  // fails.
  if (solver) *solver = nullptr;
  return status_of([&] {
    require_argument(solver != nullptr, "solver must not be null");
    require_argument(a != nullptr, "the matrix must not be null");
    // Must come first: the kind and types tested here are what the calls below go by.
    check_description(*a);
    const orvo_solver_options checked = checked_options(*a, options);
    // Ownership passes to the caller, who ends it with orvo_solver_release.
    with_types(*a, [&]<class T, class I>(T, I) { *solver = make_solver<T, I>(*a, checked).release(); });
    (*solver)->statistics.set((*solver)->get_statistics());
  });
}

orvo_solver_status orvo_solver_factor(orvo_solver* solver, const void* values) {
  return with_solver(solver, [&] { solver->factor(values); });
}

orvo_solver_status orvo_solver_solve(orvo_solver* solver, int64_t nrhs, const void* b, void* x,
                                     const orvo_solve_options* options) {
  // The options are checked within the step, so that a refusal becomes a status and the flag is
  // still cleared.
  return with_solver(solver, [&] { solver->solve(nrhs, b, x, checked_options(options)); });
}

orvo_solver_status orvo_solver_factor_and_solve(orvo_solver* solver, const void* values, const void* b, void* x,
                                                const orvo_solve_options* options) {
  return with_solver(solver, [&] { solver->factor_and_solve(values, b, x, checked_options(options)); });
}

// Null is allowed, as delete ignores it. The busy flag isn't consulted: no other call may be using
// the solver.
void orvo_solver_release(orvo_solver* solver) { delete solver; }

// Reading claims the solver too, since another thread's call might be changing the results
// meanwhile.
orvo_solver_status orvo_solver_get_schur(const orvo_solver* solver, void* complement) {
  return with_solver(solver, [&] { solver->get_schur(complement); });
}

orvo_solver_status orvo_solver_get_diagonals(const orvo_solver* solver, void* of_matrix, void* pivots) {
  return with_solver(solver, [&] { solver->get_diagonals(of_matrix, pivots); });
}

orvo_solver_status orvo_solver_get_order(const orvo_solver* solver, int64_t* order) {
  return with_solver(solver, [&] { solver->get_order(order); });
}

// Doesn't claim the solver, so it also answers during another thread's call, with the numbers last
// published.
orvo_solver_statistics orvo_solver_get_statistics(const orvo_solver* solver) {
  if (solver) return solver->statistics.get();
  orvo_solver_statistics none = {};
  none.failed_row = -1;
  none.backward_error = -1;
  return none;
}

const char* orvo_solver_status_text(orvo_solver_status status) {
  // Without a default case, a compiler can warn of a status that has no text; numbers outside the
  // enumeration reach the last return.
  switch (status) {
    case ORVO_SOLVER_OK: return "done";
    // Belongs to the last refusal: status_of forgets it when the next call begins, so it has to be
    // asked for before that.
    case ORVO_SOLVER_BAD_ARGUMENT: return bad_argument::text();
    case ORVO_SOLVER_BAD_MATRIX: return bad_matrix::text("the matrix is malformed, or a value is not finite");
    case ORVO_SOLVER_NOT_SUPPORTED: return "these options are not supported, or not together";
    case ORVO_SOLVER_NOT_FACTORED: return "there is no factor";
    case ORVO_SOLVER_NO_MEMORY: return "not enough memory";
    case ORVO_SOLVER_TOO_LARGE: return "too large for the width of the indices";
    case ORVO_SOLVER_NOT_POSITIVE_DEFINITE: return "the matrix is not positive definite";
    case ORVO_SOLVER_SINGULAR: return "the matrix is singular, or a pivot is 0 that may not be raised";
    case ORVO_SOLVER_INACCURATE: return "the solution is inaccurate; the matrix may be singular";
    case ORVO_SOLVER_STOPPED: return "stopped by the progress function";
    case ORVO_SOLVER_DISK_ERROR: return "the factor's file could not be made, written or read";
    case ORVO_SOLVER_BUDGET_TOO_SMALL: return "the memory budget is too small";
    case ORVO_SOLVER_BUSY: return "the solver is at work for another thread";
    case ORVO_SOLVER_NO_MPI: return "MPI isn't running, or liborvo_mpi.so is missing or built for another MPI";
    case ORVO_SOLVER_NOT_INSTALLED: return "liborvo_metis.so or libomet.so isn't installed";
  }
  return "unknown status";
}
