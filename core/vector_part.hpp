// Parts of strided vectors, as the threads of a team take them.
#pragma once

#include <cstdint>

namespace orvo {

/// The pointer to hand a routine for elements first .. first + length - 1 of a vector of n elements. With a negative
/// increment a vector is stored backwards from its base, and so is each part:
///   n 5, inc -1, elements 0 1 of   4 3 2 1 0   begin at stored element 3
template <class T>
constexpr T* orvo_blas_l1_part_base(T* base, int64_t first, int64_t length, int64_t n, int64_t inc) {
  return base + (inc < 0 ? first + length - n : first) * inc;
}

/// Where element 0 of a vector of n elements stands, from which element i is i inc further
template <class T>
constexpr T* first_element(T* base, int64_t n, int64_t inc) {
  return orvo_blas_l1_part_base(base, 0, 1, n, inc);
}

}  // namespace orvo
