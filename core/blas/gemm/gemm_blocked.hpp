// The sequential matrix product on packed blocks
#pragma once

#include "core/blas/gemm/kernel/kernel.hpp"

namespace orvo {

/// C = alpha op(A) op(B) + beta C, or one triangle of it, for sound arguments. False, and nothing done, where OpenBLAS is
/// as fast: for small sizes, and on processors without a kernel of ours.
template <class T>
bool gemm_blocked(gemm_part part, char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a,
                  int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc);

}  // namespace orvo
