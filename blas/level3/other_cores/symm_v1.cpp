// Symmetric and Hermitian products, older generation
#include "blas/level3/one_sided/symmetric.hpp"
#include "blas/level3/other_cores/drivers_v1.hpp"
#include "blas/level3/other_cores/drivers_v1_plan.hpp"
#include "core/blas/gemm/gemmger.hpp"
#include "core/blas/level3.hpp"
#include "orvo/serv.h"

template <class T>
static void symm_v1(blas_op op, symmetric_function<T>* sequential, char side, char uplo, int64_t m, int64_t n, T alpha,
                    const T* a, int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  if (m <= 0 || n <= 0) return;
  // Without the product only the scaling by beta is left, and neither A nor B is read.
  if (alpha == T(0)) return orvo_blas_gemm_mscale(m, n, beta, c, ldc);
  // A 16 by 16 product stays on one thread; 17 by 1 already asks for the budget.
  const int64_t budget = m <= 16 && n <= 16 ? 1 : orvo::thread_budget(ORVO_DOMAIN_BLAS);
  const auto call = describe_symmetric(op, side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc, budget);
  // Sizes, base pointers and beta come from the part x, the rest from the whole call. A part must
  // therefore keep the caller's leading dimensions and cannot be a tightly packed copy.
  const auto multiply = [=](const one_sided_call<T>& x) {
    sequential(side, uplo, x.c.rows, x.c.cols, alpha, x.a.base, lda, x.b.base, ldb, x.params.beta, x.c.base, ldc);
  };
  orvo::run_team(budget, [&](int64_t thread, int64_t team) {
    const int64_t order = call.order(), rhs = call.right_hand_sides();
    // Decided by the size of the team that came, not by the budget. All threads compute it from
    // the same values and so agree on what is divided.
    const bool whole_a = symm_divides_rhs_v1(op == blas_op::hemm, call.left, order, rhs, team);
    const orvo::range part = orvo::split_tail(whole_a ? rhs : order, team, thread);
    // With 4 right-hand sides and 8 threads, at least four find nothing to do.
    if (part.empty()) return;
    if (whole_a)
      multiply(call.some_right_hand_sides(part));
    else
      symmetric_block(call, part, multiply);
  });
}

template <class T>
void orvo_blas_symm_omp_driver_v1(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda,
                                  const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  // The operation and the kernel must match: the first steers how the work is described and
  // divided, the second does the arithmetic.
  symm_v1<T>(blas_op::symm, orvo_blas_xsymm, side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);
}

template <class T>
void orvo_blas_hemm_omp_driver_v1(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda,
                                  const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  symm_v1<T>(blas_op::hemm, orvo_blas_xhemm, side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);
}

#define INSTANTIATE(name, T) \
  template void name(char, char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*, int64_t);
#define INSTANTIATE_SYMM(p, T) INSTANTIATE(orvo_blas_symm_omp_driver_v1, T)
#define INSTANTIATE_HEMM(p, T) INSTANTIATE(orvo_blas_hemm_omp_driver_v1, T)
ORVO_FOR_EACH_PRECISION(INSTANTIATE_SYMM)
ORVO_FOR_EACH_COMPLEX(INSTANTIATE_HEMM)
