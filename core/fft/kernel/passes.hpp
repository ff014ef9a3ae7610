// The kernels of kernel.hpp, written once for every precision and vector width.
#pragma once

#include "core/fft/kernel/kernel.hpp"
#include "core/fft/kernel/radix.hpp"
#include "core/shuffle.hpp"
#include "core/wide_access.hpp"

namespace orvo::fft::kernels {

/// How the complex numbers of a row lie in memory
enum class form { pairs, parts };

// The passes that read or write pairs exchange real and imaginary parts for a backward transform.
// Rows of parts are therefore alike in both directions, and one table of middle passes serves
// both. fold exchanges nothing and conjugates its factors instead.
template <class R, int bytes>
struct passes {
  using vec = typename radix<R, bytes>::vec;
  using point = typename radix<R, bytes>::point;
  // Aligned only as one R and allowed to alias, so that a register can be loaded from any element
  // of a caller's array.
  typedef R loose_vec __attribute__((vector_size(bytes), aligned(alignof(R)), may_alias));
  static constexpr int lanes = bytes / sizeof(R);
  static constexpr int64_t row = 2 * lanes;

  static vec load(const R* from) {
    will_read(from, bytes);
    return *reinterpret_cast<const loose_vec*>(from);
  }
  static void store(R* to, vec x) {
    will_write(to, bytes);
    *reinterpret_cast<loose_vec*>(to) = x;
  }

  /// A backward transform is a forward one with real and imaginary parts exchanged, before and after.
  template <form Form, bool Exchanged = false>
  static point load_row(const R* from) {
    const vec x = load(from), y = load(from + lanes);
    if constexpr (Form == form::parts) return {x, y};
    return [&]<int... k>(numbers<k...>) {
      // Indices below lanes pick from x, the others from y. With 4 lanes, 0 2 4 6 gathers the real
      // parts and 1 3 5 7 the imaginary ones.
      const vec even = shuffle<2 * k...>(x, y), odd = shuffle<(2 * k + 1)...>(x, y);
      return Exchanged ? point{odd, even} : point{even, odd};
    }
    (count_to<lanes>());
  }
  template <form Form, bool Exchanged = false>
  static void store_row(R* to, point p) {
    if constexpr (Form == form::parts) {
      store(to, p.re);
      store(to + lanes, p.im);
    } else {
      const vec x = Exchanged ? p.im : p.re, y = Exchanged ? p.re : p.im;
      [&]<int... k>(numbers<k...>) {
        // Undoes the shuffles of load_row: with 4 lanes the indices are 0 4 1 5 here and 2 6 3 7
        // for the second register.
        store(to, shuffle<(k % 2 * lanes + k / 2)...>(x, y));
        store(to + lanes, shuffle<(k % 2 * lanes + (k + lanes) / 2)...>(x, y));
      }
      (count_to<lanes>());
    }
  }

  template <int r, form From, form To, bool Backward>
  [[gnu::flatten]] static void pass(const R* x, int64_t x_pitch, R* y, int64_t y_pitch, int64_t m, int64_t s,
                                    const R* factors) {
    // Rows of parts follow each other without gaps, so the pitch passed for such a side is
    // ignored.
    if constexpr (From == form::parts) x_pitch = row;
    if constexpr (To == form::parts) y_pitch = row;
    const auto butterflies = [&](int64_t p, auto finish) {
      for (int64_t q = 0; q < s; ++q) {
        point v[r];
        each<r>([&](auto j) { v[j] = load_row<From, Backward>(x + ((p + m * j) * s + q) * x_pitch); });
        radix<R, bytes>::transform(v);
        each<r>([&](auto k) { store_row<To, Backward>(y + ((r * p + k) * s + q) * y_pitch, finish(v[k], k)); });
      }
    };
    // For p = 0 the factors are all 1 and the multiplication is left out. The table has their
    // places all the same: with r = 4, those of p = 2 start at real 12.
    butterflies(0, [](point v, auto) { return v; });
    for (int64_t p = 1; p < m; ++p) {
      const R* w = factors + p * 2 * (r - 1);
      butterflies(p, [w](point v, auto k) {
        if constexpr (k == 0)
          return v;
        else
          return times(v, w[2 * k - 2], w[2 * k - 1]);
      });
    }
  }

  /// Transposes a square of registers by exchanging its quarters, theirs, and so on
  template <int d = lanes / 2>
  static void transpose(vec (&v)[lanes]) {
    if constexpr (d > 0) {
      each<lanes>([&](auto i) {
        if constexpr (!(i & d)) {
          const vec x = v[i], y = v[i + d];
          [&]<int... c>(numbers<c...>) {
            // With 4 lanes and d = 2, x and y become x0 x1 y0 y1 and x2 x3 y2 y3; the step with d
            // = 1 then finishes the job.
            v[i] = shuffle<(c & d ? lanes + c - d : c)...>(x, y);
            v[i + d] = shuffle<(c & d ? lanes + c : c + d)...>(x, y);
          }
          (count_to<lanes>());
        }
      });
      transpose<d / 2>(v);
    }
  }

  template <bool Backward>
  [[gnu::flatten]] static void join(const R* x, int64_t m, const R* near, const R* far, R* y) {
    for (int64_t block = 0; block < m; block += lanes) {
      // Needs m >= lanes, or k would be negative. With 4 lanes and m = 10, k is 0, 4 and 6.
      const int64_t k = block + lanes <= m ? block : m - lanes;  // the last block overlaps the one before it
      const R* from = x + k * row;
      vec re[lanes], im[lanes];
      each<lanes>([&](auto i) { re[i] = load(from + i * row); });
      transpose(re);
      each<lanes>([&](auto i) { im[i] = load(from + i * row + lanes); });
      transpose(im);
      point v[lanes];
      v[0] = {re[0], im[0]};
      each<lanes - 1>([&](auto i) {
        // For j = i + 1, near's w^(j c) times far's w^(j k) gives lane c its factor w^(j (k + c)).
        const point factor = times(load_row<form::parts>(near + i * row), far[2 * i], far[2 * i + 1]);
        v[i + 1] = times(point{re[i + 1], im[i + 1]}, factor.re, factor.im);
      });
      // Advances by block and not by k, so an overlapping last block reads its own entry, which
      // must be for k = m - lanes.
      far += 2 * (lanes - 1);
      radix<R, bytes>::transform(v);
      each<lanes>([&](auto l) { store_row<form::pairs, Backward>(y + 2 * (k + m * l), v[l]); });
    }
  }

  static point mirrored(point p) {
    return [&]<int... k>(numbers<k...>) {
      return point{shuffle<(lanes - 1 - k)...>(p.re, p.re), -shuffle<(lanes - 1 - k)...>(p.im, p.im)};
    }
    (count_to<lanes>());
  }

  template <bool Backward>
  [[gnu::flatten]] static void fold(const R* x, int64_t h, range blocks, const R* near, const R* far, R* y) {
    const point w = load_row<form::parts>(near);
    // Backward leaves out the halving, so forward and then backward gives 2 x.
    constexpr R scale = Backward ? 1 : 0.5;
    for (int64_t b = blocks.first; b < blocks.last; ++b) {
      // With h = 32 and 4 lanes, block 0 pairs elements 1 to 4 with 28 to 31, which mirrored turns
      // into the conjugates of 31, 30, 29, 28.
      const int64_t k = 1 + b * lanes, opposite = h - k - lanes + 1;
      const point v = load_row<form::pairs>(x + 2 * k), mirror = mirrored(load_row<form::pairs>(x + 2 * opposite));
      // No quarter turn follows, so the product of the tables must include the formula's -i.
      const point factor = times(w, far[2 * b] * scale, far[2 * b + 1] * scale);
      const point even{(v.re + mirror.re) * scale, (v.im + mirror.im) * scale};
      const point odd = times(v - mirror, factor.re, Backward ? -factor.im : factor.im);
      store_row<form::pairs>(y + 2 * k, even + odd);
      store_row<form::pairs>(y + 2 * opposite, mirrored(even - odd));
    }
  }

  // Expands radices in order, so that entry i of each table of passes is the one for radices[i].
  template <int... i>
  static constexpr line_kernels<R> set_of(numbers<i...>) {
    using enum form;
    return {lanes,
            {{pass<radices[i], pairs, parts, false>...}, {pass<radices[i], pairs, parts, true>...}},
            {pass<radices[i], parts, parts, false>...},
            {{pass<radices[i], parts, pairs, false>...}, {pass<radices[i], parts, pairs, true>...}},
            {join<false>, join<true>},
            {fold<false>, fold<true>}};
  }
  static constexpr line_kernels<R> set = set_of(count_to<radix_count>());
};

}  // namespace orvo::fft::kernels
