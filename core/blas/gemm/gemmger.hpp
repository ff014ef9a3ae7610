// Matrix products of depth 1 and 0: single passes over the result
#pragma once

#include "core/types.hpp"

/// C(i, j) = alpha a_i b_j + beta C(i, j), the product of depth 1. a_i is element i of x, b_j element j of y, each
/// conjugated when its letter is 'C'. With alpha 0 the vectors are not read, with beta 0 the matrix is not.
template <class T>
ORVO_CORE_API void orvo_blas_xgemmger(char transa, char transb, int64_t m, int64_t n, T alpha, const T* x, int64_t incx,
                                      const T* y, int64_t incy, T beta, T* c, int64_t ldc);

/// C = factor C; a factor of 0 stores zeros
template <class T>
ORVO_CORE_API void orvo_blas_gemm_mscale(int64_t m, int64_t n, T factor, T* c, int64_t ldc);
