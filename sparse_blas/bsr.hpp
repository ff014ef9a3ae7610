// Products and triangular solves with matrices in compressed rows of blocks, for the other rooms: the whole operation,
// with threads, alpha and beta.
#pragma once

#include "core/spblas/kernel_code.hpp"
#include "core/spblas/views.hpp"
#include "sparse_blas/descriptor.hpp"

/// C = alpha op(A) B + beta C, where the code tells what op(A) is; B and C have n columns and lie the same way.
template <class T, class I>
void orvo_spblas_bsr_mmout_omp(orvo_spblas_kernel_code code, const orvo_spblas_bsr_arrays<T, I>& a, T alpha,
                               orvo::spblas::dense<const T> b, T beta, orvo::spblas::dense<T> c, int64_t n);

/// C = alpha op(A)^-1 B, where A is square and the type of the code t or d; C may be B.
template <class T, class I>
void orvo_spblas_bsr_smout_omp(orvo_spblas_kernel_code code, const orvo_spblas_bsr_arrays<T, I>& a, T alpha,
                               orvo::spblas::dense<const T> b, orvo::spblas::dense<T> c, int64_t n);

namespace orvo::spblas {

/// The product by a description of A, which also settles what counts of a matrix that isn't square
template <class T, class I>
void multiply_bsr(transposition trans, description kind, orvo_spblas_bsr_arrays<T, I> a, T alpha, dense<const T> b,
                  T beta, dense<T> c, int64_t n);

}  // namespace orvo::spblas
