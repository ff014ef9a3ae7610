// Compiled for processors with AVX-512, whatever the rest of the library is compiled for
#include "core/blas/gemm/kernel/tile.hpp"

#define DEFINE(p, T)                                          \
  template <>                                                 \
  const orvo::gemm_kernel<T>* orvo::gemm_kernel_avx512<T>() { \
    return &gemm_kernels::set<T, 64>::value;                  \
  }
ORVO_FOR_EACH_PRECISION(DEFINE)
