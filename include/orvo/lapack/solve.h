/* Solves op(A) X = B with a matrix of order n that is factored or triangular. X overwrites the nrhs columns of B, which
 * the threads share out. Factors and pivots are as the published factorizations leave them, and are only read. The
 * conventions are those of orvo/lapack.h.
 *
 * Of the factorizations named here this library has gbtrf, and the panels of sytrf, hetrf, sptrf and hptrf
 * (lapack/indefinite.h). For pbtrf, gttrf and pttrf take any LAPACK; pivots must be 64 bits wide. */
#ifndef ORVO_LAPACK_SOLVE_H
#define ORVO_LAPACK_SOLVE_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

/* gbtrs:  a band matrix with kl diagonals below and ku above the main one, factored by gbtrf
 * pbtrs:  a positive definite band matrix with kd diagonals on either side, factored by pbtrf
 * gttrs:  a tridiagonal matrix, factored by gttrf
 * dttrsb: a tridiagonal matrix A = L U, factored without pivoting: dl holds the n - 1 multipliers of the unit lower L,
 *         d the diagonal and du the superdiagonal of U, as gttrf leaves them when it exchanges no rows */
#define ORVO_DECLARE(p, T)                                                                                         \
  ORVO_API void orvo_lapack_##p##gbtrs(const char* trans, const int64_t* n, const int64_t* kl, const int64_t* ku,  \
                                       const int64_t* nrhs, const T* ab, const int64_t* ldab, const int64_t* ipiv, \
                                       T* b, const int64_t* ldb, int64_t* info);                                   \
  ORVO_API void orvo_lapack_##p##pbtrs(const char* uplo, const int64_t* n, const int64_t* kd, const int64_t* nrhs, \
                                       const T* ab, const int64_t* ldab, T* b, const int64_t* ldb, int64_t* info); \
  ORVO_API void orvo_lapack_##p##gttrs(const char* trans, const int64_t* n, const int64_t* nrhs, const T* dl,      \
                                       const T* d, const T* du, const T* du2, const int64_t* ipiv, T* b,           \
                                       const int64_t* ldb, int64_t* info);                                         \
  ORVO_API void orvo_lapack_##p##dttrsb(const char* trans, const int64_t* n, const int64_t* nrhs, const T* dl,     \
                                        const T* d, const T* du, T* b, const int64_t* ldb, int64_t* info);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

/* pttrs: a positive definite tridiagonal matrix, factored by pttrf. In the complex forms uplo tells whether e is the
 *        superdiagonal of U in U^H D U or the subdiagonal of L in L D L^H. */
ORVO_API void orvo_lapack_spttrs(const int64_t* n, const int64_t* nrhs, const float* d, const float* e, float* b,
                                 const int64_t* ldb, int64_t* info);
ORVO_API void orvo_lapack_dpttrs(const int64_t* n, const int64_t* nrhs, const double* d, const double* e, double* b,
                                 const int64_t* ldb, int64_t* info);
ORVO_API void orvo_lapack_cpttrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const float* d,
                                 const orvo_complex8* e, orvo_complex8* b, const int64_t* ldb, int64_t* info);
ORVO_API void orvo_lapack_zpttrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const double* d,
                                 const orvo_complex16* e, orvo_complex16* b, const int64_t* ldb, int64_t* info);

/* sytrs, sptrs: a symmetric indefinite matrix, factored by sytrf, or in packed storage by sptrf
 * hetrs, hptrs: a Hermitian one, factored by hetrf or hptrf */
#define ORVO_DECLARE(full, packed, T)                                                                                 \
  ORVO_API void orvo_lapack_##full(const char* uplo, const int64_t* n, const int64_t* nrhs, const T* a,               \
                                   const int64_t* lda, const int64_t* ipiv, T* b, const int64_t* ldb, int64_t* info); \
  ORVO_API void orvo_lapack_##packed(const char* uplo, const int64_t* n, const int64_t* nrhs, const T* ap,            \
                                     const int64_t* ipiv, T* b, const int64_t* ldb, int64_t* info);
ORVO_DECLARE(ssytrs, ssptrs, float)
ORVO_DECLARE(dsytrs, dsptrs, double)
ORVO_DECLARE(csytrs, csptrs, orvo_complex8)
ORVO_DECLARE(zsytrs, zsptrs, orvo_complex16)
ORVO_DECLARE(chetrs, chptrs, orvo_complex8)
ORVO_DECLARE(zhetrs, zhptrs, orvo_complex16)
#undef ORVO_DECLARE

/* tbtrs: a triangular band matrix with kd diagonals beside the main one
 * tptrs: a packed triangular matrix
 * With diag 'U' the diagonal counts as ones. With 'N', info = i > 0 when diagonal entry i is zero; B is then untouched.
 */
#define ORVO_DECLARE(p, T)                                                                                             \
  ORVO_API void orvo_lapack_##p##tbtrs(const char* uplo, const char* trans, const char* diag, const int64_t* n,        \
                                       const int64_t* kd, const int64_t* nrhs, const T* ab, const int64_t* ldab, T* b, \
                                       const int64_t* ldb, int64_t* info);                                             \
  ORVO_API void orvo_lapack_##p##tptrs(const char* uplo, const char* trans, const char* diag, const int64_t* n,        \
                                       const int64_t* nrhs, const T* ap, T* b, const int64_t* ldb, int64_t* info);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

ORVO_END_DECLS

#endif
