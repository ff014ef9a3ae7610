/*
 * Copies a rectangular block between full storage and a packed triangle, column by column. The
 * rows asked for are cut down to those that the column stores; these lie without gaps on both
 * sides, so one copy moves them.
 */
#include "core/lapack/cholesky/packed.hpp"

#include <algorithm>

using namespace orvo;

template <class T>
void orvo_lapack_pppack(packed_matrix<T> to, range rows, range columns, const T* a, int64_t lda) {
  for (int64_t j = columns.first; j < columns.last; ++j) {
    const range stored = overlap(rows, to.rows(j));
    if (stored.empty()) continue;
    std::copy_n(a + (stored.first - rows.first) + (j - columns.first) * lda, stored.size(), &to(stored.first, j));
  }
}

// T is deduced from a alone, so a caller can also pass a packed matrix of non-const elements,
// which then converts.
template <class T>
void orvo_lapack_ppunpack(packed_matrix<const std::type_identity_t<T>> from, range rows, range columns, T* a,
                          int64_t lda) {
  for (int64_t j = columns.first; j < columns.last; ++j) {
    const range stored = overlap(rows, from.rows(j));
    if (stored.empty()) continue;
    std::copy_n(&from(stored.first, j), stored.size(), a + (stored.first - rows.first) + (j - columns.first) * lda);
  }
}

#define INSTANTIATE(p, T)                                                              \
  template void orvo_lapack_pppack(packed_matrix<T>, range, range, const T*, int64_t); \
  template void orvo_lapack_ppunpack(packed_matrix<const T>, range, range, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
