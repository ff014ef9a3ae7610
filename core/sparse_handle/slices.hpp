// The sliced form: a few rows at a time, interleaved and padded to one length, so that their sums run side by side.
#pragma once

#include "core/sparse_handle/records.hpp"

namespace orvo::handles {

/// Gives a CSR handle slices of `height` rows in the place of any it has, and a table of `parts` parts over them.
/// False, and nothing changed, without memory or when the padded entries are more than the index type I counts.
template <class T, class I>
ORVO_CORE_API bool make_slices(handle<I>& a, int64_t height, int64_t parts);

/// y = alpha A x + beta y on some slices of a matrix of `rows` rows
template <class T, class I>
ORVO_CORE_API void multiply_slices(const sliced_matrix<I>& a, int64_t rows, range slices, T alpha, const T* x, T beta,
                                   T* y);

}  // namespace orvo::handles
