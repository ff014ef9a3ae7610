// The kernels of kernel.hpp, written once for every precision and vector width. The files that include this are
// compiled for a processor of their own each. A function that they share with others could reach an older processor
// through the linker, so they call none, of the standard library neither, and every name here carries the vector width.
//
// Complex strips of A have for each step of the depth the real parts and then the imaginary parts, so that a complex
// product is four real ones without a shuffle.
#pragma once

#include "core/blas/gemm/kernel/kernel.hpp"
#include "core/count_to.hpp"
#include "core/shuffle.hpp"
#include "core/wide_access.hpp"

namespace orvo::gemm_kernels {

template <class R, int bytes, bool is_complex>
struct tile {
  typedef R vec __attribute__((vector_size(bytes)));
  typedef R loose_vec __attribute__((vector_size(bytes), aligned(alignof(R)), may_alias));
  static constexpr int lanes = bytes / sizeof(R);
  static constexpr int parts = is_complex ? 2 : 1;      // numbers in an element
  static constexpr int rows = 2 * lanes / parts;        // two registers of A
  static constexpr int columns = bytes == 64 ? 14 : 6;  // and as many of C as leave room for them

  static vec load(const R* from) {
    will_read(from, bytes);
    return *reinterpret_cast<const loose_vec*>(from);
  }
  static void store(R* to, vec x) {
    will_write(to, bytes);
    *reinterpret_cast<loose_vec*>(to) = x;
  }

  template <int width>
  using sums = vec[width][2];

  /// sum = A B for one strip of each
  template <int width>
  [[gnu::always_inline]] static inline void multiply(int64_t depth, const R* a, const R* b, sums<width>& sum) {
#pragma GCC unroll 14
    for (int j = 0; j < width; ++j) sum[j][0] = sum[j][1] = vec{};
    for (int64_t l = 0; l < depth; ++l) {
      const vec first = load(a), second = load(a + lanes);
#pragma GCC unroll 14
      for (int j = 0; j < width; ++j) {
        const R factor = b[j * parts];
        sum[j][0] += first * factor;
        sum[j][1] += second * factor;
        if constexpr (is_complex) {
          const R imaginary = b[j * parts + 1];
          sum[j][0] -= second * imaginary;
          sum[j][1] += first * imaginary;
        }
      }
      a += 2 * lanes;
      b += columns * parts;
    }
  }

  /// What one strip of A and one of B give: a block of C. If it isn't whole, column j takes only the rows from
  /// first + j first_step to last + j last_step, within the height.
  struct block {
    R* c;
    int64_t ld;  // in numbers
    bool add, whole;
    int64_t height, first, first_step, last, last_step;
  };

  template <int width>
  static void update(int64_t depth, const R* alpha, const R* a, const R* b, const block& to) {
#pragma GCC unroll 14
    for (int j = 0; j < width; ++j) {  // while the sums are computed, C comes near
      __builtin_prefetch(to.c + j * to.ld, 1);
      __builtin_prefetch(to.c + j * to.ld + 2 * lanes - 1, 1);
    }
    sums<width> sum;
    multiply<width>(depth, a, b, sum);
#pragma GCC unroll 14
    for (int j = 0; j < width; ++j) {
      const vec x = sum[j][0], y = sum[j][1];
      sum[j][0] = x * alpha[0];
      sum[j][1] = y * alpha[0];
      if constexpr (is_complex) interleave(sum[j][0] - y * alpha[1], sum[j][1] + x * alpha[1], sum[j][0], sum[j][1]);
    }
    if (!to.whole) {
      R part[width][2 * lanes];
#pragma GCC unroll 14
      for (int j = 0; j < width; ++j) {
        store(part[j], sum[j][0]);
        store(part[j] + lanes, sum[j][1]);
      }
      return store_part(width, part, to);
    }
#pragma GCC unroll 14
    for (int j = 0; j < width; ++j) {
      R* const column = to.c + j * to.ld;
      store(column, to.add ? load(column) + sum[j][0] : sum[j][0]);
      store(column + lanes, to.add ? load(column + lanes) + sum[j][1] : sum[j][1]);
    }
  }

  [[gnu::noinline]] static void store_part(int64_t width, const R (*part)[2 * lanes], const block& to) {
    for (int64_t j = 0; j < width; ++j) {
      R* const column = to.c + j * to.ld;
      int64_t first = to.first + j * to.first_step, last = to.last + j * to.last_step;
      if (first < 0) first = 0;
      if (last > to.height) last = to.height;
      for (int64_t i = first * parts; i < last * parts; ++i) column[i] = to.add ? column[i] + part[j][i] : part[j][i];
    }
  }

  // --- packing

  static constexpr int units = lanes / parts;  // elements in a register
  static constexpr int step_a = 2 * lanes, step_b = columns * parts;

  /// Elements 0, 1, ... of x and then of y, with the real and imaginary parts in turns; and back
  static void interleave(vec re, vec im, vec& x, vec& y) {
    [&]<int... k>(numbers<k...>) {
      x = shuffle<(k % 2 * lanes + k / 2)...>(re, im);
      y = shuffle<(k % 2 * lanes + (k + lanes) / 2)...>(re, im);
    }
    (count_to<lanes>{});
  }
  static void separate(vec x, vec y, vec& re, vec& im) {
    [&]<int... k>(numbers<k...>) {
      re = shuffle<(2 * k)...>(x, y);
      im = shuffle<(2 * k + 1)...>(x, y);
    }
    (count_to<lanes>{});
  }

  /// Exchanges the off-diagonal blocks of `size` x `size` elements, then halves them: in the end x[i] has element i of
  /// every former x.
  template <int size = units / 2>
  [[gnu::always_inline]] static inline void transpose(vec (&x)[units]) {
    if constexpr (size > 0) {
      [&]<int... k>(numbers<k...>) {
#pragma GCC unroll 16
        for (int i = 0; i < units; ++i)
          if ((i & size) == 0) {
            const vec upper = x[i], lower = x[i + size];
            constexpr int distance = size * parts;
            x[i] = shuffle<(k / distance % 2 ? k - distance + lanes : k)...>(upper, lower);
            x[i + size] = shuffle<(k / distance % 2 ? k + lanes : k + distance)...>(upper, lower);
          }
      }
      (count_to<lanes>{});
      transpose<size / 2>(x);
    }
  }

  /// gemm_source in real numbers
  struct source {
    const R* x;
    int64_t ld;
    bool along_depth;
    R sign;  // of the imaginary parts

    const R* at(int64_t e, int64_t l) const { return x + (along_depth ? e * ld + l * parts : e * parts + l * ld); }
    source from(int64_t e) const { return {at(e, 0), ld, along_depth, sign}; }
  };

  /// units x units elements from (e, l) on, x[i] with those of depth l + i
  [[gnu::always_inline]] static inline void fetch(const source& s, int64_t e, int64_t l, vec (&x)[units]) {
#pragma GCC unroll 16
    for (int i = 0; i < units; ++i) x[i] = load(s.along_depth ? s.at(e + i, l) : s.at(e, l + i));
    if (s.along_depth) transpose(x);
  }

  static void put_a(const source& s, vec x, vec y, R* to) {
    if constexpr (is_complex) {
      vec re, im;
      separate(x, y, re, im);
      x = re;
      y = im * s.sign;
    }
    store(to, x);
    store(to + lanes, y);
  }

  /// The steps from l to `end` of one strip
  static void pack_a_strip(const source& s, int64_t height, int64_t l, int64_t end, R* packed) {
    if (height == rows)
      for (; l + units <= end; l += units) {
        vec x[units], y[units];
        fetch(s, 0, l, x);
        fetch(s, units, l, y);
#pragma GCC unroll 16
        for (int i = 0; i < units; ++i) put_a(s, x[i], y[i], packed + (l + i) * step_a);
      }
    for (; l < end; ++l) {
      R* const to = packed + l * step_a;
      for (int64_t i = 0; i < rows; ++i) {
        const R* const from = s.at(i, l);
        to[i] = i < height ? from[0] : 0;
        if constexpr (is_complex) to[i + lanes] = i < height ? from[1] * s.sign : 0;
      }
    }
  }

  static void pack_b_strip(const source& s, int64_t width, int64_t l, int64_t end, int64_t depth, R* packed) {
    vec signs;
    for (int k = 0; k < lanes; ++k) signs[k] = k % parts ? s.sign : 1;
    // A register may reach into the next step, which is written later. The last step has none.
    if (width == columns)
      for (; l + units <= end && l + units < depth; l += units) {
        constexpr int last = (columns - 1) / units * units;
        vec x[units];
#pragma GCC unroll 16
        for (int e = last; e >= 0; e -= units) {
          if (e + units <= columns) {
            fetch(s, e, l, x);
          } else {
#pragma GCC unroll 16
            for (int i = 0; i < units; ++i)
              if (s.along_depth)
                x[i] = e + i < columns ? load(s.at(e + i, l)) : vec{};
              else
                x[i] = load_part(s.at(e, l + i));
            if (s.along_depth) transpose(x);
          }
#pragma GCC unroll 16
          for (int i = 0; i < units; ++i)
            store(packed + (l + i) * step_b + e * parts, is_complex ? x[i] * signs : x[i]);
        }
      }
    for (; l < end; ++l)
      for (int64_t j = 0; j < width; ++j) {
        const R* const from = s.at(j, l);
        R* const to = packed + l * step_b + j * parts;
        to[0] = from[0];
        if constexpr (is_complex) to[1] = from[1] * s.sign;
      }
  }

  /// The first numbers of a register that would reach beyond the strip
  static vec load_part(const R* from) {
    constexpr int count = columns % units * parts;
    vec x{};
    for (int k = 0; k < count; ++k) x[k] = from[k];
    return x;
  }
};

// --- the set

template <class T, int bytes>
struct set {
  using R = real_of<T>;
  using tile = gemm_kernels::tile<R, bytes, is_complex<T>>;
  using source = typename tile::source;
  static constexpr int64_t rows = tile::rows, columns = tile::columns;

  static const R* real(const T* x) { return reinterpret_cast<const R*>(x); }
  static R* real(T* x) { return reinterpret_cast<R*>(x); }
  static int64_t least(int64_t a, int64_t b) { return a < b ? a : b; }
  static source in_numbers(const gemm_source<T>& s) {
    return {real(s.x), s.ld * tile::parts, s.along_depth, s.conjugated ? R(-1) : R(1)};
  }

  /// Strip by strip when memory runs along the depth; otherwise in short steps of the depth, for all strips each, so
  /// that whole columns are read.
  template <class Step>
  static void in_steps(const gemm_source<T>& x, int64_t depth, const Step& step) {
    const int64_t length = x.along_depth ? depth : 4 * tile::units;
    for (int64_t l = 0; l < depth; l += length) step(l, least(l + length, depth));
  }

  static void pack_a(const gemm_source<T>& a, int64_t height, int64_t depth, T* packed) {
    const source s = in_numbers(a);
    in_steps(a, depth, [&](int64_t l, int64_t end) {
      for (int64_t i = 0; i < height; i += rows)
        tile::pack_a_strip(s.from(i), least(rows, height - i), l, end, real(packed) + i * depth * tile::parts);
    });
  }
  static void pack_b(const gemm_source<T>& b, int64_t width, int64_t depth, T* packed) {
    const source s = in_numbers(b);
    in_steps(b, depth, [&](int64_t l, int64_t end) {
      for (int64_t j = 0; j < width; j += columns)
        tile::pack_b_strip(s.from(j), least(columns, width - j), l, end, depth, real(packed) + j * depth * tile::parts);
    });
  }

  using update = void(int64_t depth, const R* alpha, const R* a, const R* b, const typename tile::block& c);
  template <int... k>
  static update* update_of(int64_t width, numbers<k...>) {
    static constexpr update* updates[] = {tile::template update<k + 1>...};
    return updates[width - 1];
  }

  static void multiply(int64_t m, int64_t n, int64_t depth, const T& alpha, const T* a, const T* b,
                       const gemm_target<T>& c) {
    // A strip of B stays in the first cache while the strips of A go by.
    for (int64_t j = 0; j < n; j += columns) {
      const int64_t width = least(columns, n - j);
      update* const step = update_of(width, count_to<columns>{});
      for (int64_t i = 0; i < m; i += rows) {
        const int64_t height = least(rows, m - i);
        typename tile::block to{
            real(c.c + i + j * c.ld), c.ld * tile::parts, c.add, height == rows, height, 0, 0, height, 0};
        if (c.part != gemm_part::all) {
          const int64_t diagonal = j - i - c.diagonal;  // the row at which it crosses column j
          const bool lower = c.part == gemm_part::lower;
          if (lower ? diagonal >= height : diagonal + width <= 0) continue;
          if (lower && diagonal + width > 1) {
            to.whole = false;
            to.first = diagonal;
            to.first_step = 1;
          } else if (!lower && diagonal < height - 1) {
            to.whole = false;
            to.last = diagonal + 1;
            to.last_step = 1;
          }
        }
        step(depth, real(&alpha), real(a) + i * depth * tile::parts, real(b) + j * depth * tile::parts, to);
      }
    }
  }

  static constexpr gemm_kernel<T> value{bytes, rows, columns, pack_a, pack_b, multiply};
};

}  // namespace orvo::gemm_kernels
