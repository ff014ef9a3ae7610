// A block of op(B) is packed, and then block after block of op(A), which goes past all of it:
//
//   C(i, j) += A(i, l) B(l, j)      B(l, j) in the third cache, A(i, l) in the second, a strip of B in the first
#include "core/blas/gemm/gemm_blocked.hpp"

#include <algorithm>
#include <limits>

#include "core/blas/gemm/gemmger.hpp"
#include "core/blas/gemm/kernel/kernel.hpp"
#include "core/range.hpp"

extern "C" {  // OpenBLAS's work buffers, which each thread keeps (core/blas/openblas_buffers.cpp)
void* blas_memory_alloc(int position);
void blas_memory_free(void* buffer);
}

namespace orvo {

/// From how many multiply-adds on the kernel wins over OpenBLAS's. That has kernels for small real matrices with
/// AVX-512, and with AVX2 it is as good as ours but for `double`.
template <class T>
static double least_work(const gemm_kernel<T>& kernel, gemm_part part) {
  constexpr double never = std::numeric_limits<double>::infinity();
  constexpr char letter = scalar_traits<T>::letter;
  if (kernel.register_bytes < 64) return letter == 'd' ? 3e4 : never;
  if (part != gemm_part::all) return 3e4;
  return letter == 'c' ? 3e4 : letter == 'z' ? 4e3 : 1e6;
}

/// The rows of column j that belong to the part
static range rows_in(gemm_part part, int64_t m, int64_t j) {
  if (part == gemm_part::lower) return {std::min(j, m), m};
  return {0, part == gemm_part::upper ? std::min(j + 1, m) : m};
}

template <class T>
bool gemm_blocked(gemm_part part, char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a,
                  int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  if (std::min({m, n, k}) < 8 || alpha == T(0)) return false;
  const gemm_kernel<T>* const kernel = choose_gemm_kernel<T>();
  const double work = static_cast<double>(m) * n * k / (part == gemm_part::all ? 1 : 2);
  if (!kernel || m < kernel->rows || work < least_work(*kernel, part)) return false;

  const bool a_plain = upper(transa) == 'N', b_plain = upper(transb) == 'N';
  const gemm_blocks sizes = choose_gemm_blocks(*kernel, m, n, k);
  if (beta != T(0) && beta != T(1))
    for (int64_t j = 0; j < n; ++j) {
      const range rows = rows_in(part, m, j);
      orvo_blas_gemm_mscale(rows.size(), 1, beta, c + rows.first + j * ldc, ldc);
    }

  T* const packed_b = static_cast<T*>(blas_memory_alloc(0));
  T* const packed_a = packed_b + sizes.depth * sizes.columns;
  in_blocks({0, n}, sizes.columns, [&](range columns) {
    in_blocks({0, k}, sizes.depth, [&](range depth) {
      const T* const b_block = b + (b_plain ? depth.first + columns.first * ldb : columns.first + depth.first * ldb);
      kernel->pack_b({b_block, ldb, b_plain, upper(transb) == 'C'}, columns.size(), depth.size(), packed_b);
      in_blocks({0, m}, sizes.rows, [&](range rows) {
        if (part == gemm_part::lower ? rows.last <= columns.first
                                     : part == gemm_part::upper && columns.last <= rows.first)
          return;
        const T* const a_block = a + (a_plain ? rows.first + depth.first * lda : depth.first + rows.first * lda);
        kernel->pack_a({a_block, lda, !a_plain, upper(transa) == 'C'}, rows.size(), depth.size(), packed_a);
        kernel->multiply(rows.size(), columns.size(), depth.size(), alpha, packed_a, packed_b,
                         {.c = c + rows.first + columns.first * ldc,
                          .ld = ldc,
                          .add = beta != T(0) || depth.first > 0,
                          .part = part,
                          .diagonal = rows.first - columns.first});
      });
    });
  });
  blas_memory_free(packed_b);
  return true;
}

#define INSTANTIATE(p, T)                                                                                      \
  template bool gemm_blocked(gemm_part, char, char, int64_t, int64_t, int64_t, T, const T*, int64_t, const T*, \
                             int64_t, T, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

}  // namespace orvo
