// The product of a real matrix and a complex one
#include "core/blas/gemm/gemm_mixed.hpp"

#include "blas/level3/gemm/gemm_plan.hpp"
#include "blas/level3/speed.hpp"
#include "core/blas/refused.hpp"
#include "core/serv/services.hpp"
#include "orvo/blas.h"
#include "orvo/serv.h"
#include "services/split.hpp"
#include "services/team.hpp"

// Gives each thread a slice of C, whole rows or whole columns, with the matching part of one
// operand and all of the other. The slices don't overlap, so each thread applies beta to its own,
// and nothing has to be added up afterwards.
template <class T>
static void orvo_blas_gemm_mixed(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha,
                                 const orvo::real_of<T>* a, int64_t lda, const T* b, int64_t ldb, T beta, T* c,
                                 int64_t ldc) {
  if (m < 1 || n < 1) return;
  // A real number times a complex one takes two real multiplications in place of four, hence half
  // the work of a complex product.
  const double microseconds = level3_microseconds<T>(gemm_speed, 0.5 * static_cast<double>(m) * n * k);
  const bool refused = orvo::refused_by_gemm(transa, transb, m, n, k, lda, ldb, ldc);
  const int64_t budget = refused ? 1 : orvo::thread_budget(ORVO_DOMAIN_BLAS, microseconds);
  orvo::run_team(gemm_num_threads<T>(orvo_serv_cpu_detect(), budget, {m, n, k}), [&](int64_t thread, int64_t team) {
    // The longer side of C is cut: 1000 x 200 by rows, 200 x 1000 by columns, and a square one by
    // columns too.
    const bool by_rows = m > n;
    const orvo::range own = orvo::split_granules(by_rows ? m : n, 8, team, thread);
    // The distance from one row of op(A), or column of op(B), to the next: row 16 of op(A) begins
    // at a + 16, or at a + 16 * lda if A is transposed.
    const int64_t a_step = orvo::upper(transa) == 'N' ? 1 : lda, b_step = orvo::upper(transb) == 'N' ? ldb : 1;
    if (by_rows)
      orvo_blas_xgemm_mixed(transa, transb, own.size(), n, k, alpha, a + own.first * a_step, lda, b, ldb, beta,
                            c + own.first, ldc);
    else
      orvo_blas_xgemm_mixed(transa, transb, m, own.size(), k, alpha, a, lda, b + own.first * b_step, ldb, beta,
                            c + own.first * ldc, ldc);
  });
}

// T is the complex type, that of B, C and both factors; A has the real type that belongs to it.
#define EXPORT(name, T)                                                                                                \
  void orvo_blas_##name(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,  \
                        const T* alpha, const orvo::real_of<T>* a, const int64_t* lda, const T* b, const int64_t* ldb, \
                        const T* beta, T* c, const int64_t* ldc) {                                                     \
    orvo_blas_gemm_mixed(*transa, *transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);                      \
  }
EXPORT(scgemm, orvo_complex8)
EXPORT(dzgemm, orvo_complex16)
