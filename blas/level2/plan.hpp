// How many threads a matrix-vector operation deserves and how its matrix is divided among them: pure functions of the
// sizes and of the processor's code. The newest processors have rules of their own, the others those that were measured
// on them.
#pragma once

#include "core/serv/processor_codes.hpp"
#include "core/types.hpp"
#include "services/speed.hpp"
#include "services/split.hpp"

namespace orvo::level2 {

// Elements of the matrix, while they are in the thread's cache
inline constexpr speed_alone gemv_speed = speed_by_bytes(88000), ger_speed = speed_by_bytes(75000);
inline constexpr speed_alone symv_speed = speed_by_bytes(88000), trmv_speed = speed_by_bytes(75000);
inline constexpr speed_alone syr_speed = speed_by_bytes(65000), syr2_speed = speed_by_bytes(32000);

/// A part of a vector that one thread writes, its borders moved to the nearest cache lines: threads that write to one
/// line hold each other up. `before` elements of the first line precede the vector of n elements.
///                                                              100 doubles over 3, 2 before -> 30 40 30
template <class T>
constexpr range on_cache_lines(range part, int64_t n, int64_t before) {
  constexpr int64_t line = 64 / sizeof(T);
  const auto nearest = [=](int64_t i) {
    if (i == 0 || i == n) return i;
    return std::clamp<int64_t>((i + before + line / 2) / line * line - before, 0, n);
  };
  return {nearest(part.first), nearest(part.last)};
}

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
constexpr bool gemv_divides_x(int32_t processor, bool transposed, int64_t length_x, int64_t length_y, int64_t budget) {
  if (processor == cpu_avx512) {
    // The kernel for complex types reads whole columns faster than a few of their rows.
    if (is_complex<T> && !transposed && length_x >= 48 * budget) return true;
    const int64_t least = transposed ? 4 : 2 * 64 / sizeof(T);  // elements of y a thread: columns of A, or cache lines
    return length_y < least * budget && length_x >= 2 * length_y;
  }
  return length_x >= gemv_limits_of<T>.long_side && length_y <= gemv_limits_of<T>.short_side;
}

/// Threads for y = op(A) x within a budget of at least 2; 1: not worth a team.
template <class T>
constexpr int64_t gemv_threads(int32_t processor, bool transposed, int64_t length_x, int64_t length_y, int64_t budget,
                               bool dynamic) {
  if (processor == cpu_avx512) return budget;
  constexpr gemv_limits limits = gemv_limits_of<T>;
  if (std::max(length_x, length_y) < limits.sequential) return 1;
  if (gemv_divides_x<T>(processor, transposed, length_x, length_y, budget)) return budget;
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

/// The elements of y for member t of a team of p
template <class T>
constexpr range gemv_part(int32_t processor, bool transposed, int64_t length_y, int64_t before, int64_t p, int64_t t) {
  if (processor != cpu_avx512) return split_granules(length_y, transposed ? 1 : 8, p, t);
  const range part = split_even(length_y, p, t);
  return transposed ? part : on_cache_lines<T>(part, length_y, before);
}

/// Threads for an operation that gives each thread whole columns, at least 32
constexpr int64_t column_threads(int64_t n, int64_t budget) {
  return n <= 32 * budget ? std::max<int64_t>(1, n / 32) : budget;
}

struct matrix_part {
  range rows, columns;
  constexpr bool empty() const { return rows.empty() || columns.empty(); }
};

/// Threads for an update of a matrix by a column and a row
constexpr int64_t ger_threads(int32_t processor, int64_t n, int64_t budget) {
  if (processor == cpu_avx512) return budget;
  return n < 128 ? 1 : column_threads(n, budget);
}
/// What member t of a team of p updates: columns, or rows where there are few columns
template <class T>
constexpr matrix_part ger_part(int32_t processor, int64_t m, int64_t n, int64_t before, int64_t p, int64_t t) {
  if (processor != cpu_avx512) return {{0, m}, split_ceil(n, p, t)};
  if (n < 32) return {on_cache_lines<T>(split_even(m, p, t), m, before), {0, n}};
  return {{0, m}, split_even(n, p, t)};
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

template <class T>
constexpr int64_t syr_threads(int32_t processor, int64_t n, int64_t budget) {
  return processor == cpu_avx512 || n >= triangle_limits_of<T>.syr ? budget : 1;
}
template <class T>
constexpr int64_t trmv_threads(int32_t processor, int64_t n, int64_t budget) {
  constexpr triangle_limits limits = triangle_limits_of<T>;
  if (processor == cpu_avx512) return budget;
  return n < limits.trmv || (budget > 8 && n <= limits.trmv_part * budget) ? 1 : budget;
}

/// Lines of a triangle for the members of a team, `growing` when the last one is the longest. Half of the team takes
/// the long lines; it gets a third of a large triangle's and half of a small one's. Each thread has whole eights, the
/// first of a half up to eight more:                                1500 over 4 -> growing 504 496 256 244
constexpr range split_two_groups(bool growing, int64_t n, int64_t p, int64_t t) {
  const int64_t half = p / 2;
  const int64_t share = (n <= 1024 ? n / 2 : growing ? 2 * n / 3 : n / 3) / 8 * 8;
  if (t < half) return split_granules(share, 8, half, t);
  return split_granules(n - share, 8, p - half, t - half).moved_by(share);
}

/// Lines of a triangle that take all members as long: beside its elements, each line costs as much as 60 more.
///                                                                           1000 over 4 -> growing 472 218 168 142
inline range split_lines(bool growing, int64_t n, int64_t p, int64_t t) {
  constexpr double start = 60.5;  // the first r lines of a growing triangle take r (r / 2 + start)
  const double all = n * (0.5 * n + start);
  const auto bound = [=](int64_t i) {
    return i == p ? n : static_cast<int64_t>(std::sqrt(start * start + 2 * all * i / p) - start);
  };
  if (growing) return {bound(t), bound(t + 1)};
  return {n - bound(p - t), n - bound(p - t - 1)};
}

/// Columns of a symmetric matrix that member t of a team of p multiplies
inline range symv_part(int32_t processor, bool growing, int64_t n, int64_t p, int64_t t) {
  return processor == cpu_avx512 ? split_lines(growing, n, p, t) : split_triangle(growing, n, p, t);
}

/// Those that it updates
inline range syr_part(int32_t processor, bool growing, int64_t n, int64_t p, int64_t t) {
  return processor == cpu_avx512 ? split_lines(growing, n, p, t) : split_two_groups(growing, n, p, t);
}

/// Elements of x = op(A) x that it computes
template <class T>
range trmv_part(int32_t processor, bool growing, int64_t n, int64_t before, int64_t p, int64_t t) {
  if (processor != cpu_avx512) return split_two_groups(growing, n, p, t);
  return on_cache_lines<T>(split_lines(growing, n, p, t), n, before);
}

}  // namespace orvo::level2
