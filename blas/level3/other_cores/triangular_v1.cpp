/*
 * Runs the triangular product and the triangular solve on several threads by cutting B along the
 * dimension that the triangle doesn't act on. Both drivers hand a plan function and a sequential
 * kernel to divide_right_hand_sides, which gets the plan, starts the team and gives each thread
 * the size and address of its slice.
 */
#include "blas/level3/other_cores/drivers_v1_plan.hpp"

#include "blas/level3/other_cores/drivers_v1.hpp"
#include "core/blas/level3.hpp"
#include "orvo/serv.h"
#include "services/team.hpp"

/// Runs kernel(m, n, b) on the thread's rows or columns of B. `plan` maps (left, cpu_code, order, rhs, budget) to a
/// triangular_plan_v1.
template <class T, class Plan, class Kernel>
static void divide_right_hand_sides(char side, int64_t m, int64_t n, T* b, int64_t ldb, Plan&& choose_plan,
                                    Kernel&& kernel) {
  if (m < 1 || n < 1) return;
  const bool left = orvo::upper(side) == 'L';
  // Side 'L' with m = 500 and n = 80 gives order 500 and 80 independent columns; side 'R' gives
  // order 80 and 500 independent rows.
  const int64_t order = left ? m : n, rhs = left ? n : m;
  const triangular_plan_v1 plan =
      choose_plan(left, orvo_serv_cpu_detect(), order, rhs, orvo::thread_budget(ORVO_DOMAIN_BLAS));
  orvo::run_team(plan.threads, [&](int64_t thread, int64_t team) {
    // Cut by the team size passed in, not by plan.threads, so that the parts match the threads
    // that run.
    const orvo::range part = plan.part(rhs, team, thread);
    if (part.empty()) return;
    // Neighbouring columns are ldb elements apart and neighbouring rows one, hence the two
    // offsets; a slice keeps the ldb of B.
    if (left)
      kernel(m, part.size(), b + part.first * ldb);
    else
      kernel(part.size(), n, b + part.first);
  });
}

template <class T>
void orvo_blas_trmm_omp_driver_v1(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha,
                                  const T* a, int64_t lda, T* b, int64_t ldb) {
  // Each element of B is in one slice, so alpha is applied to it once.
  divide_right_hand_sides(side, m, n, b, ldb, trmm_plan_v1<T>, [=](int64_t rows, int64_t columns, T* part) {
    orvo_blas_xtrmm(side, uplo, transa, diag, rows, columns, alpha, a, lda, part, ldb);
  });
}

template <class T>
void orvo_blas_trsm_omp_driver_v1(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha,
                                  const T* a, int64_t lda, T* b, int64_t ldb) {
  divide_right_hand_sides(side, m, n, b, ldb, trsm_plan_v1<T>, [=](int64_t rows, int64_t columns, T* part) {
    orvo_blas_xtrsm(side, uplo, transa, diag, rows, columns, alpha, a, lda, part, ldb);
  });
}

#define INSTANTIATE(p, T)                                                                                        \
  template void orvo_blas_trmm_omp_driver_v1(char, char, char, char, int64_t, int64_t, T, const T*, int64_t, T*, \
                                             int64_t);                                                           \
  template void orvo_blas_trsm_omp_driver_v1(char, char, char, char, int64_t, int64_t, T, const T*, int64_t, T*, \
                                             int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
