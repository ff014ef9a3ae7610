// How divide and conquer cuts a tridiagonal matrix, and which parts of the work go to threads.
#pragma once

#include <limits>

#include "core/range.hpp"
#include "core/types.hpp"

namespace orvo {

/// The icompq of laed0
enum class eigenvectors { none = 0, of_dense = 1, of_tridiagonal = 2 };

/// The matrix is halved `levels` times, the first half being the smaller:   n = 101 -> 50 51 -> 25 25 25 26
struct division_plan {
  static constexpr int64_t never = std::numeric_limits<int64_t>::max();

  int64_t n, levels;
  bool threaded_leaves;
  int64_t least_divided_leaf;     // on threads, a leaf of this order is itself solved by divide and conquer
  int64_t least_threaded_merges;  // so many merges on one level run side by side, each on one thread

  /// The leaves are level 0.
  constexpr int64_t parts(int64_t level) const { return int64_t{1} << (levels - level); }
  constexpr int64_t largest_part(int64_t level) const { return ceil_div(n, parts(level)); }
  constexpr range part(int64_t level, int64_t index) const {
    if (level == levels) return {0, n};
    const range whole = part(level + 1, index / 2);
    const int64_t middle = whole.first + whole.size() / 2;
    return index % 2 == 0 ? range{whole.first, middle} : range{middle, whole.last};
  }
  /// The info that reports a failure in these rows
  constexpr int64_t failure_in(range rows) const { return (rows.first + 1) * (n + 1) + rows.last; }
};

inline constexpr int64_t least_leaf_size = 25;

constexpr int64_t levels_for(int64_t n, int64_t leaf_size) {
  int64_t levels = 0;
  for (; n > leaf_size; n = ceil_div(n, 2)) ++levels;
  return levels;
}

/// The published routine
constexpr division_plan plan_sequential_division(int64_t n) {
  return {n, levels_for(n, least_leaf_size), false, division_plan::never, division_plan::never};
}

/// Where the product with a dense matrix follows, large leaves pay: as few for each thread as a limit on their size
/// allows.
constexpr division_plan plan_real_division(eigenvectors wanted, int64_t n, int64_t threads, int64_t tuned_leaf_size) {
  constexpr int64_t largest_leaf = 512;
  const bool tridiagonal = wanted == eigenvectors::of_tridiagonal, threaded = n >= 50;
  int64_t leaf = 150;
  if (tridiagonal)
    leaf = std::max(tuned_leaf_size, least_leaf_size);
  else if (n <= 50 || n == 400)
    leaf = least_leaf_size;
  else if (n <= 500)
    leaf = 50;
  else if (n < 2500)
    leaf = 100;

  if (threaded && wanted == eigenvectors::of_dense) {
    leaf = std::max(n / threads + 1, leaf);
    for (int64_t each = 2; leaf > largest_leaf; ++each) leaf = n / (each * threads) + 1;
  }
  return {n, levels_for(n, leaf), threaded, tridiagonal ? least_leaf_size + 1 : 50,
          tridiagonal && n < 1200 ? 2 : division_plan::never};
}

constexpr division_plan plan_complex_division(int64_t n, int64_t threads) {
  constexpr int64_t largest_leaf = 700;
  int64_t leaf = std::max(ceil_div(n, threads), least_leaf_size);
  if (n < 100)
    leaf = least_leaf_size;
  else if (n < 200)
    leaf = 50;
  else if (n <= 250)
    leaf = 100;
  for (int64_t each = 2; leaf > largest_leaf; ++each) leaf = ceil_div(n, each * threads);
  return {n, levels_for(n, leaf), n >= 100, least_leaf_size + 1, n > 1000 ? 16 : 2};
}

/// The largest merges whose deflation and whose secular equation stay on one thread
template <class R>
inline constexpr int64_t largest_sequential_deflation = sizeof(R) == 4 ? 200 : 100;
template <class R>
inline constexpr int64_t largest_sequential_secular = sizeof(R) == 4 ? 1000 : 400;

}  // namespace orvo
