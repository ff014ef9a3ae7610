// The matrix-matrix operations as the rest of the library calls them: the exported routines with scalars by value. The
// general product is in blas/level3/gemm/gemm.hpp.
#pragma once

#include "core/types.hpp"

/// C = alpha op(A) op(B) + beta C with three real products in place of four; complex types only
template <class T>
void orvo_blas_gemm3m(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                      const T* b, int64_t ldb, T beta, T* c, int64_t ldc);
/// C = alpha A B + beta C or alpha B A + beta C, A symmetric
template <class T>
void orvo_blas_symm(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* b,
                    int64_t ldb, T beta, T* c, int64_t ldc);
/// The same with A Hermitian; complex types only
template <class T>
void orvo_blas_hemm(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* b,
                    int64_t ldb, T beta, T* c, int64_t ldc);
/// B = alpha op(A) B or alpha B op(A), A triangular
template <class T>
void orvo_blas_trmm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha, const T* a,
                    int64_t lda, T* b, int64_t ldb);
/// The same, never offered to coprocessor cards
template <class T>
void orvo_blas_trmm_host(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha, const T* a,
                         int64_t lda, T* b, int64_t ldb);
/// Solves op(A) X = alpha B or X op(A) = alpha B, A triangular; X overwrites B
template <class T>
void orvo_blas_trsm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha, const T* a,
                    int64_t lda, T* b, int64_t ldb);

// The updates below read and write one triangle of C, which has order n; the product has depth k.

/// C = alpha op(A) op(B) + beta C
template <class T>
void orvo_blas_gemmt(char uplo, char transa, char transb, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                     const T* b, int64_t ldb, T beta, T* c, int64_t ldc);
/// C = alpha A A^T + beta C (trans N) or alpha A^T A + beta C (any other letter)
template <class T>
void orvo_blas_syrk(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda, T beta, T* c,
                    int64_t ldc);
/// The same with A^H, real factors and a real diagonal; complex types only
template <class T>
void orvo_blas_herk(char uplo, char trans, int64_t n, int64_t k, orvo::real_of<T> alpha, const T* a, int64_t lda,
                    orvo::real_of<T> beta, T* c, int64_t ldc);
/// C = alpha A B^T + alpha B A^T + beta C (trans N) or alpha A^T B + alpha B^T A + beta C (any other letter)
template <class T>
void orvo_blas_syr2k(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda, const T* b,
                     int64_t ldb, T beta, T* c, int64_t ldc);
/// The same with A^H, B^H, conj(alpha) in the second product and a real diagonal; complex types only
template <class T>
void orvo_blas_her2k(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda, const T* b,
                     int64_t ldb, orvo::real_of<T> beta, T* c, int64_t ldc);
