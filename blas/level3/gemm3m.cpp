// The complex product by three real ones
#include "blas/level3/gemm_plan.hpp"
#include "blas/level3/level3.hpp"
#include "blas/level3/real_products.hpp"
#include "core/blas/level3.hpp"
#include "orvo/blas.h"
#include "orvo/serv.h"

// Chooses among three ways: the ordinary product if a size is at most 8 or alpha is 0, the core's
// sequential routine for one thread, and real products on a team for the rest. The ordinary
// product also takes care of scaling C by beta when there is nothing to add.
template <class T>
void orvo_blas_gemm3m(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                      const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  if (m < 1 || n < 1) return;
  // Too thin to save anything by it
  if (std::min({m, n, k}) <= 8 || alpha == T(0))
    return orvo_blas_gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  // Here alpha isn't 0 and each size is at least 9. `thin` isn't given and stays false.
  const int64_t threads =
      gemm_num_threads<T>(orvo_serv_cpu_detect(), orvo_serv_domain_get_max_threads(ORVO_DOMAIN_BLAS), {m, n, k});
  if (threads == 1) return orvo_blas_xgemm3m(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  gemm_by_real_products(threads, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

// The exported functions take scalars by pointer and read them before the sizes are checked, so
// the pointers must be valid even for an empty product.
#define EXPORT(p, T)                                                                                                \
  template void orvo_blas_gemm3m(char, char, int64_t, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, \
                                 T*, int64_t);                                                                      \
  void orvo_blas_##p##gemm3m(const char* transa, const char* transb, const int64_t* m, const int64_t* n,            \
                             const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b,          \
                             const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {                         \
    orvo_blas_gemm3m(*transa, *transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);                       \
  }
ORVO_FOR_EACH_COMPLEX(EXPORT)
