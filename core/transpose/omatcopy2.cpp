#include "core/transpose/omatcopy2.hpp"

#include <algorithm>

#include "core/transpose/tile.hpp"

using namespace orvo;

namespace {

/// What happens to each element on its way
template <class T>
struct element_map {
  T alpha;
  bool conjugated;

  bool plain() const { return alpha == T(1) && !conjugated; }
  T operator()(T x) const { return scaled(alpha, conjugated ? conjugate(x) : x); }
  void line(int64_t n, const T* from, T* to) const {
    if (plain())
      std::copy_n(from, n, to);
    else if (alpha == T(0))
      std::fill_n(to, n, T(0));
    else if (alpha == T(1))
      for (int64_t i = 0; i < n; ++i) to[i] = conjugate(from[i]);
    else if (conjugated)
      for (int64_t i = 0; i < n; ++i) to[i] = alpha * conjugate(from[i]);
    else
      for (int64_t i = 0; i < n; ++i) to[i] = alpha * from[i];
  }
};

/// Element (o, i) moves from a + o ao + i ai to b + o bo + i bi, in blocks that the first cache holds.
template <class T>
void copy_strided(element_map<T> map, int64_t outer, int64_t inner, const T* a, int64_t ao, int64_t ai, T* b,
                  int64_t bo, int64_t bi) {
  constexpr int64_t block = 32;
  for (int64_t o0 = 0; o0 < outer; o0 += block)
    for (int64_t i0 = 0; i0 < inner; i0 += block)
      for (int64_t o = o0; o < std::min(outer, o0 + block); ++o)
        for (int64_t i = i0; i < std::min(inner, i0 + block); ++i) b[o * bo + i * bi] = map(a[o * ao + i * ai]);
}

/// Whole tiles: outer and inner are multiples of the tile's side.
template <bool Stream, class T>
void transpose_tiles(element_map<T> map, int64_t outer, int64_t inner, const T* a, int64_t lda, T* b, int64_t ldb) {
  constexpr int64_t side = tile_side<T>;
  constexpr int64_t block = 16 * side;  // few enough lines for the address caches, long enough for the prefetcher
  alignas(64) T mapped[side * side];
  for (int64_t o0 = 0; o0 < outer; o0 += block)
    for (int64_t i0 = 0; i0 < inner; i0 += block)
      for (int64_t o = o0; o < std::min(outer, o0 + block); o += side)
        for (int64_t i = i0; i < std::min(inner, i0 + block); i += side) {
          const T* from = a + o * lda + i;
          T* to = b + i * ldb + o;
          if (map.plain()) {
            transpose_tile<Stream>(from, lda, to, ldb);
          } else {
            for (int64_t r = 0; r < side; ++r) map.line(side, from + r * lda, mapped + r * side);
            transpose_tile<Stream>(mapped, side, to, ldb);
          }
        }
  if (Stream) _mm_sfence();
}

/// b(i, o) = a(o, i), both contiguous in their second index
template <class T>
void transpose(element_map<T> map, int64_t outer, int64_t inner, const T* a, int64_t lda, T* b, int64_t ldb) {
  constexpr int64_t side = tile_side<T>, size = sizeof(T);
  constexpr int64_t stream_from = 8 << 20;  // bytes: more than a core finds in the caches afterwards
  // The lines of B begin on cache lines, or all as far behind one, so that a few columns in front may go alone.
  const int64_t ahead = -(reinterpret_cast<intptr_t>(b) / size) & (side - 1);
  const bool aligned = reinterpret_cast<intptr_t>(b) % size == 0 && ldb % side == 0;
  const bool stream = aligned && outer * inner * size >= stream_from;

  const int64_t front = stream ? std::min(outer, ahead) : 0;
  const int64_t tiled_outer = (outer - front) / side * side, tiled_inner = inner / side * side;
  const int64_t back = front + tiled_outer;
  copy_strided(map, front, inner, a, lda, 1, b, 1, ldb);
  if (stream)
    transpose_tiles<true>(map, tiled_outer, tiled_inner, a + front * lda, lda, b + front, ldb);
  else
    transpose_tiles<false>(map, tiled_outer, tiled_inner, a + front * lda, lda, b + front, ldb);
  copy_strided(map, tiled_outer, inner - tiled_inner, a + front * lda + tiled_inner, lda, 1,
               b + tiled_inner * ldb + front, 1, ldb);
  copy_strided(map, outer - back, inner, a + back * lda, lda, 1, b + back, 1, ldb);
}

}  // namespace

template <class T>
void orvo_trans_omatcopy2_seq(char ordering, char trans, int64_t rows, int64_t cols, T alpha, const T* a, int64_t lda,
                              int64_t stridea, T* b, int64_t ldb, int64_t strideb) {
  const bool by_rows = upper(ordering) == 'R', transposed = upper(trans) == 'T' || upper(trans) == 'C';
  const int64_t outer = by_rows ? rows : cols, inner = by_rows ? cols : rows;
  const element_map<T> map{alpha, is_complex<T> && (upper(trans) == 'R' || upper(trans) == 'C')};
  if (stridea != 1 || strideb != 1)
    copy_strided(map, outer, inner, a, lda, stridea, b, transposed ? strideb : ldb, transposed ? ldb : strideb);
  else if (transposed)
    transpose(map, outer, inner, a, lda, b, ldb);
  else
    for (int64_t o = 0; o < outer; ++o) map.line(inner, a + o * lda, b + o * ldb);
}

#define INSTANTIATE(p, T)                                                                                          \
  template void orvo_trans_omatcopy2_seq(char, char, int64_t, int64_t, T, const T*, int64_t, int64_t, T*, int64_t, \
                                         int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
