// Sequential vector kernels. They compute what the published routines of these names do, over exactly the n elements
// they are given, scalars by value. Element i of x is x[i incx]; with a negative increment the vector lies backwards
// and x points at its last element; increment 0 means the same element n times. Below n = 1 nothing is touched and sums
// are 0.
#pragma once

#include "core/types.hpp"

/// y = alpha x + y
template <class T>
ORVO_CORE_API void orvo_blas_xaxpy(int64_t n, T alpha, const T* x, int64_t incx, T* y, int64_t incy);
/// y = alpha x + beta y; with alpha 0 x is not read, with beta 0 y is not
template <class T>
ORVO_CORE_API void orvo_blas_xaxpby(int64_t n, T alpha, const T* x, int64_t incx, T beta, T* y, int64_t incy);
/// x = alpha x, alpha real or of x's type; only for positive increments
template <class T, class S>
ORVO_CORE_API void orvo_blas_xscal(int64_t n, S alpha, T* x, int64_t incx);
/// y = x
template <class T>
ORVO_CORE_API void orvo_blas_xcopy(int64_t n, const T* x, int64_t incx, T* y, int64_t incy);
/// x and y exchanged
template <class T>
ORVO_CORE_API void orvo_blas_xswap(int64_t n, T* x, int64_t incx, T* y, int64_t incy);
/// (x, y) = (c x + s y, c y - conj(s) x), s real or of x's type
template <class T, class S>
ORVO_CORE_API void orvo_blas_xrot(int64_t n, T* x, int64_t incx, T* y, int64_t incy, orvo::real_of<T> c, S s);
/// (x, y) = H (x, y); param holds a flag and h11, h21, h12, h22. Flag -2: H is the identity; -1: as given; 0: ones on
/// the diagonal; 1: h12 = 1 and h21 = -1
template <class T>
ORVO_CORE_API void orvo_blas_xrotm(int64_t n, T* x, int64_t incx, T* y, int64_t incy, const T* param);

/// The sum of x_i y_i
template <class T>
ORVO_CORE_API T orvo_blas_xdot(int64_t n, const T* x, int64_t incx, const T* y, int64_t incy);
/// The sum of conj(x_i) y_i
template <class T>
ORVO_CORE_API T orvo_blas_xdotc(int64_t n, const T* x, int64_t incx, const T* y, int64_t incy);
/// The sum of x_i y_i in double precision
ORVO_CORE_API double orvo_blas_xdsdot(int64_t n, const float* x, int64_t incx, const float* y, int64_t incy);
/// The sum of |x_i|, for complex elements of |re x_i| + |im x_i|; 0 unless incx > 0
template <class T>
ORVO_CORE_API orvo::real_of<T> orvo_blas_xasum(int64_t n, const T* x, int64_t incx);
/// The Euclidean norm; squares neither overflow nor vanish
template <class T>
ORVO_CORE_API orvo::real_of<T> orvo_blas_xnrm2(int64_t n, const T* x, int64_t incx);
/// The first index, from 1, of the largest magnitude as xasum measures it; 0 unless n and incx > 0. A NaN is passed
/// over, except that one in front wins.
template <class T>
ORVO_CORE_API int64_t orvo_blas_xiamax(int64_t n, const T* x, int64_t incx);
/// The same of the smallest magnitude
template <class T>
ORVO_CORE_API int64_t orvo_blas_xiamin(int64_t n, const T* x, int64_t incx);
