// CGS on M^-1 op(A) x = c for complex values, M being the factor at hand. All vectors lie in the caller's work array.
#include <algorithm>

#include "core/direct_solver/records.hpp"
#include "core/direct_solver/vectors.hpp"
#include "direct_solver/refine/refine.hpp"
#include "orvo/pds_refine.h"

namespace orvo::pds {
namespace {

/// Beside the breakdowns of the steps
enum cgs_end : int { converged = 0, diverged = -1, stagnated = -2, too_many_iterations = -3, wrong_work_length = -4 };
/// The record's solve_status
enum cgs_error : int { no_error = 0, work_error = -2, solve_error = -3 };

struct cgs_outcome {
  int status;
  cgs_error error = no_error;
};

/// The work array, for blocks of `length` complex values
template <class T>
struct cgs_work {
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
    return 2 * (5 * length + (cgs_record_length + 2 + 2 * threads) * nrhs);
  }
};

/// The largest update against its column of c; not a number if any ratio is not
template <class T>
real_of<T> measure_of(const cgs_state<T>& state, const real_of<T>* first_norms) {
  real_of<T> largest = 0;
  for (int64_t j = 0; j < state.nrhs; ++j) {
    const real_of<T> ratio = orvo_pds_cnorm2(state.n, state.v + j * state.n) / first_norms[j];
    if (std::isnan(ratio)) return ratio;
    largest = std::max(largest, ratio);
  }
  return std::sqrt(largest);
}

template <class T, class I>
cgs_outcome iterate(const solver_matrix<T, I>& a, orvo_pds_solver_struct& solver, const cgs_state<T>& state,
                    const cgs_work<T>& work, double tolerance, I& iterations) {
  using R = real_of<T>;
  const auto apply_operator = [&](const T* to) {
    multiply(a, solver.transpose_mode, static_cast<I>(state.nrhs), to, work.product);
    orvo_pds_solve_zovuvod(solver, state.nrhs, work.v, work.product);
    return solver.solve_status == 0;
  };

  cgs_start(state);
  R best = static_cast<R>(1e30);
  for (iterations = 1;; ++iterations) {
    if (const int breakdown = cgs_direction(state, iterations)) return {breakdown};
    if (!apply_operator(work.p)) return {0, solve_error};
    if (const int breakdown = cgs_update(state, iterations)) return {breakdown};

    const R measure = measure_of(state, work.first_norms);
    orvo_pds_wr_test_cgs(iterations, measure, solver.print_progress);
    if (measure < static_cast<R>(tolerance)) return {converged};
    if (!std::isfinite(measure)) return {diverged};

    if (!apply_operator(work.v)) return {0, solve_error};
    shared_loop(state.n * state.nrhs, state.threads, [&](int64_t i) { work.r[i] -= work.v[i]; });

    best = std::min(best, measure);
    if (measure > static_cast<R>(solver.cgs_divergence)) return {diverged};
    if (iterations >= solver.cgs_stagnation_from && best > static_cast<R>(std::sqrt(tolerance))) return {stagnated};
    if (iterations >= solver.cgs_max_iterations) return {too_many_iterations};
  }
}

template <class T>
struct cgs_vectors {
  int64_t nrhs;
  T* shadow;
  T* x;  // c before
  bool copy_x;
  real_of<T>* work;
  int64_t work_length;
};

template <class T, class I>
I preconditioned_cgs(const solver_matrix<T, I>& a, orvo_pds_solver_struct& solver, const cgs_vectors<T>& given,
                     double tolerance, I& iterations) {
  const int64_t n = a.n, nrhs = given.nrhs, length = n * nrhs, threads = solver.solve_threads;
  cgs_outcome outcome{wrong_work_length, work_error};
  if (given.work_length == cgs_work<T>::size(length, nrhs, threads)) {
    const cgs_work<T> work(given.work, length, nrhs);
    orvo_pds_pvclrr(given.work_length - 2 * length, given.work + 2 * length);
    orvo_pds_pvmovxy(length, given.x, work.r);
    for (int64_t j = 0; j < nrhs; ++j) work.first_norms[j] = orvo_pds_cnorm2(n, work.r + j * n);
    orvo_pds_pvclrr(length, given.x);
    const cgs_state<T> state{nrhs, n, work.r, given.x, work.q, work.p, work.v, given.shadow, work.records, threads};
    outcome = iterate(a, solver, state, work, tolerance, iterations);
  }

  solver.solve_status = outcome.error;
  if (outcome.status != converged || outcome.error != no_error)
    solver.refinement_failed = 1;
  else if (given.copy_x)
    orvo_pds_pvmovxy(length, given.x, given.shadow);
  return outcome.status;
}

constexpr int tolerance_entry = 12;

}  // namespace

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
ORVO_PDS_FOR_EACH_COPY(EXPORT)

}  // namespace orvo::pds
