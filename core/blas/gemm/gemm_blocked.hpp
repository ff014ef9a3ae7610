// The sequential matrix product on packed blocks
#pragma once

#include <optional>

#include "core/blas/gemm/kernel/kernel.hpp"
#include "core/range.hpp"

namespace orvo {

/// The rows of column j that belong to this part of a matrix with m rows
constexpr range rows_in(gemm_part part, int64_t m, int64_t j) {
  if (part == gemm_part::lower) return {std::min(j, m), m};
  return {0, part == gemm_part::upper ? std::min(j + 1, m) : m};
}

/// op(X) as it lies in memory, or packed before: then it is a panel for each block of the depth, and each panel has all
/// strips of the operand. Of a symmetric or Hermitian X only one triangle may be stored.
template <class T>
struct gemm_operand {
  gemm_source<T> source{};
  const T* panels = nullptr;
  int64_t padded_extent = 0;  // rows of op(A) or columns of op(B) in a panel, with those that fill the last strip
  gemm_part stored = gemm_part::all;  // in terms of the source, lower has l <= e
  bool hermitian = false;

  const T* panel_at(range depth, int64_t first) const {
    return panels + depth.first * padded_extent + first * depth.size();
  }
};

/// Packs all of op(X) in the order of gemm_operand, a panel for each `panel_depth` of the depth k. `pack` is the
/// kernel's pack_a or pack_b, `extent` the rows of op(A) or the columns of op(B), and `padded_extent` fills the last
/// strip.
template <class T>
void pack_in_panels(void (*pack)(const gemm_source<T>&, int64_t, int64_t, T*), const gemm_source<T>& source,
                    int64_t extent, int64_t padded_extent, int64_t k, int64_t panel_depth, T* panels) {
  in_blocks({0, k}, panel_depth, [&](range depth) {
    pack(source.from(0, depth.first), extent, depth.size(), panels + depth.first * padded_extent);
  });
}

/// alpha op(A) op(B), block after block
template <class T>
struct gemm_in_blocks {
  const gemm_kernel<T>& kernel;
  gemm_blocks sizes;
  gemm_operand<T> a, b;
  T alpha;

  /// Computes a part of C = alpha op(A) op(B) + beta C, of which c is the first element, from a part of the depth. In a
  /// packed operand the parts must begin with a strip and a panel.
  ORVO_CORE_API void multiply(range rows, range columns, range depth, T beta, T* c, int64_t ldc,
                              gemm_part part = gemm_part::all) const;

  int64_t panels_of_b(int64_t n, int64_t k) const { return round_up(n, kernel.columns) * k; }
  /// Packs all of op(B) into so many elements, for products that share it.
  void pack_b(int64_t n, int64_t k, T* panels) {
    b.panels = panels;
    b.padded_extent = round_up(n, kernel.columns);
    pack_in_panels(kernel.pack_b, b.source, n, b.padded_extent, k, sizes.depth, panels);
  }
};

/// The blocks of both operands that a thread has packed last. A block that the next product needs too isn't packed
/// again.
template <class T>
class packed_blocks {
 public:
  /// For blocks as wide and as deep as the product's own sizes have them
  ORVO_CORE_API explicit packed_blocks(const gemm_in_blocks<T>& product);
  ORVO_CORE_API ~packed_blocks();
  packed_blocks(const packed_blocks&) = delete;

  /// Adds alpha op(A)(rows, depth) op(B)(depth, columns) to a block of C, or sets it.
  ORVO_CORE_API void multiply(range rows, range columns, range depth, const gemm_target<T>& c);

 private:
  struct block {
    range extent{}, depth{};
    T* memory = nullptr;
    int64_t room = 0;  // the largest extent
  };
  const gemm_in_blocks<T>& product_;
  block a_, b_;
};

/// This product for sound arguments. Nothing where OpenBLAS is as fast: for small sizes, and on processors without a
/// kernel of ours.
template <class T>
ORVO_CORE_API std::optional<gemm_in_blocks<T>> choose_gemm_in_blocks(gemm_part part, char transa, char transb,
                                                                     int64_t m, int64_t n, int64_t k, T alpha,
                                                                     const T* a, int64_t lda, const T* b, int64_t ldb,
                                                                     T beta);

/// C = alpha op(A) op(B) + beta C, or one triangle of it, for sound arguments. False, and nothing done, where OpenBLAS
/// is as fast: for small sizes, and on processors without a kernel of ours.
template <class T>
bool gemm_blocked(gemm_part part, char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a,
                  int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc);

}  // namespace orvo
