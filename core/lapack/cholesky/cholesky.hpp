// Sequential Cholesky factorization: A = U^H U (uplo 'U') or A = L L^H (any other letter), in place.
// The other triangle is neither read nor written, and of the diagonal only the real parts are read.
#pragma once

#include "core/types.hpp"

/// Returns 0, or the column, from 1, of the first pivot that is not above 0 (a NaN is not). The leading block before
/// that column then holds its factor, and the diagonal entry the pivot.
template <class T>
ORVO_CORE_API int64_t orvo_lapack_xpotrf(char uplo, int64_t n, T* a, int64_t lda);

/// The same, with the result in `info`, for the diagonal block that begins after `offset` columns of a larger matrix.
/// `thread` then reports the columns that are done; returns whether the answer is to stop.
template <class T>
ORVO_CORE_API bool orvo_lapack_potrf_local(char uplo, int64_t n, T* a, int64_t lda, int64_t& info, int64_t thread,
                                           int64_t offset);

/// The factorization in packed storage, column by column, as the published pptrf: a NaN pivot passes.
template <class T>
ORVO_CORE_API int64_t orvo_lapack_xpptrf(char uplo, int64_t n, T* ap);
