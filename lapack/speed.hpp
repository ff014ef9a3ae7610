// How fast one thread is: what the thread budget asks before it grants a call a team.
#pragma once

#include "core/types.hpp"

namespace orvo {

/// What one thread gets through in a microsecond where a team begins to pay, by precision
struct speed_alone {
  double s, d, c, z;

  template <class T>
  constexpr double of() const {
    constexpr bool is_single = sizeof(real_of<T>) == sizeof(float);
    if constexpr (is_complex<T>)
      return is_single ? c : z;
    else
      return is_single ? s : d;
  }
};

// Measured with kernels for AVX-512. Elements of the matrix:
inline constexpr speed_alone copy_speed{.s = 15000, .d = 8000, .c = 3200, .z = 2900};
inline constexpr speed_alone packing_speed{.s = 14000, .d = 7400, .c = 7300, .z = 4500};
inline constexpr speed_alone largest_element_speed{.s = 20000, .d = 6200, .c = 830, .z = 470};
inline constexpr speed_alone column_sums_speed{.s = 24000, .d = 16000, .c = 1900, .z = 720};
inline constexpr speed_alone square_sum_speed{.s = 14000, .d = 14000, .c = 8000, .z = 6000};
// Elements of rows that are interchanged:
inline constexpr speed_alone interchange_speed{.s = 5500, .d = 3500, .c = 5500, .z = 4000};
// Multiply-adds of substitutions, for each right-hand side:
inline constexpr speed_alone packed_triangle_speed{.s = 10600, .d = 9000, .c = 4200, .z = 3100};
inline constexpr speed_alone indefinite_solve_speed{.s = 20000, .d = 17000, .c = 8700, .z = 6000};

}  // namespace orvo
