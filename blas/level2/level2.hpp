// The matrix-vector operations as the rest of the library calls them: the exported routines with scalars by value.
#pragma once

#include "core/types.hpp"

/// y = alpha op(A) x + beta y, A with m rows and n columns
template <class T>
void orvo_blas_gemv(char trans, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx,
                    T beta, T* y, int64_t incy);

/// C = alpha x y^T + beta C, a product of depth 1: x holds the m elements of op(A), y the n elements of op(B), each yet
/// to be conjugated where its letter is 'C'. Chooses its threads itself.
template <class T>
void orvo_blas_gemmger(char transa, char transb, int64_t m, int64_t n, T alpha, const T* x, int64_t incx, const T* y,
                       int64_t incy, T beta, T* c, int64_t ldc);
