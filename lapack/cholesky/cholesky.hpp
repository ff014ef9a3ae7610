// The symmetric factorizations as the rest of the library calls them: the exported routines with scalars by value.
#pragma once

#include "core/blas/refused.hpp"
#include "core/lapack/cholesky/packed_front.hpp"

/// A = U^H U or L L^H; returns the info.
template <class T>
int64_t orvo_lapack_potrf(char uplo, int64_t n, T* a, int64_t lda);

/// Eliminates the first ncolm columns of a packed front: spffrt2 in the scaled form, spffrtx in the unit form
template <class T>
void orvo_lapack_spffrt(orvo::front_form form, T* ap, int64_t n, int64_t ncolm);

namespace orvo {

constexpr int64_t refused_by_potrf(char uplo, int64_t n, int64_t lda) {
  if (!is_uplo(uplo)) return 1;
  if (n < 0) return 2;
  return is_short(lda, n) ? 4 : 0;
}

}  // namespace orvo
