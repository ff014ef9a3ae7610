// Entries that run on the calling thread whatever the settings: the sequential kernels under exported names
#include "core/blas/level3.hpp"
#include "orvo/blas.h"

// Each macro here expands to functions that take every argument by pointer, read the scalars and
// pass them by value to the sequential routine, without asking for a thread budget. The scalars
// are read before the call, so their pointers must be valid even when a size is zero.
#define EXPORT_PRODUCT(p, T, name)                                                                                \
  void orvo_blas_##p##name##_direct(const char* transa, const char* transb, const int64_t* m, const int64_t* n,   \
                                    const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b, \
                                    const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {                \
    orvo_blas_x##name(*transa, *transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);                    \
  }
// The solve overwrites B, so unlike the products it has neither beta nor C.
#define EXPORT(p, T)                                                                                                  \
  EXPORT_PRODUCT(p, T, gemm)                                                                                          \
  void orvo_blas_##p##trsm_direct(const char* side, const char* uplo, const char* transa, const char* diag,           \
                                  const int64_t* m, const int64_t* n, const T* alpha, const T* a, const int64_t* lda, \
                                  T* b, const int64_t* ldb) {                                                         \
    orvo_blas_xtrsm(*side, *uplo, *transa, *diag, *m, *n, *alpha, a, *lda, b, *ldb);                                  \
  }
// Complex types only: the scheme saves one of the four real products in a complex one.
#define EXPORT_3M(p, T) EXPORT_PRODUCT(p, T, gemm3m)
ORVO_FOR_EACH_PRECISION(EXPORT)
ORVO_FOR_EACH_COMPLEX(EXPORT_3M)
