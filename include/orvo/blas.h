/* The threaded BLAS.
 *
 * Names and argument lists are those of the published routines: every argument by pointer, integers 64 bits wide,
 * matrices column by column. The letter before an operation is its precision: s and d are real, c and z complex, the
 * first of each pair single, the second double.
 *
 * Not everything that is published is here: no band and packed storage, no hemv, her and her2, trsv for double only,
 * neither rotg nor rotmg.
 *
 * A call uses as many threads as its size deserves, within the budget of ORVO_DOMAIN_BLAS (orvo/serv.h). */
#ifndef ORVO_BLAS_H
#define ORVO_BLAS_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

/* ---- Level 1: vectors ----
 *
 * The elements of a vector x lie incx apart, the first one at x; with a negative increment the last one lies there,
 * with increment 0 all are the same. Below n = 1 nothing happens and sums are 0. The vectors of a call may not overlap.
 * The same call on the same number of threads gives the same bits. */

/* axpy: y = alpha x + y    axpby: y = alpha x + beta y    scal: x = alpha x    copy: y = x    swap: x and y exchanged
 * scal does nothing unless incx > 0. The _direct form always runs on the calling thread. */
#define ORVO_DECLARE(p, T)                                                                                             \
  ORVO_API void orvo_blas_##p##axpy(const int64_t* n, const T* alpha, const T* x, const int64_t* incx, T* y,           \
                                    const int64_t* incy);                                                              \
  ORVO_API void orvo_blas_##p##axpy_direct(const int64_t* n, const T* alpha, const T* x, const int64_t* incx, T* y,    \
                                           const int64_t* incy);                                                       \
  ORVO_API void orvo_blas_##p##axpby(const int64_t* n, const T* alpha, const T* x, const int64_t* incx, const T* beta, \
                                     T* y, const int64_t* incy);                                                       \
  ORVO_API void orvo_blas_##p##scal(const int64_t* n, const T* alpha, T* x, const int64_t* incx);                      \
  ORVO_API void orvo_blas_##p##copy(const int64_t* n, const T* x, const int64_t* incx, T* y, const int64_t* incy);     \
  ORVO_API void orvo_blas_##p##swap(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

/* (x, y) = (c x + s y, c y - conj(s) x) with a real c; s of x's type, or real as well (csrot, zdrot).
 * csscal, zdscal: x = alpha x with a real alpha */
#define ORVO_DECLARE(p, T, R, S)                                                                                       \
  ORVO_API void orvo_blas_##p##rot(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy, const R* c, \
                                   const S* s);
ORVO_DECLARE(s, float, float, float)
ORVO_DECLARE(d, double, double, double)
ORVO_DECLARE(c, orvo_complex8, float, orvo_complex8)
ORVO_DECLARE(z, orvo_complex16, double, orvo_complex16)
ORVO_DECLARE(cs, orvo_complex8, float, float)
ORVO_DECLARE(zd, orvo_complex16, double, double)
#undef ORVO_DECLARE
#define ORVO_DECLARE(p, T, R) \
  ORVO_API void orvo_blas_##p##scal(const int64_t* n, const R* alpha, T* x, const int64_t* incx);
ORVO_FOR_EACH_REAL_FACTOR(ORVO_DECLARE)
#undef ORVO_DECLARE

/* (x, y) = H (x, y). param holds a flag, then h11, h21, h12, h22. Flag -1: all four count; 0: the diagonal is 1;
 * 1: h12 = 1 and h21 = -1; -2: H is the identity */
#define ORVO_DECLARE(p, T)                                                                                  \
  ORVO_API void orvo_blas_##p##rotm(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy, \
                                    const T* param);
ORVO_FOR_EACH_REAL(ORVO_DECLARE)
#undef ORVO_DECLARE

/* The sum of x_i y_i. dsdot adds up single-precision vectors in double precision; so does sdsdot, which also adds sb.
 */
#define ORVO_DECLARE(name, T, R) \
  ORVO_API R orvo_blas_##name(const int64_t* n, const T* x, const int64_t* incx, const T* y, const int64_t* incy);
ORVO_DECLARE(sdot, float, float)
ORVO_DECLARE(sdot_direct, float, float)
ORVO_DECLARE(ddot, double, double)
ORVO_DECLARE(ddot_direct, double, double)
ORVO_DECLARE(dsdot, float, double)
#undef ORVO_DECLARE
ORVO_API float orvo_blas_sdsdot(const int64_t* n, const float* sb, const float* x, const int64_t* incx, const float* y,
                                const int64_t* incy);

/* dotu: *result = the sum of x_i y_i    dotc: of conj(x_i) y_i */
#define ORVO_DECLARE(name, T)                                                                              \
  ORVO_API void orvo_blas_##name(T* result, const int64_t* n, const T* x, const int64_t* incx, const T* y, \
                                 const int64_t* incy);
ORVO_DECLARE(cdotu, orvo_complex8)
ORVO_DECLARE(cdotc, orvo_complex8)
ORVO_DECLARE(zdotu, orvo_complex16)
ORVO_DECLARE(zdotc, orvo_complex16)
#undef ORVO_DECLARE

/* asum: the sum of |x_i|, of complex elements |re x_i| + |im x_i|; 0 unless incx > 0    nrm2: the Euclidean norm */
#define ORVO_DECLARE(p, T, R)                                                        \
  ORVO_API R orvo_blas_##p##asum(const int64_t* n, const T* x, const int64_t* incx); \
  ORVO_API R orvo_blas_##p##nrm2(const int64_t* n, const T* x, const int64_t* incx);
ORVO_FOR_EACH_REAL_RESULT(ORVO_DECLARE)
#undef ORVO_DECLARE

/* The first index, counted from 1, of the largest (amax) or smallest (amin) magnitude as asum takes it; 0 unless n and
 * incx are positive */
#define ORVO_DECLARE(p, T)                                                                  \
  ORVO_API int64_t orvo_blas_i##p##amax(const int64_t* n, const T* x, const int64_t* incx); \
  ORVO_API int64_t orvo_blas_i##p##amin(const int64_t* n, const T* x, const int64_t* incx);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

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

/* A symmetric; only the triangle `uplo` ('U' or 'L') is read or written.
 * symv: y = alpha A x + beta y    syr: A = alpha x x^T + A    syr2: A = alpha x y^T + alpha y x^T + A */
#define ORVO_DECLARE(p, T)                                                                                    \
  ORVO_API void orvo_blas_##p##symv(const char* uplo, const int64_t* n, const T* alpha, const T* a,           \
                                    const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y, \
                                    const int64_t* incy);                                                     \
  ORVO_API void orvo_blas_##p##syr(const char* uplo, const int64_t* n, const T* alpha, const T* x,            \
                                   const int64_t* incx, T* a, const int64_t* lda);                            \
  ORVO_API void orvo_blas_##p##syr2(const char* uplo, const int64_t* n, const T* alpha, const T* x,           \
                                    const int64_t* incx, const T* y, const int64_t* incy, T* a, const int64_t* lda);
ORVO_FOR_EACH_REAL(ORVO_DECLARE)
#undef ORVO_DECLARE

/* A triangular; with diag 'U' its diagonal counts as ones and is not read, with 'N' it is as stored.
 * trmv: x = op(A) x    dtrsv, on the calling thread: x = op(A)^-1 x */
#define ORVO_DECLARE(name, T)                                                                                         \
  ORVO_API void orvo_blas_##name(const char* uplo, const char* trans, const char* diag, const int64_t* n, const T* a, \
                                 const int64_t* lda, T* x, const int64_t* incx);
ORVO_DECLARE(strmv, float)
ORVO_DECLARE(dtrmv, double)
ORVO_DECLARE(ctrmv, orvo_complex8)
ORVO_DECLARE(ztrmv, orvo_complex16)
ORVO_DECLARE(dtrsv, double)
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

/* C = alpha A B + beta C (side 'L') or alpha B A + beta C (side 'R'), C of m x n elements. A is symmetric, Hermitian in
 * hemm; only its triangle uplo, 'U' or 'L', is read. */
#define ORVO_DECLARE(name, p, T)                                                                                    \
  ORVO_API void orvo_blas_##p##name(const char* side, const char* uplo, const int64_t* m, const int64_t* n,         \
                                    const T* alpha, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, \
                                    const T* beta, T* c, const int64_t* ldc);
#define ORVO_DECLARE_SYMM(p, T) ORVO_DECLARE(symm, p, T)
#define ORVO_DECLARE_HEMM(p, T) ORVO_DECLARE(hemm, p, T)
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE_SYMM)
ORVO_FOR_EACH_COMPLEX(ORVO_DECLARE_HEMM)
#undef ORVO_DECLARE_SYMM
#undef ORVO_DECLARE_HEMM
#undef ORVO_DECLARE

/* trmm: B = alpha op(A) B (side 'L') or alpha B op(A) (side 'R').
 * trsm: solves op(A) X = alpha B or X op(A) = alpha B; X overwrites B.
 * A is the triangle uplo; with diag 'U' its diagonal counts as ones and is not read. B has m x n elements. */
#define ORVO_DECLARE(name, p, T)                                                                              \
  ORVO_API void orvo_blas_##p##name(const char* side, const char* uplo, const char* transa, const char* diag, \
                                    const int64_t* m, const int64_t* n, const T* alpha, const T* a,           \
                                    const int64_t* lda, T* b, const int64_t* ldb);
#define ORVO_DECLARE_BOTH(p, T) ORVO_DECLARE(trmm, p, T) ORVO_DECLARE(trsm, p, T)
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE_BOTH)
#undef ORVO_DECLARE_BOTH
#undef ORVO_DECLARE

/* Updates of one triangle of C, 'U' or 'L' by uplo; the other one is neither read nor written. C has order n, the
 * product depth k. Letters as in gemm.
 * gemmt: C = alpha op(A) op(B) + beta C
 * syrk: C = alpha A A^T + beta C (trans 'N') or alpha A^T A + beta C (any other letter). The _direct form always runs
 * on the calling thread. */
#define ORVO_DECLARE(p, T)                                                                                          \
  ORVO_API void orvo_blas_##p##gemmt(const char* uplo, const char* transa, const char* transb, const int64_t* n,    \
                                     const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b,  \
                                     const int64_t* ldb, const T* beta, T* c, const int64_t* ldc);                  \
  ORVO_API void orvo_blas_##p##syrk_direct(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, \
                                           const T* alpha, const T* a, const int64_t* lda, const T* beta, T* c,     \
                                           const int64_t* ldc);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

/* syr2k: C = alpha A B^T + alpha B A^T + beta C (trans 'N') or alpha A^T B + alpha B^T A + beta C (any other letter)
 * herk, her2k: the same with A^H and B^H in place of the transposes, real factors (of her2k only beta), and conj(alpha)
 * in the second product. The diagonal of C becomes real. */
#define ORVO_DECLARE(p, T, R, rank_k, rank_2k)                                                                         \
  ORVO_API void orvo_blas_##p##rank_k(const char* uplo, const char* trans, const int64_t* n, const int64_t* k,         \
                                      const R* alpha, const T* a, const int64_t* lda, const R* beta, T* c,             \
                                      const int64_t* ldc);                                                             \
  ORVO_API void orvo_blas_##p##rank_2k(const char* uplo, const char* trans, const int64_t* n, const int64_t* k,        \
                                       const T* alpha, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, \
                                       const R* beta, T* c, const int64_t* ldc);
#define ORVO_DECLARE_SYMMETRIC(p, T) ORVO_DECLARE(p, T, T, syrk, syr2k)
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE_SYMMETRIC)
ORVO_DECLARE(c, orvo_complex8, float, herk, her2k)
ORVO_DECLARE(z, orvo_complex16, double, herk, her2k)
#undef ORVO_DECLARE_SYMMETRIC
#undef ORVO_DECLARE

/* ---- Variants of the matrix products ---- */

/* gemm3m: the complex gemm by three real products in place of four, which is faster but rounds small parts of the
 * result with the error of the large ones. gemm takes its place with AVX-512, where it is faster itself, and with an
 * OpenBLAS that has no such product any more, as 0.3.29. dzgemm, scgemm: gemm with a real A */
#define ORVO_DECLARE(name, A, T)                                                                               \
  ORVO_API void orvo_blas_##name(const char* transa, const char* transb, const int64_t* m, const int64_t* n,   \
                                 const int64_t* k, const T* alpha, const A* a, const int64_t* lda, const T* b, \
                                 const int64_t* ldb, const T* beta, T* c, const int64_t* ldc);
ORVO_DECLARE(cgemm3m, orvo_complex8, orvo_complex8)
ORVO_DECLARE(zgemm3m, orvo_complex16, orvo_complex16)
ORVO_DECLARE(scgemm, float, orvo_complex8)
ORVO_DECLARE(dzgemm, double, orvo_complex16)
#undef ORVO_DECLARE

/* trmm with a real A whose triangle is packed: its columns one after the other, without the other half */
#define ORVO_DECLARE(p, T)                                                                                     \
  ORVO_API void orvo_blas_##p##ptrmm(const char* side, const char* uplo, const char* transa, const char* diag, \
                                     const int64_t* m, const int64_t* n, const T* alpha, const T* ap, T* b,    \
                                     const int64_t* ldb);
ORVO_FOR_EACH_REAL(ORVO_DECLARE)
#undef ORVO_DECLARE

/* A batch of products, gemm or gemm3m, in groups. Group g has group_size[g] products that share the letters, sizes and
 * factors with index g; a, b and c hold the matrices of every product, one group after the other. Matrices that are
 * written may not overlap any other. Integers are int64_t, or int32_t when the last argument is not 0. */
#define ORVO_DECLARE(name, T)                                                                              \
  ORVO_API void orvo_blas_##name##_batch(                                                                  \
      const char* transa, const char* transb, const void* m, const void* n, const void* k, const T* alpha, \
      const T* const* a, const void* lda, const T* const* b, const void* ldb, const T* beta, T* const* c,  \
      const void* ldc, const void* group_count, const void* group_size, int32_t int32);
ORVO_DECLARE(sgemm, float)
ORVO_DECLARE(dgemm, double)
ORVO_DECLARE(cgemm, orvo_complex8)
ORVO_DECLARE(zgemm, orvo_complex16)
ORVO_DECLARE(cgemm3m, orvo_complex8)
ORVO_DECLARE(zgemm3m, orvo_complex16)
#undef ORVO_DECLARE

/* Always on the calling thread, whatever the settings */
#define ORVO_DECLARE(name, T)                                                                                         \
  ORVO_API void orvo_blas_##name##_direct(const char* transa, const char* transb, const int64_t* m, const int64_t* n, \
                                          const int64_t* k, const T* alpha, const T* a, const int64_t* lda,           \
                                          const T* b, const int64_t* ldb, const T* beta, T* c, const int64_t* ldc);
#define ORVO_DECLARE_DIRECT(p, T)                                                                                    \
  ORVO_DECLARE(p##gemm, T)                                                                                           \
  ORVO_API void orvo_blas_##p##trsm_direct(const char* side, const char* uplo, const char* transa, const char* diag, \
                                           const int64_t* m, const int64_t* n, const T* alpha, const T* a,           \
                                           const int64_t* lda, T* b, const int64_t* ldb);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE_DIRECT)
ORVO_DECLARE(cgemm3m, orvo_complex8)
ORVO_DECLARE(zgemm3m, orvo_complex16)
#undef ORVO_DECLARE_DIRECT
#undef ORVO_DECLARE

/* An operand that many products share can be packed once: pack stores alpha op(A) (identifier 'A', m x k) or
 * alpha op(B) (identifier 'B', k x n) in a buffer that alloc returned for the same identifier and sizes; trans may be
 * null for 'N'. alloc returns null when there is no memory. Pack under the reproducibility mode of the products: they are
 * right under any other too, but slower.
 * compute: C = op(A) op(B) + beta C, where the letter 'P' marks a packed operand; its leading dimension is not used. */
#define ORVO_DECLARE(p, T)                                                                                             \
  ORVO_API T* orvo_blas_##p##gemm_alloc(const char* identifier, const int64_t* m, const int64_t* n, const int64_t* k); \
  ORVO_API void orvo_blas_##p##gemm_free(T* packed);                                                                   \
  ORVO_API void orvo_blas_##p##gemm_pack(const char* identifier, const char* trans, const int64_t* m,                  \
                                         const int64_t* n, const int64_t* k, const T* alpha, const T* x,               \
                                         const int64_t* ldx, T* packed);                                               \
  ORVO_API void orvo_blas_##p##gemm_compute(const char* transa, const char* transb, const int64_t* m,                  \
                                            const int64_t* n, const int64_t* k, const T* a, const int64_t* lda,        \
                                            const T* b, const int64_t* ldb, const T* beta, T* c, const int64_t* ldc);
ORVO_FOR_EACH_REAL(ORVO_DECLARE)
#undef ORVO_DECLARE

ORVO_END_DECLS

#endif
