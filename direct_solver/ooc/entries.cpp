// The exported routines for a factor on disk.
#include "direct_solver/ooc/arguments.hpp"

namespace orvo::pds {
namespace {

// The status is 0 while the factorization runs and takes the outcome's value, narrowed to I, at
// the end. The pivot counts go back to the caller, as only the LDL and unsymmetric overloads have
// a place to report them.
template <class T, class I>
pivot_counts run(ooc_problem<T, I>& problem, I* status) {
  *status = 0;
  const ooc_outcome outcome = factor_on_disk(problem);
  *status = static_cast<I>(outcome.status);
  return outcome.pivots;
}

// The record's type picks the overload, so each factor below has the same parameters, used or not.
// A Cholesky factor has no pivot counts to report, and what run returns is dropped.
template <class T, class I>
void factor(const disk_cholesky_arguments<T, I>& a, bool hermitian) {
  auto problem = problem_from<T, I>(a, {factor_shape::cholesky, hermitian});
  run(problem, a.status);
}

// The three counts are stored whatever the status is. After a failure they cover no more than the
// panels that were reached, so they describe the whole matrix only if the status is 0.
template <class T, class I>
void factor(const disk_ldl_arguments<T, I>& a, bool hermitian) {
  auto problem = problem_from<T, I>(a, indefinite_form(*a.pivot_kind, hermitian));
  // This has to come before run: factor_on_disk works from the problem alone and does not see the
  // argument record.
  take_pivoting(a, problem);
  const pivot_counts counts = run(problem, a.status);
  *a.perturbed = static_cast<I>(counts.perturbed);
  *a.positive = static_cast<I>(counts.positive);
  *a.negative = static_cast<I>(counts.negative);
}

// The flag has no name because the LU form is built without it; it is there so that the export
// macro can call every overload alike.
template <class T, class I>
void factor(const disk_lu_arguments<T, I>& a, bool) {
  auto problem = problem_from<T, I>(a, {factor_shape::lu});
  take_u(a, problem);
  // Sends each panel through factor_with_row_pivots instead of orvo_pds_fct_block. That path uses
  // neither the threshold nor the pivot counts, which is why this overload takes no pivoting
  // arguments and reports no counts.
  problem.factor.rows_only = true;
  run(problem, a.status);
}

// Unlike the overload above, this one leaves rows_only alone and adds jpiv, a second pivot array
// beside ipiv. Its solve has to be given both arrays again.
template <class T, class I>
void factor(const disk_unsym_arguments<T, I>& a, bool) {
  auto problem = problem_from<T, I>(a, {factor_shape::lu});
  take_u(a, problem);
  take_pivoting(a, problem);
  problem.factor.jpiv = a.jpiv;
  *a.perturbed = static_cast<I>(run(problem, a.status).perturbed);
}

// A solve only reads the pivots.

template <class T, class I>
void solve(const disk_cholesky_solve_arguments<T, I>& a, int64_t ldrhs, bool hermitian) {
  // The local record hides the overloads of the same name for the rest of the body, so the work is
  // started through solve_on_disk.
  auto solve = solve_from<T, I>(a, ldrhs, {factor_shape::cholesky, hermitian});
  solve_on_disk(solve);
}

template <class T, class I>
void solve(const disk_ldl_solve_arguments<T, I>& a, int64_t ldrhs, bool hermitian) {
  // The form comes from the same call as in the factorization. A pivot_kind other than the one
  // used there would describe a different factor from the one in the store.
  auto solve = solve_from<T, I>(a, ldrhs, indefinite_form(*a.pivot_kind, hermitian));
  solve.factor.ipiv = const_cast<I*>(a.ipiv);
  solve_on_disk(solve);
}

template <class T, class I>
void solve(const disk_lu_solve_arguments<T, I>& a, int64_t ldrhs, bool) {
  auto solve = solve_from<T, I>(a, ldrhs, {factor_shape::lu});
  // Has to agree with the factorization overload for the same shape, which sets it too; the
  // unsymmetric pair leaves it alone on both sides.
  solve.factor.rows_only = true;
  solve.factor.u_values = a.u_values;
  solve.factor.ipiv = const_cast<I*>(a.ipiv);
  solve_on_disk(solve);
}

template <class T, class I>
void solve(const disk_unsym_solve_arguments<T, I>& a, int64_t ldrhs, bool) {
  auto solve = solve_from<T, I>(a, ldrhs, {factor_shape::lu});
  solve.factor.u_values = a.u_values;
  solve.factor.ipiv = const_cast<I*>(a.ipiv);
  solve.factor.jpiv = const_cast<I*>(a.jpiv);
  solve_on_disk(solve);
}

}  // namespace
}  // namespace orvo::pds

using namespace orvo;
using namespace orvo::pds;

#pragma GCC diagnostic ignored "-Wunused-parameter"  // the first one of a factorization, which is reserved

// Keeps the name of a list entry and drops its type, so that one argument list serves both as the
// parameters and as the record's initializers. The comma left after the last name is legal inside
// braces. The initializers follow the list's order, so the record's members must keep that order
// too.
#define NAME(type, name) name,
// The second T in the call stands where the parameters have real_of<T>. It makes no difference,
// since NAME discards the types.
#define EXPORT_FACTORIZATION(name, LIST, record, hermitian, T, I)                                      \
  extern "C" void name(ORVO_PDS_DISK_PARAMETERS(ORVO_PDS_DISK_##LIST##_ARGUMENTS, T, real_of<T>, I)) { \
    factor(record<T, I>{ORVO_PDS_DISK_##LIST##_ARGUMENTS(NAME, T, T, I)}, hermitian);                  \
  }
// With no supernodes or no right-hand sides the routine returns before it builds the record, so
// the right-hand sides stay as they were. The leading dimension is passed beside the record.
#define EXPORT_SOLVE(name, LIST, record, hermitian, T, I)                                                    \
  extern "C" void name(ORVO_PDS_DISK_SOLVE_PARAMETERS(ORVO_PDS_DISK_##LIST##_ARGUMENTS, T, real_of<T>, I)) { \
    if (*nsuper < 1 || *nrhs < 1) return;                                                                    \
    solve(record<T, I>{ORVO_PDS_DISK_##LIST##_ARGUMENTS(NAME, T, T, I)}, *ldrhs, hermitian);                 \
  }
#define EXPORT(copy, R, C, I)                                                                                      \
  EXPORT_FACTORIZATION(orvo_pds_##copy##blkl_ooc_omp_zovuvod, CHOLESKY, disk_cholesky_arguments, false, R, I)      \
  EXPORT_FACTORIZATION(orvo_pds_##copy##ch_blkl_ooc_omp_zovuvod, CHOLESKY, disk_cholesky_arguments, true, C, I)    \
  EXPORT_FACTORIZATION(orvo_pds_##copy##blkldl_ooc_omp_zovuvod, LDL, disk_ldl_arguments, false, R, I)              \
  EXPORT_FACTORIZATION(orvo_pds_##copy##ch_blkldl_ooc_omp_zovuvod, LDL, disk_ldl_arguments, true, C, I)            \
  EXPORT_FACTORIZATION(orvo_pds_##copy##c_blkl_ooc_omp_zovuvod, LDL, disk_ldl_arguments, false, C, I)              \
  EXPORT_FACTORIZATION(orvo_pds_##copy##blklu_ooc_omp_zovuvod, LU, disk_lu_arguments, false, R, I)                 \
  EXPORT_FACTORIZATION(orvo_pds_##copy##c_blklu_ooc_omp_zovuvod, LU, disk_lu_arguments, false, C, I)               \
  EXPORT_FACTORIZATION(orvo_pds_##copy##blklu_unsym_ooc_omp_zovuvod, UNSYM, disk_unsym_arguments, false, R, I)     \
  EXPORT_FACTORIZATION(orvo_pds_##copy##c_blklu_unsym_ooc_omp_zovuvod, UNSYM, disk_unsym_arguments, false, C, I)   \
  EXPORT_SOLVE(orvo_pds_##copy##blkslvs_ooc_zovuvod, CHOLESKY_SOLVE, disk_cholesky_solve_arguments, false, R, I)   \
  EXPORT_SOLVE(orvo_pds_##copy##ch_blkslvs_ooc_zovuvod, CHOLESKY_SOLVE, disk_cholesky_solve_arguments, true, C, I) \
  EXPORT_SOLVE(orvo_pds_##copy##blkldlslvs_ooc_zovuvod, LDL_SOLVE, disk_ldl_solve_arguments, false, R, I)          \
  EXPORT_SOLVE(orvo_pds_##copy##ch_blkldlslvs_ooc_zovuvod, LDL_SOLVE, disk_ldl_solve_arguments, true, C, I)        \
  EXPORT_SOLVE(orvo_pds_##copy##c_blkslvs_ooc_zovuvod, LDL_SOLVE, disk_ldl_solve_arguments, false, C, I)           \
  EXPORT_SOLVE(orvo_pds_##copy##blkslv_ooc_zovuvod, LU_SOLVE, disk_lu_solve_arguments, false, R, I)                \
  EXPORT_SOLVE(orvo_pds_##copy##c_blkslv_ooc_zovuvod, LU_SOLVE, disk_lu_solve_arguments, false, C, I)              \
  EXPORT_SOLVE(orvo_pds_##copy##blkslv_unsym_ooc_zovuvod, UNSYM_SOLVE, disk_unsym_solve_arguments, false, R, I)    \
  EXPORT_SOLVE(orvo_pds_##copy##c_blkslv_unsym_ooc_zovuvod, UNSYM_SOLVE, disk_unsym_solve_arguments, false, C, I)
// Each copy needs a prefix of its own, because extern "C" names carry no parameter types and would
// otherwise collide.
ORVO_PDS_FOR_EACH_COPY(EXPORT)
