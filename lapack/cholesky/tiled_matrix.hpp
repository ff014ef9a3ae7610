// The three kinds of task of a Cholesky factorization, on squares of the triangle.
#pragma once

#include "core/blas/level3.hpp"
#include "core/lapack/basics.hpp"
#include "core/lapack/cholesky/cholesky.hpp"
#include "core/lapack/schedule/tile_graph.hpp"
#include "orvo/lapack.h"

namespace orvo {

/// The tasks are told for L; U holds the conjugate transpose of every square.
template <class T>
struct tiled_matrix {
  bool upper;
  matrix_view<T> a;
  int64_t side;

  range span(int64_t i) const { return nth_block(a.rows, side, i); }
  matrix_view<T> square(int64_t row, int64_t column) const {
    return upper ? a.block(span(column), span(row)) : a.block(span(row), span(column));
  }

  /// A(row, column) -= L(row, step) L(column, step)^H
  void update(const tile_task& task) const {
    const matrix_view<T> c = square(task.row, task.column);
    const T* of_row = square(task.row, task.step).data;
    const T* of_column = square(task.column, task.step).data;
    if (task.row == task.column)
      orvo_blas_xherk(upper ? 'U' : 'L', upper ? 'C' : 'N', c.rows, side, -1, of_row, a.ld, 1, c.data, a.ld);
    else if (upper)
      orvo_blas_xgemm('C', 'N', c.rows, c.cols, side, T(-1), of_column, a.ld, of_row, a.ld, T(1), c.data, a.ld);
    else
      orvo_blas_xgemm('N', 'C', c.rows, c.cols, side, T(-1), of_row, a.ld, of_column, a.ld, T(1), c.data, a.ld);
  }

  /// L(row, column) = A(row, column) L(column, column)^-H
  void solve(const tile_task& task) const {
    const matrix_view<T> c = square(task.row, task.column);
    const T* diagonal = square(task.column, task.column).data;
    orvo_blas_xtrsm(upper ? 'L' : 'R', upper ? 'U' : 'L', 'C', 'N', c.rows, c.cols, T(1), diagonal, a.ld, c.data, a.ld);
  }

  /// L(j, j) L(j, j)^H = A(j, j); returns the info of the whole matrix.
  int64_t factor(int64_t j, int64_t thread) const {
    const matrix_view<T> c = square(j, j);
    int64_t info;
    if (orvo_lapack_potrf_local(upper ? 'U' : 'L', c.rows, c.data, a.ld, info, thread, j * side))
      return ORVO_LAPACK_STOPPED;
    return info == 0 ? 0 : j * side + info;
  }
};

}  // namespace orvo
