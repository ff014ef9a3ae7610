// Householder reflectors H = I - tau v v^H, and blocks of them, I - V T V^H. Routines with a published name compute
// what that routine does, scalars by value.
#pragma once

#include "core/lapack/basics.hpp"

/// H with H^H (alpha, x) = (beta, 0), beta real; n counts alpha. beta replaces alpha and v, without its leading 1, x.
template <class T>
ORVO_CORE_API void orvo_lapack_larfg(int64_t n, T* alpha, T* x, int64_t incx, T* tau);
/// The triangular factor of k reflectors of order n
template <class T>
ORVO_CORE_API void orvo_lapack_larft(char direct, char storev, int64_t n, int64_t k, const T* v, int64_t ldv,
                                     const T* tau, T* t, int64_t ldt);
/// Applies a block of k reflectors to the m x n matrix C. For real types 'C' is 'T'. work has k columns, and n rows
/// from the left or m from the right.
template <class T>
ORVO_CORE_API void orvo_lapack_larfb(char side, char trans, char direct, char storev, int64_t m, int64_t n, int64_t k,
                                     const T* v, int64_t ldv, const T* t, int64_t ldt, T* c, int64_t ldc, T* work,
                                     int64_t ldwork);

// A reflector from plain products. One pass over a panel gives x^H x and the products of x with the other columns; if
// none of them has overflowed or vanished, the reflector and its effect follow without another pass.

/// The step flag: 1 if any of the products is not finite or lies below tol in |re| + |im|, zero included; otherwise 0
template <class T>
ORVO_CORE_API int64_t orvo_lapack_checkvec(int64_t n, const T* products, orvo::real_of<T> tol);
/// The reflector of larfg, given x^H x. Returns s, with v = s x: with the flag 0 x stays as it is; with the flag 1
/// xnorm2 is not used, x becomes v and s is 1.
template <class T>
ORVO_CORE_API T orvo_lapack_larfgn(int64_t n, T* alpha, T* x, int64_t incx, T xnorm2, T* tau, int64_t flag);
/// Turns the products p(c) = A(below, c)^H x into -tau A(:, c)^H v = -tau (conj(row(c)) + s p(c)); `row` is the row of
/// alpha.
template <class T>
ORVO_CORE_API void orvo_lapack_dfirstval(int64_t n, T* products, const T* row, int64_t lda, T s, T tau);

namespace orvo {

/// The tol of checkvec below which a product has lost digits to underflow
template <class T>
inline constexpr real_of<T> least_safe_product = safe_minimum<T> / unit_roundoff<T>;

}  // namespace orvo
