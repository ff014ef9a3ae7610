// An operand of a matrix product that is kept for many products: alpha op(X) behind a header, in one of two forms. The
// header tells which, so a packed operand serves every product of the same sizes, whatever the settings are by then.
//
//   plain    one matrix, with a leading dimension that suits the caches: what the older generation packs, and what
//            serves processors without a kernel of ours
//   panels   one for each stretch of block_k of the depth, in strips as the kernel multiplies them
#pragma once

#include "core/types.hpp"

enum class orvo_blas_pack_form : int64_t { plain = 0, panels = 1 };

/// What an operand in the plain form begins with
struct orvo_blas_pack_header {
  int64_t offset = 0;  // from here to the matrix, in elements
  int64_t reserved[3] = {};
  int64_t lda = 0;  // its leading dimension as a packed A
  int64_t reserved2 = 0;
  int64_t ldb = 0;  // and as a packed B
  int64_t reserved3 = 0;
  double alpha = 1;  // a factor of every product: 0 if alpha was, so that no product reads its operands; otherwise 1
  int64_t reserved4[3] = {};
  orvo_blas_pack_form form = orvo_blas_pack_form::plain;
  int64_t reserved5[3] = {};
};

/// How a product with a packed operand is cut: C and the depth into tiles, one a task, and a tile into blocks, one a
/// call of the kernel. Tiles begin with a strip and a panel.
struct orvo_blas_pack_tiling {
  int64_t block_m, block_n, block_k;
  int64_t tile_m, tile_n, tile_k;
  constexpr bool operator==(const orvo_blas_pack_tiling&) const = default;
};

/// What an operand in panels begins with. The tiling is that for the budget of the time when it was packed; a product
/// is cut for the threads that it gets, and only block_k binds it. Panel g lies g block_k padded_extent elements behind
/// it.
struct orvo_blas_panels_header {
  orvo_blas_pack_tiling tiling;
  int64_t padded_extent;  // the rows of op(A) or the columns of op(B), rounded up to whole strips
  int64_t strip;          // rows or columns of one, which tells the kernel
  double alpha;           // a factor of every product; the panels have op(X) itself
  int64_t reserved[2] = {};
  int64_t operand;  // 0: A, 1: B
  orvo_blas_pack_form form = orvo_blas_pack_form::panels;
  int64_t reserved2[3] = {};
};
static_assert(sizeof(orvo_blas_pack_header) == 128 && sizeof(orvo_blas_panels_header) == 128);
static_assert(offsetof(orvo_blas_panels_header, operand) == 88 &&
              offsetof(orvo_blas_panels_header, form) == offsetof(orvo_blas_pack_header, form));

/// A leading dimension of an odd number of cache lines: columns begin on lines, and never a power of two apart, which
/// would send them all to the same few places of the caches.
template <class T>
constexpr int64_t orvo_blas_padded_ld(int64_t rows) {
  constexpr int64_t line = 64 / sizeof(T);
  return (orvo::ceil_div(rows, line) | 1) * line;
}

/// Packs alpha op(X) in the plain form, op(X) being the m x k matrix A or the k x n matrix B by `identifier`.
template <class T>
ORVO_CORE_API void orvo_blas_xgemm_pack(char identifier, char trans, int64_t m, int64_t n, int64_t k, T alpha,
                                        const T* x, int64_t ldx, T* packed);
