// Sequential matrix-vector kernels, scalars by value. Each computes exactly the part that it is handed, touches nothing
// else and may run on several threads at once on disjoint parts. Letters may be in either case. Vectors with a negative
// increment are stored backwards from their base.
#pragma once

#include "core/types.hpp"

/// y = alpha op(A) x + beta y, A with m rows and n columns
template <class T>
ORVO_CORE_API void orvo_blas_xgemv(char trans, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x,
                                   int64_t incx, T beta, T* y, int64_t incy);
/// A = alpha x y^T + A
template <class T>
ORVO_CORE_API void orvo_blas_xger(int64_t m, int64_t n, T alpha, const T* x, int64_t incx, const T* y, int64_t incy,
                                  T* a, int64_t lda);
/// A = alpha x y^H + A
template <class T>
ORVO_CORE_API void orvo_blas_xgerc(int64_t m, int64_t n, T alpha, const T* x, int64_t incx, const T* y, int64_t incy,
                                   T* a, int64_t lda);
