/* QR factorizations and their kin. The conventions are those of orvo/lapack.h. A is m x n and k = min(m, n). Q is the
 * product of k reflectors I - tau(i) v v^H, whose vectors, without their 1, overwrite the part of A that becomes zero.
 *
 * After geqrf with m >= n, least squares take two calls: ormqr or unmqr (lapack/q.h) turns B into Q^H B, and trsm
 * (orvo/blas.h) solves with R in its first n rows. */
#ifndef ORVO_LAPACK_QR_H
#define ORVO_LAPACK_QR_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

/* geqrf: A = Q R; lwork >= n
 * gelqf: A = L Q; lwork >= m. It runs on one thread. */
#define ORVO_DECLARE(p, T)                                                                                            \
  ORVO_API void orvo_lapack_##p##geqrf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* work, \
                                       const int64_t* lwork, int64_t* info);                                          \
  ORVO_API void orvo_lapack_##p##gelqf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* work, \
                                       const int64_t* lwork, int64_t* info);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

/* Panels: matrices with few, long reflectors, whose length the threads divide. The _pf forms also give the k x k
 * triangle t that larft would, so that Q = I - V t V^H. They report nothing; the first two check nothing.
 *
 * geqrf_pf:   A = Q R. t is upper; what lies below its diagonal is scratch. work holds n elements for each thread of
 *             the budget but one. Products of columns below tol in modulus count as lost to underflow, and are formed
 *             again with scaling. With m or n = 0 info is not written.
 * geqrf_pfnr: A = Q R without t. work holds n elements; for threads lwork must be n times the budget. There is no
 *             query.
 * gelqf_pf:   A = L Q. t is upper, for reflectors stored as rows. work holds m elements; for p threads lwork must be
 *             m p + n, which in the real forms is more than a query answers. info is -1, -2 or -4 for an illegal m, n
 *             or lda. With m or n = 0 a query writes nothing.
 * geqlf_pf:   A = Q L. t is lower; what lies above its diagonal is scratch. For p threads lwork must be n p. info and
 *             the empty query are as for gelqf_pf. */
#define ORVO_DECLARE(p, T, R)                                                                                         \
  ORVO_API void orvo_lapack_##p##geqrf_pf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* t, \
                                          const int64_t* ldt, T* work, const R* tol, int64_t* info);                  \
  ORVO_API void orvo_lapack_##p##geqrf_pfnr(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau,     \
                                            T* work, const int64_t* lwork);                                           \
  ORVO_API void orvo_lapack_##p##gelqf_pf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* t, \
                                          const int64_t* ldt, T* work, const int64_t* lwork, int64_t* info);          \
  ORVO_API void orvo_lapack_##p##geqlf_pf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* t, \
                                          const int64_t* ldt, T* work, const int64_t* lwork, int64_t* info);
ORVO_DECLARE(s, float, float)
ORVO_DECLARE(d, double, double)
ORVO_DECLARE(c, orvo_complex8, float)
ORVO_DECLARE(z, orvo_complex16, double)
#undef ORVO_DECLARE

ORVO_END_DECLS

#endif
