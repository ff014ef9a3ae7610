// The sequential LU factorizations. They check no argument, and return the first zero pivot, counted from 1, or 0.
// Pivots count from 1 too.
#pragma once

#include "core/lapack/auxiliary.hpp"
#include "core/lapack/blocks.hpp"

namespace orvo {

struct lu_result {
  int64_t zero_pivot = 0;
  bool stopped = false;  // the progress function asked for it

  /// Takes in the result of a later block that begins at column `offset`.
  void append(const lu_result& later, int64_t offset) {
    if (zero_pivot == 0 && later.zero_pivot != 0) zero_pivot = offset + later.zero_pivot;
    stopped = stopped || later.stopped;
  }
};

/// Pivots of a block that begins at row `columns.first` become those of the whole matrix.
inline void make_pivots_global(int64_t* ipiv, range columns) {
  for (int64_t i = columns.first; i < columns.last; ++i) ipiv[i] += columns.first;
}

/// The interchanges of the factored columns `source` in the columns `targets`; none if ipiv is null
template <class T>
void interchange_rows(matrix_view<T> a, const int64_t* ipiv, range source, range targets) {
  if (ipiv) orvo_lapack_xlaswp(targets.size(), a.at(0, targets.first), a.ld, source.first + 1, source.last, ipiv, 1);
}

/// The interchanges, and U(source, targets) = L(source, source)^-1 A(source, targets)
template <class T>
void solve_rows_of_u(matrix_view<T> a, const int64_t* ipiv, range source, range targets) {
  interchange_rows(a, ipiv, source, targets);
  solve_unit_lower<T>(a.block(source, source), a.block(source, targets));
}

/// A(rows, targets) -= L(rows, source) U(source, targets)
template <class T>
void update_trailing(matrix_view<T> a, range rows, range source, range targets) {
  subtract_product<T>(a.block(rows, source), a.block(source, targets), a.block(rows, targets));
}

}  // namespace orvo

/// A = P L U, of any size: also the kernel for small matrices and in place of an unblocked one
template <class T>
ORVO_CORE_API int64_t orvo_lapack_xgetrf(int64_t m, int64_t n, T* a, int64_t lda, int64_t* ipiv);
/// The same for a block of a matrix, whose first column is `offset`, with a report of progress
template <class T>
ORVO_CORE_API orvo::lu_result orvo_lapack_getrf_local(orvo::matrix_view<T> a, int64_t* ipiv, int64_t thread,
                                                      int64_t offset);
/// Eliminates nfact columns without interchanges and leaves the Schur complement in the rest.
template <class T>
ORVO_CORE_API int64_t orvo_lapack_xgetrfnpi(int64_t m, int64_t n, int64_t nfact, T* a, int64_t lda);

/// The band LU, column by column and in blocks
template <class T>
ORVO_CORE_API int64_t orvo_lapack_gbtf2(int64_t m, int64_t n, int64_t kl, int64_t ku, T* ab, int64_t ldab,
                                        int64_t* ipiv);
template <class T>
ORVO_CORE_API int64_t orvo_lapack_xgbtrf(int64_t m, int64_t n, int64_t kl, int64_t ku, T* ab, int64_t ldab,
                                         int64_t* ipiv);
