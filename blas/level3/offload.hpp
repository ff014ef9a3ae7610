// How the matrix-matrix operations share large calls with coprocessor cards.
#pragma once

#include "core/blas/records.hpp"

/// Whether an operation with a symmetric or triangular A is large enough to be offered to the cards. C, or B where it
/// is overwritten, has m x n elements.
template <class T>
constexpr bool one_sided_wants_cards(blas_op op, bool left, int64_t m, int64_t n) {
  constexpr int64_t unit = orvo::is_complex<T> ? 16 : 1;  // of the triangular operations
  if (op == blas_op::symm) return m >= 512 && n >= 512;
  const int64_t least = op == blas_op::trsm ? 513 : std::is_same_v<T, float> ? 6656 : left ? 5120 : 4096;
  return m >= least && n >= least && m % unit == 0 && n % unit == 0;
}

/// Offers a call to the cards; the operation is named without its precision:   orvo_blas_offload<T>("GEMM")
/// True when the call is finished; otherwise the host computes all of it. No card is driven yet, so the framework
/// declines every call.
template <class T>
bool orvo_blas_offload(const char* operation);
