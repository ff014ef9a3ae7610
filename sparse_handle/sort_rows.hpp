// The rows of a handle put in order, in whoever's arrays they lie.
#pragma once

#include "core/sparse_handle/sort.hpp"
#include "sparse_handle/team.hpp"

namespace orvo::handles {

/// Sets the block's flag, unless its rows are out of order and the handle is neither CSR nor BSR. Rows in order are
/// only read.
template <class T, class I>
void ensure_rows_sorted(const handle<I>& a, format_block<I>& block) {
  if (block.sorted || a.format == ORVO_SPARSE_COO) return;
  const bool may_sort = a.format == ORVO_SPARSE_CSR || a.format == ORVO_SPARSE_BSR;
  const int64_t b = block.block_size;
  std::atomic<bool> sorted{true};
  share_rows(library_team(), block.rows, [&](range rows) {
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
