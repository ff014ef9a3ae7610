// Packed triangular storage, and copies between it and full storage.
#pragma once

#include <type_traits>

#include "core/range.hpp"
#include "core/types.hpp"

namespace orvo {

/// One triangle of a matrix of order n, column after column without gaps. Rows and columns count from 0:
///
///     upper  0 1 3      lower  0
///              2 4             1 3
///                5             2 4 5
template <class T>
struct packed_matrix {
  bool upper;
  int64_t n;
  T* ap;

  /// The rows of column j that are stored
  range rows(int64_t j) const { return upper ? range{0, j + 1} : range{j, n}; }
  T& operator()(int64_t i, int64_t j) const { return ap[i + (upper ? j * (j + 1) / 2 : j * (2 * n - j - 1) / 2)]; }
  operator packed_matrix<const T>() const { return {upper, n, ap}; }
};

}  // namespace orvo

// The two copy a block of the packed matrix from or to `a`, whose first element stands for (rows.first, columns.first).
// The block may reach beyond the triangle: there nothing is read or written, in either array.

template <class T>
ORVO_CORE_API void orvo_lapack_pppack(orvo::packed_matrix<T> to, orvo::range rows, orvo::range columns, const T* a,
                                      int64_t lda);
template <class T>
ORVO_CORE_API void orvo_lapack_ppunpack(orvo::packed_matrix<const std::type_identity_t<T>> from, orvo::range rows,
                                        orvo::range columns, T* a, int64_t lda);
