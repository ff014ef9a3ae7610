/*
 * Multiplies by and solves with a lower triangle whose rows each end at the diagonal. A row serves
 * in two ways: gathered, its dot product with a dense column adds to row i of the result;
 * scattered, it is added to the rows above i, as a column of the transpose. The product may do
 * both in one pass over the rows.
 */
#include "core/spblas/sky.hpp"

#include "core/blas/level1.hpp"

using namespace orvo::spblas;
using orvo::range;

template <class T, class I>
void orvo_spblas_sky_mmout_par(orvo_spblas_kernel_code code, const orvo_spblas_sky_arrays<T, I>& a, range rows, T alpha,
                               dense<const T> b, dense<T> c, int64_t n) {
  const entry_rule rule = rule_of(code);
  const T mirrored = rule.negate_scatter ? -alpha : alpha;
  for (int64_t i = rows.first; i < rows.last; ++i) {
    // If nothing stored is needed, the arrays stay untouched: the range is empty and 1 stands in
    // for the diagonal.
    const bool stored = rule.gather || rule.scatter || code.diag == diagonal::n;
    const range columns = stored ? a.columns(i) : range{i, i};
    const T* row = stored ? a.row(i) : nullptr;
    // With i = 5, pntr[i] = 4 and pntr[i + 1] = 7, the columns are 3 and 4, and row[2] is the
    // diagonal.
    const T on_diagonal = diagonal_of(code, stored ? row[columns.size()] : T(1));
    for (int64_t j = 0; j < n; ++j) {
      T sum = code.type == matrix_type::a ? T(0) : on_diagonal * b(i, j);
      if (rule.gather) sum += orvo_blas_xdot(columns.size(), row, 1, b.at(columns.first, j), 1);
      // This writes to rows of C above i, even outside `rows`, so threads with different rows
      // can't share one C here.
      if (rule.scatter) orvo_blas_xaxpy(columns.size(), mirrored * b(i, j), row, 1, c.at(columns.first, j), 1);
      c(i, j) += alpha * sum;
    }
  }
}

template <class T, class I>
void orvo_spblas_sky_smout_par(orvo_spblas_kernel_code code, const orvo_spblas_sky_arrays<T, I>& a, dense<T> c,
                               int64_t n) {
  if (is_identity(code)) return;
  // c_i = (c_i - sum of a_ij c_j) / a_ii from the first row on, or for the transpose, from the last one on:
  // c_i = c_i / a_ii,  c_j -= a_ij c_i
  const entry_rule rule = rule_of(code);
  for (int64_t step = 0; step < a.rows; ++step) {
    const int64_t i = rule.scatter ? a.rows - 1 - step : step;
    const range columns = a.columns(i);
    const T* row = a.row(i);
    const T on_diagonal = diagonal_of(code, row[columns.size()]);
    for (int64_t j = 0; j < n; ++j) {
      T& x = c(i, j);
      if (rule.gather) x -= orvo_blas_xdot(columns.size(), row, 1, c.at(columns.first, j), 1);
      // The scatter below needs the finished unknown, so the division comes first.
      x /= on_diagonal;
      if (rule.scatter) orvo_blas_xaxpy(columns.size(), -x, row, 1, c.at(columns.first, j), 1);
    }
  }
}

#define ORVO_INSTANTIATE(T, I)                                                                                    \
  template void orvo_spblas_sky_mmout_par(orvo_spblas_kernel_code, const orvo_spblas_sky_arrays<T, I>&, range, T, \
                                          dense<const T>, dense<T>, int64_t);                                     \
  template void orvo_spblas_sky_smout_par(orvo_spblas_kernel_code, const orvo_spblas_sky_arrays<T, I>&, dense<T>, \
                                          int64_t);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)
