/*
 * Pins the grid that gemm_choose_grid picks, parts of the rows first. Each expected grid uses the
 * whole team, and a side as short as the last two arguments, 16 rows or 14 columns, stays
 * undivided.
 */
#include "blas/level3/gemm/gemm_grid.hpp"

#include <gtest/gtest.h>

TEST(gemm_grid, least_work_for_the_largest_part) {
  const auto grid = [](int64_t team, int64_t m, int64_t n, int64_t k = 1000) {
    return gemm_choose_grid(team, m, n, k, 16, 14);
  };
  EXPECT_EQ(grid(8, 1000, 1000), (gemm_grid{2, 4}));
  EXPECT_EQ(grid(8, 300, 300), (gemm_grid{4, 2}));
  EXPECT_EQ(grid(8, 16, 4000), (gemm_grid{1, 8}));
  EXPECT_EQ(grid(8, 4000, 14), (gemm_grid{8, 1}));
  EXPECT_EQ(grid(7, 1000, 1000), (gemm_grid{1, 7}));
  // At depth 8 the square products go from 2 x 4 and 4 x 2 to 1 x 8.
  EXPECT_EQ(grid(8, 1000, 1000, 8), (gemm_grid{1, 8}));
  EXPECT_EQ(grid(8, 300, 300, 8), (gemm_grid{1, 8}));
  EXPECT_EQ(grid(8, 4000, 14, 8), (gemm_grid{8, 1}));
}
