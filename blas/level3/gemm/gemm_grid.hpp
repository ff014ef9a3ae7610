// How the threads of a team divide C when each multiplies its part alone: pure functions of the sizes.
#pragma once

#include "services/split.hpp"

/// Parts of C, numbered down the columns, one for each thread
struct gemm_grid {
  int64_t rows = 1, cols = 1;
  constexpr bool operator==(const gemm_grid&) const = default;
};

/// The grid whose largest part takes the least time. A part of r x s elements costs r s multiply-adds for each step of
/// the depth, and its threads pack r rows of op(A) and s columns of op(B), which takes as long as some more. Where one
/// part ends and the next begins within a column, both write into the same cache line, and wait for each other once a
/// column: that counts in shallow products.
///   8 threads, tiles of 16 x 14, depth 1000:  1000 x 1000 -> 2 x 4,  300 x 300 -> 4 x 2,  4000 x 14 -> 8 x 1
///                                depth 8:     1000 x 1000 -> 1 x 8,  300 x 300 -> 1 x 8,  4000 x 14 -> 8 x 1
constexpr gemm_grid gemm_choose_grid(int64_t team, int64_t m, int64_t n, int64_t k, int64_t tile_m, int64_t tile_n) {
  constexpr int64_t row_cost = 12, column_cost = 24, shared_line_cost = 500;
  gemm_grid best;
  int64_t least = INT64_MAX;
  for (int64_t rows = 1; rows <= team; ++rows) {
    if (team % rows != 0) continue;
    const int64_t cols = team / rows;
    const int64_t r = orvo::ceil_div(orvo::ceil_div(m, tile_m), rows) * tile_m;
    const int64_t s = orvo::ceil_div(orvo::ceil_div(n, tile_n), cols) * tile_n;
    const int64_t shared_lines = rows > 1 ? s : 0;
    const int64_t cost = r * s + row_cost * r + column_cost * s + shared_line_cost * shared_lines / k;
    if (cost >= least) continue;
    least = cost;
    best = {rows, cols};
  }
  return best;
}

/// The parts of C, each of whole tiles but for the edges
struct gemm_parts {
  gemm_grid grid;
  int64_t m, n, tile_m, tile_n;

  constexpr gemm_parts(int64_t team, int64_t m_, int64_t n_, int64_t k, int64_t tile_m_, int64_t tile_n_)
      : grid(gemm_choose_grid(team, m_, n_, k, tile_m_, tile_n_)), m(m_), n(n_), tile_m(tile_m_), tile_n(tile_n_) {}
  constexpr orvo::range rows(int64_t t) const { return orvo::split_granules(m, tile_m, grid.rows, t % grid.rows); }
  constexpr orvo::range columns(int64_t t) const { return orvo::split_granules(n, tile_n, grid.cols, t / grid.rows); }
};
