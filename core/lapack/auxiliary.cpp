/*
 * Interchanges rows, and copies or fills trapezoids, in matrices stored by columns. The
 * interchanges go through the whole pivot list for two neighbouring columns at a time, then once
 * more for an odd last column. The copy and the fill go column by column and take their row range
 * from trapezoid_rows.
 */
#include "core/lapack/auxiliary.hpp"

using namespace orvo;

namespace {

/// The interchanges in `width` neighbouring columns. The rows that are met in the next ones come near meanwhile.
template <int width, class T>
void interchange(T* a, int64_t lda, int64_t k1, int64_t k2, const int64_t* ipiv, int64_t incx) {
  const int64_t step = incx > 0 ? 1 : -1;
  int64_t i = incx > 0 ? k1 : k2;
  // Backwards with incx = -2, k1 = 2 and k2 = 4, the rows 4, 3, 2 read the positions 7, 5, 3 of
  // ipiv.
  int64_t position = pivot_position(i, k1, incx);
  for (int64_t left = k2 - k1 + 1; left > 0; --left) {
    const int64_t partner = ipiv[position - 1];
    // At the last columns these addresses lie past the matrix, which a prefetch bears without a
    // fault.
    for (int c = width; c < 2 * width; ++c) __builtin_prefetch(a + partner - 1 + c * lda, 1);
    if (partner != i)
      for (int c = 0; c < width; ++c) std::swap(a[i - 1 + c * lda], a[partner - 1 + c * lda]);
    i += step;
    position += incx;
  }
}

}  // namespace

template <class T>
void orvo_lapack_xlaswp(int64_t n, T* a, int64_t lda, int64_t k1, int64_t k2, const int64_t* ipiv, int64_t incx) {
  constexpr int width = 2;
  if (incx == 0) return;
  int64_t j = 0;
  for (; j + width <= n; j += width) interchange<width>(a + j * lda, lda, k1, k2, ipiv, incx);
  for (; j < n; ++j) interchange<1>(a + j * lda, lda, k1, k2, ipiv, incx);
}

template <class T>
void orvo_lapack_xlacpy(char uplo, int64_t m, int64_t n, const T* a, int64_t lda, T* b, int64_t ldb) {
  for (int64_t j = 0; j < n; ++j) {
    const range rows = trapezoid_rows(uplo, m, j, true);
    for (int64_t i = rows.first; i < rows.last; ++i) b[i + j * ldb] = a[i + j * lda];
  }
}

template <class T>
void orvo_lapack_xlaset(char uplo, int64_t m, int64_t n, T alpha, T beta, T* a, int64_t lda) {
  for (int64_t j = 0; j < n; ++j) {
    // The strict trapezoid leaves the diagonal to beta. For other letters alpha covers the
    // diagonal too, so beta has to be written after the fill.
    const range rows = trapezoid_rows(uplo, m, j, false);
    std::fill_n(a + rows.first + j * lda, rows.size(), alpha);
    // If n > m, the columns from m on have no diagonal element.
    if (j < m) a[j + j * lda] = beta;
  }
}

#define INSTANTIATE(p, T)                                                                            \
  template void orvo_lapack_xlaswp(int64_t, T*, int64_t, int64_t, int64_t, const int64_t*, int64_t); \
  template void orvo_lapack_xlacpy(char, int64_t, int64_t, const T*, int64_t, T*, int64_t);          \
  template void orvo_lapack_xlaset(char, int64_t, int64_t, T, T, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
