// The diagonals of the caller's matrix and of its factor, from those of the scaled matrix with moved rows that was
// factored.
#pragma once

#include <algorithm>

#include "core/direct_solver/kernels/pivots.hpp"
#include "front/solver/factor_store.hpp"

namespace orvo::solver {

/// The row and the column that met in each pivot, in the order of elimination. Both are told by a column of the
/// caller's, from 0: a row by the one to whose place it has moved.
template <class I>
struct pivot_places {
  array<I> row, column;
};

/// `col_pivots` is read only for an LU.
template <class I>
pivot_places<I> places_of_pivots(const analysis<I>& plan, const I* row_pivots, const I* col_pivots) {
  pivot_places<I> places;
  places.row = plan.col_global_index;
  for (I& place : places.row) --place;
  places.column = places.row;
  for (int64_t s = 0; s < plan.num_supernodes; ++s) {
    const range columns = {plan.super_first_col[s] - 1, plan.super_first_col[s + 1] - 1};
    const auto follow = [&](const I* interchanges, array<I>& some) {
      pds::for_each_interchange(columns.size(), interchanges + columns.first, [&](int64_t, int64_t i, int64_t j) {
        std::swap(some[columns.first + i], some[columns.first + j]);
      });
    };
    follow(row_pivots, places.row);
    follow(plan.unsymmetric ? col_pivots : row_pivots, places.column);
  }
  return places;
}

/// A pivot has the factors of the row and the column that met in it.
template <class T, class I>
void unscale_pivots(const problem<T, I>& problem, const I* row_pivots, const I* col_pivots, T* pivots) {
  const analysis<I>& plan = problem.plan;
  const array<real_of<T>>& scale = problem.scales.scale;
  const pivot_places<I> places = places_of_pivots(plan, row_pivots, col_pivots);
  for (int64_t c = 0; c < plan.n; ++c) {
    const I row = places.row[c];
    pivots[c] /= (plan.unsymmetric ? scale[plan.n + plan.perm_q[row] - 1] : scale[row]) * scale[places.column[c]];
  }
}

/// The caller's columns, from 0 and ascending, that have met in pivots of at most `threshold` with rows below their
/// panel. d_of(s) gives the D of panel s.
template <class T, class I, class DOf>
array<I> columns_of_small_pivots(const analysis<I>& plan, const I* row_pivots, const I* col_pivots,
                                 real_of<T> threshold, DOf&& d_of) {
  const pivot_places<I> places = places_of_pivots(plan, row_pivots, col_pivots);
  array<uint8_t> small(plan.n, 0);
  const auto mark = [&](int64_t pivot) {
    small[places.row[pivot]] = 1;
    small[places.column[pivot]] = 1;
  };
  for (int64_t s = 1; s <= plan.num_supernodes; ++s) {
    const range columns = {plan.super_first_col[s - 1] - 1, plan.super_first_col[s] - 1};
    if (plan.super_rows_start[s] - plan.super_rows_start[s - 1] == columns.size()) continue;
    const pds::pivot_blocks<T, I> d = d_of(s);
    for (int64_t j = 0; j < columns.size(); ++j) {
      const bool pair = !plan.unsymmetric && d.pivots[j] < 0;
      const T* const entries = pair ? d.subdiagonal : d.diagonal;
      const bool is_small = std::abs(entries[j * d.stride]) <= threshold;
      if (is_small) mark(columns.first + j);
      if (!pair) continue;
      ++j;
      if (is_small) mark(columns.first + j);
    }
  }
  array<I> found;
  for (I column = 0; column < plan.n; ++column)
    if (small[column]) found.push_back(column);
  return found;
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
