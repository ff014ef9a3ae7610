// The sequential QR, QL and LQ factorizations. Only xgelqf checks its arguments.
#pragma once

#include "core/lapack/team/reflectors.hpp"

/// A = Q R, one reflector at a time; work holds n elements.
template <class T>
ORVO_CORE_API void orvo_lapack_geqr2(orvo::matrix_view<T> a, T* tau, T* work);
/// A = Q R in blocks. With less work than it would like it allocates, and failing that needs only n elements.
template <class T>
ORVO_CORE_API void orvo_lapack_xgeqrf(orvo::matrix_view<T> a, T* tau, T* work, int64_t lwork);
/// The work that it would like, in any precision
ORVO_CORE_API int64_t orvo_lapack_xgeqrf_work(int64_t m, int64_t n);
/// The published routine; returns its info.
template <class T>
ORVO_CORE_API int64_t orvo_lapack_xgelqf(int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* work, int64_t lwork);

// Panels of any shape, with the triangular factor t of their min(m, n) reflectors as larft gives it

/// A = Q R. Below its diagonal t is not touched.
template <class T>
ORVO_CORE_API void orvo_lapack_xgeqrf_pf(orvo::matrix_view<T> a, T* tau, T* t, int64_t ldt);
/// A = Q L. Above its diagonal t is scratch.
template <class T>
ORVO_CORE_API void orvo_lapack_xgeqlf_pf(orvo::matrix_view<T> a, T* tau, T* t, int64_t ldt);
/// A = L Q; work holds m elements. Below its diagonal t is not touched.
template <class T>
ORVO_CORE_API void orvo_lapack_xgelqf_pf(orvo::matrix_view<T> a, T* tau, T* t, int64_t ldt, T* work);

/// rest = Q^H rest without any scratch, for the columns of a wide QR or QL panel beside its factored square
template <class T>
void orvo_lapack_apply_to_rest(orvo::panel_kind kind, orvo::matrix_view<const T> square, const T* tau,
                               orvo::matrix_view<T> rest);
