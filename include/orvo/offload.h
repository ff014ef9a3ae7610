/* Factorizations that divide their work between the host's threads and coprocessor cards: the hybrids.
 *
 * The only card there is, is made of software: a memory of its own and one thread, on the same processor. It runs
 * every schedule, transfer and recovery that a device would, and makes nothing faster. There is none unless these
 * variables ask for it. They are read once; a value that is malformed or out of range counts as unset.
 *
 *   ORVO_SOFT_CARDS      the number of cards, 0 to 31; default 0
 *   ORVO_SOFT_CARD_MIB   the memory of each; default 2048
 *   ORVO_CARD_SHARES     a fixed share of a BLAS call for each card, such as 0.25,0.25, at most 1 in all;
 *                        a share of 0 leaves the card out
 *
 * With a card on, large calls of gemm, symm, trmm and trsm use it by themselves. A hybrid is called by name; the plain
 * routines of orvo/lapack.h never call one. Its arguments and results are those of the plain routine, and so are the
 * conventions. One call has the cards at a time: a hybrid waits for them, a BLAS call stays on the host. Nothing is
 * left on a card after a call.
 *
 * A hybrid returns 0 or one of the codes below. A call that is too small for the cards, or has an illegal argument,
 * goes to the host routine; getrf, geqrf and potrf then return its info. A larger one without a card computes nothing,
 * and info doesn't show that. So look at what is returned:
 *
 *   if (orvo_lapack_ao_dpotrf_hao("L", &n, a, &n, &info) == ORVO_AO_NO_CARD) orvo_lapack_dpotrf("L", &n, a, &n, &info);
 */
#ifndef ORVO_OFFLOAD_H
#define ORVO_OFFLOAD_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

enum orvo_lapack_ao_status {
  /* The matrix is as it was: call the plain routine. */
  ORVO_AO_NO_MEMORY = -101,           /* on the host */
  ORVO_AO_NO_CARD = -102,             /* there is none, or the share of each is 0 */
  ORVO_AO_NO_CARD_MEMORY = -107,      /* a buffer on a card could not be had */
  ORVO_AO_MEMORY_QUERY_FAILED = -109, /* a card did not tell its free memory */
  /* The matrix is lost. */
  ORVO_AO_WRITE_FAILED = -105,  /* a copy to a card */
  ORVO_AO_READ_FAILED = -106,   /* a copy from a card */
  ORVO_AO_LAUNCH_FAILED = -108, /* the start of a kernel */
  ORVO_AO_STOPPED = -110        /* the schedule can't go on; getrf, geqrf, potrf: any failure once it runs */
};

/* getrf: A = P L U. A zero pivot in the first panel gives ORVO_AO_STOPPED with info > 0; a later one gives 0 with
 *        info > 0, and the factorization is complete.
 * geqrf: A = Q R. Any lwork will do. The query lwork = -1 writes the best size to work[0] and returns -1.
 * potrf: A = U^H U or L L^H. A first diagonal tile that is not positive definite gives ORVO_AO_STOPPED with info > 0; a
 *        later one gives 0 with info > 0. */
#define ORVO_DECLARE(p, T)                                                                                             \
  ORVO_API int64_t orvo_lapack_ao_##p##getrf_hao(const int64_t* m, const int64_t* n, T* a, const int64_t* lda,         \
                                                 int64_t* ipiv, int64_t* info);                                        \
  ORVO_API int64_t orvo_lapack_ao_##p##geqrf_hao(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, \
                                                 T* work, const int64_t* lwork, int64_t* info);                        \
  ORVO_API int64_t orvo_lapack_ao_##p##potrf_hao(const char* uplo, const int64_t* n, T* a, const int64_t* lda,         \
                                                 int64_t* info);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

/* spffrt2 and spffrtx: the first ncolm columns of a packed front are eliminated. Unless 0 < ncolm <= n nothing is done.
 * With few threads the call goes to the _v2 routine on the first card; otherwise all cards take blocks of panels. A
 * front with too few panels for that, or a card without room for two of them, gives ORVO_AO_NO_MEMORY. A failure while
 * the schedule runs gives ten times its code, such as -1060. */
#define ORVO_DECLARE(p, T)                                                                                             \
  ORVO_API int64_t orvo_lapack_ao_##p##spffrt2_hao(T* ap, const int64_t* n, const int64_t* ncolm, T* work1, T* work2); \
  ORVO_API int64_t orvo_lapack_ao_##p##spffrtx_hao(T* ap, const int64_t* n, const int64_t* ncolm, T* work1, T* work2);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

/* The same with the whole front on one card, counted from 1; the host factors only the diagonal blocks. A front of
 * order 240 or less is eliminated on the calling thread. Otherwise, without that card, the answer is
 * ORVO_AO_NO_CARD_MEMORY. Once the kernel is launched a failure gives -1050 or -1060, and the front is lost. */
#define ORVO_DECLARE(p, T)                                                                                         \
  ORVO_API int64_t orvo_lapack_ao_##p##spffrt2_hao_v2(int64_t card, T* ap, const int64_t* n, const int64_t* ncolm, \
                                                      T* work1, T* work2);                                         \
  ORVO_API int64_t orvo_lapack_ao_##p##spffrtx_hao_v2(int64_t card, T* ap, const int64_t* n, const int64_t* ncolm, \
                                                      T* work1, T* work2);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

/* syrdb: Q^T A Q = T, tridiagonal with the diagonal d and the off-diagonal e, by way of a band of kd off-diagonals (-1:
 * the routine chooses; at most n - 1 are taken). The first card helps with the band. Without it, or when it fails, the
 * host computes; for that a copy of A's triangle, and of Z, is kept while the card works.
 *
 *   jobz    'V': Q overwrites A. 'U': Z = Z Q, for Z of order n. 'N': no Q. Unless it is 'V', the triangle of A keeps
 *           the band and the reflectors that have made it.
 *   tau     n elements: the factor of the reflector in each column, or 0
 *   lwork   Any will do, but below (3 kd + 3) n the panels are narrower and slower. The best size is written to
 *           work[0]; the query lwork = -1 does only that, and leaves info as it is.
 *   info    is also returned: 0, ORVO_AO_NO_MEMORY, or -3, -4, -6, -11 for an illegal n, kd, lda, ldz. */
#define ORVO_DECLARE(p, T)                                                                                           \
  ORVO_API int32_t orvo_lapack_ao_##p##syrdb_hao(                                                                    \
      const char* jobz, const char* uplo, const int64_t* n, const int64_t* kd, T* a, const int64_t* lda, T* d, T* e, \
      T* tau, T* z, const int64_t* ldz, T* work, const int64_t* lwork, int64_t* info);
ORVO_FOR_EACH_REAL(ORVO_DECLARE)
#undef ORVO_DECLARE

ORVO_END_DECLS

#endif
