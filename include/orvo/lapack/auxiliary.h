/* Row interchanges, copies and norms. The conventions are those of orvo/lapack.h. These routines have no info. */
#ifndef ORVO_LAPACK_AUXILIARY_H
#define ORVO_LAPACK_AUXILIARY_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

/* laswp: in the n columns of A, row k is exchanged with row ipiv(k) for k = k1 .. k2, all counted from 1; with a
 *        negative incx for k = k2 down to k1. The entries of ipiv lie incx apart.
 * lacpy: B = A, both m x n; only the upper ('U') or lower ('L') trapezoid, or all of it (any other letter)
 * laset: alpha above ('U'), below ('L') or on both sides of the diagonal of the m x n matrix A, and beta on it */
#define ORVO_DECLARE(p, T)                                                                                   \
  ORVO_API void orvo_lapack_##p##laswp(const int64_t* n, T* a, const int64_t* lda, const int64_t* k1,        \
                                       const int64_t* k2, const int64_t* ipiv, const int64_t* incx);         \
  ORVO_API void orvo_lapack_##p##lacpy(const char* uplo, const int64_t* m, const int64_t* n, const T* a,     \
                                       const int64_t* lda, T* b, const int64_t* ldb);                        \
  ORVO_API void orvo_lapack_##p##laset(const char* uplo, const int64_t* m, const int64_t* n, const T* alpha, \
                                       const T* beta, T* a, const int64_t* lda);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

/* Norms: 'M' the largest modulus, '1' or 'O' the largest column sum, 'I' the largest row sum, 'F' or 'E' the Frobenius
 * norm; 0 for any other letter. A NaN in the matrix gives NaN.
 * lange: of a general m x n matrix; work holds m numbers for 'I'
 * lansy: of a symmetric matrix of which one triangle is read; work holds n numbers for '1', 'O' and 'I' */
#define ORVO_DECLARE(p, T, R)                                                                         \
  ORVO_API R orvo_lapack_##p##lange(const char* norm, const int64_t* m, const int64_t* n, const T* a, \
                                    const int64_t* lda, R* work);                                     \
  ORVO_API R orvo_lapack_##p##lansy(const char* norm, const char* uplo, const int64_t* n, const T* a, \
                                    const int64_t* lda, R* work);
ORVO_DECLARE(s, float, float)
ORVO_DECLARE(d, double, double)
ORVO_DECLARE(c, orvo_complex8, float)
ORVO_DECLARE(z, orvo_complex16, double)
#undef ORVO_DECLARE

/* lanhe: as lansy, of a Hermitian matrix; the imaginary parts of the diagonal count as 0 */
ORVO_API float orvo_lapack_clanhe(const char* norm, const char* uplo, const int64_t* n, const orvo_complex8* a,
                                  const int64_t* lda, float* work);
ORVO_API double orvo_lapack_zlanhe(const char* norm, const char* uplo, const int64_t* n, const orvo_complex16* a,
                                   const int64_t* lda, double* work);

ORVO_END_DECLS

#endif
