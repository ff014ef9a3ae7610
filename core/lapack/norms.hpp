// Sequential matrix norms, and the pieces of them that the threads of a team compute. A NaN always reaches the result.
#pragma once

#include "core/lapack/basics.hpp"

namespace orvo {

enum class norm_kind { largest, one, infinity, frobenius, unknown };

constexpr norm_kind norm_named(char letter) {
  switch (upper(letter)) {
    case 'M': return norm_kind::largest;
    case '1':
    case 'O': return norm_kind::one;
    case 'I': return norm_kind::infinity;
    case 'F':
    case 'E': return norm_kind::frobenius;
    default: return norm_kind::unknown;
  }
}

/// The larger of two; a NaN wins.
template <class R>
R larger(R x, R y) {
  return y > x || std::isnan(y) ? y : x;
}

/// A sum of squares as scale^2 sumsq, which neither overflows nor vanishes
template <class R>
struct orvo_lapack_ssq_pair {
  R scale = 0, sumsq = 1;

  /// Adds another sum, in the larger of the two scales.
  void add(orvo_lapack_ssq_pair other) {
    if (other.scale == 0) return;
    if (other.scale > scale || std::isnan(other.scale)) std::swap(*this, other);
    const R ratio = other.scale == scale ? 1 : other.scale / scale;  // both may be infinite
    sumsq += other.sumsq * ratio * ratio;
  }
  R root() const { return scale * std::sqrt(sumsq); }
};

/// A symmetric or Hermitian matrix of which one triangle is stored
template <class T>
struct symmetric_view {
  matrix_view<const T> a;
  bool is_upper;
  bool hermitian;  // the imaginary parts of the diagonal count as 0

  /// The stored rows of a column beside the diagonal
  range strict_rows(int64_t j) const { return is_upper ? range{0, j} : range{j + 1, a.rows}; }
  T diagonal(int64_t j) const { return hermitian ? T(std::real(a(j, j))) : a(j, j); }
};

}  // namespace orvo

/// Adds the squared moduli of n elements.
template <class T>
ORVO_CORE_API void orvo_lapack_lassq(int64_t n, const T* x, int64_t incx,
                                     orvo::orvo_lapack_ssq_pair<orvo::real_of<T>>& sum);
/// A norm of a general matrix; the infinity norm leaves the row sums in work.
template <class T>
ORVO_CORE_API orvo::real_of<T> orvo_lapack_ps_xlange(orvo::norm_kind norm, orvo::matrix_view<const T> a,
                                                     orvo::real_of<T>* work);

/// The largest modulus in some columns of a stored triangle
template <class T>
ORVO_CORE_API orvo::real_of<T> orvo_lapack_lansy_largest(const orvo::symmetric_view<T>& s, orvo::range columns);
/// Writes the sums of moduli of some columns of the whole matrix, one after the other, and returns the largest.
template <class T>
ORVO_CORE_API orvo::real_of<T> orvo_lapack_lansy_sums(const orvo::symmetric_view<T>& s, orvo::range columns,
                                                      orvo::real_of<T>* sums);
