// B = alpha op(A) B or alpha B op(A), A triangular
#include "blas/level3/level3.hpp"
#include "blas/level3/one_sided/triangular.hpp"
#include "blas/level3/other_cores/drivers_v1.hpp"
#include "core/blas/level3.hpp"
#include "orvo/blas.h"

/// Block after block along the diagonal, in the order in which every block of B has been handed on before it changes
template <class T>
static void omp_driver_iterative(const triangular_call<T>& call) {
  // The walk runs against the direction in which blocks contribute. For three blocks and forward
  // true it takes 2, 1, 0: block 2 is multiplied, block 1 is added to 2 and then multiplied, and
  // block 0 is added to 1 and 2 before its own turn.
  call.walk(!call.forward, [&](orvo::range r) {
    // This reads the old B(r), so it must come before the leaf overwrites that block. The blocks
    // it adds to already hold their own products, hence the factor 1 for them.
    call.update(orvo_blas_gemm<T>, call.reached_from(r), r, call.params.alpha, T(1));
    omp_driver_v2_leaf(call.diagonal_block(r));
  });
}

template <class T>
static void omp_driver_recursive(const triangular_call<T>& call) {
  if (!call.worth_halving()) return omp_driver_v2_leaf(call);
  const auto [from, to] = call.halves();
  // The receiving half goes first, because its own product replaces what it held; the update then
  // adds to that. The contributing half must stay unchanged until the update has read it, so it
  // comes last. Each half decides anew whether to be halved again.
  omp_driver_recursive(call.diagonal_block(to));
  call.update(orvo_blas_gemm<T>, to, from, call.params.alpha, T(1));
  omp_driver_recursive(call.diagonal_block(from));
}

// The entries are matched by position: the iterative driver stands before the recursive one, and
// both have the same type, so a swap would still compile.
template <class T>
static constexpr triangular_operation<T> trmm{blas_op::trmm, orvo_blas_xtrmm, orvo_blas_trmm_omp_driver_v1,
                                              omp_driver_iterative, omp_driver_recursive};

template <class T>
void orvo_blas_trmm_host(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha, const T* a,
                         int64_t lda, T* b, int64_t ldb) {
  triangular_host(trmm<T>, side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
}

template <class T>
void orvo_blas_trmm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha, const T* a,
                    int64_t lda, T* b, int64_t ldb) {
  triangular_entry(trmm<T>, side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
}

// Besides the two templates, this defines a function for each precision that takes its scalars by
// address and reads them without a test for null.
#define EXPORT(p, T)                                                                                                   \
  template void orvo_blas_trmm_host(char, char, char, char, int64_t, int64_t, T, const T*, int64_t, T*, int64_t);      \
  template void orvo_blas_trmm(char, char, char, char, int64_t, int64_t, T, const T*, int64_t, T*, int64_t);           \
  void orvo_blas_##p##trmm(const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m, \
                           const int64_t* n, const T* alpha, const T* a, const int64_t* lda, T* b,                     \
                           const int64_t* ldb) {                                                                       \
    orvo_blas_trmm(*side, *uplo, *transa, *diag, *m, *n, *alpha, a, *lda, b, *ldb);                                    \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
