// Transposition of one tile: as many lines as a cache line has elements, each read and written whole.
#pragma once

#include <cstring>
#include <type_traits>
#include <utility>

#include "core/registers.hpp"
#include "core/streaming.hpp"

namespace orvo {

/// Elements in a cache line: the side of a tile
template <class T>
inline constexpr int64_t tile_side = 64 / static_cast<int64_t>(sizeof(T));

namespace tile_detail {

/// Exchanges the right half of x with the left half of y, in every group of 2 D lanes:   abcd efgh, D 2 -> abef cdgh
template <int D, class Lanes, size_t... C>
inline void exchange(Lanes& x, Lanes& y, std::index_sequence<C...>) {
  constexpr int n = sizeof...(C);
  const Lanes left = shuffle<(C & D ? n + C - D : C)...>(x, y);
  y = shuffle<(C & D ? n + C : C + D)...>(x, y);
  x = left;
}

/// f(0) .. f(N - 1) with constant arguments, so that arrays of registers stay in registers
template <int N, class F>
inline void unrolled(F&& f) {
  [&]<int... I>(std::integer_sequence<int, I...>) { (f(std::integral_constant<int, I>()), ...); }
  (std::make_integer_sequence<int, N>());
}

/// Transposes a square of N registers by exchanging its quarters, theirs, and so on down to `Width` lanes
template <int D, int Width, int N, class Lanes>
inline void transpose_square(Lanes* v) {
  if constexpr (D >= Width) {
    constexpr int rows = D / Width;
    unrolled<N>([&](auto r) {
      if constexpr (!(r & rows)) exchange<D>(v[r], v[r + rows], std::make_index_sequence<N * Width>());
    });
    transpose_square<D / 2, Width, N>(v);
  }
}

}  // namespace tile_detail

/// Transposes a square that is held in registers.
template <class T>
[[gnu::always_inline]] inline void transpose_registers(lanes<real_of<T>> (&v)[pack<T>::size]) {
  tile_detail::transpose_square<lane_count<real_of<T>> / 2, is_complex<T> ? 2 : 1, pack<T>::size>(v);
}

/// to(c, r) = from(r, c) for a tile. `Stream` writes past the caches; the lines of `to` must then begin on cache lines.
template <bool Stream = false, class T>
inline void transpose_tile(const T* from, int64_t ld_from, T* to, int64_t ld_to) {
  using namespace tile_detail;
  using lane = std::conditional_t<sizeof(T) == 4, float, double>;  // only moved, never computed with
  using registers = lanes<lane>;
  constexpr int width = sizeof(T) / sizeof(lane);
  constexpr int n = register_bytes / sizeof(T);  // side of a square of registers
  constexpr int squares = tile_side<T> / n;
  for (int c = 0; c < tile_side<T>; c += n) {
    registers v[squares][n];
    unrolled<squares>([&](auto s) {
      unrolled<n>([&](auto r) {
        const T* source = from + (s * n + r) * ld_from + c;
        will_read(source, sizeof(registers));
        memcpy(&v[s][r], source, sizeof(registers));
      });
      transpose_square<n * width / 2, width, n>(v[s]);
    });
    unrolled<n>([&](auto r) {
      unrolled<squares>([&](auto s) {
        T* target = to + (c + r) * ld_to + s * n;
        if constexpr (Stream) {
          stream_register(target, v[s][r]);
        } else {
          will_write(target, sizeof(registers));
          memcpy(static_cast<void*>(target), &v[s][r], sizeof(registers));
        }
      });
    });
  }
}

}  // namespace orvo
