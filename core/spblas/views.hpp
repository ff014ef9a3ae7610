// Sparse matrices as their callers hold them: pointers, sizes and the index base. Nothing is owned or checked.
#pragma once

#include "core/range.hpp"
#include "core/types.hpp"

/// X(T, I) for all precisions and index widths
// clang-format off
#define ORVO_SPBLAS_FOR_EACH_MATRIX(X)                            \
  X(float, int32_t) X(std::complex<float>, int32_t)               \
  X(float, int64_t) X(std::complex<float>, int64_t)               \
  X(double, int32_t) X(std::complex<double>, int32_t)             \
  X(double, int64_t) X(std::complex<double>, int64_t)
// clang-format on

/// Compressed rows: row i holds the entries pntrb[i] - base to pntre[i] - base - 1, in any order.
template <class T, class I>
struct orvo_spblas_csr_arrays {
  int64_t rows, cols;
  I base;
  const T* val;
  const I* indx;
  const I *pntrb, *pntre;

  int64_t begin(int64_t row) const { return int64_t{pntrb[row]} - base; }
  int64_t end(int64_t row) const { return int64_t{pntre[row]} - base; }
  orvo::range row(int64_t i) const { return {begin(i), end(i)}; }
  int64_t column(int64_t p) const { return int64_t{indx[p]} - base; }
  /// All, where the rows lie one after another; else an estimate
  int64_t entries() const { return rows < 1 ? 0 : std::max<int64_t>(end(rows - 1) - begin(0), 0); }
  /// Whether one array holds all row pointers, so that the rows lie one after another
  bool three_arrays() const { return pntre == pntrb + 1; }
};

template <class T, class I>
struct orvo_spblas_coo_arrays {
  int64_t rows, cols, nnz;
  I base;
  const T* val;
  const I *rowind, *colind;
};

/// val[i + d lval] = A(i, i + idiag[d]): positive diagonals lie above the main one.
template <class T, class I>
struct orvo_spblas_dia_arrays {
  int64_t rows, cols;
  const T* val;
  int64_t lval;
  const I* idiag;
  int64_t ndiag;
};

/// Compressed rows of lb x lb blocks; sizes and indices count blocks.
template <class T, class I>
struct orvo_spblas_bsr_arrays : orvo_spblas_csr_arrays<T, I> {
  int64_t lb;
  bool blocks_by_rows;  // else each block is stored column by column
  /// For products of type t: a diagonal block counts whole, or as the identity, and there may be no triangle beside it.
  bool whole_diagonal_blocks = false;

  const T* block(int64_t p) const { return this->val + p * lb * lb; }
  int64_t row_step() const { return blocks_by_rows ? lb : 1; }
  int64_t column_step() const { return blocks_by_rows ? 1 : lb; }
};

/// The rows of a lower triangle from their first stored element to the diagonal; pntr[0] is the base of the positions.
/// The columns of an upper triangle are the rows of its transpose.
template <class T, class I>
struct orvo_spblas_sky_arrays {
  int64_t rows;
  const T* val;
  const I* pntr;

  const T* row(int64_t i) const { return val + (int64_t{pntr[i]} - pntr[0]); }
  /// Those stored left of the diagonal
  orvo::range columns(int64_t i) const { return {i + 1 - (int64_t{pntr[i + 1]} - pntr[i]), i}; }
};

namespace orvo::spblas {

/// Dense operands: element (i, j) lies at data[i row_step + j column_step], and one of the steps is 1.
template <class T>
struct dense {
  T* data;
  ptrdiff_t row_step, column_step;

  T& operator()(int64_t i, int64_t j) const { return data[i * row_step + j * column_step]; }
  T* at(int64_t i, int64_t j) const { return data + i * row_step + j * column_step; }
  dense from_row(int64_t i) const { return {at(i, 0), row_step, column_step}; }
  dense from_column(int64_t j) const { return {at(0, j), row_step, column_step}; }
  bool by_rows() const { return column_step == 1 && row_step != 1; }
  operator dense<const T>() const { return {data, row_step, column_step}; }
};

enum class layout : uint8_t { columns, rows };

template <class T>
dense<T> dense_matrix(T* data, int64_t ld, layout lay) {
  return lay == layout::rows ? dense<T>{data, ld, 1} : dense<T>{data, 1, ld};
}
template <class T>
dense<T> dense_vector(T* data) {
  return {data, 1, 0};
}

}  // namespace orvo::spblas
