// Test matrices and the one tolerance of each type.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>
#include <vector>

#include "core/types.hpp"

namespace orvo::test {

using precisions = ::testing::Types<float, double, std::complex<float>, std::complex<double>>;
using real_precisions = ::testing::Types<float, double>;
using complex_precisions = ::testing::Types<std::complex<float>, std::complex<double>>;

template <class T>
inline constexpr real_of<T> epsilon = std::numeric_limits<real_of<T>>::epsilon();

template <class T>
T nan_value() {
  const real_of<T> nan = std::numeric_limits<real_of<T>>::quiet_NaN();
  if constexpr (is_complex<T>)
    return {nan, nan};
  else
    return nan;
}

/// Numbers in [-1, 1]; complex ones in both parts
template <class T>
class random_numbers {
 public:
  explicit random_numbers(unsigned seed = 1) : state_(seed) {}
  T operator()() {
    // splitmix64: large matrices must not take longer to fill than to multiply
    const auto next = [this] {
      uint64_t x = state_ += 0x9e3779b97f4a7c15;
      x = (x ^ (x >> 30)) * 0xbf58476d1ce4e5b9;
      x = (x ^ (x >> 27)) * 0x94d049bb133111eb;
      return real_of<T>(static_cast<int64_t>(x ^ (x >> 31)) * 0x1p-63);
    };
    if constexpr (is_complex<T>) {
      const auto re = next();
      return {re, next()};
    } else {
      return next();
    }
  }

 private:
  uint64_t state_;
};

/// A column-major matrix whose padding (rows below the last, and a column behind) holds a guard value.
template <class T>
struct matrix {
  int64_t rows, cols, ld;
  std::vector<T> data;

  matrix(int64_t r, int64_t c, int64_t padding = 0)
      : rows(r), cols(c), ld(std::max<int64_t>(1, r + padding)), data(ld * (c + 1), guard()) {}

  static T guard() { return T(real_of<T>(-77.25)); }
  static matrix random(int64_t r, int64_t c, int64_t padding = 0, unsigned seed = 1) {
    matrix m(r, c, padding);
    random_numbers<T> next(seed);
    for (int64_t j = 0; j < c; ++j)
      for (int64_t i = 0; i < r; ++i) m(i, j) = next();
    return m;
  }
  void fill(T x) {
    for (int64_t j = 0; j < cols; ++j) std::fill_n(&data[j * ld], rows, x);
  }
  T& operator()(int64_t i, int64_t j) { return data[i + j * ld]; }
  const T& operator()(int64_t i, int64_t j) const { return data[i + j * ld]; }
  T* ptr() { return data.data(); }
  const T* ptr() const { return data.data(); }

  bool padding_intact() const {
    for (int64_t j = 0; j <= cols; ++j)
      for (int64_t i = j < cols ? rows : 0; i < ld; ++i)
        if (data[i + j * ld] != guard()) return false;
    return true;
  }
};

/// A triangle that is easy to invert, with NaN in the half that must not be read. With a unit diagonal that isn't read
/// either.
template <class T>
matrix<T> triangle(char uplo, int64_t n, bool unit = false) {
  auto a = matrix<T>::random(n, n, 3, 1);
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i)
      if (i == j)
        a(i, j) = unit ? nan_value<T>() : T(1.5);
      else
        a(i, j) = (uplo == 'U' ? i > j : i < j) ? nan_value<T>() : a(i, j) / T(real_of<T>(n));
  return a;
}

/// Whether |x - y| <= factor eps scale everywhere; false for any NaN. `scale` bounds the sum of the magnitudes that an
/// element adds up: for a product of depth k of numbers in [-1, 1], k + 1.
template <class T>
::testing::AssertionResult near(const matrix<T>& x, const matrix<T>& y, double scale, double factor = 4) {
  const double bound = factor * epsilon<T> * std::max(scale, 1.0);
  for (int64_t j = 0; j < x.cols; ++j)
    for (int64_t i = 0; i < x.rows; ++i)
      if (!(std::norm(x(i, j) - y(i, j)) <= bound * bound))
        return ::testing::AssertionFailure()
               << "(" << i << ", " << j << "): " << x(i, j) << " is not " << y(i, j) << " within " << bound;
  return ::testing::AssertionSuccess();
}

}  // namespace orvo::test
