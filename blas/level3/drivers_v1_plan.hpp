// How the older generation divides symmetric, triangular and rank-k operations: pure functions of the sizes, the thread
// budget and what the core answers. `order` is that of the symmetric or triangular matrix, `rhs` the number of its
// right-hand sides: columns of B when it stands on the left, rows otherwise.
#pragma once

#include "blas/level3/one_sided/triangular_plan.hpp"
#include "core/serv/processor_codes.hpp"
#include "services/split.hpp"

// --- symmetric and Hermitian products

/// Whether each thread takes some of the right-hand sides and the whole matrix. Otherwise the threads divide its order.
constexpr bool symm_divides_rhs_v1(bool hermitian, bool left, int64_t order, int64_t rhs, int64_t team) {
  if (!hermitian) return rhs / team >= 320 || rhs >= order;
  if (left) return order / team <= 192 && rhs >= order;
  return rhs / team >= 512 || (order / team < 84 && rhs > order);
}

// --- triangular multiply and solve: the threads divide the right-hand sides

struct triangular_plan_v1 {
  int64_t threads = 1;
  int64_t granule = 1;  // shares are whole granules
  bool balanced = false;

  /// Balanced: the first threads take a granule more. Otherwise the last thread takes what is left.
  constexpr orvo::range part(int64_t rhs, int64_t team, int64_t thread) const {
    return balanced ? orvo::split_granules(rhs, granule, team, thread) : orvo::split_tail(rhs, team, thread, granule);
  }
  constexpr bool operator==(const triangular_plan_v1&) const = default;
};

/// Also the plan of a solve on most processors
template <class T>
constexpr triangular_plan_v1 trmm_plan_v1(bool left, int32_t cpu_code, int64_t order, int64_t rhs, int64_t budget) {
  constexpr int64_t right_granule = std::is_same_v<T, float> ? 8 : sizeof(T) == 8 ? 4 : 1;
  if (budget <= 1) return {};
  if (cpu_code < cpu_ssse3) return order <= 16 && rhs <= 16 ? triangular_plan_v1{} : triangular_plan_v1{budget};

  const int64_t granule = !left ? right_granule : !orvo::is_complex<T> && order > 512 ? 4 : 1;
  int64_t share = rhs / budget;
  if (!orvo::is_complex<T>) share -= share % granule;
  if (triangular_is_small<T>(left, order, share)) return {};
  return {budget, granule};
}

/// The balanced division of a solve, on SSE4.2 processors and, with A on the left, on AVX ones
template <class T>
constexpr triangular_plan_v1 trsm_balanced_plan_v1(bool left, int32_t cpu_code, int64_t order, int64_t rhs,
                                                   int64_t budget) {
  constexpr bool single = std::is_same_v<T, float>, real = !orvo::is_complex<T>;
  const int64_t share = (rhs + budget - 1) / budget;
  int64_t threads = budget, granule = 1;
  bool small = order <= 16 && rhs <= 16;
  if (!left) {
    if constexpr (real) {
      granule = single ? 8 : 4;
      small |= triangular_is_small<T>(left, order, share);
    } else {
      constexpr int64_t least = 64 / sizeof(T);  // right-hand sides a thread
      if (share < least) threads = rhs / least;
    }
  } else if (cpu_code == cpu_sse4_2) {
    if (real && !single) {
      granule = 4;
      small |= order <= 16 && rhs <= 20;
    }
  } else if (real && !single) {
    granule = 4;
    small |= order < 64 && rhs < 128;
  } else {
    granule = sizeof(T) == 16 ? 4 : rhs % budget ? 8 : 1;
    small |= order <= 32 && rhs <= (real ? 128 : 32);
  }
  if (small || threads <= 1 || (granule > 1 && rhs <= granule)) return {};
  return {threads, granule, true};
}

template <class T>
constexpr triangular_plan_v1 trsm_plan_v1(bool left, int32_t cpu_code, int64_t order, int64_t rhs, int64_t budget) {
  budget = std::min(budget, rhs);
  if (budget <= 1) return {};
  if (cpu_code == cpu_sse4_2 || (cpu_code == cpu_avx && left))
    return trsm_balanced_plan_v1<T>(left, cpu_code, order, rhs, budget);
  if constexpr (std::is_same_v<T, double>) {
    if (order <= 16 && rhs <= 16) return {};
    if (cpu_code == cpu_sse2) {
      const int64_t share = rhs / budget;
      const double triangle = order * (order + 1) / 256.0, rectangle = order * share / 128.0;
      const bool small =
          left ? (triangle < 1 && rectangle < 6) || triangle + rectangle <= 6 || (order > 512 && share < 8)
               : triangle <= 1 || rectangle < 4 || triangle + rectangle <= 10;
      if (small) return {};
    }
  }
  return trmm_plan_v1<T>(left, cpu_code, order, rhs, budget);
}

// --- rank-k and rank-2k updates

enum class rank_k_scheme_v1 {
  alone,   // one call of the sequential kernel
  panels,  // a diagonal block a thread, then the rectangles beside them one by one, each by the whole team
  pairs,   // every thread takes a short and a long block column
  depth    // every thread takes a slice of the depth and a result of its own, added afterwards
};

/// Block column `block` of `blocks` (0 the first), widths multiples of 4. The short end of the triangle gets the wider
/// blocks, and at its tip the 0 to 3 columns that are left:
///   103 over 8: upper 15 16 12 12 12 12 12 12, lower 12 12 12 12 12 12 16 15
constexpr orvo::range split_block_columns(bool upper, int64_t n, int64_t blocks, int64_t block) {
  if (!upper) {
    const orvo::range mirrored = split_block_columns(true, n, blocks, blocks - 1 - block);
    return {n - mirrored.last, n - mirrored.first};
  }
  const int64_t width = n / blocks / 4 * 4, rest = n - blocks * width, tip = rest % 4, wider = rest / 4;
  const auto bound = [=](int64_t b) { return b == 0 ? 0 : b * width + tip + 4 * std::min(wider, tip ? b - 1 : b); };
  return {bound(block), bound(block + 1)};
}

/// `old_set`: results of an instruction set before AVX are asked for
template <class T>
constexpr rank_k_scheme_v1 syrk_scheme_v1(int32_t cpu_code, bool old_set, int64_t n, int64_t k, int64_t budget) {
  using enum rank_k_scheme_v1;
  if (cpu_code < cpu_ssse3 || old_set) return n <= 16 || budget <= 1 ? alone : panels;
  if (!orvo::is_complex<T> && 20 * n <= k && n >= 16 && n < 500 && budget >= 2) return depth;
  return n < 8 * budget || budget <= 1 ? alone : pairs;
}

/// Rank-2k updates of little depth, op(A) = A, that are faster in pairs than in panels
struct shallow_syr2k_v1 {
  int32_t cpu_code;
  char uplo;  // '*': both
  int64_t min_threads, max_threads, min_k, max_k, max_n;
};
template <class T>
inline constexpr shallow_syr2k_v1 shallow_syr2k[] = {
    {cpu_avx, '*', 24, 24, 0, 64, 4384},   {cpu_avx, '*', 12, 12, 0, 64, 3232},   {cpu_avx, '*', 16, 16, 0, 32, 3296},
    {cpu_avx, '*', 16, 16, 33, 99, 6368},  {cpu_avx, 'L', 8, 8, 0, 32, 1248},     {cpu_avx, 'U', 8, 8, 0, 32, 3168},
    {cpu_avx2, '*', 28, 28, 0, 32, 3744},  {cpu_avx2, '*', 28, 28, 33, 64, 5024}, {cpu_avx2, '*', 14, 14, 0, 32, 2656},
    {cpu_avx2, '*', 14, 14, 33, 64, 3680}, {cpu_avx2, '*', 4, 4, 0, 32, 1376}};
template <>
inline constexpr shallow_syr2k_v1 shallow_syr2k<float>[] = {
    {cpu_avx, 'L', 16, INT64_MAX, 64, 99, 7000},  {cpu_avx, 'L', 12, 12, 64, 99, 4600},
    {cpu_avx, '*', 8, 8, 64, 99, INT64_MAX},      {cpu_avx, 'U', 17, INT64_MAX, 64, 99, 6000},
    {cpu_avx, 'U', 16, 16, 64, 99, 7000},         {cpu_avx, 'U', 12, 15, 64, 99, 4600},
    {cpu_avx2, '*', 28, INT64_MAX, 64, 99, 7000}, {cpu_avx2, '*', 14, 27, 64, 99, 5000},
    {cpu_avx2, '*', 0, 4, 64, 99, INT64_MAX}};

/// `new_set`: results may come from AVX and later instruction sets. `plain`: op(A) = A
template <class T>
constexpr rank_k_scheme_v1 syr2k_scheme_v1(int32_t cpu_code, bool new_set, bool upper, bool plain, int64_t n, int64_t k,
                                           int64_t budget) {
  using enum rank_k_scheme_v1;
  if (n <= 16 || budget <= 1) return alone;
  if (orvo::is_complex<T> || !new_set || (cpu_code != cpu_avx && cpu_code != cpu_avx2)) return panels;
  if (k >= 100) {
    if constexpr (std::is_same_v<T, float>) {
      if (cpu_code == cpu_avx && upper) return n <= 2300 ? pairs : panels;
      if (n >= 100 && !plain && (cpu_code == cpu_avx ? n > 2500 : upper && n > 3600)) return panels;
    }
    return n >= 100 ? pairs : panels;
  }
  for (const shallow_syr2k_v1& r : shallow_syr2k<T>)
    if (plain && cpu_code == r.cpu_code && (r.uplo == '*' || upper == (r.uplo == 'U')) && budget >= r.min_threads &&
        budget <= r.max_threads && k >= r.min_k && k <= r.max_k && n <= r.max_n)
      return pairs;
  return panels;
}
