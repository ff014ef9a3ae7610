// The pivots of the caller's matrix, from those of the scaled one that was factored.
#pragma once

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

}  // namespace orvo::solver
