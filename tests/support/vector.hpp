// Strided vectors in memory that tells whether anything beside them was used.
#pragma once

#include "tests/support/matrix.hpp"

namespace orvo::test {

/// n elements with an increment; the gaps and a margin on both sides hold NaN. A negative increment stores the elements
/// backwards, as the published routines have it.
template <class T>
struct strided {
  static constexpr int64_t margin = 16;
  int64_t n, inc;
  std::vector<T> data;

  strided(int64_t n, int64_t inc) : n(n), inc(inc), data(n * std::abs(inc) + 2 * margin, nan_value<T>()) { fill(T(0)); }
  static strided random(int64_t n, int64_t inc, unsigned seed = 1) {
    strided v(n, inc);
    random_numbers<T> next(seed);
    for (int64_t i = 0; i < n; ++i) v[i] = next();
    return v;
  }
  void fill(T x) {
    for (int64_t i = 0; i < n; ++i) (*this)[i] = x;
  }
  T* ptr() { return data.data() + margin; }
  const T* ptr() const { return data.data() + margin; }
  T& operator[](int64_t i) { return ptr()[inc >= 0 ? i * inc : (i + 1 - n) * inc]; }
  const T& operator[](int64_t i) const { return const_cast<strided&>(*this)[i]; }

  bool gaps_intact() const {
    strided rest = *this;
    rest.fill(nan_value<T>());
    return std::all_of(rest.data.begin(), rest.data.end(), [](T x) { return x != x; });
  }
};

/// As near() of two matrices, and the gaps of x must still hold what they held.
template <class T>
::testing::AssertionResult near(const strided<T>& x, const strided<T>& y, double scale, double factor = 4) {
  if (!x.gaps_intact()) return ::testing::AssertionFailure() << "written between or beside the elements";
  const double bound = factor * epsilon<T> * std::max(scale, 1.0);
  for (int64_t i = 0; i < x.n; ++i)
    if (!(std::abs(x[i] - y[i]) <= bound))
      return ::testing::AssertionFailure() << "(" << i << "): " << x[i] << " is not " << y[i] << " within " << bound;
  return ::testing::AssertionSuccess();
}

}  // namespace orvo::test
