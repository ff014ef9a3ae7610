// One processor register full of numbers. pack<T> has the arithmetic of a single number, so that a formula written once
// for `auto` operands runs on an element or on a register of them, complex ones too; lanes<R> is the bare register.
#pragma once

#include <cstring>
#include <limits>
#include <type_traits>
#include <utility>

#include "core/shuffle.hpp"
#include "core/types.hpp"
#include "core/wide_access.hpp"

namespace orvo {

#ifdef __AVX__
inline constexpr int64_t register_bytes = 32;
#else
inline constexpr int64_t register_bytes = 16;
#endif

template <class R>
struct lanes_type {
  typedef R type __attribute__((vector_size(register_bytes)));
};
template <class R>
using lanes = typename lanes_type<R>::type;
template <class R>
inline constexpr int64_t lane_count = register_bytes / static_cast<int64_t>(sizeof(R));

/// Consecutive numbers from memory, widened when R is wider than they are
template <class R, class S>
lanes<R> load_lanes(const S* from) {
  lanes<R> x;
  will_read(from, lane_count<R> * sizeof(S));
  if constexpr (std::is_same_v<R, S>)
    memcpy(&x, from, sizeof x);
  else  // element by element GCC makes it one instruction, from __builtin_convertvector several
    x = [&]<size_t... k>(std::index_sequence<k...>) { return lanes<R>{R{from[k]}...}; }
  (std::make_index_sequence<lane_count<R>>{});
  asm("" : "+x"(x));  // or GCC reads the memory again for every use
  return x;
}

template <class R>
lanes<R> absolute(lanes<R> x) {
  using bits = std::conditional_t<sizeof(R) == 4, int32_t, int64_t>;
  return (lanes<R>)((lanes<bits>)x & std::numeric_limits<bits>::max());
}

/// Neighbours exchanged: (re, im) becomes (im, re)
template <class R>
lanes<R> exchange_parts(lanes<R> x) {
  if constexpr (lane_count<R> == 2)
    return shuffle<1, 0>(x, x);
  else if constexpr (lane_count<R> == 4)
    return shuffle<1, 0, 3, 2>(x, x);
  else
    return shuffle<1, 0, 3, 2, 5, 4, 7, 6>(x, x);
}

template <class T>
struct pack {
  using real = real_of<T>;
  static constexpr int64_t size = register_bytes / static_cast<int64_t>(sizeof(T));
  lanes<real> v;

  static pack load(const T* from) { return {load_lanes<real>(reinterpret_cast<const real*>(from))}; }
  /// For a single multiplication. One of real numbers may read the memory itself.
  static pack load_once(const T* from) {
    if constexpr (is_complex<T>) return load(from);
    pack x;
    will_read(from, sizeof x.v);
    memcpy(&x.v, from, sizeof x.v);
    return x;
  }
  /// One number, and zeros beside it
  static pack load_one(const T* from) {
    piece x;
    memcpy(&x, from, sizeof x);
    if constexpr (sizeof x < 16)
      return {(lanes<real>)lanes<piece>{x}};
    else if constexpr (lane_count<real> == 2)
      return {x};
    else
      return {shuffle<0, 1, 2, 3>(x, piece{})};
  }
  void store_one(T* to) const {
    piece x;
    if constexpr (sizeof x < 16)
      x = ((lanes<piece>)v)[0];
    else
      x = shuffle<0, 1>(v, v);
    memcpy(static_cast<void*>(to), &x, sizeof x);
  }
  /// number(0), number(1), ...
  template <class Number>
  static pack of(Number&& number) {
    const auto lane = [&](size_t k) -> real {
      if constexpr (is_complex<T>)
        return k % 2 ? number(k / 2).imag() : number(k / 2).real();
      else
        return number(k);
    };
    return [&]<size_t... k>(std::index_sequence<k...>) { return pack{{lane(k)...}}; }
    (std::make_index_sequence<lane_count<real>>{});
  }
  T operator[](int64_t k) const {
    if constexpr (is_complex<T>)
      return {v[2 * k], v[2 * k + 1]};
    else
      return v[k];
  }
  void store(T* to) const {
    will_write(to, sizeof v);
    memcpy(static_cast<void*>(to), &v, sizeof v);
  }

  friend pack operator+(pack x, pack y) { return {x.v + y.v}; }
  friend pack operator-(pack x, pack y) { return {x.v - y.v}; }
  friend pack operator*(T a, pack x) {
    if constexpr (is_complex<T>)
      return {fused(a.imag() * signs(), exchange_parts<real>(x.v), a.real() * x.v)};
    else
      return {a * x.v};
  }
  friend pack operator*(real a, pack x) requires is_complex<T> { return {a * x.v}; }
  /// i x
  friend pack times_i(pack x) requires is_complex<T> { return {signs() * exchange_parts<real>(x.v)}; }
  /// The sum of its numbers, half of them at a time
  friend T total(pack x) {
    if constexpr (size >= 2) x.v += moved<size / 2>(x.v);
    if constexpr (size >= 4) x.v += moved<size / 4>(x.v);
    if constexpr (size >= 8) x.v += moved<size / 8>(x.v);
    return x[0];
  }
  friend pack conjugate(pack x) {
    if constexpr (is_complex<T>)
      for (int64_t k = 1; k < lane_count<real>; k += 2) x.v[k] = -x.v[k];
    return x;
  }
  /// a x + y
  friend pack multiply_add(T a, pack x, pack y) {
    if constexpr (is_complex<T>)
      return {fused(a.imag() * signs(), exchange_parts<real>(x.v), fused(everywhere(a.real()), x.v, y.v))};
    else
      return {fused(everywhere(a), x.v, y.v)};
  }
  friend pack multiply_add(real a, pack x, pack y) requires is_complex<T> { return {fused(everywhere(a), x.v, y.v)}; }
  /// The same with a factor for each number
  friend pack multiply_add(pack a, pack x, pack y) {
    if constexpr (is_complex<T>)
      return {fused(both_parts<1>(a.v) * signs(), exchange_parts<real>(x.v), fused(both_parts<0>(a.v), x.v, y.v))};
    else
      return {fused(a.v, x.v, y.v)};
  }

 private:
  typedef double pair __attribute__((vector_size(16)));
  /// What holds the bits of one number, so that a complex one moves as a whole
  using piece = std::conditional_t<sizeof(T) == 16, pair, std::conditional_t<sizeof(T) == 8, double, float>>;
  /// Each number `by` places further to the front
  template <int64_t by>
  static lanes<real> moved(lanes<real> x) {
    constexpr size_t count = lane_count<real>, shift = by * sizeof(T) / sizeof(real);
    return [&]<size_t... k>(std::index_sequence<k...>) { return shuffle<((k + shift) % count)...>(x, x); }
    (std::make_index_sequence<count>{});
  }
  /// (re, im) becomes (re, re) or (im, im)
  template <size_t part>
  static lanes<real> both_parts(lanes<real> x) {
    return [&]<size_t... k>(std::index_sequence<k...>) { return shuffle<(k / 2 * 2 + part)...>(x, x); }
    (std::make_index_sequence<lane_count<real>>{});
  }
  static lanes<real> everywhere(real a) { return a - lanes<real>{}; }
  /// i x = signs() exchange_parts(x.v)
  static lanes<real> signs() {
    lanes<real> all{};
    for (int64_t k = 0; k < lane_count<real>; ++k) all[k] = k % 2 ? 1 : -1;
    return all;
  }
  /// a x + y. Left to the compiler, it would be rounded once in one loop and twice in another.
  static lanes<real> fused(lanes<real> a, lanes<real> x, lanes<real> y) {
#if defined __FMA__ && defined __clang__
    return __builtin_elementwise_fma(a, x, y);
#elif defined __FMA__  // <immintrin.h> would cost every file half a second
    if constexpr (sizeof(real) == 4)
      return __builtin_ia32_vfmaddps256(a, x, y);
    else
      return __builtin_ia32_vfmaddpd256(a, x, y);
#else
    return a * x + y;
#endif
  }
};

/// a x + y of single numbers, as pack has it
template <class T>
T multiply_add(T a, T x, T y) {
  return a * x + y;
}

}  // namespace orvo
