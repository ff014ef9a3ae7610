/*
 * Checks how gemm_nocopy_plan divides a product among threads: one grid is compared field by
 * field, and many shapes are only tested for blocks that cover each dimension without an empty
 * part.
 */
#include "blas/level3/other_cores/gemm_nocopy_plan.hpp"

#include <gtest/gtest.h>

TEST(gemm_nocopy_plan, known_grids) {
  // one thread each 100 x 100 of 1000 x 100
  EXPECT_EQ(gemm_nocopy_plan<float>(6, 8, 1000, 100, 500), (gemm_nocopy_grid{8, 1, 1, 128, 100, 500}));
}

/// Every part of C and of the depth belongs to exactly one thread, and none is empty.
template <class T>
void covers(int code, int64_t threads, int64_t m, int64_t n, int64_t k) {
  for (const bool split_depth : {true, false}) {
    const gemm_nocopy_grid g = gemm_nocopy_plan<T>(code, threads, m, n, k, split_depth);
    // The last part may be short but not empty: 1000 rows in 8 parts of 128 pass, since 7 * 128 is
    // 896 and 8 * 128 is 1024.
    const auto tiles = [](int64_t total, int64_t parts, int64_t block) {
      return parts >= 1 && block >= 1 && (parts - 1) * block < total && parts * block >= total;
    };
    ASSERT_TRUE(tiles(m, g.rows, g.block_m) && tiles(n, g.cols, g.block_n) && tiles(k, g.depth, g.block_k) &&
                g.parts() <= threads && (split_depth || g.depth == 1))
        << code << ": " << m << " x " << n << " x " << k << " on " << threads << " -> " << g.rows << " x " << g.cols
        << " x " << g.depth;
  }
}

TEST(gemm_nocopy_plan, covers_every_product) {
  for (const int code : {5, 6})
    for (const int64_t threads : {2, 3, 4, 7, 8, 12, 24, 61, 96})
      for (const int64_t m : {1, 2, 7, 16, 33, 64, 100, 257, 1000, 5000, 100000})
        for (const int64_t n : {1, 2, 5, 48, 49, 64, 100, 129, 1000, 30000})
          for (const int64_t k : {1, 3, 100, 192, 400, 1537, 20000}) {
            covers<float>(code, threads, m, n, k);
            covers<double>(code, threads, m, n, k);
            // A failed ASSERT leaves covers but not these loops, so they have to stop here.
            if (HasFatalFailure()) return;
          }
}
