// The product of a real matrix and a complex one
#include "blas/level3/gemm_plan.hpp"
#include "blas/level3/real_products.hpp"
#include "orvo/blas.h"
#include "orvo/serv.h"

// Only A is real; alpha, B, beta and C are complex. Unlike the product of two complex matrices,
// this one goes to gemm_by_real_products even for a single thread.
template <class T>
static void orvo_blas_gemm_mixed(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha,
                                 const orvo::real_of<T>* a, int64_t lda, const T* b, int64_t ldb, T beta, T* c,
                                 int64_t ldc) {
  if (m < 1 || n < 1) return;
  // Depth 0 leaves just the scaling, so null operands are passed: A couldn't be handed on anyway,
  // as its elements are real and the routine expects type T.
  if (k < 1 || alpha == T(0))  // C = beta C
    return orvo_blas_gemm<T>('N', 'N', m, n, 0, alpha, nullptr, m, nullptr, 1, beta, c, ldc);
  const int64_t threads =
      gemm_num_threads<T>(orvo_serv_cpu_detect(), orvo_serv_domain_get_max_threads(ORVO_DOMAIN_BLAS), {m, n, k});
  gemm_by_real_products(threads, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

// T is the complex type, from which the type of A follows: scgemm reads A as floats, dzgemm as
// doubles.
#define EXPORT(name, T)                                                                                                \
  void orvo_blas_##name(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,  \
                        const T* alpha, const orvo::real_of<T>* a, const int64_t* lda, const T* b, const int64_t* ldb, \
                        const T* beta, T* c, const int64_t* ldc) {                                                     \
    orvo_blas_gemm_mixed(*transa, *transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);                      \
  }
EXPORT(scgemm, orvo_complex8)
EXPORT(dzgemm, orvo_complex16)
