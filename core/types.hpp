// The types that the library computes with, and what the templates over them ask.
#pragma once

#include <cmath>
#include <complex>
#include <cstddef>
#include <cstdint>

#include "orvo/types.h"

// Functions of the core library that the threaded layer (and the tests) may call
#define ORVO_CORE_API __attribute__((visibility("default")))

namespace orvo {

template <class T>
struct scalar_traits;
template <>
struct scalar_traits<float> {
  using real = float;
  static constexpr char letter = 's';
  static constexpr bool is_complex = false;
};
template <>
struct scalar_traits<double> {
  using real = double;
  static constexpr char letter = 'd';
  static constexpr bool is_complex = false;
};
template <>
struct scalar_traits<std::complex<float>> {
  using real = float;
  static constexpr char letter = 'c';
  static constexpr bool is_complex = true;
};
template <>
struct scalar_traits<std::complex<double>> {
  using real = double;
  static constexpr char letter = 'z';
  static constexpr bool is_complex = true;
};

template <class T>
using real_of = typename scalar_traits<T>::real;
template <class T>
inline constexpr bool is_complex = scalar_traits<T>::is_complex;

/// The value for T out of one for each precision
template <class T, class V>
constexpr V pick(V s, V d, V c, V z) {
  constexpr char letter = scalar_traits<T>::letter;
  return letter == 's' ? s : letter == 'd' ? d : letter == 'c' ? c : z;
}

/// The conjugate; a real value unchanged (std::conj would make it complex)
template <class T>
constexpr T conjugate(T x) {
  if constexpr (is_complex<T>)
    return std::conj(x);
  else
    return x;
}

/// beta y as the published routines have it: a factor of 0 gives 0 whatever y holds, a factor of 1 leaves y as it is.
template <class T>
constexpr T scaled(T beta, T y) {
  return beta == T(0) ? T(0) : beta == T(1) ? y : beta * y;
}

/// |x|, of complex numbers |re x| + |im x|: what the BLAS sums up and searches for
template <class T>
real_of<T> magnitude(T x) {
  if constexpr (is_complex<T>)
    return std::abs(x.real()) + std::abs(x.imag());
  else
    return std::abs(x);
}

/// Option letters compare without regard to case.
constexpr char upper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; }
/// Whether a letter names A itself, its transpose or its conjugate transpose
constexpr bool is_trans(char c) { return upper(c) == 'N' || upper(c) == 'T' || upper(c) == 'C'; }
/// Whether a letter names a triangle
constexpr bool is_uplo(char c) { return upper(c) == 'U' || upper(c) == 'L'; }

/// The number of blocks of `size` that cover n, and the length that they cover
constexpr int64_t ceil_div(int64_t n, int64_t size) { return (n + size - 1) / size; }
constexpr int64_t round_up(int64_t n, int64_t unit) { return ceil_div(n, unit) * unit; }

}  // namespace orvo
