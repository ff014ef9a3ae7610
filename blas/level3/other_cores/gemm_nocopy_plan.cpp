/*
 * Decides whether a product is computed without packing, and into how many blocks of rows, columns
 * and depth it is then cut. The plan first fits a grid to the team by the shape of C, then repairs
 * one that has more parts than threads, and last derives the block sizes and counts the parts
 * again from them.
 */
#include "blas/level3/other_cores/gemm_nocopy_plan.hpp"

#include <algorithm>
#include <cmath>

#include "blas/level3/traits.hpp"
#include "core/serv/processor_codes.hpp"

using orvo::ceil_div;
using orvo::round_up;

template <class T>
bool gemm_takes_nocopy(int32_t cpu_code, int64_t threads, const orvo_blas_matrix_desc<T>& a,
                       const orvo_blas_matrix_desc<T>& b, const orvo_blas_matrix_desc<T>& c) {
  using traits = level3_traits<T>;
  if (!traits::no_copy) return false;
  const int64_t t = threads, m = c.rows, n = c.cols, k = a.cols;
  if (cpu_code == cpu_many_core) {
    // Unpacked columns are read at their own distance, and distances of such round sizes crowd
    // many columns into the same cache sets.
    if (a.ld % 256 == 0 || b.ld % 256 == 0 || c.ld % 256 == 0) return false;
    return a.transposed() ? m <= 6 * t || n <= t || k <= t : m <= 13 * t || n <= 13 * t || k <= t;
  }
  if (cpu_code == cpu_avx2) {
    // With 16 threads the bound is 6048: packing wins if k reaches it and m does too, or if m and
    // n are both at most 378.
    if (k >= 378 * t && (m >= 378 * t || (m <= 378 && n <= 378))) return false;
    return b.transposed() ? n <= t || k <= t : n <= 16 * t || k <= 2 * t || m <= traits::no_copy_min_rows;
  }
  return false;
}

namespace {

/// Parts of about 4 units x 48, then one part more or less along the shorter or longer side until they fit the team.
void fit_by_size(gemm_nocopy_grid& g, int64_t m, int64_t n, int64_t unit, int64_t team) {
  // For m = 200, n = 400, unit 8 and 16 threads: 7 x 9 parts at first, reduced in turns to 4 x 4.
  g.rows = ceil_div(m, 4 * unit);
  g.cols = ceil_div(n, 48);
  if (g.rows == 1) g.cols = team;
  if (g.cols == 1) g.rows = team;
  while (g.rows * g.cols > team) {
    int64_t& more = g.rows > g.cols ? g.rows : g.cols;
    --more;
  }
  // The last step may overshoot the team; gemm_nocopy_plan then chooses another grid.
  while (g.rows * g.cols < team) {
    int64_t& fewer = g.rows < g.cols ? g.rows : g.cols;
    ++fewer;
  }
}

/// Parts of about 2 units x 64, then more or fewer in the same ratio until they fit the team.
void fit_by_ratio(gemm_nocopy_grid& g, int64_t m, int64_t n, int64_t unit, int64_t team) {
  g.rows = std::max<int64_t>(ceil_div(m, 2 * unit), 1);
  g.cols = std::max<int64_t>(ceil_div(n, 64), 1);
  const int64_t ratio = std::max(g.rows, g.cols) / std::min(g.rows, g.cols);
  while (g.rows * g.cols > 4 * team) {
    g.rows /= 2;
    g.cols /= 2;
  }
  // Halving can turn a count of 1 into 0.
  g.rows = std::max<int64_t>(g.rows, 1);
  g.cols = std::max<int64_t>(g.cols, 1);

  // The larger count changes `ratio` times for each change of the smaller one.
  int64_t turn = 0;
  // For 4 x 16 parts and 16 threads the ratio is 4: the columns go down to 12, the rows to 3, the
  // columns to 8 and the rows to 2, which fits.
  const auto change = [&](int64_t by) {
    const bool larger = turn < ratio;
    int64_t& count = (g.rows > g.cols) == larger ? g.rows : g.cols;
    count += by;
    turn = turn < ratio ? turn + 1 : 0;
  };
  while (g.rows * g.cols > team) change(-1);
  // Growing starts with the larger count again, and stops at 95% of the team: 61 parts are enough
  // for 64 threads.
  turn = 0;
  while (g.rows * g.cols < 0.95 * team) change(1);
}

}  // namespace

template <class T>
gemm_nocopy_grid gemm_nocopy_plan(int32_t cpu_code, int64_t threads, int64_t m, int64_t n, int64_t k,
                                  bool split_depth) {
  constexpr int64_t unit = level3_traits<T>::no_copy_unit;
  gemm_nocopy_grid g;
  if (cpu_code == cpu_many_core && split_depth && n <= 128 && m <= 4 * unit * threads) {
    // The depth must divide the thread count, so that every layer gets an equal team. 64 threads
    // and k = 2000 give min(16, 10) = 10, lowered to 8.
    g.depth = std::max<int64_t>(std::min(threads / 4, k / 192), 1);
    while (threads % g.depth != 0) --g.depth;
  }
  const int64_t team = threads / g.depth;
  if (cpu_code == cpu_many_core)
    fit_by_ratio(g, m, n, unit, team);
  else
    fit_by_size(g, m, n, unit, team);

  if (g.rows * g.cols > team) {
    // Too many: the nearest to a square that uses the whole team
    const int64_t side = static_cast<int64_t>(std::sqrt(team));
    // With 14 threads the example of fit_by_size ends at 4 x 4. The side is 3, lowered to 2 as a
    // divisor of 14, and the grid becomes 2 x 7.
    const bool by_columns = g.rows > g.cols;
    int64_t& first = by_columns ? g.cols : g.rows;
    int64_t& second = by_columns ? g.rows : g.cols;
    first = std::min(side, by_columns ? n : ceil_div(m, unit));
    while (first > 1 && team % first != 0) --first;
    second = team / first;
  }

  // Whole units make some parts unnecessary.
  g.block_m = round_up(ceil_div(m, g.rows), unit);
  g.block_n = ceil_div(n, g.cols);
  // Stays at 4 or more even for k = 0, whereas m and n have to be positive, because their block
  // sizes are divisors below.
  g.block_k = std::max<int64_t>(round_up(ceil_div(k, g.depth), 4), 4);
  g.rows = ceil_div(m, g.block_m);
  g.cols = ceil_div(n, g.block_n);
  g.depth = std::max<int64_t>(ceil_div(k, g.block_k), 1);
  return g;
}

#define INSTANTIATE(p, T)                                                                                             \
  template bool gemm_takes_nocopy(int32_t, int64_t, const orvo_blas_matrix_desc<T>&, const orvo_blas_matrix_desc<T>&, \
                                  const orvo_blas_matrix_desc<T>&);                                                   \
  template gemm_nocopy_grid gemm_nocopy_plan<T>(int32_t, int64_t, int64_t, int64_t, int64_t, bool);
// Complex precisions too: gemm_by_plan asks gemm_takes_nocopy for all of them.
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
