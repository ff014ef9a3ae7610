// What the codes of a call may be, and what they name.
#pragma once

#include "core/spblas/kernel_code.hpp"
#include "core/spblas/views.hpp"
#include "orvo/sparse_handle.h"

namespace orvo::handles {

constexpr bool is_operation(uint32_t op) { return op >= ORVO_SPARSE_PLAIN && op <= ORVO_SPARSE_CONJUGATE_TRANSPOSED; }
constexpr bool is_layout(uint32_t layout) { return layout == ORVO_SPARSE_BY_ROWS || layout == ORVO_SPARSE_BY_COLUMNS; }
constexpr bool is_triangle(uint32_t fill) { return fill == ORVO_SPARSE_LOWER || fill == ORVO_SPARSE_UPPER; }
constexpr bool is_block_type(uint32_t type) {
  return type == ORVO_SPARSE_BLOCK_TRIANGULAR || type == ORVO_SPARSE_BLOCK_DIAGONAL;
}

constexpr bool is_matrix_type(uint32_t type) {
  return type >= ORVO_SPARSE_GENERAL && type <= ORVO_SPARSE_BLOCK_DIAGONAL;
}
constexpr bool is_diagonal(uint32_t diag) { return diag == ORVO_SPARSE_NON_UNIT || diag == ORVO_SPARSE_UNIT; }

/// Only the fields that the type reads are looked at.
constexpr bool is_descriptor(orvo_sparse_descr d) {
  if (!is_matrix_type(d.type)) return false;
  if (d.type == ORVO_SPARSE_GENERAL) return true;
  if (!is_diagonal(d.diag)) return false;
  return d.type == ORVO_SPARSE_DIAGONAL || d.type == ORVO_SPARSE_BLOCK_DIAGONAL || is_triangle(d.fill);
}

/// Whether the rows of a solve need each other. A block diagonal means one only in BSR.
constexpr bool solves_triangle(uint32_t format, uint32_t type) {
  return type != ORVO_SPARSE_DIAGONAL && !(type == ORVO_SPARSE_BLOCK_DIAGONAL && format == ORVO_SPARSE_BSR);
}

constexpr spblas::triangle triangle_of(uint32_t fill) {
  return fill == ORVO_SPARSE_LOWER ? spblas::triangle::l : spblas::triangle::u;
}
constexpr spblas::diagonal diagonal_kind(uint32_t diag) {
  return diag == ORVO_SPARSE_NON_UNIT ? spblas::diagonal::n : spblas::diagonal::u;
}

template <class T>
spblas::dense<T> dense_operand(T* data, uint32_t layout, int64_t ld) {
  return spblas::dense_matrix(data, ld,
                              layout == ORVO_SPARSE_BY_COLUMNS ? spblas::layout::columns : spblas::layout::rows);
}

}  // namespace orvo::handles
