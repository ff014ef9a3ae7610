// What the LAPACK kernels of the core and the threaded drivers share: a view of a matrix, routine names, reports.
#pragma once

#include <algorithm>
#include <limits>
#include <string_view>

#include "core/range.hpp"
#include "core/serv/progress.hpp"
#include "core/serv/services.hpp"

/// The first and the last call of a thread in a region that calls kernels. These kernels need no preparation.
inline void orvo_lapack_omp_parallel_enter() {}
inline void orvo_lapack_omp_parallel_exit() {}

namespace orvo {

/// A matrix stored column by column, counted from 0
template <class T>
struct matrix_view {
  T* data;
  int64_t rows, cols, ld;

  T* at(int64_t i, int64_t j) const { return data + i + j * ld; }
  T& operator()(int64_t i, int64_t j) const { return *at(i, j); }
  matrix_view block(range r, range c) const { return {at(r.first, c.first), r.size(), c.size(), ld}; }
  matrix_view columns(range c) const { return block({0, rows}, c); }
  /// From element (i, j) to the lower right corner
  matrix_view from(int64_t i, int64_t j) const { return block({i, rows}, {j, cols}); }
  operator matrix_view<const T>() const { return {data, rows, cols, ld}; }
};

/// routine_name<double>("GETRF") reads "DGETRF".
template <class T>
class routine_name {
 public:
  constexpr explicit routine_name(std::string_view stem) : length_(1 + std::min(stem.size(), sizeof text_ - 2)) {
    text_[0] = upper(scalar_traits<T>::letter);
    std::copy_n(stem.begin(), length_ - 1, text_ + 1);
  }
  constexpr const char* c_str() const { return text_; }
  constexpr int64_t size() const { return static_cast<int64_t>(length_); }
  constexpr operator std::string_view() const { return {text_, length_}; }

 private:
  char text_[16] = {};
  size_t length_;
};

/// Reports the illegal argument of a routine, named without its precision letter, and returns the info: -position.
template <class T>
int64_t refuse(std::string_view stem, int64_t position) {
  const routine_name<T> name(stem);
  orvo_serv_xerbla(name.c_str(), &position, name.size());
  return -position;
}

/// Reports that a routine has come to column `step`; true if it is to stop.
template <class T>
bool asked_to_stop(std::string_view stem, int64_t thread, int64_t step) {
  const routine_name<T> name(stem);
  const auto thread32 = static_cast<int32_t>(thread), step32 = static_cast<int32_t>(step);
  return orvo_serv_progress(&thread32, &step32, name.c_str(), name.size()) != 0;
}

/// The lwork that asks for the size of the work array
inline constexpr int64_t work_query = -1;

/// Writes a size to work[0]: at least 1, and rounded up, since a float above 2^24 may lie below the integer.
template <class T>
void store_work_size(T* work, int64_t count) {
  count = std::max<int64_t>(count, 1);
  auto size = static_cast<real_of<T>>(count);
  if (static_cast<long double>(size) < count) size = std::nextafter(size, std::numeric_limits<real_of<T>>::max());
  work[0] = size;
}

/// The smallest number whose reciprocal doesn't overflow, and the largest relative error of a rounding: lamch's S and E
template <class T>
inline constexpr real_of<T> safe_minimum = std::numeric_limits<real_of<T>>::min();
template <class T>
inline constexpr real_of<T> unit_roundoff = std::numeric_limits<real_of<T>>::epsilon() / 2;

}  // namespace orvo
