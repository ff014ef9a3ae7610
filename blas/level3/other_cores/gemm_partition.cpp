/*
 * Turns the sizes of a product, the thread count and the processor code into a division of work,
 * written into one thread info. The entry point sets defaults, then one of two rule sets
 * overwrites what its plan needs, so branches that return early rely on those defaults. Rules are
 * tried in order and the first that fits returns, so later conditions count on earlier ones having
 * failed. The many-core rules may lower the thread count; the general ones leave it alone.
 */
#include "blas/level3/other_cores/gemm_partition.hpp"

#include <algorithm>

#include "blas/level3/other_cores/gemm_depth_model.hpp"
#include "blas/level3/traits.hpp"
#include "core/serv/processor_codes.hpp"
#include "services/split.hpp"

using orvo::ceil_div;

namespace {

void set_grid(orvo_blas_thread_info& info, int32_t split, int64_t rows, int64_t cols, int64_t depth) {
  info.split_kind = split;
  info.grid_rows = static_cast<int32_t>(rows);
  info.grid_cols = static_cast<int32_t>(cols);
  info.grid_depth = static_cast<int32_t>(depth);
}

/// The largest number up to `limit` that divides n
constexpr int64_t divisor_up_to(int64_t limit, int64_t n) {
  while (limit > 1 && n % limit != 0) --limit;
  // A limit of zero or less also ends as 1, so callers can divide by the result. With a limit of 5
  // and n = 12 the loop stops at 4.
  return std::max<int64_t>(limit, 1);
}

/// A grid over rows, columns and depth that uses every thread
template <class T>
void split_all_dimensions(const gemm_shape& shape, orvo_blas_thread_info& info) {
  const int64_t m = shape.m, n = shape.n, k = shape.k;
  const int64_t t = info.num_threads;
  const int64_t columns = std::max<int64_t>(n / level3_traits<T>::deep_columns, 1);
  // This and `halves` only cap the depth by reserving threads for rows and columns; the real grid
  // follows from the divisions below.
  const int64_t rows = m / 1024 >= 2 && t >= 8 && t % 2 == 0 ? 2 : 1;
  const int64_t halves = columns > 1 && t / rows >= 8 && t / rows % 2 == 0 ? 2 : 1;
  // The depth gets what these leave, in parts of at least 384. The bound of 200 MB never binds: columns
  // raise it, where they should lower it.
  const int64_t most = std::min(209715200 / m * static_cast<int64_t>(sizeof(T)) * n, t / rows / halves);
  // Both factors are divisors, so the three grid numbers multiply to exactly t. For t = 16, m =
  // 2048, k = 8000 and one column part, ceil_div gives 21, the cap is 8, and the grid becomes 2 x
  // 1 x 8.
  const int64_t depth = divisor_up_to(std::min(most, ceil_div(k, 384)), t);
  const int64_t across = divisor_up_to(columns, t / depth);
  set_grid(info, split_depth, t / depth / across, across, depth);
}

/// The rules of all processors but the many-core ones
template <class T>
void partition_general(const gemm_shape& shape, orvo_blas_thread_info& info) {
  using traits = level3_traits<T>;
  const int64_t m = shape.m, n = shape.n, k = shape.k;
  const int64_t t = info.num_threads;
  const bool wide_vectors = info.cpu_code == cpu_avx512;
  if (shape.thin && !wide_vectors) {
    info.compute_mode = mode_no_copy;
    info.split_kind = split_rows;
    return;
  }

  if (m >= 1304 && n >= 16 && k >= 1304 && t % 2 == 0 && m * n < traits::deep_max_c && k >= std::max(m, n) &&
      k >= 8 * std::min(m, n))
    return split_all_dimensions<T>(shape, info);

  // A grid keeps blocks of C from becoming narrow strips.
  const int64_t wide = traits::grid_wide / (wide_vectors ? 2 : 1), narrow = wide / 2, columns = n / t;
  const bool flat = !wide_vectors && n <= wide && m / t >= traits::grid_rows / 2;
  const bool grid = m >= traits::grid_rows && (columns > wide || columns <= narrow) && !flat;
  if (grid || m >= 24) {
    const bool shallow = n < 8 || k < 336 || m > 378;
    if (shallow && m >= 1000 && n >= 4000) {
      info.split_kind = split_columns;
      info.compute_mode = mode_shared_a;
      info.group_threads = info.num_threads;
      return;
    }
    // Not shallow means m <= 378, n >= 8 and k >= 336: C is small, so partial results for each
    // part of the depth take little memory.
    if (!shallow && n <= 378 && gemm_depth_model<T>(t > 18, m, n, k) >= 0.5)
      return set_grid(info, split_depth, 1, 1, t);
  }
  if (!grid) {
    const bool rows = m > n && (m / t >= traits::many_rows * (wide_vectors ? 2 : 1) || n < traits::few_columns * t);
    info.split_kind = rows ? split_rows : split_columns;
    return;
  }
  int64_t down = 1, across = t;
  // Moves factors of two from columns to rows, so down * across stays t. Twelve threads can go
  // from 1 x 12 to 2 x 6 and 4 x 3; six end at 2 x 3, because 3 is odd.
  while (across % 2 == 0 && (columns > wide || n / across <= narrow) && m / down >= traits::grid_rows && down < 4) {
    down *= 2;
    across /= 2;
  }
  set_grid(info, split_grid_by_columns, down, across, 1);
}

/// The rules of many-core processors: groups of threads that share packed panels, and panels packed ahead of their use
template <class T>
void partition_many_core(const gemm_shape& shape, const gemm_machine& machine, orvo_blas_thread_info& info) {
  using traits = level3_traits<T>;
  const int64_t m = shape.m, n = shape.n, k = shape.k;
  int64_t t = info.num_threads;
  const uint64_t packed = std::min(traits::fast_rows * t, m) * traits::fast_row_bytes +
                          std::min(traits::fast_columns * t, n) * traits::fast_column_bytes;
  info.fast_memory = machine.fast_memory == ~uint64_t{0} || machine.fast_memory > packed;
  const int64_t ways = k > 336 && info.fast_memory ? 2 : 4;
  info.buffer_limit = traits::lookahead_rows;

  const bool special =
      std::is_same_v<T, float> && (m == 4096 || m == 9216) && (k == 4096 || k == 9216) && t >= 64 && t <= 68;
  if (special) {
    // Gives up at most four threads for a count with many divisors; 67, for one, is prime and
    // would allow no real grid.
    t = 64;
    info.num_threads = static_cast<int32_t>(t);
  }
  if (special ||
      (k / std::max(m, n) > 4 && ceil_div(m, traits::deep_block_m) * ceil_div(n, traits::deep_block_n) < t / 2))
    return split_all_dimensions<T>(shape, info);

  // Column blocks: whole groups and whole panels if the sizes allow it, and not too narrow ones
  const int64_t limit = machine.group_limit;
  // Counts down to a number of rows that meets all three conditions. If none does, at most four
  // rows are taken and t / rows rounds down: 66 threads with a limit of 16 give 4 x 16 at this
  // point, and two threads stay idle.
  int64_t rows = (t + limit) / limit, columns;
  while (rows > 0 && !(t % rows == 0 && t / rows <= limit && n % (t / rows * machine.panel_n) == 0)) --rows;
  if (rows == 0) rows = std::min<int64_t>(ceil_div(t, limit), 4);
  columns = t / rows;
  if (n / columns < 2 * machine.unit_n) {
    columns = std::max<int64_t>(n / ((m < 4000 ? 2 : 8) * machine.unit_n), 1);
    rows = t / columns;
  }
  if (machine.unit_m > m / rows) {
    rows = std::max<int64_t>(ceil_div(m, machine.unit_m), 1);
    if (rows * columns > t) rows = std::max<int64_t>(m / machine.unit_m, 1);
  }
  const int64_t used = rows * columns;

  const bool large = m >= 1008 && used >= ways &&
                     (k >= 1008 || (std::min(m, n) >= traits::lookahead_large && used >= machine.cores - 2));
  // Divided by `ways`, the test asks that (used / ways + 2) * lookahead_columns is at most buffers
  // * n. With 64 threads and 4 ways, n must reach 18 times lookahead_columns for one buffer, 9
  // times for two.
  const auto fits = [&](int64_t buffers) {
    return traits::lookahead_columns * used <= (buffers * n - 2 * traits::lookahead_columns) * ways;
  };
  if (large && fits(2)) {
    info.split_kind = split_none;
    info.compute_mode = mode_lookahead;
    info.buffer_ways = fits(1) ? 1 : 2;
    info.copy_ways = static_cast<int32_t>(ways);
    info.copy_map = ways == 2;
    // Threads work in whole sets of `ways`: 66 with 4 ways run as 64. `large` requires used >=
    // ways, so the result isn't zero.
    info.num_threads = info.group_threads = static_cast<int32_t>(used / ways * ways);
    return;
  }
  set_grid(info, columns == 1 ? split_rows : rows == 1 ? split_columns : split_grid_by_rows, rows, columns, 1);
  info.compute_mode = columns == 1 ? mode_direct : rows == 1 ? mode_shared_a : mode_shared_ab;
  info.division_rule = rows > 1 ? divide_granules : divide_even;
  info.num_threads = info.group_threads = static_cast<int32_t>(used);
}

}  // namespace

template <class T>
void gemm_partition(const gemm_shape& shape, const gemm_machine& machine, orvo_blas_thread_info& info) {
  info.compute_mode = mode_direct;
  info.division_rule = divide_even;
  // Without depth there is no product to form, so the longer side of C is cut and the grid fields
  // stay as they came in.
  if (shape.k == 0)
    info.split_kind = shape.m > shape.n ? split_rows : split_columns;
  else if (info.cpu_code == cpu_many_core)
    partition_many_core<T>(shape, machine, info);
  else
    partition_general<T>(shape, info);
}

#define INSTANTIATE(p, T) \
  template void gemm_partition<T>(const gemm_shape&, const gemm_machine&, orvo_blas_thread_info&);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
