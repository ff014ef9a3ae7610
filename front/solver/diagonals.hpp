// The diagonals of the caller's matrix and of its factor, from those of the scaled matrix with moved rows that was
// factored.
#pragma once

#include <algorithm>

#include "core/direct_solver/kernels/pivots.hpp"
#include "front/solver/factor_store.hpp"

namespace orvo::solver {

/// A pivot has the factors of the row and the column that met in it. `col_pivots` is read only for an LU.
template <class T, class I>
void unscale_pivots(const problem<T, I>& problem, const I* row_pivots, const I* col_pivots, T* pivots) {
  const analysis<I>& plan = problem.plan;
  const array<real_of<T>>& scale = problem.scales.scale;
  array<real_of<T>> of_rows(plan.n);
  array<real_of<T>> of_columns(plan.n);
  for (int64_t c = 0; c < plan.n; ++c) {
    const int64_t column = plan.col_global_index[c] - 1;
    of_columns[c] = scale[column];
    of_rows[c] = plan.unsymmetric ? scale[plan.n + plan.perm_q[column] - 1] : scale[column];
  }
  for (int64_t s = 0; s < plan.num_supernodes; ++s) {
    const range columns = {plan.super_first_col[s] - 1, plan.super_first_col[s + 1] - 1};
    const auto follow = [&](const I* interchanges, array<real_of<T>>& factors) {
      pds::for_each_interchange(columns.size(), interchanges + columns.first, [&](int64_t, int64_t i, int64_t j) {
        std::swap(factors[columns.first + i], factors[columns.first + j]);
      });
    };
    follow(row_pivots, of_rows);
    follow(plan.unsymmetric ? col_pivots : row_pivots, of_columns);
  }
  for (int64_t c = 0; c < plan.n; ++c) pivots[c] /= of_rows[c] * of_columns[c];
}

/// The diagonal of an unsymmetric A in the order of elimination. The layer knows only the one that its rows were moved
/// to.
template <class T, class I>
void copy_diagonal(const problem<T, I>& problem, T* diagonal) {
  const compressed_rows<I>& rows = problem.matrix.rows;
  for (const I column : problem.plan.col_global_index) {
    const range row = rows.row(column - 1);
    const auto end = rows.index.begin() + row.last;
    const auto found = std::lower_bound(rows.index.begin() + row.first, end, column);
    *diagonal++ = found != end && *found == column ? problem.matrix.values[found - rows.index.begin()] : T(0);
  }
}

}  // namespace orvo::solver
