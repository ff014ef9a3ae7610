// How n things are divided among the p members of a team, as pure functions. All cover 0..n without gaps or overlaps.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "core/range.hpp"
#include "core/serv/split.hpp"
#include "core/types.hpp"

namespace orvo {

/// All take n / p, the last one also what is left:              10 over 4 -> 2 2 2 4
/// With shares of whole granules of g:                          100 by 8 over 4 -> 24 24 24 28
constexpr range split_tail(int64_t n, int64_t p, int64_t t, int64_t g = 1) {
  const int64_t q = n / p / g * g;
  return {t * q, t == p - 1 ? n : (t + 1) * q};
}

/// The last n mod p members take one more:                     10 over 4 -> 2 2 3 3
constexpr range split_remainder_last(int64_t n, int64_t p, int64_t t) {
  const range mirrored = split_remainder_first(n, p, p - 1 - t);
  return {n - mirrored.last, n - mirrored.first};
}

/// All take n / p rounded up while there are any left:          10 over 4 -> 3 3 3 1
/// With shares of whole granules of g:                          10 by 4 over 4 -> 4 4 2 0
constexpr range split_ceil(int64_t n, int64_t p, int64_t t, int64_t g = 1) {
  return nth_block(n, round_up(ceil_div(n, p), g), t);
}

/// Member t begins at t n / p, rounded down:                    10 over 4 -> 2 3 2 3
constexpr range split_even(int64_t n, int64_t p, int64_t t) {
  const auto bound = [=](int64_t i) { return static_cast<int64_t>(static_cast<__int128>(i) * n / p); };
  return {bound(t), bound(t + 1)};
}

/// One of four pieces, each shorter than those before, in whole granules of g:  100 -> 60 20 10 10, by 8 -> 56 24 8 12
constexpr range split_shrinking(int64_t n, int64_t piece, int64_t g = 1) {
  constexpr int64_t tenths[] = {0, 6, 8, 9};
  return {n * tenths[piece] / 10 / g * g, piece == 3 ? n : n * tenths[piece + 1] / 10 / g * g};
}

/// Columns of a triangle of order n, so that all members get about as many of its elements:
///                                                              100 over 4 -> upper 49 21 16 14, lower 14 16 21 49
/// or as many of those in the given rows of it:
///                                                rows 50 to 100 of 100 over 4 -> lower 18 19 21 42
inline range split_triangle(bool upper, int64_t n, range rows, int64_t p, int64_t t) {
  if (upper) {
    const range mirrored = split_triangle(false, n, {n - rows.last, n - rows.first}, p, p - 1 - t);
    return {n - mirrored.last, n - mirrored.first};
  }
  // rows.first whole columns, then those of a triangle of `height` rows
  const int64_t height = rows.size(), area = (rows.first * height + height * (height + 1) / 2) / p;
  const auto bound = [=](int64_t i) {
    const int64_t whole = i * area / height;
    if (whole < rows.first) return whole;
    // the last columns, which hold p - i areas: r with r (r + 1) / 2 = (p - i) area
    return rows.last - static_cast<int64_t>((std::sqrt(8.0 * (p - i) * area + 1) - 1) / 2);
  };
  return {t == 0 ? 0 : bound(t), t == p - 1 ? rows.last : bound(t + 1)};
}
inline range split_triangle(bool upper, int64_t n, int64_t p, int64_t t) {
  return split_triangle(upper, n, {0, n}, p, t);
}

}  // namespace orvo
