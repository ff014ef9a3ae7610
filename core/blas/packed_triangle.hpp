// Triangular matrices in packed storage: the columns of the triangle uplo, one after the other.
#pragma once

#include "core/range.hpp"
#include "core/types.hpp"

/// B = alpha op(A) B or alpha B op(A), one right-hand side after the other; real types only
template <class T>
ORVO_CORE_API void orvo_blas_xptrmm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha,
                                    const T* ap, T* b, int64_t ldb);
/// x = op(A)^-1 x
template <class T>
ORVO_CORE_API void orvo_blas_xtpsv(char uplo, char trans, char diag, int64_t n, const T* ap, T* x, int64_t incx);
/// Copies some columns of a triangle of order n to their places in as many columns of a matrix with n rows; nothing else
/// of it is touched. Real types only.
template <class T>
ORVO_CORE_API void orvo_blas_unpack_triangle(char uplo, int64_t n, orvo::range columns, const T* ap, T* a, int64_t lda);
