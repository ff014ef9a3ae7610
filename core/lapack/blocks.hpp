// The sequential matrix-matrix kernels on views, as the factorizations use them. Empty blocks are fine.
#pragma once

#include "core/blas/level3.hpp"
#include "core/lapack/basics.hpp"

namespace orvo {

/// C -= A B
template <class T>
void subtract_product(matrix_view<const T> a, matrix_view<const T> b, matrix_view<T> c) {
  if (c.rows <= 0 || c.cols <= 0) return;
  orvo_blas_xgemm('N', 'N', c.rows, c.cols, a.cols, T(-1), a.data, a.ld, b.data, b.ld, T(1), c.data, c.ld);
}

/// B = L^-1 B, L unit lower triangular
template <class T>
void solve_unit_lower(matrix_view<const T> l, matrix_view<T> b) {
  if (b.rows <= 0 || b.cols <= 0) return;
  orvo_blas_xtrsm('L', 'L', 'N', 'U', b.rows, b.cols, T(1), l.data, l.ld, b.data, b.ld);
}

/// B = alpha op(A) B or alpha B op(A), A triangular
template <class T>
void multiply_triangle(char side, char uplo, char trans, char diag, T alpha, matrix_view<const T> a, matrix_view<T> b) {
  if (b.rows <= 0 || b.cols <= 0) return;
  orvo_blas_xtrmm(side, uplo, trans, diag, b.rows, b.cols, alpha, a.data, a.ld, b.data, b.ld);
}

}  // namespace orvo
