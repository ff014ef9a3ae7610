/* The threaded BLAS.
 *
 * Names and argument lists are those of the published routines: every argument by pointer, integers 64 bits wide,
 * matrices column by column. Each operation is declared once here, for every precision p: s and d are real, c and z
 * complex, the first of each pair single, the second double.
 *
 * A call uses as many threads as its size deserves, within the budget of ORVO_DOMAIN_BLAS (orvo/serv.h). */
#ifndef ORVO_BLAS_H
#define ORVO_BLAS_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

/* ---- Level 1: vectors ---- */

/* ---- Level 2: a matrix and vectors ---- */

/* y = alpha op(A) x + beta y */
#define ORVO_DECLARE(p, T)                                                                                             \
  ORVO_API void orvo_blas_##p##gemv(const char* trans, const int64_t* m, const int64_t* n, const T* alpha, const T* a, \
                                    const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y,          \
                                    const int64_t* incy);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

/* A = alpha x y^T + A: ger, for complex types geru, and gerc with y^H */
#define ORVO_DECLARE(name, T)                                                                                         \
  ORVO_API void orvo_blas_##name(const int64_t* m, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, \
                                 const T* y, const int64_t* incy, T* a, const int64_t* lda);
ORVO_DECLARE(sger, float)
ORVO_DECLARE(dger, double)
ORVO_DECLARE(cgeru, orvo_complex8)
ORVO_DECLARE(cgerc, orvo_complex8)
ORVO_DECLARE(zgeru, orvo_complex16)
ORVO_DECLARE(zgerc, orvo_complex16)
#undef ORVO_DECLARE

/* ---- Level 3: matrices ---- */

/* C = alpha op(A) op(B) + beta C, C of m x n elements; op by letter: 'N' as stored, 'T' transposed, 'C' conjugate
 * transposed */
#define ORVO_DECLARE(p, T)                                                                                        \
  ORVO_API void orvo_blas_##p##gemm(const char* transa, const char* transb, const int64_t* m, const int64_t* n,   \
                                    const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b, \
                                    const int64_t* ldb, const T* beta, T* c, const int64_t* ldc);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

ORVO_END_DECLS

#endif
