// How the older generation divides symmetric, triangular and rank-k operations: pure functions of the sizes, the thread
// budget and what the core answers. `order` is that of the symmetric or triangular matrix, `rhs` the number of its
// right-hand sides: columns of B when it stands on the left, rows otherwise.
#pragma once

#include "blas/level3/one_sided/triangular_plan.hpp"
#include "blas/level3/threshold_ranges.hpp"
#include "core/serv/processor_codes.hpp"
#include "services/split.hpp"

// --- symmetric and Hermitian products

/// Whether each thread takes some of the right-hand sides and the whole matrix. Otherwise the threads divide its order:
/// each then reads less of the matrix, in narrower pieces.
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

/// The balanced division of a solve with A on the left
struct balanced_solve_v1 {
  int64_t granule;               // columns that the kernel takes at a time
  bool always;                   // also where the threads' shares are equal without granules
  int64_t most_order, most_rhs;  // up to these sizes a team costs more than it saves
};
template <class T>
inline constexpr balanced_solve_v1 balanced_on_sse4_2 =
    orvo::pick<T, balanced_solve_v1>({1, true, 16, 16}, {4, true, 16, 20}, {1, true, 16, 16}, {1, true, 16, 16});
template <class T>
inline constexpr balanced_solve_v1 balanced_on_avx =
    orvo::pick<T, balanced_solve_v1>({8, false, 32, 128}, {4, true, 63, 127}, {8, false, 32, 32}, {4, true, 32, 32});

constexpr triangular_plan_v1 trsm_balanced_left_plan_v1(const balanced_solve_v1& rule, int64_t order, int64_t rhs,
                                                        int64_t budget) {
  const int64_t granule = rule.always || rhs % budget != 0 ? rule.granule : 1;
  const bool small = order <= rule.most_order && rhs <= rule.most_rhs;
  if (small || (granule > 1 && rhs <= granule)) return {};
  return {budget, granule, true};
}

/// The same with A on the right. Complex right-hand sides are rows: a thread takes at least a cache line of them.
template <class T>
constexpr triangular_plan_v1 trsm_balanced_right_plan_v1(int64_t order, int64_t rhs, int64_t budget) {
  if (order <= 16 && rhs <= 16) return {};
  const int64_t share = orvo::ceil_div(rhs, budget);
  if constexpr (orvo::is_complex<T>) {
    constexpr int64_t line = 64 / sizeof(T);
    const int64_t threads = share < line ? rhs / line : budget;
    return threads <= 1 ? triangular_plan_v1{} : triangular_plan_v1{threads, 1, true};
  } else {
    constexpr int64_t granule = std::is_same_v<T, float> ? 8 : 4;
    if (triangular_is_small<T>(false, order, share) || rhs <= granule) return {};
    return {budget, granule, true};
  }
}

/// SSE2 processors, double precision: what is small there and not elsewhere
constexpr bool solve_is_small_on_sse2(bool left, int64_t order, int64_t share) {
  if (triangular_is_small<double>(left, order, share)) return true;
  return left ? order > 512 && share < 8 : order <= 15 || order * share < 512;
}

/// Balanced shares on SSE4.2 processors and, with A on the left, on AVX ones; on all others as for trmm
template <class T>
constexpr triangular_plan_v1 trsm_plan_v1(bool left, int32_t cpu_code, int64_t order, int64_t rhs, int64_t budget) {
  budget = std::min(budget, rhs);
  if (budget <= 1) return {};
  if (left && cpu_code == cpu_sse4_2) return trsm_balanced_left_plan_v1(balanced_on_sse4_2<T>, order, rhs, budget);
  if (left && cpu_code == cpu_avx) return trsm_balanced_left_plan_v1(balanced_on_avx<T>, order, rhs, budget);
  if (cpu_code == cpu_sse4_2) return trsm_balanced_right_plan_v1<T>(order, rhs, budget);
  if constexpr (std::is_same_v<T, double>) {
    if (order <= 16 && rhs <= 16) return {};
    if (cpu_code == cpu_sse2 && solve_is_small_on_sse2(left, order, rhs / budget)) return {};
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

/// Rank-2k updates of real matrices that are faster in pairs, which need only one region. Panels need one for each
/// block on the diagonal, but the products in them are larger.
struct paired_syr2k_v1 {
  int32_t cpu_code;
  char uplo, op;  // 'N': op(A) = A, 'T': its transpose; '*': both
  orvo::range threads, k, n;
};
namespace orvo::thresholds {
template <class T>
inline constexpr paired_syr2k_v1 paired_syr2k[] = {
    {cpu_avx, '*', '*', any, from(100), from(100)},
    {cpu_avx, '*', 'N', only(24), up_to(64), up_to(4384)},
    {cpu_avx, '*', 'N', only(16), up_to(32), up_to(3296)},
    {cpu_avx, '*', 'N', only(16), from_to(33, 99), up_to(6368)},
    {cpu_avx, '*', 'N', only(12), up_to(64), up_to(3232)},
    {cpu_avx, 'L', 'N', only(8), up_to(32), up_to(1248)},
    {cpu_avx, 'U', 'N', only(8), up_to(32), up_to(3168)},

    {cpu_avx2, '*', '*', any, from(100), from(100)},
    {cpu_avx2, '*', 'N', only(28), up_to(32), up_to(3744)},
    {cpu_avx2, '*', 'N', only(28), from_to(33, 64), up_to(5024)},
    {cpu_avx2, '*', 'N', only(14), up_to(32), up_to(2656)},
    {cpu_avx2, '*', 'N', only(14), from_to(33, 64), up_to(3680)},
    {cpu_avx2, '*', 'N', only(4), up_to(32), up_to(1376)},
};
template <>
inline constexpr paired_syr2k_v1 paired_syr2k<float>[] = {
    {cpu_avx, 'U', '*', any, from(100), up_to(2300)},
    {cpu_avx, 'L', 'N', any, from(100), from(100)},
    {cpu_avx, 'L', 'T', any, from(100), from_to(100, 2500)},
    {cpu_avx, 'L', 'N', from(16), from_to(64, 99), up_to(7000)},
    {cpu_avx, 'L', 'N', only(12), from_to(64, 99), up_to(4600)},
    {cpu_avx, 'U', 'N', from(17), from_to(64, 99), up_to(6000)},
    {cpu_avx, 'U', 'N', only(16), from_to(64, 99), up_to(7000)},
    {cpu_avx, 'U', 'N', from_to(12, 15), from_to(64, 99), up_to(4600)},
    {cpu_avx, '*', 'N', only(8), from_to(64, 99), any},

    {cpu_avx2, '*', 'N', any, from(100), from(100)},
    {cpu_avx2, 'L', 'T', any, from(100), from(100)},
    {cpu_avx2, 'U', 'T', any, from(100), from_to(100, 3600)},
    {cpu_avx2, '*', 'N', from(28), from_to(64, 99), up_to(7000)},
    {cpu_avx2, '*', 'N', from_to(14, 27), from_to(64, 99), up_to(5000)},
    {cpu_avx2, '*', 'N', up_to(4), from_to(64, 99), any},
};
}  // namespace orvo::thresholds

/// `new_set`: results may come from AVX and later instruction sets. `plain`: op(A) = A
template <class T>
constexpr rank_k_scheme_v1 syr2k_scheme_v1(int32_t cpu_code, bool new_set, bool upper, bool plain, int64_t n, int64_t k,
                                           int64_t budget) {
  using enum rank_k_scheme_v1;
  if (n <= 16 || budget <= 1) return alone;
  if (orvo::is_complex<T> || !new_set) return panels;
  for (const paired_syr2k_v1& r : orvo::thresholds::paired_syr2k<T>) {
    const bool same_call = cpu_code == r.cpu_code && (r.uplo == '*' || r.uplo == (upper ? 'U' : 'L')) &&
                           (r.op == '*' || r.op == (plain ? 'N' : 'T'));
    if (same_call && r.threads.holds(budget) && r.k.holds(k) && r.n.holds(n)) return pairs;
  }
  return panels;
}
