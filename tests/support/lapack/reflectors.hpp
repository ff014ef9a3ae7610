// Householder factorizations multiplied out by plain loops
#pragma once

#include "tests/support/lapack/lapack.hpp"

namespace orvo::test {

/// C = H(0) H(1) ... C, where H(j) = I - tau(j) v v^H for column j of V
template <class T>
matrix<T> reflected(const matrix<T>& v, const T* tau, matrix<T> c) {
  for (int64_t col = 0; col < c.cols; ++col)
    for (int64_t j = v.cols - 1; j >= 0; --j) {
      T product = 0;
      for (int64_t i = 0; i < v.rows; ++i) product += conjugate(v(i, j)) * c(i, col);
      for (int64_t i = 0; i < v.rows; ++i) c(i, col) -= tau[j] * product * v(i, j);
    }
  return c;
}

/// Whether the factors are a QR factorization of A: Q R restores every column, whatever its scale; each reflector is
/// unitary; the diagonal of R is real.
template <class T>
::testing::AssertionResult is_qr_of(matrix<T> a, const matrix<T>& factors, const T* tau) {
  const int64_t k = std::min(a.rows, a.cols);
  const matrix<T> v = trapezoid('L', factors, a.rows, k, true);
  for (int64_t j = 0; j < k; ++j) {
    long double squares = 0;  // of up to 400,000 elements
    for (int64_t i = 0; i < a.rows; ++i) squares += std::norm(v(i, j));
    const double defect = std::abs(2 * std::real(tau[j]) - std::norm(tau[j]) * squares);
    if (!(defect < 100 * epsilon<T>) || std::imag(factors(j, j)) != 0)
      return ::testing::AssertionFailure() << "reflector " << j;
  }
  matrix<T> r = trapezoid('U', factors, a.rows, a.cols);
  for (int64_t j = 0; j < a.cols; ++j) {
    real_of<T> scale = 0;
    for (int64_t i = 0; i < a.rows; ++i) scale = std::max(scale, magnitude(a(i, j)));
    for (int64_t i = 0; scale > 0 && i < a.rows; ++i) {
      a(i, j) /= scale;
      r(i, j) /= scale;
    }
  }
  return small_residual(reflected(v, tau, r), a);
}

/// A zero column, a finished one, and columns whose squares overflow and vanish
template <class T>
matrix<T> with_hard_columns(matrix<T> a) {
  using limits = std::numeric_limits<real_of<T>>;
  const real_of<T> huge = std::sqrt(limits::max()), tiny = std::sqrt(limits::min());
  const real_of<T> scales[] = {1, 0, huge / 8, 1, huge * 1e5f, tiny, 1, tiny / 1e8f, tiny * 1e4f};
  for (int64_t j = 0; j < std::min<int64_t>(a.cols, std::ssize(scales)); ++j)
    for (int64_t i = 0; i < a.rows; ++i) a(i, j) *= j == 0 && i > 0 ? 0 : scales[j];
  return a;
}

}  // namespace orvo::test
