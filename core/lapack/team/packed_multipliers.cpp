/*
 * Keeps two blocks of multipliers in the layout that the kernel reads, so that many products can
 * reuse one packing. The constructor picks the kernel and reserves both slots, pack() fills a slot
 * piece by piece, and subtract_product() reads it at full depth. A slot must be completely packed
 * before it is multiplied.
 */
#include "core/lapack/team/packed_multipliers.hpp"

namespace orvo {

constexpr int64_t line = 64;  // bytes, and more than enough elements

template <class T>
packed_multipliers<T>::packed_multipliers(int64_t rows, int64_t depth)
    : kernel_(depth > 0 ? choose_gemm_kernel<T>() : nullptr),
      depth_(depth),
      slot_size_(kernel_ ? depth * round_up(rows, kernel_->rows) : 0),
      memory_(kernel_ ? work_buffer<T>(2 * slot_size_ + line, 0) : work_buffer<T>()) {}

template <class T>
T* packed_multipliers<T>::strips(int64_t slot) const {
  // Moves on by 1 to 64 bytes to reach a multiple of 64, which the spare elements of the
  // allocation cover.
  const auto address = reinterpret_cast<uintptr_t>(memory_.data());
  return reinterpret_cast<T*>(address + line - address % line) + slot * slot_size_;
}

template <class T>
void packed_multipliers<T>::pack(int64_t slot, int64_t first, matrix_view<const T> l) {
  constexpr int64_t columns_at_once = 16;  // few, so that they are read from top to bottom
  const int64_t height = kernel_->rows;
  in_blocks({0, l.cols}, columns_at_once, [&](range columns) {
    in_blocks({0, l.rows}, height, [&](range rows) {
      // Each strip holds height * depth_ elements: with height 8 and depth 32, row 16 and column 5
      // start at 16 * 32 + 5 * 8 = 552.
      kernel_->pack_a(gemm_source<T>::rows_of(l.at(rows.first, columns.first), l.ld, 'N'), rows.size(), columns.size(),
                      strips(slot) + rows.first * depth_ + (first + columns.first) * height);
    });
  });
}

template <class T>
void packed_multipliers<T>::subtract_product(int64_t slot, matrix_view<const T> u, matrix_view<T> c) const {
  gemm_blocks blocks = choose_gemm_blocks(*kernel_, c.rows, c.cols, depth_);
  // The strips are laid out for the full depth, so the product must not cut it into smaller
  // blocks.
  blocks.depth = depth_;
  const gemm_operand<T> l = {.panels = strips(slot), .padded_extent = round_up(c.rows, kernel_->rows)};
  const gemm_in_blocks<T> product = {*kernel_, blocks, l, {gemm_source<T>::columns_of(u.data, u.ld, 'N')}, T(-1)};
  product.multiply({0, c.rows}, {0, c.cols}, {0, depth_}, T(1), c.data, c.ld);
}

#define INSTANTIATE(p, T) template class packed_multipliers<T>;
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

}  // namespace orvo
