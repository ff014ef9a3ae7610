/* LU factorizations. The conventions are those of orvo/lapack.h. A positive info is the first i with U(i, i) = 0; the
 * factorization is completed all the same. Rows and columns count from 1.
 *
 * After getrf, three calls solve A X = B in the place of B (trsm is in orvo/blas.h; first = step = 1, one = 1.0):
 *
 *   orvo_lapack_dlaswp(&nrhs, b, &ldb, &first, &n, ipiv, &step);
 *   orvo_blas_dtrsm("L", "L", "N", "U", &n, &nrhs, &one, a, &lda, b, &ldb);
 *   orvo_blas_dtrsm("L", "U", "N", "N", &n, &nrhs, &one, a, &lda, b, &ldb);
 */
#ifndef ORVO_LAPACK_LU_H
#define ORVO_LAPACK_LU_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

/* getrf:    A = P L U with partial pivoting, A being m x n. L, without its unit diagonal, and U overwrite A; row i was
 *           exchanged with row ipiv(i), for i up to min(m, n).
 * getrfnpi: eliminates the first nfact <= min(m, n) columns without pivoting; the rest of A becomes the Schur
 *           complement. What follows a zero pivot has no meaning. Threads are used from nfact = 1000.
 * gbtrf:    as getrf, for kl subdiagonals and ku superdiagonals. A(i, j) is ab(kl + ku + 1 + i - j, j), with
 *           ldab >= 2 kl + ku + 1; the first kl rows of ab are room for the further superdiagonals of U. */
#define ORVO_DECLARE(p, T)                                                                                          \
  ORVO_API void orvo_lapack_##p##getrf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, int64_t* ipiv, \
                                       int64_t* info);                                                              \
  ORVO_API void orvo_lapack_##p##getrfnpi(const int64_t* m, const int64_t* n, const int64_t* nfact, T* a,           \
                                          const int64_t* lda, int64_t* info);                                       \
  ORVO_API void orvo_lapack_##p##gbtrf(const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku,    \
                                       T* ab, const int64_t* ldab, int64_t* ipiv, int64_t* info);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

ORVO_END_DECLS

#endif
