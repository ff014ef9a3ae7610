// How fast one thread is in the routines of LAPACK
#pragma once

#include "blas/level3/speed.hpp"
#include "services/speed.hpp"

namespace orvo {

// Measured with kernels for AVX-512. Elements of the matrix:
inline constexpr speed_alone copy_speed{.s = 15000, .d = 8000, .c = 3200, .z = 2900};
inline constexpr speed_alone packing_speed{.s = 14000, .d = 7400, .c = 7300, .z = 4500};
inline constexpr speed_alone largest_element_speed{.s = 20000, .d = 6200, .c = 830, .z = 470};
inline constexpr speed_alone column_sums_speed{.s = 24000, .d = 16000, .c = 1900, .z = 720};
inline constexpr speed_alone square_sum_speed{.s = 14000, .d = 14000, .c = 8000, .z = 6000};
// Elements of rows that are interchanged:
inline constexpr speed_alone interchange_speed{.s = 5500, .d = 3500, .c = 5500, .z = 4000};
// Pairs of elements that a rotation turns:
inline constexpr speed_alone rotation_speed{.s = 1750, .d = 1750};
// Multiply-adds of substitutions:
inline constexpr speed_alone packed_triangle_speed{.s = 16000, .d = 12000, .c = 4200, .z = 3100};
inline constexpr speed_alone indefinite_solve_speed{.s = 20000, .d = 17000, .c = 8700, .z = 6000};
inline constexpr speed_alone packed_solve_speed{.s = 7600, .d = 5800, .c = 3600, .z = 3300};
// Multiply-adds of factorizations and reductions:
inline constexpr speed_alone panel_speed{.s = 31000, .d = 15600, .c = 13000, .z = 6200};
inline constexpr speed_alone bidiagonal_panel_speed{.s = 15500, .d = 7500, .c = 6900, .z = 3500};
inline constexpr speed_alone indefinite_update_speed{.s = 110000, .d = 59000, .c = 14500, .z = 8300};
inline constexpr speed_alone front_speed{.s = 50000, .d = 26000, .c = 11000, .z = 5500};
inline constexpr speed_alone staircase_speed{.s = 20000, .d = 9500, .c = 8000, .z = 4500};
inline constexpr speed_alone tridiagonal_speed{.s = 30000, .d = 17500, .c = 10300, .z = 3300};
// Multiply-adds of the routines that form Q and apply it:
inline constexpr speed_alone q_generation_speed{.s = 55000, .d = 16000, .c = 8000, .z = 5200};
inline constexpr speed_alone q_application_speed{.s = 45000, .d = 24000, .c = 18000, .z = 12000};
// Elements of Q, or of the eigenvectors, that band reductions, and divide and conquer, form:
inline constexpr speed_alone band_with_q_speed{.s = 48, .d = 48, .c = 29, .z = 35};
inline constexpr speed_alone division_speed{.s = 40, .d = 30, .c = 40, .z = 30};

/// Small orders take longer than their multiply-adds: in panels and on short vectors, each element costs some time too.
struct elimination_speed {
  speed_alone multiply_adds, elements;

  template <class T>
  constexpr double microseconds(double work, double count) const {
    return work / multiply_adds.of<T>() + count / elements.of<T>();
  }
};
inline constexpr elimination_speed packed_tridiagonal_speed{{.s = 21000, .d = 10000, .c = 8300, .z = 4000},
                                                            {.s = 41, .d = 58, .c = 19, .z = 37}};
inline constexpr elimination_speed band_lu_speed{{.s = 1000000, .d = 150000, .c = 200000, .z = 22000},
                                                 {.s = 115, .d = 120, .c = 52, .z = 90}};

/// How long one thread takes to eliminate k columns of a dense m x n matrix by LU: mostly products
template <class T>
double lu_microseconds(double m, double n, double k) {
  constexpr speed_alone elements{.s = 850, .d = 700, .c = 380, .z = 330};
  const double multiply_adds = k * (m * n - (m + n) * k / 2 + k * k / 3);
  return level3_microseconds<T>(gemm_speed, multiply_adds) + k * std::max(m, n) / elements.of<T>();
}
/// How many times as long other factorizations take: QR has twice the work, Cholesky half of it.
inline constexpr double qr_beside_lu = 2.2, cholesky_beside_lu = 0.5, packed_cholesky_beside_lu = 0.6;

}  // namespace orvo
