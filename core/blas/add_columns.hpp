// y = A x + y for a few columns of A: what products by columns are made of.
#pragma once

#include <array>

#include "core/prefetch.hpp"
#include "core/range.hpp"
#include "core/registers.hpp"

namespace orvo {

/// Where a step takes its numbers from: a whole register of them, or one
template <class T>
struct whole_register {
  static pack<T> load(const T* from) { return pack<T>::load(from); }
  static void store(pack<T> x, T* to) { x.store(to); }
};
template <class T>
struct one_number {
  static pack<T> load(const T* from) { return pack<T>::load_one(from); }
  static void store(pack<T> x, T* to) { x.store_one(to); }
};

/// step(i, access) for all rows, fetch(i) first for those of a cache line. In a function of its own it would read the
/// factors from memory again for every row.
template <class T, class Fetch, class Step>
[[gnu::always_inline]] inline void pass_rows(range rows, Fetch&& fetch, Step&& step) {
  constexpr int64_t line = 64 / sizeof(T), size = pack<T>::size;
  int64_t i = rows.first;
  for (; i + line <= rows.last; i += line) {
    fetch(i);
#pragma GCC unroll 4
    for (int64_t k = i; k < i + line; k += size) step(k, whole_register<T>{});
  }
  for (; i + size <= rows.last; i += size) step(i, whole_register<T>{});
  for (; i < rows.last; ++i) step(i, one_number<T>{});
}

/// A number, ready to multiply registers
template <class T>
struct factor {
  lanes<real_of<T>> re, im;
  explicit factor(T a) : re(std::real(a) - lanes<real_of<T>>{}), im(std::imag(a) - lanes<real_of<T>>{}) {}
};

/// A sum of products with factors. The parts of complex numbers change places once for the sum, not for each product.
template <class T>
struct sum_of_products {
  pack<T> direct, turned = {};
  void add(const factor<T>& a, pack<T> x) {
    direct.v += a.re * x.v;
    if constexpr (is_complex<T>) turned.v += a.im * x.v;
  }
  pack<T> value() const {
    if constexpr (is_complex<T>)
      return direct + times_i(turned);
    else
      return direct;
  }
};

/// y = A x + y for neighbouring columns of m rows, while it fetches those that begin `next` elements further on.
template <int columns, class T>
void add_columns(int64_t m, const T* x, const T* a, int64_t lda, int64_t next, T* y) {
  const auto factors = [&]<size_t... c>(std::index_sequence<c...>) { return std::array{factor<T>(x[c])...}; }
  (std::make_index_sequence<columns>{});
  const auto fetch = [&](int64_t i) {
#pragma GCC unroll 4
    for (int c = 0; c < columns; ++c) prefetch(a + i + c * lda + next);
  };
  if (m > 0) fetch(m - 1);  // may lie on a cache line that no step begins
  pass_rows<T>({0, m}, fetch, [&](int64_t i, auto access) {
    sum_of_products<T> sum{access.load(y + i)};
#pragma GCC unroll 4
    for (int c = 0; c < columns; ++c) sum.add(factors[c], access.load(a + i + c * lda));
    access.store(sum.value(), y + i);
  });
}

inline constexpr int columns_at_once = 4;

/// y = A x + y, A with any number of columns. `next` as above, for the last ones.
template <class T>
void add_all_columns(int64_t m, int64_t n, const T* x, const T* a, int64_t lda, T* y, int64_t next = 0) {
  constexpr int width = columns_at_once;
  int64_t j = 0;
  for (; j + width <= n; j += width)
    add_columns<width>(m, x + j, a + j * lda, lda, j + 2 * width <= n ? width * lda : next, y);
  for (; j < n; ++j) add_columns<1>(m, x + j, a + j * lda, lda, 0, y);
}

}  // namespace orvo
