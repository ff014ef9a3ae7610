// Sequential products and triangular solves with a matrix in compressed rows of square blocks.
#pragma once

#include "core/range.hpp"
#include "core/spblas/kernel_code.hpp"
#include "core/spblas/views.hpp"

/// What some block rows of A contribute to C = alpha op(A) B + beta C; B and C have n columns. When row_local(code),
/// these block rows of C are computed and written, no others. All other codes add to C, anywhere, and leave beta to the
/// caller. `stream` is that of orvo_spblas_store_block, for general products with a C that lies by rows.
template <class T, class I>
ORVO_CORE_API void orvo_spblas_bsr_mmout_par(orvo_spblas_kernel_code code, const orvo_spblas_bsr_arrays<T, I>& a,
                                             orvo::range rows, T alpha, orvo::spblas::dense<const T> b, T beta,
                                             orvo::spblas::dense<T> c, int64_t n, bool stream = false);

/// C = op(A)^-1 C for n columns of C, where A is square and the type of `code` is t or d. Its triangle and its diagonal
/// are those of the single elements. A zero or missing diagonal element divides by zero.
template <class T, class I>
ORVO_CORE_API void orvo_spblas_bsr_smout_par(orvo_spblas_kernel_code code, const orvo_spblas_bsr_arrays<T, I>& a,
                                             orvo::spblas::dense<T> c, int64_t n);
