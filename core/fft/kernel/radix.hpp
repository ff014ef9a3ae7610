// Transforms of a few points in registers, of as many lines at once as a register has lanes.
//
// The files that include this are compiled for a processor of their own each (core/fft/kernel/kernel.hpp), so it calls
// no function that others might share, and every name carries the vector width.
#pragma once

#include <cstdint>

#include "core/count_to.hpp"

namespace orvo::fft::kernels {

/// cos(2 pi k / n) and sin(2 pi k / n), by their series
consteval double cosine(int k, int n) {
  const long double x = 2 * 3.14159265358979323846264338327950288L * k / n;
  long double sum = 0, term = 1;
  for (int i = 1; i < 60; i += 2) {
    sum += term;
    term *= -x * x / (i * (i + 1));
  }
  return static_cast<double>(sum);
}
consteval double sine(int k, int n) { return cosine(4 * k - n, 4 * n); }

template <int k>
struct constant {
  constexpr operator int() const { return k; }
};

/// f(0), ..., f(n - 1) with constant arguments, so that arrays of registers stay in registers
template <int n, class F>
inline void each(F&& f) {
  [&]<int... k>(numbers<k...>) { (f(constant<k>()), ...); }
  (count_to<n>());
}

template <class R, int bytes>
struct radix {
  typedef R vec __attribute__((vector_size(bytes)));
  struct point {
    vec re, im;
    friend point operator+(point x, point y) { return {x.re + y.re, x.im + y.im}; }
    friend point operator-(point x, point y) { return {x.re - y.re, x.im - y.im}; }
    friend point minus_i(point x) { return {x.im, -x.re}; }
    template <class Factor>
    friend point times(point x, Factor re, Factor im) {
      return {x.re * re - x.im * im, x.im * re + x.re * im};
    }
  };

  /// X(k) = sum over j of x(j) exp(-2 pi i j k / n)
  template <int n>
  static void transform(point (&x)[n]) {
    if constexpr (n == 2) {
      const point difference = x[0] - x[1];
      x[0] = x[0] + x[1];
      x[1] = difference;
    } else if constexpr (n == 4) {
      composite<2, 2>(x);
    } else if constexpr (n % 4 == 0) {
      composite<4, n / 4>(x);
    } else if constexpr (n % 2 == 0) {
      composite<2, n / 2>(x);
    } else if constexpr (n > 3 && n % 3 == 0) {
      composite<3, n / 3>(x);
    } else {
      odd<n>(x);
    }
  }

 private:
  /// n = a b: b-point transforms of every a-th point, factors, and a-point transforms of their results
  template <int a, int b>
  static void composite(point (&x)[a * b]) {
    constexpr int n = a * b;
    point y[b][a];
    each<a>([&](auto j) {
      point part[b];
      each<b>([&](auto l) { part[l] = x[j + a * l]; });
      transform(part);
      each<b>([&](auto k) { y[k][j] = rotated<j * k, n>(part[k]); });
    });
    each<b>([&](auto k) {
      transform(y[k]);
      each<a>([&](auto l) { x[k + b * l] = y[k][l]; });
    });
  }

  /// exp(-2 pi i k / n) x
  template <int k, int n>
  static point rotated(point x) {
    if constexpr (k == 0)
      return x;
    else if constexpr (4 * k == n)
      return minus_i(x);
    else if constexpr (n % 4 == 0 && 4 * k > n)
      return rotated<k - n / 4, n>(minus_i(x));
    else if constexpr (8 * k == n) {
      constexpr R half = cosine(1, 8);
      return {(x.re + x.im) * half, (x.im - x.re) * half};
    } else {
      constexpr R re = cosine(k, n), im = -sine(k, n);
      return times(x, re, im);
    }
  }

  /// X(k), X(n - k) = x0 + sum over 0 < j < n/2 of cos(2 pi j k / n) (x(j) + x(n - j))
  ///                    -+ i sum                  of sin(2 pi j k / n) (x(j) - x(n - j))
  template <int n>
  static void odd(point (&x)[n]) {
    constexpr int pairs = n / 2;
    const point first = x[0];
    point sum[pairs], difference[pairs];
    each<pairs>([&](auto j) {
      sum[j] = x[j + 1] + x[n - 1 - j];
      difference[j] = x[j + 1] - x[n - 1 - j];
      x[0] = x[0] + sum[j];
    });
    each<pairs>([&](auto i) {
      constexpr int k = decltype(i)() + 1;
      point even_part = first, odd_part{};
      each<pairs>([&](auto j) {
        constexpr int jk = (decltype(j)() + 1) * k % n;
        constexpr R re = cosine(jk, n), im = sine(jk, n);
        even_part = {even_part.re + sum[j].re * re, even_part.im + sum[j].im * re};
        if constexpr (j == 0)
          odd_part = {difference[j].re * im, difference[j].im * im};
        else
          odd_part = {odd_part.re + difference[j].re * im, odd_part.im + difference[j].im * im};
      });
      const point turned = minus_i(odd_part);
      x[k] = even_part + turned;
      x[n - k] = even_part - turned;
    });
  }
};

}  // namespace orvo::fft::kernels
