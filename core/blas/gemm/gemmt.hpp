// The general product restricted to one triangle of its result
#pragma once

#include "core/types.hpp"

/// The uplo triangle, diagonal included, of the n x n matrix C = alpha op(A) op(B) + beta C. Nothing else of C is read
/// or written; with alpha 0 the operands are not read, with beta 0 the triangle is not.
template <class T>
ORVO_CORE_API void orvo_blas_xgemmt(char uplo, char transa, char transb, int64_t n, int64_t k, T alpha, const T* a,
                                    int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc);
