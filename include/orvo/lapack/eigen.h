/* Kernels of the symmetric eigenvalue problem and the singular value decomposition: divide and conquer for tridiagonal
 * matrices, and long products of rotations or reflectors. The conventions are those of orvo/lapack.h. Below, lg is the
 * least integer with 2^lg >= n. */
#ifndef ORVO_LAPACK_EIGEN_H
#define ORVO_LAPACK_EIGEN_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

/* laed0: the eigenvalues of the tridiagonal matrix with diagonal d and off-diagonal e, ascending in d; e is destroyed.
 * As for the published routine, the matrix should be scaled to a norm near 1.
 *   icompq 0: no vectors; q and qstore are not used.
 *   icompq 1: q holds the qsiz x n matrix that reduced a dense matrix, and receives that matrix's eigenvectors; qstore
 *             is scratch of the same size.
 *   icompq 2: q receives the n x n eigenvectors of the tridiagonal matrix; qstore is not used.
 * For icompq 2 work has 4 n + n^2 elements and iwork 3 + 5 n; otherwise 1 + 3 n + 2 n lg + 2 n^2 + n max(n, qsiz) and
 * 6 + 6 n + 5 n lg. info > 0: rows info / (n + 1) to info mod (n + 1) hold a NaN, or an eigenvalue of them
 * was not found. */
#define ORVO_DECLARE(p, T)                                                                                             \
  ORVO_API void orvo_lapack_##p##laed0(const int64_t* icompq, const int64_t* qsiz, const int64_t* n, T* d, T* e, T* q, \
                                       const int64_t* ldq, T* qstore, const int64_t* ldqs, T* work, int64_t* iwork,    \
                                       int64_t* info);
ORVO_FOR_EACH_REAL(ORVO_DECLARE)
#undef ORVO_DECLARE

/* The complex laed0 is icompq 1 with a unitary q. rwork has 1 + 3 n + 2 n lg + n^2 + 2 n qsiz elements. */
#define ORVO_DECLARE(p, T, R)                                                                                       \
  ORVO_API void orvo_lapack_##p##laed0(const int64_t* qsiz, const int64_t* n, R* d, R* e, T* q, const int64_t* ldq, \
                                       T* qstore, const int64_t* ldqs, R* rwork, int64_t* iwork, int64_t* info);
ORVO_DECLARE(c, orvo_complex8, float)
ORVO_DECLARE(z, orvo_complex16, double)
#undef ORVO_DECLARE

/* The two halves of one merge of laed0, which joins solved problems of orders n1 and n - n1 by the term rho z z^T.
 *
 * laed2: deflation. The k eigenvalues that the term moves go to dlamda, their parts of z to w and their vectors,
 * packed, to q2, which has n^2 elements; the others stay at the end of d and q. coltyp has max(n, 4) elements, and its
 * first four count the kinds of column in q2.
 *
 * laed3: the roots of the secular equation go to d(1..k), their vectors to the first k columns of q. indx and ctot are
 * laed2's indxc and coltyp; s has (n - n1 + 1) k elements. info > 0: a root was not found. */
#define ORVO_DECLARE(p, T)                                                                                             \
  ORVO_API void orvo_lapack_##p##laed2(int64_t* k, const int64_t* n, const int64_t* n1, T* d, T* q,                    \
                                       const int64_t* ldq, int64_t* indxq, T* rho, T* z, T* dlamda, T* w, T* q2,       \
                                       int64_t* indx, int64_t* indxc, int64_t* indxp, int64_t* coltyp, int64_t* info); \
  ORVO_API void orvo_lapack_##p##laed3(const int64_t* k, const int64_t* n, const int64_t* n1, T* d, T* q,              \
                                       const int64_t* ldq, const T* rho, T* dlamda, const T* q2, const int64_t* indx,  \
                                       const int64_t* ctot, T* w, T* s, int64_t* info);
ORVO_FOR_EACH_REAL(ORVO_DECLARE)
#undef ORVO_DECLARE

/* lasr3: what k calls of the published lasr do to the m x n matrix A. Columns 2 j - 1 and 2 j of cs hold the cosines
 * and sines of sequence j. Side 'L' rotates rows and needs 4 k^2 + k n elements of work; any other letter rotates
 * columns and needs 4 k^2 + k m. Only pivot 'V' runs on threads. The last two arguments are not used. */
#define ORVO_DECLARE(p, T)                                                                                         \
  ORVO_API void orvo_lapack_##p##lasr3(const char* side, const char* pivot, const char* direct, const int64_t* m,  \
                                       const int64_t* n, const int64_t* k, const T* cs, const int64_t* ldcs, T* a, \
                                       const int64_t* lda, T* work, const int64_t* opaque_int, void* opaque_ptr);
ORVO_FOR_EACH_REAL(ORVO_DECLARE)
#undef ORVO_DECLARE

/* laeh2: multiplies the m x n matrix C from the right by the reflectors H(j) = I - tau(j) v(j) v(j)^H, j = 1 .. n - 1
 * (complex: n). H(j) acts on min(nb, n - j + 1) columns from j on; v(j) begins at V(j, (j - 1) mod nb + 1), with its
 * first entry stored. Each nb consecutive reflectors form a group: the last group is applied first, and inside a group
 * j rises. work has max(m, n) elements. No argument is checked. */
#define ORVO_DECLARE(p, T)                                                                                  \
  ORVO_API void orvo_lapack_##p##laeh2(const int64_t* m, const int64_t* n, const int64_t* nb, const T* tau, \
                                       const T* v, const int64_t* ldv, T* c, const int64_t* ldc, T* work);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

ORVO_END_DECLS

#endif
