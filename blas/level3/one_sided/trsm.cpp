// Solves op(A) X = alpha B or X op(A) = alpha B, A triangular. X overwrites B.
#include "blas/level3/level3.hpp"
#include "blas/level3/one_sided/triangular.hpp"
#include "blas/level3/other_cores/drivers_v1.hpp"
#include "core/blas/level3.hpp"
#include "orvo/blas.h"

/// B(rest) = alpha B(rest) - op(A)(rest, r) X(r), after which alpha has been applied to all of B
template <class T>
static void subtract(triangular_call<T>& call, orvo::range rest, orvo::range r) {
  if (rest.empty()) return;
  // X(r) already contains alpha, so its factor is plain -1, while the untouched B(rest) still
  // needs alpha. With alpha 2 and three blocks, the first update leaves 2 B - A X(0) in blocks 1
  // and 2; from then on alpha is 1, and nothing is scaled twice.
  call.update(orvo_blas_gemm<T>, rest, r, T(-1), call.params.alpha);
  call.params.alpha = T(1);
}

/// Substitution by blocks along the diagonal
template <class T>
static void omp_driver_iterative(const triangular_call<T>& whole) {
  // A copy, because subtract changes alpha and the caller's record is constant.
  triangular_call<T> call = whole;
  // Blocks are walked in the direction in which they contribute, opposite to the multiply: a block
  // is solved once all before it in the walk have been subtracted. The lambda refers to the copy
  // itself, so each diagonal block gets the alpha that the last update left.
  call.walk(call.forward, [&](orvo::range r) {
    omp_driver_v2_leaf(call.diagonal_block(r));
    subtract(call, call.reached_from(r), r);
  });
}

template <class T>
static void omp_driver_recursive(const triangular_call<T>& whole) {
  if (!whole.worth_halving()) return omp_driver_v2_leaf(whole);
  triangular_call<T> call = whole;
  const auto [from, to] = call.halves();
  // The solved half must be complete before the update reads it. The inner call changes alpha only
  // in its own copy, so subtract still finds the original alpha here for the other half.
  omp_driver_recursive(call.diagonal_block(from));
  subtract(call, to, from);
  omp_driver_recursive(call.diagonal_block(to));
}

template <class T>
void orvo_blas_trsm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha, const T* a,
                    int64_t lda, T* b, int64_t ldb) {
  triangular_entry<T>(
      {blas_op::trsm, orvo_blas_xtrsm, orvo_blas_trsm_omp_driver_v1, omp_driver_iterative, omp_driver_recursive}, side,
      uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
}

#define EXPORT(p, T)                                                                                                   \
  template void orvo_blas_trsm(char, char, char, char, int64_t, int64_t, T, const T*, int64_t, T*, int64_t);           \
  void orvo_blas_##p##trsm(const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m, \
                           const int64_t* n, const T* alpha, const T* a, const int64_t* lda, T* b,                     \
                           const int64_t* ldb) {                                                                       \
    orvo_blas_trsm(*side, *uplo, *transa, *diag, *m, *n, *alpha, a, *lda, b, *ldb);                                    \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
