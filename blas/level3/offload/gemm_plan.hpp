// How a general product travels to a card: pure functions of the sizes and of what the framework answers.
#pragma once

#include "core/offload/framework.hpp"
#include "core/range.hpp"

namespace orvo::offload {

enum class gemm_strategy {
  one_pass,       // the whole band in one kernel
  column_chunks,  // A stays on the card, B and C pass in chunks of columns
  column_panels,  // a panel of B stays, tiles of A and C pass
  row_panels      // a panel of A stays, tiles of B and C pass
};

struct orvo_blas_ao_gemm_plan {
  gemm_strategy strategy;
  int64_t nb;  // a card's band is whole blocks of so many columns
  int64_t tile_m, tile_n, tile_k;
  double card_efficiency;  // of its peak rate
};

template <class T>
orvo_blas_ao_gemm_plan plan_gemm(char transa, char transb, int64_t m, int64_t n);

/// The shares of the columns for host and cards, when the region has `team` threads
template <class T>
orvo_unit_values divide_gemm(const orvo_blas_ao_gemm_plan& plan, int64_t m, int64_t n, int64_t k, int64_t team);

/// The rows (row panels) or columns (column panels) of a sub-band, out of `extent`: as many as leave room for two tiles
/// of C and two of the other operand in 85 % of the free memory. 0: too few to be worth it.
template <class T>
int64_t sub_band_size(const orvo_blas_ao_gemm_plan& plan, int64_t extent, int64_t free_bytes);

/// Block b of the depth. A very short last one is evened out with the one before:
///   5380 by 2640, in double precision -> 2640 1408 1332
template <class T>
constexpr range depth_block(int64_t k, int64_t tile_k, int64_t b) {
  constexpr int64_t short_block = 2048 / sizeof(T);
  const int64_t blocks = ceil_div(k, tile_k);
  int64_t last_begins = (blocks - 1) * tile_k;
  if (blocks >= 2 && k - last_begins < short_block) {
    const int64_t both = k - last_begins + tile_k;
    last_begins = k - both + std::min(round_up(both / 2, 128), tile_k);
  }
  if (b == blocks - 1) return {last_begins, k};
  return {b * tile_k, std::min((b + 1) * tile_k, last_begins)};
}

/// The widest chunk that leaves no columns over, else nb:   2160 by 360 -> 720,  1620 -> 540,  2000 -> 360
constexpr int64_t chunk_width(int64_t columns, int64_t nb) {
  for (const int64_t width : {2 * nb, 3 * nb / 2})
    if (columns % width == 0) return width;
  return nb;
}

}  // namespace orvo::offload
