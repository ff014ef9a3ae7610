// Which arguments the products refuse, by position in the published argument lists (0: none).
//
// A thread's part of a refused call can look sound (a leading dimension below the row count), or every thread complains
// about its own. So such a call is never divided: the sequential kernel gets it whole, reports it once and touches
// nothing.
#pragma once

#include <algorithm>

#include "core/types.hpp"

namespace orvo {

constexpr bool is_short(int64_t ld, int64_t rows) { return ld < std::max<int64_t>(1, rows); }

constexpr int64_t refused_by_gemm(char transa, char transb, int64_t m, int64_t n, int64_t k, int64_t lda, int64_t ldb,
                                  int64_t ldc) {
  if (!is_trans(transa)) return 1;
  if (!is_trans(transb)) return 2;
  if (m < 0) return 3;
  if (n < 0) return 4;
  if (k < 0) return 5;
  if (is_short(lda, upper(transa) == 'N' ? m : k)) return 8;
  if (is_short(ldb, upper(transb) == 'N' ? k : n)) return 10;
  return is_short(ldc, m) ? 13 : 0;
}

constexpr int64_t refused_by_gemmt(char uplo, char transa, char transb, int64_t n, int64_t k, int64_t lda, int64_t ldb,
                                   int64_t ldc) {
  if (!is_uplo(uplo)) return 1;
  const int64_t position = refused_by_gemm(transa, transb, n, n, k, lda, ldb, ldc);
  return position == 1 || position == 2 ? position + 1 : position;  // its letters follow uplo
}

constexpr int64_t refused_by_ptrmm(char side, char uplo, char transa, char diag, int64_t m, int64_t ldb) {
  if (upper(side) != 'L' && upper(side) != 'R') return 1;
  if (!is_uplo(uplo)) return 2;
  if (!is_trans(transa)) return 3;
  if (upper(diag) != 'U' && upper(diag) != 'N') return 4;
  return is_short(ldb, m) ? 10 : 0;
}

/// Also by the solve
constexpr int64_t refused_by_trmm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, int64_t lda,
                                  int64_t ldb) {
  const int64_t position = refused_by_ptrmm(side, uplo, transa, diag, m, ldb);
  if (position != 0) return position == 10 ? 11 : position;  // lda comes in between
  return is_short(lda, upper(side) == 'L' ? m : n) ? 9 : 0;
}

constexpr int64_t refused_by_symm(char side, char uplo, int64_t m, int64_t n, int64_t lda, int64_t ldb, int64_t ldc) {
  const bool left = upper(side) == 'L';
  if (!left && upper(side) != 'R') return 1;
  if (!is_uplo(uplo)) return 2;
  if (is_short(lda, left ? m : n)) return 7;
  if (is_short(ldb, m)) return 9;
  return is_short(ldc, m) ? 12 : 0;
}

}  // namespace orvo
