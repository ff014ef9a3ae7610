// How many threads a matrix-vector operation deserves and how its matrix is divided among them: pure functions of the
// sizes.
#pragma once

#include "core/types.hpp"
#include "services/split.hpp"

namespace orvo::level2 {

struct gemv_limits {
  int64_t sequential;               // both sides below this: one thread
  int64_t long_side, short_side;    // x at least this long and y at most this: the threads divide x
  int64_t part;                     // elements of y a thread, from which its part counts as long
  int64_t plain[2], transposed[2];  // least work of each of up to 12 threads: short part, long part
  int64_t team_work, dynamic_work;  // the least work of each thread of a larger team, fixed and in dynamic mode
};
template <class T>
inline constexpr gemv_limits gemv_limits_of{};
template <>
inline constexpr gemv_limits gemv_limits_of<float>{128, 20000, 200, 32, {1536, 3072}, {2048, 4096}, 4096, 3072};
template <>
inline constexpr gemv_limits gemv_limits_of<double>{64, 10000, 100, 64, {1536, 3072}, {2048, 4096}, 4096, 3072};
template <>
inline constexpr gemv_limits gemv_limits_of<std::complex<float>>{256,          10000,        100,  64,
                                                                 {1024, 2048}, {1024, 2048}, 2048, 2048};
template <>
inline constexpr gemv_limits gemv_limits_of<std::complex<double>>{64,          5000,        50,   32,
                                                                  {512, 1024}, {512, 1024}, 1024, 1024};

/// Whether the threads of a product divide x, each with a y of its own, because y is too short to divide.
template <class T>
constexpr bool gemv_divides_x(int64_t length_x, int64_t length_y) {
  return length_x >= gemv_limits_of<T>.long_side && length_y <= gemv_limits_of<T>.short_side;
}

/// Threads for y = op(A) x within a budget of at least 2; 1: not worth a team.
template <class T>
constexpr int64_t gemv_threads(bool transposed, int64_t length_x, int64_t length_y, int64_t budget, bool dynamic) {
  constexpr gemv_limits limits = gemv_limits_of<T>;
  if (gemv_divides_x<T>(length_x, length_y)) return budget;
  int64_t part = length_y / budget;
  if (budget > 12) {
    if (part * length_x >= limits.team_work) return budget;
    if (part == 0 || !dynamic) return 1;
    return std::clamp<int64_t>(length_x * length_y / limits.dynamic_work, 1, budget);
  }
  if (!transposed) {  // rows go to the threads in eights
    part = part / 8 * 8;
    if (std::is_same_v<T, float> && part == 8) part = 0;
  }
  const auto& by_part = transposed ? limits.transposed : limits.plain;
  const int64_t least = part < limits.part ? by_part[0] : by_part[1];
  return part * length_x >= least ? budget : 1;
}

/// Threads for an operation that gives each thread whole columns, at least 32
constexpr int64_t column_threads(int64_t n, int64_t budget) {
  return n <= 32 * budget ? std::max<int64_t>(1, n / 32) : budget;
}

/// The least order of a symmetric or triangular matrix that is worth a team, and the entries a thread that a team of
/// more than 8 must have for the triangular product
struct triangle_limits {
  int64_t symv, syr, trmv, trmv_part;
};
template <class T>
inline constexpr triangle_limits triangle_limits_of{};
template <>
inline constexpr triangle_limits triangle_limits_of<float>{256, 1500, 200, 12};
template <>
inline constexpr triangle_limits triangle_limits_of<double>{144, 1500, 128, 9};
template <>
inline constexpr triangle_limits triangle_limits_of<std::complex<float>>{0, 0, 128, 7};
template <>
inline constexpr triangle_limits triangle_limits_of<std::complex<double>>{0, 0, 96, 6};

/// Lines of a triangle for the members of a team, `growing` when the last one is the longest. Half of the team takes
/// the long lines; it gets a third of a large triangle's and half of a small one's. Each thread has whole eights, the
/// first of a half up to eight more:                                1500 over 4 -> growing 504 496 256 244
constexpr range split_two_groups(bool growing, int64_t n, int64_t p, int64_t t) {
  const int64_t half = p / 2;
  const int64_t share = (n <= 1024 ? n / 2 : growing ? 2 * n / 3 : n / 3) / 8 * 8;
  if (t < half) return split_granules(share, 8, half, t);
  return split_granules(n - share, 8, p - half, t - half).moved_by(share);
}

}  // namespace orvo::level2
