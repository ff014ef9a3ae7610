// Whether a triangular multiply or solve deserves threads, and when it is halved: functions of the sizes alone.
#pragma once

#include <algorithm>

#include "blas/level3/traits.hpp"
#include "core/types.hpp"

/// Whether an operation with a triangle of order `order` is too small for a team whose threads take `share` right-hand
/// sides each (columns of B when A stands on the left, rows otherwise).
template <class T>
constexpr bool triangular_is_small(bool left, int64_t order, int64_t share) {
  constexpr bool single = std::is_same_v<orvo::real_of<T>, float>;
  constexpr double weight = orvo::is_complex<T> && !single ? 2 : 1;
  const double triangle = weight * order * (order + 1) / 256, rectangle = weight * order * share / 128;

  if constexpr (orvo::is_complex<T>) {
    if (left) return triangle < 1 && rectangle < 2;
    return share <= (single ? 4 : 2) || rectangle < 3;
  } else {
    if (left) return (triangle < 1 && rectangle < 6) || triangle + rectangle <= 6;
    if (single) return share < 16 || triangle + rectangle < 16;
    return (triangle <= 1 && rectangle < 4) || triangle + rectangle <= 10;
  }
}

/// How many times as much work as a general product an operation needs until a team pays: every thread packs all of A
/// for its right-hand sides. From the right these are a few rows, whose ends in each column it shares with the next
/// thread. From the left, up to 8 columns take one thread hardly longer than 2, so that a team only gains in the
/// products between the halves of a large triangle.
constexpr double triangular_cost_of_team(bool left, int64_t order, int64_t right_hand_sides) {
  if (!left) return std::min(6.0, 1 + order / 12.0);
  return right_hand_sides < 8 ? 10 : 1.6;
}

/// The order from which a triangle is halved, when its right-hand sides are for so many threads. Most of the work is
/// then in the general product between the halves, which divides the order as well. Few right-hand sides may leave one
/// thread for the triangle itself: the less of the work it has, the better.
template <class T>
constexpr int64_t triangular_halve_from(int64_t threads) {
  return threads == 1 ? 200 : level3_traits<T>::solve_halve;
}

/// With more right-hand sides than this on each thread, they alone occupy the team, and the triangle stays whole unless
/// it is large: threads that help each other pack its columns, which should find room in the second cache.
inline constexpr int64_t triangular_many_right_hand_sides = 64, triangular_always_halve_from = 2100;
