// Rows of the sum and of the product of two sparse matrices, first counted and then filled.
//
// `marks` has a place for each column of the result. It is zero before a thread's first call of a pass and is never
// cleared: a count stamps it with the row, a fill notes the position behind the column's entry. So within a fill a
// thread must take its rows in ascending order.
#pragma once

#include "core/sparse_handle/handle.hpp"

namespace orvo::handles {

/// Counts into counts[i] the entries of row i of A, and those of B in columns that A lacks there. Returns whether all
/// these rows are sorted.
template <class T, class I>
ORVO_CORE_API bool count_sum_rows(const block_rows<T, I>& a, const block_rows<T, I>& b, range rows, I* marks,
                                  I* counts);

/// C = alpha A + B on some rows; B's other entries add to the first one of their column. With null marks the rows of A
/// and B must be sorted, and those of C will be.
template <class T, class I>
ORVO_CORE_API void fill_sum_rows(T alpha, const block_rows<T, I>& a, const block_rows<T, I>& b, range rows, I* marks,
                                 const new_rows<T, I>& c);

/// Counts into counts[i] the columns of row i of A B.
template <class T, class I>
ORVO_CORE_API void count_product_rows(const block_rows<T, I>& a, const block_rows<T, I>& b, range rows, I* marks,
                                      I* counts);

/// C = A B on some rows, whose columns stand in the order in which they are first met
template <class T, class I>
ORVO_CORE_API void fill_product_rows(const block_rows<T, I>& a, const block_rows<T, I>& b, range rows, I* marks,
                                     const new_rows<T, I>& c);

/// C = A B on some rows of a dense C
template <class T, class I>
ORVO_CORE_API void dense_product_rows(const block_rows<T, I>& a, const block_rows<T, I>& b, range rows, dense<T> c);

}  // namespace orvo::handles
