// Sequential products and triangular solves with a matrix stored by diagonals. Dense operands lie column by column.
#pragma once

#include "core/range.hpp"
#include "core/spblas/kernel_code.hpp"
#include "core/spblas/views.hpp"

/// Some rows of C = alpha op(A) B + beta C, whatever the code; B and C have n columns.
template <class T, class I>
ORVO_CORE_API void orvo_spblas_dia_mmout_par(orvo_spblas_kernel_code code, const orvo_spblas_dia_arrays<T, I>& a,
                                             orvo::range rows, T alpha, orvo::spblas::dense<const T> b, T beta,
                                             orvo::spblas::dense<T> c, int64_t n);

/// C = op(A)^-1 C for n columns of C, where A is square and the type of `code` is t or d. A zero or missing main
/// diagonal divides by zero.
template <class T, class I>
ORVO_CORE_API void orvo_spblas_dia_smout_par(orvo_spblas_kernel_code code, const orvo_spblas_dia_arrays<T, I>& a,
                                             orvo::spblas::dense<T> c, int64_t n);
