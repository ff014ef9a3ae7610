/* The QZ method for the generalized eigenvalue problem A x = lambda B x, for complex matrices. The conventions are
 * those of orvo/lapack.h.
 *
 * Both steps replace the pair by Q^H A Z and Q^H B Z. compq (compz) 'N': Q (Z) is not referenced; 'I': it receives the
 * transformation; 'V': it is multiplied by it. Outside rows and columns ilo to ihi the pair is already triangular. */
#ifndef ORVO_LAPACK_QZ_H
#define ORVO_LAPACK_QZ_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

/* gghrd: makes A upper Hessenberg and keeps B upper triangular; what stands below the diagonal of B becomes zero. */
#define ORVO_DECLARE(p, T)                                                                                           \
  ORVO_API void orvo_lapack_##p##gghrd(const char* compq, const char* compz, const int64_t* n, const int64_t* ilo,   \
                                       const int64_t* ihi, T* a, const int64_t* lda, T* b, const int64_t* ldb, T* q, \
                                       const int64_t* ldq, T* z, const int64_t* ldz, int64_t* info);
ORVO_FOR_EACH_COMPLEX(ORVO_DECLARE)
#undef ORVO_DECLARE

/* hgeqz: the eigenvalues alpha(j) / beta(j) of such a pair (H, T), with beta real and not negative; their order may
 * differ between one thread and several. With job 'S' H and T become the triangular Schur form, with 'E' they are
 * destroyed. lwork >= max(1, n); rwork has n elements. 0 < info <= n: the iteration did not converge, and only the
 * eigenvalues after number info are right. */
#define ORVO_DECLARE(p, T, R)                                                                                   \
  ORVO_API void orvo_lapack_##p##hgeqz(const char* job, const char* compq, const char* compz, const int64_t* n, \
                                       const int64_t* ilo, const int64_t* ihi, T* h, const int64_t* ldh, T* t,  \
                                       const int64_t* ldt, T* alpha, T* beta, T* q, const int64_t* ldq, T* z,   \
                                       const int64_t* ldz, T* work, const int64_t* lwork, R* rwork, int64_t* info);
ORVO_DECLARE(c, orvo_complex8, float)
ORVO_DECLARE(z, orvo_complex16, double)
#undef ORVO_DECLARE

/* gghrd_applycr, hgeqz_applycr: apply nsets recorded sets of rotations, in their order, to the n rows of Q (if ilq is
 * not 0) and Z (if ilz is not 0). Set k first scales column ilast(k) of Z by dz(k), and then rotates the neighbouring
 * columns j and j + 1 for ifirst(k) <= j < ilast(k): rot(Q(:, j), Q(:, j + 1), cq, conj(sq)) and rot(Z(:, j + 1),
 * Z(:, j), cz, sz). The cosines and sines of set k stand in column k of arrays with n rows. For gghrd j falls and its
 * rotation stands in row j + 1; for hgeqz j rises and it stands in row j. On return nsets is 0 and, unless ilq and ilz
 * are both 0, the factors in dz are 1. No argument is checked. */
#define ORVO_DECLARE(name, T, R)                                                                                   \
  ORVO_API void orvo_lapack_##name(int64_t* nsets, const int64_t* n, const int64_t* ilq, T* q, const int64_t* ldq, \
                                   const int64_t* ilz, T* z, const int64_t* ldz, const int64_t* ifirst,            \
                                   const int64_t* ilast, const R* cq, const R* cz, const T* sq, const T* sz, T* dz);
ORVO_DECLARE(cgghrd_applycr, orvo_complex8, float)
ORVO_DECLARE(zgghrd_applycr, orvo_complex16, double)
ORVO_DECLARE(chgeqz_applycr, orvo_complex8, float)
ORVO_DECLARE(zhgeqz_applycr, orvo_complex16, double)
#undef ORVO_DECLARE

ORVO_END_DECLS

#endif
