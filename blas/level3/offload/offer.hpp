// How the matrix-matrix operations share large calls with coprocessor cards. Each card gets a band of the result and
// one thread that drives it; the other threads divide the rest. What a card doesn't deliver, its thread computes.
//
//   columns of the result   | card 1 | card 2 | thread 2 | thread 3 | ... |
//
// The entry of an operation asks its gate, makes the offer, and otherwise goes on to its host driver.
#pragma once

#include "blas/level3/gemm/gemm_call.hpp"
#include "core/blas/records.hpp"

/// symm, trmm or trsm. The right-hand sides are the columns of the result when A stands on the left, else its rows.
template <class T>
struct orvo_blas_ao_problem {
  blas_op op;
  char side, uplo, transa, diag;
  int64_t m, n;  // of the result
  T alpha;
  const T* a;
  int64_t lda;
  const T* b;  // of symm; the triangular operations have only the result, which they work on in place
  int64_t ldb;
  T beta;
  T* result;
  int64_t ld_result;

  bool left() const { return orvo::upper(side) == 'L'; }
  int64_t order() const { return left() ? m : n; }
  int64_t right_hand_sides() const { return left() ? n : m; }
};

/// Whether an operation with a symmetric or triangular A is large enough to be offered to the cards
template <class T>
constexpr bool one_sided_wants_cards(blas_op op, bool left, int64_t m, int64_t n) {
  constexpr int64_t unit = orvo::is_complex<T> ? 16 : 1;  // of the triangular operations
  if (op == blas_op::symm) return m >= 512 && n >= 512;
  int64_t least = 513;
  if (op == blas_op::trmm) least = std::is_same_v<T, float> ? 6656 : left ? 5120 : 4096;
  return m >= least && n >= least && m % unit == 0 && n % unit == 0;
}

/// These offer a call with sound arguments to the cards. True: nothing is left to do. False: nothing was done, and the
/// host driver computes all of it.
template <class T>
bool offer_to_cards(const gemm_call<T>& call);
template <class T>
bool offer_to_cards(const orvo_blas_ao_problem<T>& problem);
