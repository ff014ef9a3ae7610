/*
 * Computes norms of a general matrix and, for a range of columns, the largest modulus or the
 * column sums of a symmetric or Hermitian one. Apart from the Frobenius norm, the loops get their
 * numbers through with_moduli, which passes real data on as it is and turns complex data into
 * moduli in a small buffer. Maxima are taken on bits or with larger, so that a NaN is not lost.
 * The Frobenius norm gathers one scaled pair per column instead.
 */
#include "core/lapack/norms.hpp"

#include <bit>

#include "core/blas/level1.hpp"

using namespace orvo;

namespace {

/// The moduli of n complex numbers. Their squares are formed in double precision, which holds those of any float.
template <class R>
void take_moduli(int64_t n, const std::complex<R>* x, R* moduli) {
  const R* parts = reinterpret_cast<const R*>(x);
  for (int64_t i = 0; i < n; ++i) {
    const double re = parts[2 * i], im = parts[2 * i + 1];
    moduli[i] = static_cast<R>(std::sqrt(re * re + im * im));
  }
  // In double the squares can overflow or vanish, so such elements are done again with std::abs:
  // 3e200 + 4e200i gives infinity first and then 5e200, 3e-200 + 4e-200i gives 0 first and then
  // 5e-200. A NaN fails both tests and stays.
  if constexpr (std::is_same_v<R, double>) {
    constexpr double least_exact = 0x1p-480;  // below it the squares have lost digits
    for (int64_t i = 0; i < n; ++i)
      if ((moduli[i] < least_exact && x[i] != 0.0) || std::isinf(moduli[i])) moduli[i] = std::abs(x[i]);
  }
}

/// Calls use(piece, values) on pieces of x, with real numbers whose absolute values are the moduli.
template <class T, class Use>
void with_moduli(int64_t n, const T* x, Use&& use) {
  // Real numbers arrive in one piece, uncopied and with their signs, so each use must still take
  // absolute values. Values are indexed from 0 in every piece; piece.first leads back to x.
  if constexpr (is_complex<T>) {
    constexpr int64_t length = 256;
    real_of<T> moduli[length];
    in_blocks({0, n}, length, [&](range piece) {
      take_moduli(piece.size(), x + piece.first, moduli);
      use(piece, moduli);
    });
  } else if (n > 0) {
    use(range{0, n}, x);
  }
}

/// Absolute values are ordered as their bits are, with NaN above all; and integers can be compared in any order.
template <class T>
real_of<T> largest_modulus(int64_t n, const T* x) {
  using R = real_of<T>;
  using bits = std::conditional_t<sizeof(R) == 4, int32_t, int64_t>;
  // These are the bits of +0, the result for n = 0. In float, 1 is 0x3f800000, infinity
  // 0x7f800000, and a NaN without its sign lies above that.
  bits largest = 0;
  with_moduli(n, x, [&](range piece, const R* values) {
    for (int64_t i = 0; i < piece.size(); ++i) largest = std::max(largest, std::bit_cast<bits>(std::abs(values[i])));
  });
  return std::bit_cast<R>(largest);
}

template <class T>
real_of<T> sum_of_moduli(int64_t n, const T* x) {
  real_of<T> sum = 0;
  with_moduli(n, x, [&](range piece, const real_of<T>* values) { sum += orvo_blas_xasum(piece.size(), values, 1); });
  return sum;
}

/// sums(i) += |x(i)|
template <class T>
void add_moduli(int64_t n, const T* x, real_of<T>* sums) {
  with_moduli(n, x, [&](range piece, const real_of<T>* values) {
    for (int64_t i = 0; i < piece.size(); ++i) sums[piece.first + i] += std::abs(values[i]);
  });
}

}  // namespace

template <class T>
void orvo_lapack_lassq(int64_t n, const T* x, int64_t incx, orvo_lapack_ssq_pair<real_of<T>>& sum) {
  // A column norm r enters as r^2 * 1. Norms 3 and 4 give scale 4 and sumsq 1 + 0.75^2 = 1.5625,
  // whose root is 4 * 1.25 = 5.
  sum.add({orvo_blas_xnrm2(n, x, incx), 1});
}

template <class T>
real_of<T> orvo_lapack_ps_xlange(norm_kind norm, matrix_view<const T> a, real_of<T>* work) {
  if (a.rows <= 0 || a.cols <= 0) return 0;
  real_of<T> value = 0;
  orvo_lapack_ssq_pair<real_of<T>> squares;
  switch (norm) {
    case norm_kind::largest:
      for (int64_t j = 0; j < a.cols; ++j) value = larger(value, largest_modulus(a.rows, a.at(0, j)));
      return value;
    case norm_kind::one:
      for (int64_t j = 0; j < a.cols; ++j) value = larger(value, sum_of_moduli(a.rows, a.at(0, j)));
      return value;
    case norm_kind::infinity:
      // add_moduli accumulates, so the row sums must start from 0. Going by columns reads the
      // matrix in the order of its storage.
      std::fill_n(work, a.rows, 0);
      for (int64_t j = 0; j < a.cols; ++j) add_moduli(a.rows, a.at(0, j), work);
      return largest_modulus(a.rows, work);
    case norm_kind::frobenius:
      for (int64_t j = 0; j < a.cols; ++j) orvo_lapack_lassq(a.rows, a.at(0, j), 1, squares);
      return squares.root();
    default: return 0;
  }
}

template <class T>
real_of<T> orvo_lapack_lansy_largest(const symmetric_view<T>& s, range columns) {
  real_of<T> value = 0;
  for (int64_t j = columns.first; j < columns.last; ++j) {
    const range rows = s.strict_rows(j);
    const T diagonal = s.diagonal(j);
    value = larger(value, largest_modulus(rows.size(), s.a.at(rows.first, j)));
    value = larger(value, largest_modulus(1, &diagonal));
  }
  return value;
}

template <class T>
real_of<T> orvo_lapack_lansy_sums(const symmetric_view<T>& s, range columns, real_of<T>* sums) {
  if (columns.empty()) return 0;
  // This loop assigns and the next one adds, so sums needs no clearing but the order matters. For
  // an upper triangle with diagonal 1, 3 and 2 beside it, the first loop gives 1 and 2 + 3 = 5;
  // the second adds the mirrored 2 to column 0, which makes 3 and 5.
  for (int64_t j = columns.first; j < columns.last; ++j) {
    const range rows = s.strict_rows(j);
    const T diagonal = s.diagonal(j);
    sums[j - columns.first] = sum_of_moduli(rows.size(), s.a.at(rows.first, j)) + sum_of_moduli(1, &diagonal);
  }
  // The rest of these columns is stored as the rows of the same numbers.
  for (int64_t j = 0; j < s.a.cols; ++j)
    if (const range rows = overlap(s.strict_rows(j), columns); !rows.empty())
      add_moduli(rows.size(), s.a.at(rows.first, j), sums + (rows.first - columns.first));
  return largest_modulus(columns.size(), sums);
}

#define INSTANTIATE(p, T)                                                                         \
  template void orvo_lapack_lassq(int64_t, const T*, int64_t, orvo_lapack_ssq_pair<real_of<T>>&); \
  template real_of<T> orvo_lapack_ps_xlange(norm_kind, matrix_view<const T>, real_of<T>*);        \
  template real_of<T> orvo_lapack_lansy_largest(const symmetric_view<T>&, range);                 \
  template real_of<T> orvo_lapack_lansy_sums(const symmetric_view<T>&, range, real_of<T>*);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
