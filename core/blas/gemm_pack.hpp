// An operand of a matrix product that is kept for many products: alpha op(X) as a plain matrix, laid out so that the
// kernels read it best, behind a header. It depends on no setting, so it serves every product of the same sizes.
#pragma once

#include "core/types.hpp"

/// What a packed operand begins with
struct orvo_blas_pack_header {
  int64_t offset = 0;  // from here to the matrix, in elements
  int64_t reserved[3] = {};
  int64_t lda = 0;  // its leading dimension as a packed A
  int64_t reserved2 = 0;
  int64_t ldb = 0;  // and as a packed B
  int64_t reserved3[9] = {};
};
static_assert(sizeof(orvo_blas_pack_header) == 128);

/// A leading dimension of an odd number of cache lines: columns begin on lines, and never a power of two apart, which
/// would send them all to the same few places of the caches.
template <class T>
constexpr int64_t orvo_blas_padded_ld(int64_t rows) {
  constexpr int64_t line = 64 / sizeof(T);
  return (orvo::ceil_div(rows, line) | 1) * line;
}

/// Packs alpha op(X), op(X) being the m x k matrix A or the k x n matrix B by `identifier`.
template <class T>
ORVO_CORE_API void orvo_blas_xgemm_pack(char identifier, char trans, int64_t m, int64_t n, int64_t k, T alpha,
                                        const T* x, int64_t ldx, T* packed);
