// How a product with an operand in packed panels is cut into tasks: pure functions of the sizes and the thread budget.
#pragma once

#include <algorithm>
#include <cmath>

#include "blas/level3/gemm/gemm_plan.hpp"
#include "core/blas/gemm/gemm_pack.hpp"
#include "core/blas/gemm/kernel/kernel.hpp"

/// Parts of the depth: more than one when C alone is too small for the team, in blocks of 64 x 64.
///   8 threads, 100 x 100 x 3000 -> 4
constexpr int64_t gemm_pack_depth_parts(const gemm_shape& shape, int64_t threads) {
  constexpr int64_t shallow = 256;
  int64_t parts = 1;
  if (threads <= shape.m / 64 + shape.n / 64 || shape.k <= shallow) return parts;
  for (int64_t d = 2; d <= threads; ++d) {
    if (threads % d == 0) parts = d;
    if (shape.k / d <= shallow || parts >= 4) break;
  }
  return parts;
}

struct gemm_pack_grid {
  int64_t rows = 1, cols = 1;
  constexpr bool operator==(const gemm_pack_grid&) const = default;
};

/// Deals the prime factors of `threads` to the rows and columns of C, as long as the parts keep `unit_m` rows or 32
/// columns.   16 threads, 4096 x 4096 -> 4 x 4
constexpr gemm_pack_grid gemm_pack_deal_factors(int64_t m, int64_t n, int64_t unit_m, int64_t threads) {
  constexpr int64_t side = 64, unit_n = 32;
  if (m < 2 * side && std::max<int64_t>(n / side, 1) >= threads) return {1, threads};
  if (n < 2 * side && std::max<int64_t>(m / side, 1) >= threads) return {threads, 1};

  gemm_pack_grid grid;
  int64_t blocks = (m / side) * (n / side);
  int64_t rest = threads;
  for (const int64_t factor : {2, 3, 5, 7, 11, 13, 17, 19, 23})
    for (; rest % factor == 0; rest /= factor) {
      const int64_t height = m / factor, width = n / factor;
      const bool too_few_blocks = blocks < threads;
      if (too_few_blocks) blocks *= factor;

      bool cut_rows;
      if (!too_few_blocks && std::max(height, width) >= side)
        cut_rows = height > width;
      else if (height >= unit_m && width >= unit_n)
        cut_rows = width / unit_n > height / unit_m;
      else if (height >= unit_m || width >= unit_n)
        cut_rows = height >= unit_m;
      else
        return grid;

      if (cut_rows) {
        grid.rows *= factor;
        m = height;
      } else {
        grid.cols *= factor;
        n = width;
      }
    }
  return grid;
}

/// The same, tried again with a square number of threads when too many would stay idle:   29 threads -> 5 x 5
inline gemm_pack_grid gemm_pack_choose_grid(int64_t m, int64_t n, int64_t unit_m, int64_t threads) {
  const gemm_pack_grid grid = gemm_pack_deal_factors(m, n, unit_m, threads);
  const int64_t used = grid.rows * grid.cols;
  const int64_t most = std::max<int64_t>(m / unit_m, 1) * std::max<int64_t>(n / 32, 1);
  const auto root = static_cast<int64_t>(std::sqrt(threads));
  if (used >= 0.95 * threads || used >= most) return grid;
  return gemm_pack_deal_factors(m, n, unit_m, root * root);
}

/// Whether an operand is best kept in panels; otherwise the general product takes it as it is, which wins for small
/// products. Each product packs the other operand anew, so that must not be much larger than the kept one, and the
/// kernel computes whole strips of `strip_m` rows.
template <class T>
constexpr bool gemm_pack_takes_panels(bool is_a, const gemm_shape& shape, int64_t strip_m) {
  constexpr double least_work = 6e6;  // multiply-adds
  const int64_t kept = is_a ? shape.m : shape.n, other = is_a ? shape.n : shape.m;
  const int64_t least_rows = sizeof(T) == 4 ? strip_m : strip_m / 2;
  return std::min({shape.m, shape.n, shape.k}) > 0 && static_cast<double>(shape.m) * shape.n * shape.k >= least_work &&
         16 * kept >= other && shape.m >= least_rows;
}

/// For sizes of at least 1. The depth of a block follows from k alone, so that operands fit each other and every
/// product of their sizes, whatever the budget was when they were packed.
template <class T>
orvo_blas_pack_tiling gemm_pack_partition_v2(const gemm_shape& shape, const orvo::gemm_kernel<T>& kernel,
                                             int64_t threads) {
  using orvo::ceil_div;
  using orvo::round_up;
  const int64_t layers = gemm_pack_depth_parts(shape, threads);
  const gemm_pack_grid grid = gemm_pack_choose_grid(shape.m, shape.n, kernel.rows, threads / layers);
  const int64_t height = ceil_div(shape.m, grid.rows), width = ceil_div(shape.n, grid.cols);
  const orvo::gemm_blocks blocks = orvo::choose_gemm_blocks(kernel, height, width, shape.k);
  return {.block_m = blocks.rows,
          .block_n = blocks.columns,
          .block_k = blocks.depth,
          .tile_m = round_up(height, kernel.rows),
          .tile_n = round_up(width, kernel.columns),
          .tile_k = round_up(ceil_div(shape.k, layers), blocks.depth)};
}
