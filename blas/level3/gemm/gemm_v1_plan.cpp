// Which products deserve threads, and how a team divides them: thresholds tuned for one processor after the other.
#include <algorithm>

#include "blas/level3/gemm/gemm_v1.hpp"
#include "core/serv/processor_codes.hpp"
#include "core/serv/services.hpp"
#include "orvo/serv.h"
#include "services/reproducibility.hpp"

using orvo::pick;

namespace {

// Sorts the processor into the classes by which the functions below choose their thresholds and
// strategies. Processors of other makers are told apart first, without a look at the detected
// code. A cache of exactly 3 MiB still counts as small.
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

/// Least work, in multiply-adds and in elements touched, that half the threads need on half the rows, each in units of
/// its own; or the depth that is enough by itself
struct least_work {
  int64_t volume_unit, volume, surface_unit, surface, depth;
};
// In the order of pick: float, double, complex float, complex double.
template <class T>
constexpr least_work least = pick<T, least_work>({512, 18, 256, 24, 256}, {512, 36, 128, 48, 512},
                                                 {128, 48, 128, 48, 256}, {128, 24, 64, 24, 256});

// Looks at the part of one thread in a grid of 2 rows and budget / 2 columns. Work, surface or
// depth is enough by itself. For doubles on 8 threads, past the first checks, that means a volume
// from 5120, a surface from 1664 or a depth from 129.
template <class T>
bool is_large(int64_t budget, int64_t m, int64_t n, int64_t k) {
  constexpr bool is_single = std::is_same_v<T, float>, is_double = std::is_same_v<T, double>;
  // `columns` is 0 when n is less than half the threads; the volume is then 0, and only surface or
  // depth can still decide.
  const int64_t half = std::max<int64_t>(budget / 2, 1), rows = m / 2, columns = n / half;
  if (!is_double && (k <= 4 || rows <= (is_single ? 4 : 2))) return false;
  if (is_double && columns == 0 && budget <= 8) return false;
  if (is_single && columns <= 1 && !(columns == 1 && n >= 6 && k >= 256 && m >= 256)) return false;

  const int64_t volume = k * rows * columns, surface = k * (rows + columns) + rows * columns;
  // For single precision the thresholds don't fall as the team grows.
  const int64_t share = is_single ? 1 : half;
  return volume / least<T>.volume_unit > least<T>.volume / share ||
         surface / least<T>.surface_unit > least<T>.surface / share || k > least<T>.depth / share;
}

/// Whether parts would be too thin on more than 8 threads
template <class T>
bool is_thin(int64_t budget, int64_t m, int64_t n, int64_t k) {
  // Either one is 0 if that side of C has fewer elements than there are threads.
  const int64_t rows = m / budget, columns = n / budget;
  const bool tall = m >= n * budget && n <= 100;
  // With 16 threads, m = 320 and n = 10, a thread has 20 rows: 30 k stays below 225 up to k = 7,
  // so such products are thin and those from k = 8 go on to the tests below.
  if (tall && ((rows <= 8 && n <= 3) || (rows + n) * k < 225)) return true;

  if constexpr (!orvo::is_complex<T>) {
    const int64_t half = std::max<int64_t>(budget / 2, 1);
    const bool wide = !tall && n >= budget * m;
    // Into how many pieces the columns are cut: none for tall products, one for each thread for
    // wide ones, otherwise half the team beside 2 rows of parts. With 16 threads, m = 100 and n =
    // 15, parts are 50 x 1, which is thin up to k = 48.
    const int64_t parts = tall ? 1 : wide ? budget : half;
    const int64_t width = tall ? n : wide ? columns : n / half, height = tall ? rows : wide ? m : m / 2;
    return (rows < 4 && columns == 0) || (parts > 1 && width <= 1 && m <= 300 && k * height < 2450);
  } else if constexpr (std::is_same_v<T, std::complex<float>>) {
    if (rows > 2) return false;
    if (rows == 0 && columns == 0 && m * k < 16400) return true;
    if (n < 4 && rows * k < 8000) return true;
    return n < 6 && k * n < 2800;
  } else {
    if (rows >= 8) return false;
    if (rows == 0 && columns == 0 && m * k < 4000) return true;
    if (rows <= 2 && n <= 8 && k * n * rows < 1536) return true;
    return n <= 10 && m * n * k < 12800;
  }
}

// --- strategies

template <class T>
using strategy = orvo_blas_gemm_v1_strategy<T>;

// `rows` must divide `team`, as the columns of the grid are the quotient. The core's block sizes
// are cleared; a caller that wants blocks sets them afterwards.
template <class T>
strategy<T> grid(const gemm_core_v1& core, int64_t rows, int64_t team) {
  strategy<T> s{orvo_blas_gemm_2d_grid, team, rows, team / rows, core.dynamic, core.sizes};
  s.sizes.row_block = s.sizes.column_block = s.sizes.depth_block = 0;
  return s;
}

// Unlike grid, this keeps the block sizes that the core gave.
template <class T>
strategy<T> copy_b(const gemm_core_v1& core, int64_t rows, int64_t team) {
  return {orvo_blas_gemm_2d_bcopy, team, rows, team / rows, core.dynamic, core.sizes, packed_b};
}

/// AVX2 processors: the grid whose parts come closest to squares, for products taller than wide
template <class T>
strategy<T> squarest_grid(const gemm_core_v1& core, int64_t m, int64_t n, int64_t k, int64_t team) {
  strategy<T> best = gemm_rows_or_columns_v1<T>(core, m, n, team);
  if (m > n * team || n > m * team || k <= pick<T>(50, 200, 50, 200) || m <= n) return best;
  // Larger than the ratio of any candidate, so the first one is accepted. The loop visits divisors
  // up to the root of the team and takes each pair both ways round.
  int64_t least_ratio = m * n * team + 1, rows = 1;
  for (int64_t p = 1; p <= team / p; ++p) {
    const int64_t q = team / p;
    if (p * q != team) continue;
    for (const int64_t candidate : {p, q}) {  // rows of the grid
      // Both sides of a part are multiplied by the team, which leaves their ratio as it is and
      // avoids fractions.
      const int64_t height = m * (team / candidate), width = n * candidate;
      const int64_t ratio = std::max(height, width) / std::min(height, width);
      // The ratio is rounded down, and on a tie the earlier candidate stays. 3000 x 1000 on 12
      // threads: 12 rows give ratio 4, 2 rows give 9, and 6 rows by 2 columns give 1, parts of 500
      // x 500.
      if (ratio < least_ratio) {
        least_ratio = ratio;
        rows = candidate;
      }
    }
  }
  // A grid with a single row or column isn't taken over: since m > n here, the division by rows
  // from the start stands.
  if (rows > 1 && rows < team) {
    best.grid_rows = rows;
    best.grid_cols = team / rows;
  }
  return best;
}

/// SSSE3 processors: whether both operands are worth packing
template <class T>
bool packs_both(int64_t m, int64_t n, int64_t k, int64_t team) {
  if constexpr (orvo::is_complex<T>) {
    const int64_t small = pick<T>(0, 0, 800, 400), medium = pick<T>(0, 0, 1000, 600);
    return (n >= 16 * team && m > 2 * n) ||
           (m >= small && ((k >= pick<T>(0, 0, 150, 200) && n >= small) || (m >= 7000 && n >= 3000) ||
                           (m >= medium && n >= medium && k >= 128)));
  } else if constexpr (std::is_same_v<T, double>) {
    return n <= m * team && m >= 1000 &&
           ((k >= 150 && n >= 1000) || (m >= 7000 && n >= 3000) || (m >= 1200 && n >= 1200 && k >= 128));
  } else {
    return n <= m * team && m >= 2048 && ((k >= 512 && n >= 2048) || (m >= 7000 && n >= 3000 && k >= 120));
  }
}

/// The same for a team of 24 with small caches, which may also walk its parts in blocks without packing
template <class T>
bool is_large_for_24(int64_t m, int64_t n, int64_t k) {
  if (n > m * 24) return false;
  if constexpr (std::is_same_v<T, double>) {
    if (m < 500) return false;
    // With n and k this large, the answer falls here: m from 601 to 13999 is enough, m from 500 to
    // 600 needs n below 2000, and m from 14000 needs n above 512.
    if (n >= 500 && k >= 150) return m < 14000 ? m > 600 || n < 2000 : n > 512;
    return m >= 7000 ? n >= 3000 || (n >= 1200 && k >= 128) : m >= 1200 && n >= 1200 && k >= 128;
  } else {
    if (m < 700) return false;
    if (n >= 700 && k >= 512) return m > 800 || n < 3000;
    return m >= 7000 && n >= 3000 && k >= 120;
  }
}
// Counts only if is_large_for_24 has said yes, because for_ssse3 looks at `large` first. A no
// leads to blocks without packing.
template <class T>
bool packs_both_for_24(int64_t m, int64_t n, int64_t k) {
  if (m % 5000 == 0 && n % 5000 == 0) return true;
  if constexpr (std::is_same_v<T, double>)
    return k <= 256 || (m >= 10000 && k <= 512) || (m > 4700 && n >= 1000 && n <= 4000);
  else
    return (m >= 7000 && n >= 3000 && k <= 512) || (m >= 4800 && m <= 5400 && n >= 4000);
}

template <class T>
strategy<T> for_ssse3(const gemm_core_v1& core, int64_t m, int64_t n, int64_t k, int64_t team) {
  constexpr bool complex = orvo::is_complex<T>, is_double = std::is_same_v<T, double>;
  const bool later_model = core.processor_class != class_ssse3_early,
             small_cache = core.processor_class == class_ssse3_small_cache;
  if (is_double && later_model && team < 8 && team % 2) return gemm_rows_or_columns_v1<T>(core, m, n, team);
  // The grids of 2 rows need an even team, so one thread of an odd team is left out: 7 become 6.
  // Only small odd teams for doubles on later models, handled above, keep all their threads.
  team -= team % 2;

  if (!later_model) {
    if (complex) return copy_b<T>(core, 2, team);
    if (!is_double) return grid<T>(core, 2, team);
    if (m >= 8000 && k <= 512 && n >= 3000 && m > n) return copy_b<T>(core, team, team);
    const bool tall = m > 4 * n && (m > 800 || (k > 50 && (m == 128 || m > 200)));
    return grid<T>(core, n > m * team ? 1 : tall ? team : 2, team);
  }

  // These two tests replace packs_both for real products on 24 threads with a small cache;
  // elsewhere `pack` stays true and `large` alone decides.
  const bool for_24 = !complex && small_cache && team == 24;
  bool large = packs_both<T>(m, n, k, team), pack = true;
  if constexpr (!complex)
    if (for_24) {
      large = is_large_for_24<T>(m, n, k);
      pack = packs_both_for_24<T>(m, n, k);
    }
  if (!large) {
    if (complex) return copy_b<T>(core, 2, team);
    return grid<T>(core, m > n * team ? team : n > m * team ? 1 : 2, team);
  }
  if (!pack) {
    strategy<T> tiles = grid<T>(core, 2, team);
    // Must follow the call of grid, which sets these sizes to 0.
    tiles.sizes.row_block = 200;
    tiles.sizes.column_block = 800;
    tiles.sizes.depth_block = 128;
    return tiles;
  }
  // One column of parts: each thread has a band of rows over the full width of C.
  strategy<T> both{orvo_blas_gemm_2d_abcopy, team, team, 1, core.dynamic, core.sizes};
  both.sizes.row_block = small_cache ? pick<T>(1024, 448, 448, 256) : pick<T>(1024, 1024, 1024, 512);
  if (is_double && !small_cache && m > 7000 && (k == 256 || k >= 512)) both.sizes.row_block = 704;
  return both;
}

template <class T>
strategy<T> for_sse4_2_and_avx(const gemm_core_v1& core, int64_t m, int64_t n, int64_t k, int64_t team) {
  const strategy<T> plain = gemm_rows_or_columns_v1<T>(core, m, n, team);
  // 16 threads make 4 x 4 and 20 make 4 x 5, but 12 make 2 x 6.
  const auto rows_of_grid = [](int64_t threads) { return threads % 4 == 0 && threads > 12 ? 4 : 2; };
  const int64_t even = team - team % 2;

  if constexpr (std::is_same_v<T, double>) {
    // `copy` is tested first. `squares` turns false only for odd teams below 8, unless m >= n
    // leaves each thread fewer than 32 rows; those teams then keep all threads in one dimension,
    // while the grids at the end use `even`.
    bool squares = true, copy = false;
    if (team < 8)
      squares = team % 2 == 0 || (m >= n && m / team < 32);
    else if (!(m < 200 || (m < 1000 && team > 8) || ((k < 200 || k > 2 * m) && m <= 1000) || n < 128 || k >= 5 * n))
      copy = team == 8 || (team % 4 == 0 && (team <= 32 || team % 8 == 0));
    if (copy) {
      const bool before_avx = core.processor_class == class_sse4_2;
      // The teams let through by `copy` divide without remainder. 40 threads form 5 groups: 5 x 8
      // before AVX, 8 x 5 with it.
      const int64_t groups = team > 32 ? team / 8 : std::min<int64_t>(team, 4),
                    rows = before_avx ? groups : team / groups;
      strategy<T> s{orvo_blas_gemm_2d_acopy, team, rows, team / rows, core.dynamic, core.sizes, packed_a};
      s.sizes.row_block = std::min<int64_t>(m, !before_avx ? 5000 : core.cache > (4 << 20) ? 1000 : 384);
      return s;
    }
    if (!squares) return plain;
  } else {
    const bool long_side = m > 80 * team || n > 80 * team;
    // An odd team below 12 stays whole for products that are large in all three sizes, very long
    // on one side, or long and very deep. Otherwise it loses a thread to fit a grid.
    if (team < 12 && team % 2 &&
        ((m / team > 160 && n / team > 160 && k / team > 160) || m >= n * team || n >= m * team ||
         (long_side && k >= 1600 * team)))
      return plain;
  }
  if constexpr (orvo::is_complex<T>) {
    const bool large = m >= 400 && n >= 400 && k >= 400;
    if (!large && (m > 2 * n || n > 2 * m)) return gemm_rows_or_columns_v1<T>(core, m, n, even);
    return core.processor_class == class_sse4_2 ? copy_b<T>(core, rows_of_grid(even), even)
                                                : grid<T>(core, rows_of_grid(even), even);
  } else {
    return grid<T>(core, m > 4 * n ? even : n > m * even ? 1 : rows_of_grid(even), even);
  }
}

}  // namespace

template <class T>
gemm_core_v1 gemm_ask_core_v1() {
  // The values are given by position and must keep the order of the record's fields. The functions
  // that decide read this record instead of asking the core again.
  return {processor_class(),           orvo_blas_gemm_api_support<T>() == 1,
          !orvo::must_reproduce(),     orvo_serv_get_dynamic() != 0,
          orvo_serv_get_cache_size(0), orvo_blas_gemm_get_optimal_kernel<T>()};
}

template <class T>
bool gemm_deserves_team_v1(const gemm_core_v1& core, int64_t budget, int64_t m, int64_t n, int64_t k) {
  if (budget <= 1) return false;
  // Up to 16 x 16 a depth of 17 is enough to go on; otherwise, up to 100 x 100, a depth of 5.
  if (m <= 16 && n <= 16 ? k <= 16 : k <= 4 && m <= 100 && n <= 100) return false;
  // There are no thresholds for these classes: what is left after the check for small products
  // gets a team.
  if (core.processor_class == class_untuned || core.processor_class == class_foreign_older) return true;
  if (core.processor_class == class_ssse3_early && (k <= 4 || m / 2 <= 2)) return false;
  return is_large<T>(budget, m, n, k) && (budget <= 8 || !is_thin<T>(budget, m, n, k));
}

// A square C is divided by columns, as m must exceed n for rows.
template <class T>
orvo_blas_gemm_v1_strategy<T> gemm_rows_or_columns_v1(const gemm_core_v1& core, int64_t m, int64_t n, int64_t team) {
  return {orvo_blas_gemm_2d_balanced, team, m > n ? team : 1, m > n ? 1 : team, core.dynamic, core.sizes};
}

template <class T>
orvo_blas_gemm_v1_strategy<T> orvo_blas_gemm_select_strategy(const gemm_core_v1& core, int64_t m, int64_t n, int64_t k,
                                                             int64_t team) {
  const int32_t kind = core.processor_class;
  if (!core.packs) {
    // Foreign processors take a grid: d on both families; s and z on the newer one, unless results must be reproduced.
    bool by_grid = kind == class_foreign_older || kind == class_foreign_newer;
    if constexpr (!std::is_same_v<T, double>)
      by_grid = !std::is_same_v<T, std::complex<float>> && kind == class_foreign_newer && core.any_results;
    if (by_grid) {
      // 1000 x 600 counts as square: 8 threads take 4 x 2, 6 threads 2 x 3. Longer shapes and odd
      // teams are cut along the longer side only.
      const bool square = team % 2 == 0 && m <= 2 * n && n <= 2 * m;
      return grid<T>(core, square ? (team % 4 == 0 ? 4 : 2) : m > n ? team : 1, team);
    }
  } else {
    switch (kind) {
      case class_ssse3_early:
      case class_ssse3_large_cache:
      case class_ssse3_small_cache: return for_ssse3<T>(core, m, n, k, team);
      case class_sse4_2:
      case class_avx: return for_sse4_2_and_avx<T>(core, m, n, k, team);
      case class_avx2: return squarest_grid<T>(core, m, n, k, team);
      default: break;
    }
  }
  // Also reached by untuned processors and by foreign ones whose core packs.
  return gemm_rows_or_columns_v1<T>(core, m, n, team);
}

#define INSTANTIATE(p, T)                                                                                         \
  template gemm_core_v1 gemm_ask_core_v1<T>();                                                                    \
  template bool gemm_deserves_team_v1<T>(const gemm_core_v1&, int64_t, int64_t, int64_t, int64_t);                \
  template orvo_blas_gemm_v1_strategy<T> gemm_rows_or_columns_v1(const gemm_core_v1&, int64_t, int64_t, int64_t); \
  template orvo_blas_gemm_v1_strategy<T> orvo_blas_gemm_select_strategy(const gemm_core_v1&, int64_t, int64_t,    \
                                                                        int64_t, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
