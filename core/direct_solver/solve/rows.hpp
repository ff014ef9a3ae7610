// The rows below a panel's diagonal block, and how values travel between them and a dense block.
#pragma once

#include <algorithm>

#include "core/direct_solver/factor.hpp"

namespace orvo::pds {

/// Right-hand sides, column by column
template <class T>
struct rhs_block {
  T* x = nullptr;
  int64_t ldx = 0;
  int64_t nrhs = 1;

  T* column(int64_t j) const { return x + j * ldx; }
  rhs_block columns(range r) const { return {column(r.first), ldx, r.size()}; }
  rhs_block from_row(int64_t i) const { return {x + i, ldx, nrhs}; }
};

/// Consecutive entries of a panel's list below the diagonal block
template <class I>
struct row_run {
  row_list<I> list;
  int64_t offset = 0;  // scalar rows of L21 above the run
  int64_t count = 0;   // scalar rows in it

  /// Its first `entries`, and those after them
  row_run before(int64_t entries) const {
    row_run run = {list, offset, list.offset(entries)};
    run.list.length = entries;
    return run;
  }
  row_run after(int64_t entries) const {
    const int64_t skipped = list.offset(entries);
    return {list.tail(list.length - entries), offset + skipped, count - skipped};
  }
  /// The number of entries that are less than `row`
  int64_t entries_less_than(int64_t row) const {
    if (list.length == 0 || list.rows[list.length - 1] < row) return list.length;
    return std::lower_bound(list.rows, list.rows + list.length, row) - list.rows;
  }
};

/// All rows below a panel whose list names rows as it names columns: scalars, blocks or variable blocks
template <class T, class I>
row_run<I> rows_below(const panel_view<T, I>& panel) {
  const int64_t entries = panel.list.scalar() ? panel.below() : panel.list.length - panel.columns.size();
  row_list<I> list = panel.list;
  list.length = panel.columns.size() + entries;
  return {list.tail(entries), 0, panel.below()};
}

/// The same for a mixed list: the panel's own block columns, then scalar rows
template <class T, class I>
row_run<I> scalar_rows_below(const panel_view<T, I>& panel) {
  return {row_list<I>{panel.list.rows + panel.columns.size(), panel.below()}, 0, panel.below()};
}

/// Runs visit(row of x, row of the run) on all scalar rows of a run, both counted from 0.
template <class I, class Visit>
void for_each_row(const row_run<I>& run, Visit&& visit) {
  const row_list<I>& list = run.list;
  if (list.scalar()) {
    for (int64_t i = 0; i < list.length; ++i) visit(int64_t{list.rows[i]} - 1, i);
    return;
  }
  for (int64_t position = 0, i = 0; position < list.length; ++position) {
    const int64_t first = list.first_scalar(position), last = first + list.size(position);
    for (int64_t row = first; row < last; ++row) visit(row, i++);
  }
}

/// x(rows of the run) -= block, which is dense, run.count x nrhs
template <class T, class I>
void subtract_into(const row_run<I>& run, const T* block, rhs_block<T> x) {
  for (int64_t j = 0; j < x.nrhs; ++j) {
    T* to = x.column(j);
    const T* from = block + j * run.count;
    for_each_row(run, [=](int64_t row, int64_t i) { to[row] -= from[i]; });
  }
}

/// block = x(rows of the run)
template <class T, class I>
void gather_from(const row_run<I>& run, rhs_block<T> x, T* block) {
  for (int64_t j = 0; j < x.nrhs; ++j) {
    const T* from = x.column(j);
    T* to = block + j * run.count;
    for_each_row(run, [=](int64_t row, int64_t i) { to[i] = from[row]; });
  }
}

}  // namespace orvo::pds
