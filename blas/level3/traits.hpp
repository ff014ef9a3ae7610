// Every constant of the matrix-matrix drivers that depends on the precision. Most follow from the element size: blocks
// and thresholds mean bytes of cache. What doesn't is listed for s, d, c and z.
#pragma once

#include <cstdint>

#include "core/types.hpp"

template <class T>
struct level3_traits {
 private:
  static constexpr int64_t size = sizeof(T);

 public:
  // --- thread count of a product
  /// Work of one multiply-add, in the unit of the thread-count rule
  static constexpr double work = (orvo::is_complex<T> ? 2 : 1) * size / 64.0;
  /// Long thin products use one thread for so many rows (0: no such rule); on AVX-512 processors for twice as many.
  static constexpr int64_t long_thin_rows = orvo::pick<T>(24, 0, 0, 0);
  /// On many-core processors these stay on one thread: k <= 32 and at most small_m x small_n; k <= flat_k and at most
  /// flat_m x flat_n; fewer than small_cubes blocks of 8 x 8 x 8.
  static constexpr int64_t small_m = orvo::pick<T>(64, 32, 32, 16), small_n = orvo::pick<T>(60, 60, 60, 30);
  static constexpr int64_t flat_k = orvo::pick<T>(32, 16, 16, 16);
  static constexpr int64_t flat_m = orvo::pick<T>(256, 128, 128, 64), flat_n = orvo::pick<T>(112, 112, 112, 60);
  static constexpr int64_t small_cubes = orvo::pick<T>(1792, 448, 448, 112);

  // --- grid of threads
  static constexpr int64_t grid_rows = orvo::pick<T>(768, 384, 192, 192);  // rows of a block that may be halved
  static constexpr int64_t grid_wide = 1536 / size;                        // columns of a block; AVX-512: half as many
  /// A split of one dimension goes by rows when each thread has so many (AVX-512: twice as many), or when there are
  /// fewer than few_columns columns for each.
  static constexpr int64_t many_rows = orvo::pick<T>(8, 4, 8, 4), few_columns = orvo::pick<T>(1, 2, 2, 2);

  // --- grid that also splits the depth
  static constexpr int64_t deep_max_c = 104857600 / size;  // elements of C below which it is considered
  static constexpr int64_t deep_columns = 3840 / size;     // columns of a part
  static constexpr int64_t partial_ld_unit = 2048 / size, partial_ld_extra = 512 / size;

  // --- products that read their operands in place; real types only
  static constexpr bool no_copy = !orvo::is_complex<T>;
  static constexpr int64_t no_copy_min_rows = orvo::pick<T>(64, 0, 0, 0);
  static constexpr int64_t no_copy_unit = 64 / size;

  // --- many-core processors
  static constexpr int64_t fast_rows = orvo::pick<T>(2000, 2000, 2000, 1000), fast_columns = 448 / size;
  static constexpr int64_t fast_row_bytes = 672 * size, fast_column_bytes = 336 * size;
  static constexpr int64_t deep_block_m = 1024 / size, deep_block_n = orvo::pick<T>(112, 112, 112, 60);
  static constexpr int64_t lookahead_rows = 80000 / size;
  static constexpr int64_t lookahead_columns = 896 / size;
  static constexpr int64_t lookahead_large = orvo::pick<T>(6400, 6400, 6400, 3200);

  // --- triangular solve: halves the triangle from this order on, at a multiple of the unit
  static constexpr int64_t solve_halve = orvo::pick<T>(1536, 768, 768, 768), solve_unit = orvo::pick<T>(16, 8, 8, 4);

  // --- rank-k updates
  static constexpr int64_t update_tile = 256 / size;              // order of a tile from which a thread gets four
  static constexpr int64_t update_shared_panels = 312 / size;     // a common block of A, in panels of the core
  static constexpr int64_t update_shared_columns = 1536 / size;   // columns a thread from which panels are shared
  static constexpr int64_t update_deep_bytes = int64_t{1} << 30;  // of partial results, over all threads
  static constexpr int64_t update_deep_min_n = orvo::pick<T>(800, 550, 550, 400);
  static constexpr int64_t update_deep_max_n = orvo::pick<T>(3000, 1500, 1500, 1500);
  static constexpr int64_t update_deep_k = orvo::pick<T>(6000, 6000, 6000, 3000);
  static constexpr int64_t update_fast_rows = 2688 / size, update_fast_columns = 896 / size;  // many-core processors
};
