// Sequential row interchanges, copies and norms, with the arguments of the published routines, scalars by value.
#pragma once

#include "core/lapack/basics.hpp"

namespace orvo {

/// Where laswp finds the partner of row i (all from 1). Backwards the positions count from row 1, not from k1.
constexpr int64_t pivot_position(int64_t i, int64_t k1, int64_t incx) {
  return incx > 0 ? k1 + (i - k1) * incx : 1 + (1 - i) * incx;
}

/// The rows of column j in the upper ('U') or lower ('L') trapezoid of m rows; all of them for any other letter
constexpr range trapezoid_rows(char uplo, int64_t m, int64_t j, bool with_diagonal) {
  if (upper(uplo) == 'U') return {0, std::min(with_diagonal ? j + 1 : j, m)};
  if (upper(uplo) == 'L') return {std::min(with_diagonal ? j : j + 1, m), m};
  return {0, m};
}

}  // namespace orvo

/// Exchanges row i with the row that ipiv names for it, for i = k1 .. k2, or backwards if incx < 0. Checks nothing.
template <class T>
ORVO_CORE_API void orvo_lapack_xlaswp(int64_t n, T* a, int64_t lda, int64_t k1, int64_t k2, const int64_t* ipiv,
                                      int64_t incx);
/// B = A in a trapezoid or everywhere, element by element in the order of storage
template <class T>
ORVO_CORE_API void orvo_lapack_xlacpy(char uplo, int64_t m, int64_t n, const T* a, int64_t lda, T* b, int64_t ldb);
/// alpha in a strict trapezoid or everywhere, beta on the diagonal
template <class T>
ORVO_CORE_API void orvo_lapack_xlaset(char uplo, int64_t m, int64_t n, T alpha, T beta, T* a, int64_t lda);
