// The argument blocks of the BLAS kernels. They cross to a card, so their layout is fixed. Leading dimensions are those
// of the card's buffers.
#pragma once

#include <cstddef>

#include "core/types.hpp"

/// "orvo_blas_?gemm_ao_worker", on the buffers A, B, C
template <class T>
struct orvo_blas_ao_gemm_kernel_args {
  char transa_op, transb_op;
  int64_t m, n, k;
  T alpha;
  int64_t lda, ldb;
  T beta;
  int64_t ldc;
};
static_assert(sizeof(orvo_blas_ao_gemm_kernel_args<float>) == 72 &&
              sizeof(orvo_blas_ao_gemm_kernel_args<double>) == 72);
static_assert(sizeof(orvo_blas_ao_gemm_kernel_args<orvo_complex16>) == 88);

/// "orvo_blas_?symm_ao_worker", on the buffers A, B, C; "orvo_blas_?trmm_ao_worker" and "orvo_blas_?trsm_ao_worker", on
/// A, B
template <class T>
struct orvo_blas_ao_kernel_args {
  char side, transa, uplo, diag;
  int64_t m, n, reserved = 0;
  T alpha, beta;
  int64_t lda, ldb, ldc, reserved2 = 0;
};
static_assert(sizeof(orvo_blas_ao_kernel_args<float>) == 72 && sizeof(orvo_blas_ao_kernel_args<double>) == 80);
static_assert(sizeof(orvo_blas_ao_kernel_args<orvo_complex16>) == 96);
