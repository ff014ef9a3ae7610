// Interchanges and copies as the rest of the library calls them: the exported routines with scalars by value.
#pragma once

#include "core/types.hpp"

/// Exchanges row i with row ipiv(i) in n columns, for i = k1 .. k2 (from 1), or backwards if incx < 0
template <class T>
void orvo_lapack_laswp(int64_t n, T* a, int64_t lda, int64_t k1, int64_t k2, const int64_t* ipiv, int64_t incx);
/// B = A in the trapezoid 'U' or 'L', or everywhere
template <class T>
void orvo_lapack_lacpy(char uplo, int64_t m, int64_t n, const T* a, int64_t lda, T* b, int64_t ldb);
/// alpha in the strict trapezoid 'U' or 'L', or everywhere; beta on the diagonal
template <class T>
void orvo_lapack_laset(char uplo, int64_t m, int64_t n, T alpha, T beta, T* a, int64_t lda);
