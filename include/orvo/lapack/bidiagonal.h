/* Reductions to bidiagonal form, A = Q B P^H. The conventions are those of orvo/lapack.h. Rows and columns count from
 * 1. */
#ifndef ORVO_LAPACK_BIDIAGONAL_H
#define ORVO_LAPACK_BIDIAGONAL_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

/* labrd: reduces the first nb <= min(m, n) rows and columns of the m x n matrix A, to upper bidiagonal form if m >= n,
 * else to lower. It leaves the rest of A to the caller, A - V Y^H - X U, with the reflectors V in those columns and U
 * in those rows, X of m x nb and Y of n x nb. It checks no argument. */
#define ORVO_DECLARE(p, T, R)                                                                                      \
  ORVO_API void orvo_lapack_##p##labrd(const int64_t* m, const int64_t* n, const int64_t* nb, T* a,                \
                                       const int64_t* lda, R* d, R* e, T* tauq, T* taup, T* x, const int64_t* ldx, \
                                       T* y, const int64_t* ldy);
ORVO_DECLARE(s, float, float)
ORVO_DECLARE(d, double, double)
ORVO_DECLARE(c, orvo_complex8, float)
ORVO_DECLARE(z, orvo_complex16, double)
#undef ORVO_DECLARE

/* gbbrdm: reduces an m x n matrix with kl subdiagonals and ku superdiagonals to upper bidiagonal form. A is in full
 * storage and must hold zeros outside the band. Afterwards work(k) is B(k, k) and work(n + k) is B(k, k + 1); for
 * complex data they may be complex. A holds B too, with reflectors beside it.
 *
 * vect "Q", "P" or "B" asks to multiply q, pt or both, which the caller has set; "N" neither. With mode > 0 they become
 * q Q and P^H pt, otherwise Q^H q and pt P. pt is n x n, and q is m x m; but if m > n and ncc > 0, q has only ncc rows
 * (mode > 0) or columns. c is never read.
 *
 * lwork >= 2 (max(m, n) + kl + ku); with less than a query answers, the band is reduced on one thread. The positions in
 * info don't count mode. info is ORVO_LAPACK_NO_MEMORY, and nothing is touched, when there is no memory. */
#define ORVO_DECLARE(p, T)                                                                                         \
  ORVO_API void orvo_lapack_##p##gbbrdm(const char* vect, const int64_t* mode, const int64_t* m, const int64_t* n, \
                                        const int64_t* ncc, const int64_t* kl, const int64_t* ku, T* a,            \
                                        const int64_t* lda, T* q, const int64_t* ldq, T* pt, const int64_t* ldpt,  \
                                        T* c, const int64_t* ldc, T* work, const int64_t* lwork, int64_t* info);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

/* lasinc: multiplies C by G, the product of the reflectors that nsw consecutive sweeps of gbbrdm have left in as many
 * columns (storev "C") or rows ("R") of v, each of length len. Sweep i begins at position i with a reflector of length
 * nb1, whose factor is tau(i); those that follow have the length nbs and their factor in place of their leading 1.
 *
 * For "C" with mode > 0 and "R" with mode <= 0, C is mc x len and becomes C G, and w is mc x nbw. Otherwise C is len x
 * mc and becomes G^T C, and w is nbw x mc. nbw >= max(nb1, nbs) + nsw - 1. e has nbw columns and lde >= nbw times the
 * thread budget. e and w are work arrays. It checks no argument. */
#define ORVO_DECLARE(p, T)                                                                                             \
  ORVO_API void orvo_lapack_##p##lasinc(const char* storev, const int64_t* mode, const int64_t* len,                   \
                                        const int64_t* nsw, const int64_t* nb1, const int64_t* nbs, const T* v,        \
                                        const int64_t* ldv, const T* tau, const int64_t* mc, T* c, const int64_t* ldc, \
                                        const int64_t* nbw, T* e, const int64_t* lde, T* w, const int64_t* ldw);
ORVO_FOR_EACH_REAL(ORVO_DECLARE)
#undef ORVO_DECLARE

ORVO_END_DECLS

#endif
