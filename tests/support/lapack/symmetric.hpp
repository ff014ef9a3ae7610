// Symmetric test matrices, and packed storage by plain loops.
#pragma once

#include "tests/support/lapack/lapack.hpp"

namespace orvo::test {

/// Hermitian, or symmetric, with a dominant positive diagonal; both triangles are filled.
template <class T>
matrix<T> dominant(int64_t n, bool hermitian = true) {
  auto a = matrix<T>::random(n, n, 3);
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < j; ++i) a(i, j) = hermitian ? conjugate(a(j, i)) : a(j, i);
    a(j, j) = (hermitian ? T(std::real(a(j, j))) : a(j, j)) + T(real_of<T>(n + 1));
  }
  return a;
}

inline bool in_triangle(char uplo, int64_t i, int64_t j) { return upper(uplo) == 'U' ? i <= j : i >= j; }

/// One triangle, packed, and a guard value behind it
template <class T>
std::vector<T> packed(char uplo, const matrix<T>& a) {
  std::vector<T> ap;
  for (int64_t j = 0; j < a.cols; ++j)
    for (int64_t i = 0; i < a.rows; ++i)
      if (in_triangle(uplo, i, j)) ap.push_back(a(i, j));
  ap.push_back(matrix<T>::guard());
  return ap;
}

/// The way back, with zeros in the other triangle
template <class T>
matrix<T> unpacked(char uplo, int64_t n, const std::vector<T>& ap) {
  matrix<T> a(n, n);
  auto next = ap.begin();
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i) a(i, j) = in_triangle(uplo, i, j) ? *next++ : T(0);
  EXPECT_EQ(*next, matrix<T>::guard());
  return a;
}

/// U^H U or L L^H
template <class T>
matrix<T> cholesky_product(char uplo, const matrix<T>& factor) {
  const matrix<T> f = trapezoid(upper(uplo), factor, factor.rows, factor.cols);
  return upper(uplo) == 'U' ? times('C', f, 'N', f) : times('N', f, 'C', f);
}

}  // namespace orvo::test
