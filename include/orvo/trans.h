/* Threaded copies and transpositions of matrices. p is s, d, c or z, as in orvo/blas.h; all arguments by value. A call
 * uses the global thread count (ORVO_DOMAIN_ALL in orvo/serv.h). */
#ifndef ORVO_TRANS_H
#define ORVO_TRANS_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

/* B = alpha op(A), out of place. A has rows x cols elements. Element (i, j) of a matrix lies at i ld + j stride in
 * ordering 'R' (by rows) and at i stride + j ld in ordering 'C' (by columns). trans is 'N', 'T', 'R' (conjugated) or
 * 'C' (conjugated and transposed), in either case. With another letter nothing happens. */
#define ORVO_DECLARE(p, T)                                                                                           \
  ORVO_API void orvo_trans_orvo_##p##omatcopy2_par(char ordering, char trans, uint64_t rows, uint64_t cols, T alpha, \
                                                   const T* a, uint64_t lda, uint64_t stridea, T* b, uint64_t ldb,   \
                                                   uint64_t strideb);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

/* Transposes a square matrix of order n in place on a team of threads, each of which calls kernel(n, a, lda, t, m)
 * once: it transposes the share of thread t of m. Returns 1 when that is done, and 0, with nothing touched, when the
 * matrix does not divide evenly: a must begin on a cache line, n and lda must be multiples of one (64 bytes), and the
 * lines of a column a multiple of the team, which has at least two threads.
 *
 * orvo_trans_<p>square_t_kernel is such a kernel, for any n and lda. Called with t = 0 and m = 1 it does the whole. */
#define ORVO_DECLARE(p, T)                                                                                    \
  ORVO_API int32_t orvo_trans_orvo_##p##imatcopy_square_t_par(                                                \
      uint64_t n, T* a, uint64_t lda, void (*kernel)(uint64_t n, T * a, uint64_t lda, int32_t t, int32_t m)); \
  ORVO_API void orvo_trans_##p##square_t_kernel(uint64_t n, T* a, uint64_t lda, int32_t t, int32_t m);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

ORVO_END_DECLS

#endif
