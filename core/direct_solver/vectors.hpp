// The direct solver's small services: vectors of real or complex values, and its lines of progress.
#pragma once

#include <algorithm>
#include <bit>
#include <type_traits>

#include "core/types.hpp"

namespace orvo::pds {

/// x = 0
template <class T>
void orvo_pds_pvclrr(int64_t n, T* x) {
  std::fill_n(x, n, T(0));
}

/// y = x
template <class T>
void orvo_pds_pvmovxy(int64_t n, const T* x, T* y) {
  std::copy_n(x, n, y);
}

/// The sum of x(i) conj(y(i))
template <class T>
T orvo_pds_pdscap1(int64_t n, const T* x, const T* y) {
  T sum = 0;
  for (int64_t i = 0; i < n; ++i) sum += x[i] * conjugate(y[i]);
  return sum;
}

/// The sum of |x(i)|^2
template <class T>
real_of<T> orvo_pds_cnorm2(int64_t n, const T* x) {
  real_of<T> sum = 0;
  for (int64_t i = 0; i < n; ++i) sum += std::norm(x[i]);
  return sum;
}

/// The largest of numbers without a sign; a NaN is above all. It compares their bit patterns, which are in the same
/// order and let a loop run in vector registers.
template <class R>
class running_max {
 public:
  void include(R size) { bits_ = std::max(bits_, std::bit_cast<pattern>(size)); }
  R get() const { return std::bit_cast<R>(bits_); }

 private:
  using pattern = std::conditional_t<sizeof(R) == sizeof(int64_t), int64_t, int32_t>;
  pattern bits_ = 0;
};

enum class percent_line { open = -1, step = 1 };

/// Opens the line that shows how far a factorization has come, or adds a percentage to it; 100 ends the line.
ORVO_CORE_API void orvo_pds_prints_per_cent(percent_line mode, int percent);

/// One line for an iteration of CGS, unless `print` is 0
ORVO_CORE_API void orvo_pds_wr_test_cgs(int64_t iteration, double measure, int64_t print);

}  // namespace orvo::pds
