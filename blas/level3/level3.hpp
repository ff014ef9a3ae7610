// The matrix-matrix operations as the rest of the library calls them: the exported routines with scalars by value. The
// general product is in blas/level3/gemm.hpp.
#pragma once

#include "core/types.hpp"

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
/// Solves op(A) X = alpha B or X op(A) = alpha B, A triangular; X overwrites B
template <class T>
void orvo_blas_trsm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha, const T* a,
                    int64_t lda, T* b, int64_t ldb);
