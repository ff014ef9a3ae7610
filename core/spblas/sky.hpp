// Sequential products and triangular solves with a skyline matrix: a lower triangle whose rows are stored without gaps
// from their first entry to the diagonal. Dense operands lie column by column.
#pragma once

#include "core/range.hpp"
#include "core/spblas/kernel_code.hpp"
#include "core/spblas/views.hpp"

/// C += alpha op(A) B for some of the stored rows, wherever they add; B and C have n columns.
template <class T, class I>
ORVO_CORE_API void orvo_spblas_sky_mmout_par(orvo_spblas_kernel_code code, const orvo_spblas_sky_arrays<T, I>& a,
                                             orvo::range rows, T alpha, orvo::spblas::dense<const T> b,
                                             orvo::spblas::dense<T> c, int64_t n);

/// C = op(A)^-1 C for n columns of C, where the type of `code` is t or d. A zero on the diagonal divides by zero.
template <class T, class I>
ORVO_CORE_API void orvo_spblas_sky_smout_par(orvo_spblas_kernel_code code, const orvo_spblas_sky_arrays<T, I>& a,
                                             orvo::spblas::dense<T> c, int64_t n);
