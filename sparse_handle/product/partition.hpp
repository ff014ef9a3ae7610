// Tables that divide rows into parts of equal work, a row counting as much as one of its entries.
#pragma once

#include "sparse_handle/product/drivers.hpp"
#include "sparse_handle/team.hpp"

namespace orvo::handles {

/// Each part of a symmetric product has a copy of y to clear and to add: only a large and dense matrix repays many.
constexpr int64_t symmetric_part_count(int64_t budget, int64_t rows, int64_t blocks) {
  constexpr int64_t usual = 16, many_rows = 900000, long_rows = 20;
  return rows > many_rows && blocks / rows > long_rows ? budget : std::min(budget, usual);
}

/// Fills an empty slot; false without memory. before[i] counts the entries before row i, from any base.
template <class I>
bool make_table(partition_table<I>*& slot, int64_t parts, int64_t rows, const I* before) {
  if (slot) return true;
  auto table = new_record<partition_table<I>>();
  if (!table) return false;
  parts = std::min(parts, most_mm_parts);
  table[0].parts = static_cast<I>(parts);
  for (int64_t t = 1; t <= parts; ++t)
    table[0].border[t] = static_cast<I>(spblas::boundary(t, parts, rows, [&](int64_t i) { return before[i] + i; }));
  slot = table.release();
  return true;
}

/// The same by the entries of one triangle and the diagonal
template <class T, class I>
bool make_triangle_table(partition_table<I>*& slot, const block_rows<T, I>& a, spblas::triangle side) {
  if (slot) return true;
  const work_buffer<I> before(a.rows + 1);
  if (!before) return false;
  I count = before[0] = 0;
  for (int64_t i = 0; i < a.rows; ++i) {
    for (int64_t p = a.begin(i); p < a.end(i); ++p)
      if (side == spblas::triangle::l ? a.column(p) <= i : a.column(p) >= i) ++count;
    before[i + 1] = count;
  }
  return make_table(slot, openmp_team(), a.rows, before.data());
}

}  // namespace orvo::handles
