// The vector operations as the rest of the library calls them: the exported routines with scalars by value. Reductions
// take the name of the calling routine, for the warning when memory is short.
#pragma once

#include "core/types.hpp"

/// y = alpha x + y
template <class T>
void orvo_blas_axpy(int64_t n, T alpha, const T* x, int64_t incx, T* y, int64_t incy);
/// y = alpha x + beta y
template <class T>
void orvo_blas_axpby(int64_t n, T alpha, const T* x, int64_t incx, T beta, T* y, int64_t incy);
/// x = alpha x, alpha real or of x's type
template <class T, class S>
void orvo_blas_scal(int64_t n, S alpha, T* x, int64_t incx);
/// y = x
template <class T>
void orvo_blas_copy(int64_t n, const T* x, int64_t incx, T* y, int64_t incy);
/// x and y exchanged
template <class T>
void orvo_blas_swap(int64_t n, T* x, int64_t incx, T* y, int64_t incy);

/// The Euclidean norm
template <class T>
orvo::real_of<T> orvo_blas_nrm2(const char* routine, int64_t n, const T* x, int64_t incx);
/// The first index, from 1, of the largest magnitude
template <class T>
int64_t orvo_blas_iamax(const char* routine, int64_t n, const T* x, int64_t incx);
