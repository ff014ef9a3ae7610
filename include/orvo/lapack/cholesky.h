/* Cholesky factorizations, packed fronts and packed storage. The conventions are those of orvo/lapack.h.
 *
 * A packed matrix of order n is one of its triangles, upper ('U') or lower ('L'), column after column without gaps:
 * n (n + 1) / 2 elements.
 *
 * After potrf with 'L', two calls solve A X = B in the place of B (trsm is in orvo/blas.h; one = 1.0):
 *
 *   orvo_blas_dtrsm("L", "L", "N", "N", &n, &nrhs, &one, a, &lda, b, &ldb);
 *   orvo_blas_dtrsm("L", "L", "C", "N", &n, &nrhs, &one, a, &lda, b, &ldb);
 */
#ifndef ORVO_LAPACK_CHOLESKY_H
#define ORVO_LAPACK_CHOLESKY_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

/* potrf: A = U^H U ('U') or A = L L^H ('L') for a positive definite A; the factor overwrites that triangle.
 *        info = i > 0 when the leading block of order i is not positive definite; the factorization is then unfinished.
 *        A NaN pivot counts as not positive.
 * pptrf: the same for a packed A, but a NaN pivot may go unreported, as in the published routine
 * pptrs: solves A X = B with the factor of pptrf; X overwrites the nrhs columns of B */
#define ORVO_DECLARE(p, T)                                                                                           \
  ORVO_API void orvo_lapack_##p##potrf(const char* uplo, const int64_t* n, T* a, const int64_t* lda, int64_t* info); \
  ORVO_API void orvo_lapack_##p##pptrf(const char* uplo, const int64_t* n, T* ap, int64_t* info);                    \
  ORVO_API void orvo_lapack_##p##pptrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const T* ap, T* b,   \
                                       const int64_t* ldb, int64_t* info);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

/* The first ncolm columns of a symmetric matrix, whose lower triangle is packed, are eliminated by L D L^T without
 * pivoting; the other columns receive the Schur complement. Complex matrices are symmetric too, not Hermitian. A zero
 * pivot has the reciprocal 0. Unless 0 < ncolm <= n nothing is done. work1 and work2 are not used.
 * spffrt2: an eliminated column j holds 1 / d(j) on the diagonal and l(i, j) d(j) below it
 * spffrtx: it holds d(j) and l(i, j) */
#define ORVO_DECLARE(p, T)                                                                                   \
  ORVO_API void orvo_lapack_##p##spffrt2(T* ap, const int64_t* n, const int64_t* ncolm, T* work1, T* work2); \
  ORVO_API void orvo_lapack_##p##spffrtx(T* ap, const int64_t* n, const int64_t* ncolm, T* work1, T* work2);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

/* Copies of the block of rows x cols elements whose corner (i, j), counted from 1, lies in the triangle of a packed
 * matrix. A holds the block ('N'), its transpose ('T') or its conjugate transpose ('C'). What the block has outside the
 * triangle is neither read nor written. An illegal argument shows in info only; it is not reported.
 * tppack:   from A to the packed matrix
 * tpunpack: from the packed matrix to A */
#define ORVO_DECLARE(p, T)                                                                                            \
  ORVO_API void orvo_lapack_##p##tppack(const char* uplo, const char* trans, const int64_t* n, T* ap,                 \
                                        const int64_t* i, const int64_t* j, const int64_t* rows, const int64_t* cols, \
                                        const T* a, const int64_t* lda, int64_t* info);                               \
  ORVO_API void orvo_lapack_##p##tpunpack(const char* uplo, const char* trans, const int64_t* n, const T* ap,         \
                                          const int64_t* i, const int64_t* j, const int64_t* rows,                    \
                                          const int64_t* cols, T* a, const int64_t* lda, int64_t* info);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

ORVO_END_DECLS

#endif
