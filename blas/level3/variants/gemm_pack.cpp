// Products with an operand that was packed before
#include "core/blas/gemm_pack.hpp"

#include "blas/level3/gemm/gemm.hpp"
#include "orvo/blas.h"

/// A packed operand, marked by the letter P, gives way to the plain matrix in it.
template <class T>
static void unwrap(char& trans, const T*& x, int64_t& ld, int64_t orvo_blas_pack_header::*packed_ld) {
  if (orvo::upper(trans) != 'P') return;
  const auto& header = *reinterpret_cast<const orvo_blas_pack_header*>(x);
  trans = 'N';
  x += header.offset;
  ld = header.*packed_ld;
}

template <class T>
static void orvo_blas_gemm_compute(char transa, char transb, int64_t m, int64_t n, int64_t k, const T* a, int64_t lda,
                                   const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  unwrap(transa, a, lda, &orvo_blas_pack_header::lda);
  unwrap(transb, b, ldb, &orvo_blas_pack_header::ldb);
  orvo_blas_gemm(transa, transb, m, n, k, T(1), a, lda, b, ldb, beta, c, ldc);
}

#define EXPORT(p, T)                                                                                                 \
  void orvo_blas_##p##gemm_pack(const char* identifier, const char* trans, const int64_t* m, const int64_t* n,       \
                                const int64_t* k, const T* alpha, const T* x, const int64_t* ldx, T* packed) {       \
    orvo_blas_xgemm_pack(*identifier, trans ? *trans : 'N', *m, *n, *k, *alpha, x, *ldx, packed);                    \
  }                                                                                                                  \
  void orvo_blas_##p##gemm_compute(const char* transa, const char* transb, const int64_t* m, const int64_t* n,       \
                                   const int64_t* k, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, \
                                   const T* beta, T* c, const int64_t* ldc) {                                        \
    orvo_blas_gemm_compute(*transa, *transb, *m, *n, *k, a, *lda, b, *ldb, *beta, c, *ldc);                          \
  }
ORVO_FOR_EACH_REAL(EXPORT)
