// What the kernels share about pivots.
#pragma once

#include <cmath>
#include <limits>
#include <numeric>

#include "core/direct_solver/kernels/kernels.hpp"
#include "core/direct_solver/vectors.hpp"

namespace orvo::pds {

/// The entry on the other side of the diagonal
template <class T>
T mirrored(bool hermitian, T x) {
  return hermitian ? conjugate(x) : x;
}

template <class T>
bool is_finite(T x) {
  return std::isfinite(std::real(x)) && std::isfinite(std::imag(x));
}

/// Pivots below |threshold| are small. Those below this modulus are raised to it: all small ones, or with a threshold
/// below 0 only what rounding may have made. That is taken for more where there are rows below, which grow by the
/// pivot's inverse, than for a last pivot, which may be as small and sound.
template <class R>
R least_pivot(pivot_rule<R> rule) {
  if (rule.threshold >= 0) return rule.threshold;
  const R roundings = rule.rows_below ? 64 : 8;
  return -rule.threshold * roundings * std::sqrt(std::numeric_limits<R>::epsilon());
}

/// Counts a small pivot, and raises one that is too small, keeping its sign or phase. False if it can't be divided by.
/// A pivot of exactly 0 with rows below it is a constraint's, eliminated before its unknowns. It is raised all the way:
/// half of the digits are lost then, and not nearly all.
template <class T>
bool make_usable(T& pivot, pivot_rule<real_of<T>> rule, pivot_counts& counts) {
  if (!is_finite(pivot)) return false;
  const real_of<T> modulus = std::abs(pivot);
  const real_of<T> small = std::abs(rule.threshold);
  if (modulus < small) {
    ++counts.perturbed;
    const real_of<T> least = modulus == 0 && rule.rows_below ? small : least_pivot(rule);
    if (modulus < least) pivot = modulus == 0 ? T(least) : pivot / modulus * least;
  }
  return pivot != T(0);
}

template <class I>
void no_interchanges(int64_t n, I* pivots) {
  std::iota(pivots, pivots + n, I{1});
}

/// Calls exchange(first column of the pivot, i, j) for every interchange of two rows i and j, in their order and from
/// 0. A 2 x 2 pivot, marked by two negative entries, has exchanged its second row.
template <class I, class Exchange>
void for_each_interchange(int64_t n, const I* pivots, Exchange&& exchange) {
  for (int64_t k = 0; k < n; ++k) {
    const int64_t pivot = k;
    if (pivots[k] < 0) ++k;
    const int64_t other = std::abs(pivots[k]) - 1;
    if (other != k) exchange(pivot, k, other);
  }
}

/// Divides rows (y1, y2) from the right by the block [a b'; b c], b' mirroring b. As in LAPACK everything is scaled by
/// b, the large entry, so that the determinant neither overflows nor vanishes.
template <class T>
class pair_inverse {
 public:
  pair_inverse(bool hermitian, T a, T b, T c) : c_(c / b), a_(a / mirrored(hermitian, b)) {
    const T t = T(1) / (c_ * a_ - T(1));
    first_ = t / mirrored(hermitian, b);
    second_ = t / b;
  }
  T first(T y1, T y2) const { return first_ * (c_ * y1 - y2); }
  T second(T y1, T y2) const { return second_ * (a_ * y2 - y1); }

 private:
  T c_, a_, first_, second_;
};

/// The largest magnitude among n values, or a NaN among them
template <class T>
real_of<T> largest_magnitude(int64_t n, const T* x) {
  running_max<real_of<T>> largest;
  for (int64_t i = 0; i < n; ++i) largest.include(magnitude(x[i]));
  return largest.get();
}

/// The first of n values that has this magnitude, or else the last one
template <class T>
int64_t position_of(real_of<T> size, int64_t n, const T* x) {
  int64_t i = 0;
  while (i < n - 1 && magnitude(x[i]) != size) ++i;
  return i;
}

}  // namespace orvo::pds
