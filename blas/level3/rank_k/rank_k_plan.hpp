// How many threads an update of one triangle deserves and how they divide it: functions of the sizes alone.
#pragma once

#include "core/blas/records.hpp"
#include "services/split.hpp"

/// Rank-2k updates add the product of B and A to that of A and B.
constexpr bool rank_k_has_two_products(blas_op op) { return op == blas_op::syr2k || op == blas_op::her2k; }

/// At most `budget` threads, at least 1. The result has order n, the product depth k.
template <class T>
int64_t rank_k_num_threads(blas_op op, int32_t cpu_code, int64_t budget, int64_t n, int64_t k);

/// Divides the update among info.num_threads threads by the rules of info.cpu_code: the triangle (split_columns), with
/// packed panels in common (mode_shared_a) or in tiles, info.grid_rows of them along each side (0: in columns); or the
/// depth (split_depth). Lowers num_threads when there are not enough columns.
template <class T>
void rank_k_partition(blas_op op, int64_t n, int64_t k, orvo_blas_thread_info& info);

/// One tile of a triangle of order n
struct rank_k_tile {
  orvo::range rows, columns;

  /// Number `i` of the side (side + 1) / 2 tiles, in whole granules of g. Those on the diagonal, which are half the
  /// work, come last:   side 3 -> lower 3      upper 3 0 1
  ///                                   0 4            4 2
  ///                                   1 2 5            5
  constexpr rank_k_tile(bool upper, int64_t n, int64_t g, int64_t side, int64_t i) {
    const int64_t beside = side * (side - 1) / 2;
    int64_t far = i - beside, near = far;
    if (i < beside)
      for (far = 1, near = i; near >= far; ++far) near -= far;
    rows = orvo::split_granules(n, g, side, upper ? near : far);
    columns = orvo::split_granules(n, g, side, upper ? far : near);
  }
};
