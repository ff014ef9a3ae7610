// Whole Bunch-Kaufman factorizations from the panels, for tests and benchmarks.
#pragma once

#include "core/types.hpp"

namespace orvo::test {

/// panel(first, order, &kb, ipiv, &info) factors a panel of the block that begins in row and column `first`. Returns
/// info.
template <class Panel>
int64_t by_panels(char uplo, int64_t n, int64_t* ipiv, Panel&& panel) {
  int64_t first_zero = 0;
  for (int64_t left = n, kb, info; left > 0; left -= kb) {
    const int64_t first = upper(uplo) == 'U' ? 0 : n - left;
    panel(first, left, &kb, ipiv + first, &info);
    if (first_zero == 0 && info > 0) first_zero = first + info;
    for (int64_t j = first; j < first + kb && first > 0; ++j) ipiv[j] += ipiv[j] > 0 ? first : -first;
  }
  return first_zero;
}

/// sytrf over lasyf, or hetrf over lahef
template <class T, class Routine>
int64_t sytrf_over(Routine* lasyf, char uplo, int64_t n, int64_t nb, T* a, int64_t lda, int64_t* ipiv, T* w) {
  return by_panels(uplo, n, ipiv, [&](int64_t first, int64_t order, int64_t* kb, int64_t* pivots, int64_t* info) {
    lasyf(&uplo, &order, &nb, kb, a + first * (lda + 1), &lda, pivots, w, &n, info);
  });
}

/// The columns of w that laspf and lahpf want
template <class Routine>
int64_t packed_panel_columns(Routine* laspf, int64_t nb) {
  int64_t threads;
  laspf("T", nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &threads);
  return nb * (threads + 2);
}

/// sptrf over laspf, or hptrf over lahpf
template <class T, class Routine>
int64_t sptrf_over(Routine* laspf, char uplo, int64_t n, int64_t nb, T* ap, int64_t* ipiv, T* w) {
  return by_panels(uplo, n, ipiv, [&](int64_t first, int64_t order, int64_t* kb, int64_t* pivots, int64_t* info) {
    laspf(&uplo, &order, &nb, kb, ap + first * (2 * n - first + 1) / 2, pivots, w, &n, info);
  });
}

}  // namespace orvo::test
