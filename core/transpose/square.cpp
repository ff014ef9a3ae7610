// Transposition of a square matrix in place, by teams of any size
#include <algorithm>

#include "core/transpose/tile.hpp"
#include "orvo/trans.h"

using namespace orvo;

namespace {

/// Tiles that mirror each other in the diagonal change places; p and q may be the same.
template <class T>
void swap_tiles(T* p, T* q, int64_t ld) {
  constexpr int64_t side = tile_side<T>;
  alignas(64) T kept_p[side * side], kept_q[side * side];  // whole lines at a time, which may all share a cache set
  for (int64_t r = 0; r < side; ++r) std::copy_n(p + r * ld, side, kept_p + r * side);
  if (p != q) {
    for (int64_t r = 0; r < side; ++r) std::copy_n(q + r * ld, side, kept_q + r * side);
    transpose_tile(kept_q, side, p, ld);
  }
  transpose_tile(kept_p, side, q, ld);
}

/// Exchanges (i, j) with (j, i) for rows i0 .. i1-1 and columns j0 .. j1-1 on and above the diagonal; i0 <= j0.
template <class T>
void swap_block(T* a, int64_t ld, int64_t i0, int64_t i1, int64_t j0, int64_t j1) {
  constexpr int64_t side = tile_side<T>;
  for (int64_t i = i0; i < i1; i += side)
    for (int64_t j = std::max(i, j0); j < j1; j += side) {
      if (i + side <= i1 && j + side <= j1) {
        swap_tiles(a + i * ld + j, a + j * ld + i, ld);
        continue;
      }
      for (int64_t r = i; r < std::min(i + side, i1); ++r)
        for (int64_t c = std::max(j, r + 1); c < std::min(j + side, j1); ++c) std::swap(a[r * ld + c], a[c * ld + r]);
    }
}

/// The t-th of m equal shares of the blocks on and above the diagonal, counted line by line
template <class T>
void transpose_share(int64_t n, T* a, int64_t ld, int64_t t, int64_t m) {
  constexpr int64_t block = 8 * tile_side<T>;
  const int64_t lines = ceil_div(n, block), blocks = lines * (lines + 1) / 2;
  const int64_t first = blocks * t / m, last = blocks * (t + 1) / m;
  int64_t number = 0;
  for (int64_t i = 0; i < n; i += block)
    for (int64_t j = i; j < n; j += block, ++number)
      if (number >= first && number < last) swap_block(a, ld, i, std::min(n, i + block), j, std::min(n, j + block));
}

}  // namespace

#define EXPORT_SQUARE_T(p, T)                                                                  \
  void orvo_trans_##p##square_t_kernel(uint64_t n, T* a, uint64_t lda, int32_t t, int32_t m) { \
    transpose_share(static_cast<int64_t>(n), a, static_cast<int64_t>(lda), t, m);              \
  }
ORVO_FOR_EACH_PRECISION(EXPORT_SQUARE_T)
