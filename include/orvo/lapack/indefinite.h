/* The panels of the Bunch-Kaufman factorization of a symmetric (sy, sp) or Hermitian (he, hp) indefinite matrix. The
 * conventions are those of orvo/lapack.h, but no argument is checked.
 *
 * A call factors the last (uplo 'U', A = U D U^T) or the first (any other letter, A = L D L^T) kb columns, and updates
 * the rest of the triangle. kb is n if nb >= n, else nb - 1, or nb when a 2 x 2 pivot ends the panel. Calls on what
 * remains complete the factorization that sytrs, hetrs, sptrs and hptrs take; in the lower form the caller adds the
 * number of earlier columns to the magnitudes in ipiv.
 *
 * ipiv(k) = p > 0: a 1 x 1 pivot, after rows and columns k and p were exchanged. Both entries of a 2 x 2 pivot are -p,
 * and its inner column was exchanged with p. info = k > 0: D(k, k) is the first pivot that is exactly zero; the panel
 * is completed all the same. */
#ifndef ORVO_LAPACK_INDEFINITE_H
#define ORVO_LAPACK_INDEFINITE_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

/* lasyf, lahef: full storage. w has n rows and nb columns. With n < 1 or nb < 2 nothing is written, except that lasyf
 * sets info to 0.
 * laspf, lahpf: packed storage. w has n rows and nb (T + 2) columns, where T is the thread budget: a call with uplo 'T'
 * only stores it in info. */
#define ORVO_DECLARE(full, packed, T)                                                                           \
  ORVO_API void orvo_lapack_##full(const char* uplo, const int64_t* n, const int64_t* nb, int64_t* kb, T* a,    \
                                   const int64_t* lda, int64_t* ipiv, T* w, const int64_t* ldw, int64_t* info); \
  ORVO_API void orvo_lapack_##packed(const char* uplo, const int64_t* n, const int64_t* nb, int64_t* kb, T* ap, \
                                     int64_t* ipiv, T* w, const int64_t* ldw, int64_t* info);
ORVO_DECLARE(slasyf, slaspf, float)
ORVO_DECLARE(dlasyf, dlaspf, double)
ORVO_DECLARE(clasyf, claspf, orvo_complex8)
ORVO_DECLARE(zlasyf, zlaspf, orvo_complex16)
ORVO_DECLARE(clahef, clahpf, orvo_complex8)
ORVO_DECLARE(zlahef, zlahpf, orvo_complex16)
#undef ORVO_DECLARE

ORVO_END_DECLS

#endif
