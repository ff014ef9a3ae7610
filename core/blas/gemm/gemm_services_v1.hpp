// What the core tells the older generation of the matrix product about its kernels, and the kernels that read packed
// blocks: plain matrices, depth first. A block of op(A) lies there as depth x rows and has been multiplied by alpha, a
// block of op(B) as depth x columns; the leading dimension is the depth.
#pragma once

#include "core/types.hpp"

/// Sizes that suit the kernels: the blocks of a packed operand, and the granules of a thread's part
struct orvo_blas_gemm_kernel_desc {
  int64_t row_block = 0, column_block = 0, depth_block = 0;
  int64_t row_granule = 1, column_granule = 1;
  constexpr bool operator==(const orvo_blas_gemm_kernel_desc&) const = default;
};

/// 1: threads may pack their operands. Any other answer: they only divide C and call orvo_blas_xgemm.
template <class T>
ORVO_CORE_API int32_t orvo_blas_gemm_api_support();
template <class T>
ORVO_CORE_API orvo_blas_gemm_kernel_desc orvo_blas_gemm_get_optimal_kernel();

enum orvo_blas_gemm_packed : int32_t { packed_none = 0, packed_a = 1, packed_b = 2, packed_both = 3 };

/// Elements that a packed block of one operand takes, at the largest. Such blocks may follow each other in memory.
template <class T>
ORVO_CORE_API int64_t orvo_blas_gemm_get_bufs_size(orvo_blas_gemm_packed operand,
                                                   const orvo_blas_gemm_kernel_desc& desc);
/// `a` is the first element of a rows x depth block of op(A).
template <class T>
ORVO_CORE_API void orvo_blas_gemm_copy_a(char transa, int64_t rows, int64_t depth, T alpha, const T* a, int64_t lda,
                                         T* packed);
/// `b` is the first element of a depth x columns block of op(B).
template <class T>
ORVO_CORE_API void orvo_blas_gemm_copy_b(char transb, int64_t depth, int64_t columns, const T* b, int64_t ldb,
                                         T* packed);
/// orvo_blas_xgemm with packed blocks in place of some operands. Their letter and leading dimension don't count, nor
/// does alpha with a packed A.
template <class T>
ORVO_CORE_API void orvo_blas_xgemm_par(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a,
                                       int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc,
                                       orvo_blas_gemm_packed packed);
