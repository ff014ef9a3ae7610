// Products so thin that packing their operands doesn't pay: each thread multiplies a small block straight from where
// the operands are. Real types on AVX2 and many-core processors.
#pragma once

#include "core/blas/records.hpp"

struct gemm_nocopy_grid {
  int64_t rows = 1, cols = 1, depth = 1;          // parts of C and of the depth, one thread each
  int64_t block_m = 0, block_n = 0, block_k = 0;  // the last ones end short; none is empty

  constexpr int64_t parts() const { return rows * cols * depth; }
  constexpr bool operator==(const gemm_nocopy_grid&) const = default;
};

/// Whether a product on `threads` threads is one of them
template <class T>
bool gemm_takes_nocopy(int32_t cpu_code, int64_t threads, const orvo_blas_matrix_desc<T>& a,
                       const orvo_blas_matrix_desc<T>& b, const orvo_blas_matrix_desc<T>& c);

/// At most `threads` parts. Dividing the depth needs memory for partial results; without, `split_depth` is false.
template <class T>
gemm_nocopy_grid gemm_nocopy_plan(int32_t cpu_code, int64_t threads, int64_t m, int64_t n, int64_t k,
                                  bool split_depth = true);
