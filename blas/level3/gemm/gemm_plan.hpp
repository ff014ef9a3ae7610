// How many threads a matrix product deserves: a function of the sizes and of the processor, without a look at the
// matrices.
#pragma once

#include "core/blas/records.hpp"

struct gemm_shape {
  int64_t m, n, k;    // k 0: C is only scaled
  bool thin = false;  // so that packing wouldn't pay; counts on processor codes without rules of their own
};

/// At most `budget` threads, at least 1
template <class T>
int64_t gemm_num_threads(int32_t cpu_code, int64_t budget, const gemm_shape& shape);
