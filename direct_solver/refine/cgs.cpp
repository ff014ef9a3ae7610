// CGS on M^-1 op(A) x = c for complex values, M being the factor at hand. All vectors lie in the caller's work array.
#include "direct_solver/refine/cgs.hpp"
#include "core/direct_solver/records.hpp"
#include "orvo/pds_refine.h"

namespace orvo::pds {
namespace {

/// The record's solve_status
enum cgs_error : int { no_error = 0, work_error = -2, solve_error = -3 };

/// The work array, for blocks of `length` complex values
template <class T>
struct cgs_work {
  // Five blocks in a row from the start of the work array, before the records and norms. r has to
  // stay first, because preconditioned_cgs clears everything behind the first block.
  T *r, *product, *p, *q, *v;
  orvo_pds_cgs_record<T>* records;
  real_of<T>* first_norms;  // squared, of the columns of c

  cgs_work(real_of<T>* work, int64_t length, int64_t nrhs)
      : r(reinterpret_cast<T*>(work)),
        product(r + length),
        p(product + length),
        q(p + length),
        v(q + length),
        records(reinterpret_cast<orvo_pds_cgs_record<T>*>(v + length)),
        first_norms(reinterpret_cast<real_of<T>*>(records + nrhs)) {}

  /// In reals. Norms and a reserve follow the records.
  static int64_t size(int64_t length, int64_t nrhs, int64_t threads) {
    // For length 100, one column and 2 threads: 2 * (500 + 7 + 2 + 4) = 1026. The caller's length
    // must match this exactly.
    return 2 * (5 * length + (cgs_record_length + 2 + 2 * threads) * nrhs);
  }
};

template <class T>
struct cgs_vectors {
  int64_t nrhs;
  T* shadow;
  T* x;  // c before
  // On success, the solution also overwrites shadow.
  bool copy_x;
  real_of<T>* work;
  int64_t work_length;
};

// Returns 0 for convergence, a negative cgs_end, or a positive breakdown code from a step. A
// failed solve can also return 0, so solve_status has to be read beside it.
template <class T, class I>
I preconditioned_cgs(const solver_matrix<T, I>& a, orvo_pds_solver_struct& solver, const cgs_vectors<T>& given,
                     double tolerance, I& iterations) {
  const int64_t n = a.n, nrhs = given.nrhs, length = n * nrhs, threads = solver.solve_threads;
  // These outcomes stand if the work length doesn't match; x is then left untouched.
  int status = wrong_work_length;
  cgs_error error = work_error;
  if (given.work_length == cgs_work<T>::size(length, nrhs, threads)) {
    const cgs_work<T> work(given.work, length, nrhs);
    orvo_pds_pvclrr(given.work_length - 2 * length, given.work + 2 * length);
    // c must be saved in r first, as cgs_iterate clears x before its first step.
    orvo_pds_pvmovxy(length, given.x, work.r);
    const cgs_state<T> state{nrhs, n, work.r, given.x, work.q, work.p, work.v, given.shadow, work.records, threads};
    const cgs_rules rules = {tolerance, solver.cgs_max_iterations, solver.cgs_stagnation_from, solver.cgs_divergence,
                             solver.print_progress};
    error = no_error;
    // The iteration passes p or v as `from`. The product has a block of its own, so v can be both
    // source and target.
    const auto apply_operator = [&](const T* from) {
      multiply(a, solver.transpose_mode, static_cast<I>(nrhs), from, work.product);
      orvo_pds_solve_zovuvod(solver, nrhs, work.v, work.product);
      // Returning false makes cgs_iterate stop with `converged`; only `error` keeps the failure.
      if (solver.solve_status != 0) error = solve_error;
      return error == no_error;
    };
    status = cgs_iterate(state, rules, work.first_norms, apply_operator, iterations);
  }

  // This replaces whatever code the solve left: a failed solve reads -3, a wrong work length -2.
  solver.solve_status = error;
  if (status != converged || error != no_error)
    solver.refinement_failed = 1;
  else if (given.copy_x)
    orvo_pds_pvmovxy(length, given.x, given.shadow);
  return status;
}

// An index from 0, so the caller's parameters need at least 13 entries.
constexpr int tolerance_entry = 12;

}  // namespace

// Unnamed pointers hold the places of arguments that the function ignores.
#define UNUSED_4 const void*, const void*, const void*, const void*
#define EXPORT(copy, R, C, I)                                                                                       \
  extern "C" ORVO_API void orvo_pds_##copy##c_pre_cgs_zovuvod(                                                      \
      const I* n, const I* nrhs, const C* values, I* row_ptr, I* col_idx, C* shadow, C* x, UNUSED_4, UNUSED_4,      \
      UNUSED_4, I* status, orvo_pds_solver_struct* solver, const double* parameters, const void*, R* work,          \
      const I* lwork, I* iterations, const I* copy_x, UNUSED_4, const void*, const void*, const void*) {            \
    *status = preconditioned_cgs<C, I>({*n, solver->mtype, row_ptr, col_idx, values}, *solver,                      \
                                       {*nrhs, shadow, x, *copy_x != 0, work, *lwork}, parameters[tolerance_entry], \
                                       *iterations);                                                                \
  }
// C is the type of the matrix and vectors here; R only types the work array.
ORVO_PDS_FOR_EACH_COPY(EXPORT)

}  // namespace orvo::pds
