// Triangular and diagonal solves on rows that don't need each other, and with whole diagonal blocks.
#pragma once

#include "core/sparse_handle/records.hpp"

namespace orvo::handles {

/// A square matrix with sorted rows, and what the analysis found
template <class T, class I>
struct analysed_rows {
  /// Of type t or d, and not transposed; conjugated only for a diagonal of single elements
  orvo_spblas_kernel_code code;
  block_rows<T, I> a;
  const I* positions;               // of each row's first entry that isn't left of the diagonal, with the base
  const diagonal_factors* factors;  // read where whole diagonal blocks count
};

/// Some places of a list of rows; without a list, the rows of these numbers, of an upper triangle from the last one
/// back
template <class I>
struct row_list {
  const I* list;
  range places;

  int64_t operator[](int64_t place) const { return list ? list[place] : place; }
};

/// y_i = D_i^-1 (alpha x_i - sum of A_ij y_j over the strict triangle) for each listed row or block row i and n
/// columns. D_i is the sum of the entries on the diagonal, 0 if there is none. x may be y.
template <class T, class I>
ORVO_CORE_API void solve_rows(const analysed_rows<T, I>& system, row_list<I> rows, T alpha, dense<const T> x,
                              dense<T> y, int64_t n);

/// Adds up the diagonal blocks of each of these block rows and factors the sum. False if a row has none; a singular
/// block is no failure.
template <class T, class I>
ORVO_CORE_API bool factor_diagonal_blocks(const block_rows<T, I>& a, range rows, const diagonal_factors& factors);

/// y = alpha op(A)^-1 x with whole diagonal blocks and no analysis: rows in any order, each block factored when it is
/// reached. The code has type t, and no triangle for a block diagonal. Gives a status; y is untouched after a failure.
template <class T, class I>
ORVO_CORE_API int solve_whole_blocks(orvo_spblas_kernel_code code, const block_rows<T, I>& a, T alpha, dense<const T> x,
                                     dense<T> y, int64_t n);

}  // namespace orvo::handles
