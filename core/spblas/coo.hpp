// Sequential products with a matrix in coordinates, and what triangular solves need of it.
#pragma once

#include "core/range.hpp"
#include "core/spblas/kernel_code.hpp"
#include "core/spblas/views.hpp"

/// C += alpha op(A) B for some of the stored entries, as far as they add to the given rows of C; B and C have n
/// columns. A diagonal of ones is left to the caller: it belongs to no entry.
template <class T, class I>
ORVO_CORE_API void orvo_spblas_coo_mmout_par(orvo_spblas_kernel_code code, const orvo_spblas_coo_arrays<T, I>& a,
                                             orvo::range entries, orvo::range rows, T alpha,
                                             orvo::spblas::dense<const T> b, orvo::spblas::dense<T> c, int64_t n);

/// Where the rows begin, counted from the base of A, when the entries lie in the order of their rows: those that begin
/// among the given entries, and behind the last entry also where all ends. pntr has rows + 1 elements.
template <class T, class I>
ORVO_CORE_API void orvo_spblas_coo_row_starts(const orvo_spblas_coo_arrays<T, I>& a, orvo::range entries, I* pntr);

/// Some rows of a matrix in compressed rows, counted from 0: row i holds pntr[i] to pntr[i + 1] - 1 of indx and val, in
/// their old order. A holds the entries of these rows alone, of which the first one goes to `place`; the element of
/// pntr for the first row belongs to the rows before.
template <class T, class I>
ORVO_CORE_API void orvo_spblas_coo_to_csr(const orvo_spblas_coo_arrays<T, I>& a, orvo::range rows, I place, I* pntr,
                                          I* indx, T* val);

/// C = op(A)^-1 C for n columns of C as orvo_spblas_csr_smout_par has it, with no memory to sort the entries in: every
/// row looks through all of them.
template <class T, class I>
ORVO_CORE_API void orvo_spblas_coo_smout_par(orvo_spblas_kernel_code code, const orvo_spblas_coo_arrays<T, I>& a,
                                             orvo::spblas::dense<T> c, int64_t n);
