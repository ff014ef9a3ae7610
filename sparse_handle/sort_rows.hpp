// The rows of a handle put in order, in whoever's arrays they lie.
#pragma once

#include "core/sparse_handle/sort.hpp"
#include "sparse_handle/team.hpp"

namespace orvo::handles {

/// Whether no two rows share a stored entry, as rows with ends of their own may. False without memory to find out.
template <class I>
bool rows_are_disjoint(const format_block<I>& block) {
  if (block.three_arrays()) return true;
  work_buffer<range> stored(std::max<int64_t>(block.rows, 1));
  if (!stored) return false;
  range* end = stored.data();
  for (int64_t i = 0; i < block.rows; ++i) {
    *end = {block.start[i], block.end[i]};
    if (!end->empty()) ++end;
  }
  std::sort(stored.data(), end, [](range a, range b) { return a.first < b.first; });
  return std::adjacent_find(stored.data(), end, [](range a, range b) { return b.first < a.last; }) == end;
}

/// Sets the block's flag, unless its rows are out of order and can't be sorted: the handle is neither CSR nor BSR, or
/// they share entries. Rows in order are only read.
template <class T, class I>
void ensure_rows_sorted(const handle<I>& a, format_block<I>& block) {
  if (block.sorted || a.format == ORVO_SPARSE_COO) return;
  const bool may_sort = (a.format == ORVO_SPARSE_CSR || a.format == ORVO_SPARSE_BSR) && rows_are_disjoint(block);
  const int64_t b = block.block_size;
  std::atomic<bool> sorted{true};
  constexpr double a_row = 2e-3, an_entry = 2e-3;  // microseconds on one thread, with few rows out of order
  const double stored = static_cast<double>(stored_entries(view_of<T>(block, a.cols)));
  const double microseconds = an_entry * stored + a_row * static_cast<double>(block.rows);
  share_rows(library_team(microseconds, 1), block.rows, [&](range rows) {
    for (int64_t i = rows.first; i < rows.last; ++i) {
      const int64_t first = int64_t{block.start[i]} - block.base, n = block.end[i] - block.start[i];
      if (may_sort)
        sort_row(block.index + first, static_cast<T*>(block.values) + first * b * b, n, b);
      else if (!std::is_sorted(block.index + first, block.index + first + n))
        sorted = false;
    }
  });
  if (sorted) block.sorted = 1;
}

}  // namespace orvo::handles
