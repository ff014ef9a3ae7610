// A matrix in dense blocks of varying size. The rows are cut into runs with alike patterns, the columns at the same
// places, and every block with an entry is stored by columns, block row after block row. The contents of all index
// arrays count from 1.
#pragma once

#include "core/range.hpp"
#include "core/serv/work_buffer.hpp"
#include "direct_solver/shared_loop.hpp"

namespace orvo::pds {

/// Compressed rows with ascending columns
template <class I>
struct sorted_rows {
  int64_t n;
  const I* row_ptr;
  const I* col_idx;

  const I* begin(int64_t i) const { return col_idx + (row_ptr[i] - 1); }
  const I* end(int64_t i) const { return begin(i + 1); }
};

/// How many numbers two ascending lists share
template <class I>
int64_t shared_columns(const I* a, const I* a_end, const I* b, const I* b_end) {
  int64_t shared = 0;
  while (a < a_end && b < b_end) {
    const I least = std::min(*a, *b);
    if (*a == *b) ++shared;
    if (*a == least) ++a;
    if (*b == least) ++b;
  }
  return shared;
}

/// The pattern of A + A^T; its positions may pass the range of I.
template <class I>
struct symmetric_pattern {
  work_buffer<int64_t> start;  // from 0
  work_buffer<I> columns;
};

/// False without memory
template <class I>
bool prepare_full_pattern(sorted_rows<I> a, int64_t threads, symmetric_pattern<I>& full);

/// Arrays that are null before are allocated by the construction, and belong to its caller afterwards.
template <class R, class I>
struct orvo_pds_vbsr {
  I* block_start = nullptr;
  I* block_row_ptr = nullptr;
  I* block_col_idx = nullptr;
  R* block_values = nullptr;
  I nblocks = 0, max_block_size = 0, value_count = 0;
};

inline constexpr int too_many_values = -1;

/// A row joins the block of the row above it if their patterns in `full` differ by at most 1 - threshold times that
/// row's length. False without memory, or if the index type I can't count the values: then `blocks` is as it was, but
/// for a value_count of too_many_values in the second case.
template <class R, class I>
bool orvo_pds_vbsr_construct(sorted_rows<I> a, const R* values, int64_t reals_per_value,
                             const symmetric_pattern<I>& full, R threshold, int64_t threads,
                             orvo_pds_vbsr<R, I>& blocks);

}  // namespace orvo::pds
