/* Reductions of a symmetric or Hermitian matrix to real tridiagonal form, A = Q T Q^H. The conventions are those of
 * orvo/lapack.h. d gets the n diagonal elements of T and e the n - 1 beside them. Only the triangle uplo is read, and
 * of a complex diagonal only the real parts. The complex routines are called hetrd, hptrd, hbrdbm and hbrdbn. Rows and
 * columns count from 1.
 *
 * After dsytrd with "L" two calls give all eigenvalues of A, ascending in d, and its eigenvectors in the n x n matrix z
 * (lapack/eigen.h has the sizes of work and iwork, lapack/q.h ormqr; two = 2, n1 = n - 1):
 *
 *   orvo_lapack_dlaed0(&two, &n, &n, d, e, z, &n, NULL, &n, work, iwork, &info);
 *   orvo_lapack_dormqr("L", "N", &n1, &n, &n1, a + 1, &lda, tau, z + 1, &n, work, &lwork, &info);
 *
 * If the norm of A is far from 1, divide d and e by it first, and multiply d by it at the end. For a complex A copy z
 * into a complex array before unmqr. */
#ifndef ORVO_LAPACK_TRIDIAGONAL_H
#define ORVO_LAPACK_TRIDIAGONAL_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

// X(precision, the letter for symmetric or Hermitian, the two letters for its full storage, type, real type)
#define ORVO_FOR_EACH_HERMITIAN(X)  \
  X(s, s, sy, float, float)         \
  X(d, s, sy, double, double)       \
  X(c, h, he, orvo_complex8, float) \
  X(z, h, he, orvo_complex16, double)

/* sytrd: in full storage. Q is left as n - 1 reflectors, in the triangle and in tau. lwork >= 1.
 *
 * latrd: one panel of sytrd, the last nb columns of the upper triangle or the first nb of the lower. It leaves the rest
 * of A to the caller, A - V W^H - W V^H, with the reflectors V in the panel and W of n x nb. It checks no argument.
 *
 * sptrd: as sytrd, in packed storage. */
#define ORVO_DECLARE(p, h, he, T, R)                                                                               \
  ORVO_API void orvo_lapack_##p##he##trd(const char* uplo, const int64_t* n, T* a, const int64_t* lda, R* d, R* e, \
                                         T* tau, T* work, const int64_t* lwork, int64_t* info);                    \
  ORVO_API void orvo_lapack_##p##latrd(const char* uplo, const int64_t* n, const int64_t* nb, T* a,                \
                                       const int64_t* lda, R* e, T* tau, T* w, const int64_t* ldw);                \
  ORVO_API void orvo_lapack_##p##h##ptrd(const char* uplo, const int64_t* n, T* ap, R* d, R* e, T* tau, int64_t* info);
ORVO_FOR_EACH_HERMITIAN(ORVO_DECLARE)
#undef ORVO_DECLARE

/* A band with kd diagonals beside the main one. A(i, j) is ab(1 + i - j, j) for "L" and ab(max(1, 2 kd) + i - j, j) for
 * "U", with ldab >= max(1, 2 kd): the kd - 1 spare rows are room for the bulge and need not be set. ab is destroyed.
 * info is ORVO_LAPACK_NO_MEMORY when there is no memory for the schedule; d and e are then not written.
 *
 * sbrdbm: vect "V" forms Q in the n x n matrix q, "U" multiplies q by it from the right, "N" leaves q alone. lwork >=
 * max(1, n), for "N" max(1, kd). Only "L" uses threads. Illegal arguments are reported under the name SBRDB or HBRDB.
 *
 * sbrdbn: without Q; both triangles use threads. lwork >= max(1, kd times the thread budget). An illegal argument shows
 * in info and is not reported. */
#define ORVO_DECLARE(p, h, he, T, R)                                                                                 \
  ORVO_API void orvo_lapack_##p##h##brdbm(const char* vect, const char* uplo, const int64_t* n, const int64_t* kd,   \
                                          T* ab, const int64_t* ldab, R* d, R* e, T* q, const int64_t* ldq, T* work, \
                                          const int64_t* lwork, int64_t* info);                                      \
  ORVO_API void orvo_lapack_##p##h##brdbn(const char* uplo, const int64_t* n, const int64_t* kd, T* ab,              \
                                          const int64_t* ldab, R* d, R* e, T* work, const int64_t* lwork,            \
                                          int64_t* info);
ORVO_FOR_EACH_HERMITIAN(ORVO_DECLARE)
#undef ORVO_DECLARE

ORVO_END_DECLS

#endif
