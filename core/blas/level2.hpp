// Sequential matrix-vector kernels, scalars by value. Each computes exactly the part that it is handed, touches nothing
// else and may run on several threads at once on disjoint parts. Letters may be in either case. Vectors with a negative
// increment are stored backwards from their base.
#pragma once

#include "core/range.hpp"
#include "core/types.hpp"

/// y = alpha op(A) x + beta y, A with m rows and n columns
template <class T>
ORVO_CORE_API void orvo_blas_xgemv(char trans, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x,
                                   int64_t incx, T beta, T* y, int64_t incy);
/// A = alpha x y^T + A
template <class T>
ORVO_CORE_API void orvo_blas_xger(int64_t m, int64_t n, T alpha, const T* x, int64_t incx, const T* y, int64_t incy,
                                  T* a, int64_t lda);
/// A = alpha x y^H + A
template <class T>
ORVO_CORE_API void orvo_blas_xgerc(int64_t m, int64_t n, T alpha, const T* x, int64_t incx, const T* y, int64_t incy,
                                   T* a, int64_t lda);

// Of a symmetric or triangular matrix only the triangle `uplo` is read and written.

/// y = alpha A x + beta y, A symmetric
template <class T>
ORVO_CORE_API void orvo_blas_xsymv(char uplo, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx,
                                   T beta, T* y, int64_t incy);
/// A = alpha x x^T + A
template <class T>
ORVO_CORE_API void orvo_blas_xsyr(char uplo, int64_t n, T alpha, const T* x, int64_t incx, T* a, int64_t lda);
/// A = alpha x y^T + alpha y x^T + A
template <class T>
ORVO_CORE_API void orvo_blas_xsyr2(char uplo, int64_t n, T alpha, const T* x, int64_t incx, const T* y, int64_t incy,
                                   T* a, int64_t lda);
/// x = op(A) x
template <class T>
ORVO_CORE_API void orvo_blas_xtrmv(char uplo, char trans, char diag, int64_t n, const T* a, int64_t lda, T* x,
                                   int64_t incx);
/// x = op(A)^-1 x
template <class T>
ORVO_CORE_API void orvo_blas_xtrsv(char uplo, char trans, char diag, int64_t n, const T* a, int64_t lda, T* x,
                                   int64_t incx);

// The parts of these operations that one thread of a team computes; pointers and sizes are those of the whole.

/// What the stored elements of some columns add to y = alpha A x + y, each in both of its places; x and y contiguous.
/// A complex A is Hermitian, and the imaginary parts of its diagonal are not read.
template <class T>
ORVO_CORE_API void orvo_blas_xsymv_kernel(char uplo, int64_t n, orvo::range columns, T alpha, const T* a, int64_t lda,
                                          const T* x, T* y);
/// The same in packed storage
template <class T>
ORVO_CORE_API void orvo_blas_xspmv_kernel(char uplo, int64_t n, orvo::range columns, T alpha, const T* ap, const T* x,
                                          T* y);
/// Some columns of xsyr
template <class T>
ORVO_CORE_API void orvo_blas_xsyr_in_thread(char uplo, int64_t n, orvo::range columns, T alpha, const T* x,
                                            int64_t incx, T* a, int64_t lda);
/// Some columns of xsyr2; for complex types of A = alpha x y^H + conj(alpha) y x^H + A, whose diagonal comes out real
template <class T>
ORVO_CORE_API void orvo_blas_xsyr2_in_thread(char uplo, int64_t n, orvo::range columns, T alpha, const T* x,
                                             int64_t incx, const T* y, int64_t incy, T* a, int64_t lda);
/// Some rows of x = op(A) c; c contiguous
template <class T>
ORVO_CORE_API void orvo_blas_xtrmv_in_thread(char uplo, char trans, char diag, int64_t n, orvo::range rows, const T* a,
                                             int64_t lda, const T* c, T* x, int64_t incx);
