// Products and triangular solves with matrices in compressed rows, for the other rooms: the whole operation, with
// threads, alpha and beta.
#pragma once

#include "core/spblas/kernel_code.hpp"
#include "core/spblas/views.hpp"
#include "sparse_blas/descriptor.hpp"

/// C = alpha op(A) B + beta C, where the code tells what op(A) is; B and C have n columns and lie the same way. A code
/// of type d doesn't tell whether A is transposed: there a.rows counts the rows of C.
template <class T, class I>
void orvo_spblas_csr_mmout_omp(orvo_spblas_kernel_code code, const orvo_spblas_csr_arrays<T, I>& a, T alpha,
                               orvo::spblas::dense<const T> b, T beta, orvo::spblas::dense<T> c, int64_t n);

/// C = alpha op(A)^-1 B, where A is square and the type of the code t or d; C may be B.
template <class T, class I>
void orvo_spblas_csr_smout_omp(orvo_spblas_kernel_code code, const orvo_spblas_csr_arrays<T, I>& a, T alpha,
                               orvo::spblas::dense<const T> b, orvo::spblas::dense<T> c, int64_t n);

namespace orvo::spblas {

/// The product by a description of A, which also settles what counts of a matrix that isn't square. `a` holds the rows
/// of A, or with `by_columns` its columns.
template <class T, class I>
void multiply_csr(transposition trans, description kind, bool by_columns, orvo_spblas_csr_arrays<T, I> a, T alpha,
                  dense<const T> b, T beta, dense<T> c, int64_t n);

/// C = alpha I B + beta C, where I has ones on its diagonal and any shape
template <class T>
void multiply_identity(int64_t rows_of_c, int64_t rows_of_b, T alpha, dense<const T> b, T beta, dense<T> c, int64_t n) {
  constexpr orvo_spblas_kernel_code identity{operation::n, matrix_type::d, triangle::none, diagonal::u};
  const orvo_spblas_csr_arrays<T, int64_t> no_arrays{rows_of_c, rows_of_b, 0, nullptr, nullptr, nullptr, nullptr};
  orvo_spblas_csr_mmout_omp(identity, no_arrays, alpha, b, beta, c, n);
}

/// multiply_csr behind an address that can be stored: a function of the sizes m x k of A and n, alpha, the arrays
/// of A, B, C and beta
template <class T, class I>
using csr_mm_kernel = void(const I* m, const I* n, const I* k, const T* alpha, const T* val, const I* indx,
                           const I* pntrb, const I* pntre, const T* b, const I* ldb, T* c, const I* ldc, const T* beta);

/// For the codes that general, symmetric, Hermitian, triangular and diagonal matrices in rows can have; null for others
template <class T, class I>
csr_mm_kernel<T, I>* find_csr_mm_kernel(orvo_spblas_kernel_code code, int base, layout lay);

}  // namespace orvo::spblas
