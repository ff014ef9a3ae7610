/* The orthogonal or unitary Q that a QR, LQ, QL or RQ factorization leaves as k reflectors in A and their factors in
 * tau. The names end in the factorization; real ones begin with or, complex ones with un: dorgqr, zungqr, sormlq,
 * cunmrq. The conventions are those of orvo/lapack.h. */
#ifndef ORVO_LAPACK_Q_H
#define ORVO_LAPACK_Q_H

#include "orvo/types.h"

// X(letters, factorization, type) for the sixteen forms of one operation
#define ORVO_FOR_EACH_Q_OF(X, p, T) X(p, qr, T) X(p, lq, T) X(p, ql, T) X(p, rq, T)
#define ORVO_FOR_EACH_Q(X)                  \
  ORVO_FOR_EACH_Q_OF(X, sor, float)         \
  ORVO_FOR_EACH_Q_OF(X, dor, double)        \
  ORVO_FOR_EACH_Q_OF(X, cun, orvo_complex8) \
  ORVO_FOR_EACH_Q_OF(X, zun, orvo_complex16)

ORVO_BEGIN_DECLS

/* orgqr, orgql: overwrites the m x n matrix A with the first (qr) or last (ql) n columns of Q; k <= n <= m, lwork >= n
 * orglq, orgrq: with its first (lq) or last (rq) m rows; k <= m <= n, lwork >= m */
#define ORVO_DECLARE(p, kind, T)                                                                          \
  ORVO_API void orvo_lapack_##p##g##kind(const int64_t* m, const int64_t* n, const int64_t* k, T* a,      \
                                         const int64_t* lda, const T* tau, T* work, const int64_t* lwork, \
                                         int64_t* info);
ORVO_FOR_EACH_Q(ORVO_DECLARE)
#undef ORVO_DECLARE

/* ormqr, ormlq, ormql, ormrq: overwrites the m x n matrix C with op(Q) C (side 'L', lwork >= n) or C op(Q) (side 'R',
 * lwork >= m). trans is 'N', or 'T' in the real forms and 'C' in the complex ones. As in the published routines A may
 * change during the call and is restored, so calls that run at the same time must not share it. */
#define ORVO_DECLARE(p, kind, T)                                                                                  \
  ORVO_API void orvo_lapack_##p##m##kind(const char* side, const char* trans, const int64_t* m, const int64_t* n, \
                                         const int64_t* k, T* a, const int64_t* lda, const T* tau, T* c,          \
                                         const int64_t* ldc, T* work, const int64_t* lwork, int64_t* info);
ORVO_FOR_EACH_Q(ORVO_DECLARE)
#undef ORVO_DECLARE

ORVO_END_DECLS

#endif
