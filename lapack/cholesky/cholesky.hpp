// The symmetric factorizations as the rest of the library calls them: the exported routines with scalars by value.
#pragma once

#include "core/lapack/packed_front.hpp"

/// A = U^H U or L L^H; returns the info.
template <class T>
int64_t orvo_lapack_potrf(char uplo, int64_t n, T* a, int64_t lda);

/// Eliminates the first ncolm columns of a packed front: spffrt2 in the scaled form, spffrtx in the unit form
template <class T>
void orvo_lapack_spffrt(orvo::front_form form, T* ap, int64_t n, int64_t ncolm);
