// Which products deserve threads, and how a team divides them: thresholds measured on one class of processors after the
// other. Packing blocks of an operand costs copies, and barriers where threads share them; it pays in large products.
//
//   class             large products                      the others
//   SSSE3, early      d: one block of B for all           a grid; c, z: blocks of B in common
//   SSSE3, later      every thread packs A and B          a grid; c, z: blocks of B in common
//   SSE4.2, AVX       d: groups pack blocks of A          a grid; c, z on SSE4.2: blocks of B in common
//   AVX2              equal rows or columns; where C is taller than wide, the grid with the squarest parts
//   foreign           a grid where C is nearly square, else equal rows or columns
//   untuned           equal rows or columns, as on all but foreign processors whose core lets no thread pack
#include <algorithm>

#include "blas/level3/other_cores/gemm_v1.hpp"
#include "blas/level3/threshold_ranges.hpp"
#include "core/serv/processor_codes.hpp"
#include "core/serv/services.hpp"
#include "orvo/serv.h"
#include "services/reproducibility.hpp"

using orvo::pick;
using namespace orvo::thresholds;

namespace {

int32_t processor_class() {
  if (!orvo_serv_tavrin_cpu()) {
    if (orvo_serv_cpuisitbarcelona()) return class_foreign_older;
    return orvo_serv_cpuisbulldozer() ? class_foreign_newer : class_untuned;
  }
  switch (orvo_serv_cpu_detect()) {
    case cpu_ssse3:
      if (!orvo_serv_cpuhasvlk()) return class_ssse3_early;
      return orvo_serv_get_cache_size(2) > (3 << 20) ? class_ssse3_large_cache : class_ssse3_small_cache;
    case cpu_sse4_2: return class_sse4_2;
    case cpu_avx: return class_avx;
    case cpu_avx2: return class_avx2;
    default: return class_untuned;
  }
}

// --- does a product deserve threads?

/// A team costs its start, so each of half its threads must find enough to do on half the rows of C: multiply-adds or
/// elements to touch, each in units of its own, or a depth that is enough by itself. `in_sum`: they together.
struct least_work {
  int64_t shallow, flat;  // up to this depth, or so many of the half rows: one thread
  bool in_sum;
  int64_t volume_unit, volume, surface_unit, surface, depth;
};
template <class T>
constexpr least_work least_work_of = pick<T, least_work>({4, 4, false, 512, 18, 256, 24, 256},   // s
                                                         {-1, -1, true, 512, 36, 128, 48, 512},  // d
                                                         {4, 2, true, 128, 48, 128, 48, 256},    // c
                                                         {4, 2, true, 128, 24, 64, 24, 256});    // z

template <class T>
bool is_large(int64_t budget, int64_t m, int64_t n, int64_t k) {
  constexpr least_work least = least_work_of<T>;
  const int64_t half = std::max<int64_t>(budget / 2, 1), rows = m / 2, columns = n / half;
  if (k <= least.shallow || rows <= least.flat) return false;
  if (std::is_same_v<T, double> && columns == 0 && budget <= 8) return false;
  if (std::is_same_v<T, float> && columns <= 1 && !(columns == 1 && n >= 6 && k >= 256 && m >= 256)) return false;

  const int64_t volume = k * rows * columns, surface = k * (rows + columns) + rows * columns;
  const int64_t share = least.in_sum ? half : 1;
  return volume / least.volume_unit > least.volume / share || surface / least.surface_unit > least.surface / share ||
         k > least.depth / share;
}

/// More than 8 threads cost more to start: whether their parts of C would be too thin, in rows, columns or work
template <class T>
bool is_thin(int64_t budget, int64_t m, int64_t n, int64_t k) {
  const int64_t rows = m / budget, columns = n / budget;
  const bool tall = m >= n * budget && n <= 100;
  if (tall && ((rows <= 8 && n <= 3) || (rows + n) * k < 225)) return true;

  if constexpr (!orvo::is_complex<T>) {
    if (rows < 4 && columns == 0) return true;
    if (tall || m > 300) return false;
    const bool wide = n >= budget * m;  // all threads divide the columns, otherwise half of them and two the rows
    const int64_t width = wide ? columns : n / (budget / 2), height = wide ? m : m / 2;
    return width <= 1 && k * height < 2450;
  } else if constexpr (std::is_same_v<T, std::complex<float>>) {
    if (rows > 2) return false;
    return (rows == 0 && columns == 0 && m * k < 16400) || (n < 4 && rows * k < 8000) || (n < 6 && k * n < 2800);
  } else {
    if (rows >= 8) return false;
    return (rows == 0 && columns == 0 && m * k < 4000) || (rows <= 2 && n <= 8 && k * n * rows < 1536) ||
           (n <= 10 && m * n * k < 12800);
  }
}

// --- strategies

template <class T>
using strategy = orvo_blas_gemm_v1_strategy<T>;

template <class T>
strategy<T> grid(const gemm_core_v1& core, int64_t rows, int64_t team) {
  strategy<T> s{orvo_blas_gemm_2d_grid, team, rows, team / rows, core.dynamic, core.sizes};
  s.sizes.row_block = s.sizes.column_block = s.sizes.depth_block = 0;
  return s;
}

template <class T>
strategy<T> copy_b(const gemm_core_v1& core, int64_t rows, int64_t team) {
  return {orvo_blas_gemm_2d_bcopy, team, rows, team / rows, core.dynamic, core.sizes, packed_b};
}

// --- early SSSE3 processors

/// Double precision, with more than four times as many rows as columns: the threads divide the rows alone.
constexpr product_sizes tall_on_early_ssse3[] = {
    {from(801), any, any},
    {from(201), any, from(51)},
    {only(128), any, from(51)},
};

template <class T>
strategy<T> for_early_ssse3(const gemm_core_v1& core, int64_t m, int64_t n, int64_t k, int64_t team) {
  team -= team % 2;
  if constexpr (orvo::is_complex<T>) return copy_b<T>(core, 2, team);
  if constexpr (std::is_same_v<T, float>) return grid<T>(core, 2, team);
  // One block of B for all, while there are many more rows to use it than it took to pack it
  if (m >= 8000 && m > n && n >= 3000 && k <= 512) return copy_b<T>(core, team, team);
  const bool tall = m > 4 * n && lists(tall_on_early_ssse3, m, n, k);
  return grid<T>(core, n > m * team ? 1 : tall ? team : 2, team);
}

// --- later SSSE3 processors

/// Each thread packs both operands for itself. That pays from these sizes on: a copied element must be used often.
template <class T>
constexpr product_sizes pack_both[] = {
    {from(2048), from(2048), from(512)},
    {from(7000), from(3000), from(120)},
};
template <>
constexpr product_sizes pack_both<double>[] = {
    {from(1000), from(1000), from(150)},
    {from(1200), from(1200), from(128)},
    {from(7000), from(3000), any},
};
template <>
constexpr product_sizes pack_both<std::complex<float>>[] = {
    {from(800), from(800), from(150)},
    {from(1000), from(1000), from(128)},
    {from(7000), from(3000), any},
};
template <>
constexpr product_sizes pack_both<std::complex<double>>[] = {
    {from(400), from(400), from(200)},
    {from(600), from(600), from(128)},
    {from(7000), from(3000), any},
};

/// A team of 24 with small caches was measured by itself: which products are large for it ...
template <class T>
constexpr product_sizes large_for_24[] = {
    {from_to(700, 800), from_to(700, 2999), from(512)},
    {from(801), from(700), from(512)},
    {from(7000), from(3000), from(120)},
};
template <>
constexpr product_sizes large_for_24<double>[] = {
    {from_to(500, 600), from_to(500, 1999), from(150)},
    {from_to(601, 13999), from(500), from(150)},
    {from(14000), from(513), from(150)},
    {from(1200), from(1200), from(128)},
    {from(7000), from(3000), any},
};
/// ... and which of these are worth packing. In the others the threads walk their parts in blocks.
template <class T>
constexpr product_sizes pack_both_for_24[] = {
    {from(7000), from(3000), up_to(512)},
    {from_to(4800, 5400), from(4000), any},
};
template <>
constexpr product_sizes pack_both_for_24<double>[] = {
    {any, any, up_to(256)},
    {from(10000), any, up_to(512)},
    {from(4701), from_to(1000, 4000), any},
};

template <class T>
strategy<T> for_later_ssse3(const gemm_core_v1& core, int64_t m, int64_t n, int64_t k, int64_t team) {
  constexpr bool is_double = std::is_same_v<T, double>;
  const bool small_cache = core.processor_class == class_ssse3_small_cache;
  if (is_double && team < 8 && team % 2) return gemm_rows_or_columns_v1<T>(core, m, n, team);
  team -= team % 2;

  bool large = lists(pack_both<T>, m, n, k);
  if constexpr (orvo::is_complex<T>) {
    if (!large && !(n >= 16 * team && m > 2 * n)) return copy_b<T>(core, 2, team);
  } else {
    const bool measured_for_24 = small_cache && team == 24;
    if (measured_for_24) large = lists(large_for_24<T>, m, n, k);
    if (!large || n > m * team) return grid<T>(core, m > n * team ? team : n > m * team ? 1 : 2, team);

    const bool in_thousands = m % 5000 == 0 && n % 5000 == 0;
    if (measured_for_24 && !in_thousands && !lists(pack_both_for_24<T>, m, n, k)) {
      strategy<T> blocks = grid<T>(core, 2, team);
      blocks.sizes.row_block = 200;
      blocks.sizes.column_block = 800;
      blocks.sizes.depth_block = 128;
      return blocks;
    }
  }
  strategy<T> both{orvo_blas_gemm_2d_abcopy, team, team, 1, core.dynamic, core.sizes};
  both.sizes.row_block = small_cache ? pick<T>(1024, 448, 448, 256) : pick<T>(1024, 1024, 1024, 512);
  if (is_double && !small_cache && m > 7000 && (k == 256 || k >= 512)) both.sizes.row_block = 704;
  return both;
}

// --- SSE4.2 and AVX processors

/// Double precision: whether groups of threads pack blocks of A in common. Only some teams divide into groups, larger
/// ones need more rows, and each block must meet enough columns of B.
constexpr bool shares_blocks_of_a(int64_t m, int64_t n, int64_t k, int64_t team) {
  const bool divides = team == 8 || (team > 8 && team % (team <= 32 ? 4 : 8) == 0);
  const bool deep = m > 1000 || (k >= 200 && k <= 2 * m);
  return divides && m >= (team == 8 ? 200 : 1000) && deep && n >= 128 && k < 5 * n;
}

inline strategy<double> copy_a(const gemm_core_v1& core, int64_t m, int64_t team) {
  const bool before_avx = core.processor_class == class_sse4_2;
  const int64_t groups = team > 32 ? team / 8 : 4, rows = before_avx ? groups : team / groups;
  strategy<double> s{orvo_blas_gemm_2d_acopy, team, rows, team / rows, core.dynamic, core.sizes, packed_a};
  s.sizes.row_block = std::min<int64_t>(m, !before_avx ? 5000 : core.cache > (4 << 20) ? 1000 : 384);
  return s;
}

/// A grid needs an even team. Whether an odd one does better with rows or columns for all than with a thread less: a
/// small team, when the thread's share is large or the parts are long strips anyway.
template <class T>
constexpr bool keeps_odd_thread(int64_t m, int64_t n, int64_t k, int64_t team) {
  if (team % 2 == 0) return false;
  if constexpr (std::is_same_v<T, double>) return team < 8 && (m < n || m / team >= 32);
  const bool large_share = m / team > 160 && n / team > 160 && k / team > 160;
  const bool strips = m >= n * team || n >= m * team;
  const bool deep = std::max(m, n) > 80 * team && k >= 1600 * team;
  return team < 12 && (large_share || strips || deep);
}

template <class T>
strategy<T> for_sse4_2_and_avx(const gemm_core_v1& core, int64_t m, int64_t n, int64_t k, int64_t team) {
  if constexpr (std::is_same_v<T, double>)
    if (shares_blocks_of_a(m, n, k, team)) return copy_a(core, m, team);
  if (keeps_odd_thread<T>(m, n, k, team)) return gemm_rows_or_columns_v1<T>(core, m, n, team);
  team -= team % 2;

  const int64_t rows = team % 4 == 0 && team > 12 ? 4 : 2;
  if constexpr (orvo::is_complex<T>) {
    const bool large = std::min({m, n, k}) >= 400, oblong = m > 2 * n || n > 2 * m;
    if (!large && oblong) return gemm_rows_or_columns_v1<T>(core, m, n, team);
    return core.processor_class == class_sse4_2 ? copy_b<T>(core, rows, team) : grid<T>(core, rows, team);
  } else {
    return grid<T>(core, m > 4 * n ? team : n > m * team ? 1 : rows, team);
  }
}

// --- AVX2 processors

/// The grid whose parts come closest to squares, which touch the fewest elements for their work: for products that are
/// taller than wide and deep enough
template <class T>
strategy<T> for_avx2(const gemm_core_v1& core, int64_t m, int64_t n, int64_t k, int64_t team) {
  strategy<T> best = gemm_rows_or_columns_v1<T>(core, m, n, team);
  constexpr int64_t shallow = pick<T>(50, 200, 50, 200);
  if (m <= n || m > n * team || k <= shallow) return best;
  int64_t least_ratio = m * n * team + 1, rows = 1;
  for (int64_t p = 1; p <= team / p; ++p) {
    const int64_t q = team / p;
    if (p * q != team) continue;
    for (const int64_t candidate : {p, q}) {  // rows of the grid
      const int64_t height = m * (team / candidate), width = n * candidate;
      const int64_t ratio = std::max(height, width) / std::min(height, width);
      if (ratio < least_ratio) {
        least_ratio = ratio;
        rows = candidate;
      }
    }
  }
  if (rows > 1 && rows < team) {
    best.grid_rows = rows;
    best.grid_cols = team / rows;
  }
  return best;
}

// --- foreign processors, whose kernels take no packed blocks

template <class T>
strategy<T> for_foreign(const gemm_core_v1& core, int64_t m, int64_t n, int64_t team) {
  // A grid for d on both families; for s and z on the newer one, unless results must be reproduced
  bool by_grid = true;
  if constexpr (!std::is_same_v<T, double>)
    by_grid =
        !std::is_same_v<T, std::complex<float>> && core.processor_class == class_foreign_newer && core.any_results;
  if (!by_grid) return gemm_rows_or_columns_v1<T>(core, m, n, team);
  const bool square = team % 2 == 0 && m <= 2 * n && n <= 2 * m;
  return grid<T>(core, square ? (team % 4 == 0 ? 4 : 2) : m > n ? team : 1, team);
}

}  // namespace

template <class T>
gemm_core_v1 gemm_ask_core_v1() {
  return {processor_class(),           orvo_blas_gemm_api_support<T>() == 1,
          !orvo::must_reproduce(),     orvo_serv_get_dynamic() != 0,
          orvo_serv_get_cache_size(0), orvo_blas_gemm_get_optimal_kernel<T>()};
}

template <class T>
bool gemm_deserves_team_v1(const gemm_core_v1& core, int64_t budget, int64_t m, int64_t n, int64_t k) {
  if (budget <= 1) return false;
  if (m <= 16 && n <= 16 ? k <= 16 : k <= 4 && m <= 100 && n <= 100) return false;
  if (core.processor_class == class_untuned || core.processor_class == class_foreign_older) return true;
  if (core.processor_class == class_ssse3_early && (k <= 4 || m / 2 <= 2)) return false;
  return is_large<T>(budget, m, n, k) && (budget <= 8 || !is_thin<T>(budget, m, n, k));
}

template <class T>
orvo_blas_gemm_v1_strategy<T> gemm_rows_or_columns_v1(const gemm_core_v1& core, int64_t m, int64_t n, int64_t team) {
  return {orvo_blas_gemm_2d_balanced, team, m > n ? team : 1, m > n ? 1 : team, core.dynamic, core.sizes};
}

template <class T>
orvo_blas_gemm_v1_strategy<T> orvo_blas_gemm_select_strategy(const gemm_core_v1& core, int64_t m, int64_t n, int64_t k,
                                                             int64_t team) {
  const int32_t kind = core.processor_class;
  if (core.packs) {
    switch (kind) {
      case class_ssse3_early: return for_early_ssse3<T>(core, m, n, k, team);
      case class_ssse3_large_cache:
      case class_ssse3_small_cache: return for_later_ssse3<T>(core, m, n, k, team);
      case class_sse4_2:
      case class_avx: return for_sse4_2_and_avx<T>(core, m, n, k, team);
      case class_avx2: return for_avx2<T>(core, m, n, k, team);
      default: break;
    }
  } else if (kind == class_foreign_older || kind == class_foreign_newer) {
    return for_foreign<T>(core, m, n, team);
  }
  return gemm_rows_or_columns_v1<T>(core, m, n, team);
}

#define INSTANTIATE(p, T)                                                                                         \
  template gemm_core_v1 gemm_ask_core_v1<T>();                                                                    \
  template bool gemm_deserves_team_v1<T>(const gemm_core_v1&, int64_t, int64_t, int64_t, int64_t);                \
  template orvo_blas_gemm_v1_strategy<T> gemm_rows_or_columns_v1(const gemm_core_v1&, int64_t, int64_t, int64_t); \
  template orvo_blas_gemm_v1_strategy<T> orvo_blas_gemm_select_strategy(const gemm_core_v1&, int64_t, int64_t,    \
                                                                        int64_t, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
