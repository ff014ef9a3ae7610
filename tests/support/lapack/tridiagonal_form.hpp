// Hermitian matrices to be reduced, and the judgement of a tridiagonal form.
#pragma once

#include "tests/support/lapack/symmetric.hpp"

/// An exported routine by its names for real and for complex data
#define ORVO_LAPACK_TWIN_OF(T, name, complex_name)                                                     \
  ::orvo::test::of_precision<T>(orvo_lapack_s##name, orvo_lapack_d##name, orvo_lapack_c##complex_name, \
                                orvo_lapack_z##complex_name)

namespace orvo::test {

/// Random, with kd diagonals on each side of the main one
template <class T>
matrix<T> hermitian_band(int64_t n, int64_t kd, real_of<T> scale = 1) {
  auto a = matrix<T>::random(n, n, 3);
  for (int64_t j = 0; j < n; ++j) {
    a(j, j) = scale * std::real(a(j, j));
    for (int64_t i = j + 1; i < n; ++i) {
      a(i, j) = i - j > kd ? T(0) : scale * a(i, j);
      a(j, i) = conjugate(a(i, j));
    }
  }
  return a;
}

template <class T>
struct tridiagonal_form {
  std::vector<real_of<T>> d, e;  // e ends with a guard

  explicit tridiagonal_form(int64_t n) : d(n, nan_value<real_of<T>>()), e(d) { e.back() = matrix<real_of<T>>::guard(); }

  /// Whether A = Q T Q^H with a unitary Q
  ::testing::AssertionResult restores(const matrix<T>& a, const matrix<T>& q) const {
    if (e.back() != matrix<real_of<T>>::guard()) return ::testing::AssertionFailure() << "e is overrun";
    matrix<T> t = identity<T>(a.rows, a.rows);
    for (int64_t i = 0; i < a.rows; ++i) {
      t(i, i) = d[i];
      if (i > 0) t(i, i - 1) = t(i - 1, i) = e[i - 1];
    }
    if (auto unitary = orthonormal_columns(q); !unitary) return unitary << " (Q^H Q)";
    return small_residual(times('N', times(q, t), 'C', q), a);
  }
};

}  // namespace orvo::test
