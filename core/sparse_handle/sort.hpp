// Rows put in order.
#pragma once

#include "core/sparse_handle/records.hpp"

namespace orvo::handles {

/// Puts the n entries of a row in increasing order of column, each with its block of order b. Entries of one column
/// keep their order. Without memory long rows take longer. A row that is in order is only read.
template <class T, class I>
ORVO_CORE_API void sort_row(I* columns, T* values, int64_t n, int64_t b);

/// Adds up the entries of a sorted row that share a column, from left to right; returns how many are left.
template <class T, class I>
ORVO_CORE_API int64_t merge_repeats(I* columns, T* values, int64_t n);

/// Whether one of these rows names a column twice. `marks` has a place for each column, zero before the first call.
template <class T, class I>
ORVO_CORE_API bool has_repeats(const block_rows<T, I>& a, range rows, I* marks);

}  // namespace orvo::handles
