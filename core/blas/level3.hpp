// Sequential matrix-matrix kernels with the arguments of the published routines, scalars by value. Each computes
// exactly the part that it is handed, touches nothing else and may run on several threads at once on disjoint parts.
// Letters may be in either case; with alpha 0 the operands are not read, with beta 0 the result is not.
#pragma once

#include "core/types.hpp"

/// C = alpha op(A) op(B) + beta C
template <class T>
ORVO_CORE_API void orvo_blas_xgemm(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a,
                                   int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc);
/// Whether a complex product takes less time as three real products than as four. It never does with kernels for
/// AVX-512, since ours for the plain product is much faster than what OpenBLAS has for the three, nor where OpenBLAS
/// has nothing for them.
template <class T>
ORVO_CORE_API bool orvo_blas_three_products_pay(int64_t m, int64_t n, int64_t k);
/// The same product with three in place of four, where that pays; complex types only
template <class T>
ORVO_CORE_API void orvo_blas_xgemm3m(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a,
                                     int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc);
/// C = alpha A B + beta C or alpha B A + beta C, A symmetric
template <class T>
ORVO_CORE_API void orvo_blas_xsymm(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda,
                                   const T* b, int64_t ldb, T beta, T* c, int64_t ldc);
/// The same with A Hermitian (symmetric for real types)
template <class T>
ORVO_CORE_API void orvo_blas_xhemm(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda,
                                   const T* b, int64_t ldb, T beta, T* c, int64_t ldc);
/// One triangle of C = alpha A A^T + beta C or alpha A^T A + beta C
template <class T>
ORVO_CORE_API void orvo_blas_xsyrk(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                                   T beta, T* c, int64_t ldc);
/// The same with A^H and real factors; the diagonal of C comes out real
template <class T>
ORVO_CORE_API void orvo_blas_xherk(char uplo, char trans, int64_t n, int64_t k, orvo::real_of<T> alpha, const T* a,
                                   int64_t lda, orvo::real_of<T> beta, T* c, int64_t ldc);
/// One triangle of C = alpha A B^T + alpha B A^T + beta C, or with A^T B
template <class T>
ORVO_CORE_API void orvo_blas_xsyr2k(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                                    const T* b, int64_t ldb, T beta, T* c, int64_t ldc);
/// One triangle of C = alpha A B^H + conj(alpha) B A^H + beta C, or with A^H B
template <class T>
ORVO_CORE_API void orvo_blas_xher2k(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                                    const T* b, int64_t ldb, orvo::real_of<T> beta, T* c, int64_t ldc);
/// B = alpha op(A) B or alpha B op(A), A triangular
template <class T>
ORVO_CORE_API void orvo_blas_xtrmm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha,
                                   const T* a, int64_t lda, T* b, int64_t ldb);
/// Solves op(A) X = alpha B or X op(A) = alpha B, A triangular; X overwrites B
template <class T>
ORVO_CORE_API void orvo_blas_xtrsm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha,
                                   const T* a, int64_t lda, T* b, int64_t ldb);
