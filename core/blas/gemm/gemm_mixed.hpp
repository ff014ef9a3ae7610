// The product of a real matrix and a complex one
#pragma once

#include "core/types.hpp"

/// C = alpha op(A) op(B) + beta C with a real A, on the calling thread; T is the complex type.
template <class T>
ORVO_CORE_API void orvo_blas_xgemm_mixed(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha,
                                         const orvo::real_of<T>* a, int64_t lda, const T* b, int64_t ldb, T beta, T* c,
                                         int64_t ldc);
