// Blocks merged into larger ones, k x k at a time, and cut into smaller ones. Single entries are blocks of order 1.
#pragma once

#include "core/sparse_handle/handle.hpp"

namespace orvo::handles {

/// Where merged blocks go. They lie `stride` values apart; with null values only their columns are written.
template <class T, class I>
struct merged_blocks {
  I base;
  const I* start;
  I* index;
  T* values;
  int64_t stride;
  bool blocks_by_rows;
};

/// Counts into counts[g] the blocks that the rows g k to g k + k - 1 make, as far as A has them, for some g. `marks`
/// has a place for each new block column, zero before a thread's first call of a pass.
template <class T, class I>
ORVO_CORE_API void count_merged_rows(const block_rows<T, I>& a, int64_t k, range groups, I* marks, I* counts);

/// Writes these blocks, sorted, and zero where A has nothing. Of repeated entries the last one stays. A thread takes
/// its groups in ascending order.
template <class T, class I>
ORVO_CORE_API void fill_merged_rows(const block_rows<T, I>& a, int64_t k, range groups, I* marks,
                                    const merged_blocks<T, I>& c);

/// Cuts the blocks of some rows, which lie back to back, into those of C. Writes the sorted rows of C and where each
/// one ends.
template <class T, class I>
ORVO_CORE_API void split_rows(const block_rows<T, I>& a, range rows, const new_rows<T, I>& c);

}  // namespace orvo::handles
