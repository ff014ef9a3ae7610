/*
 * Weighs the work m n k against the cost of a team and returns 1 to `budget` threads. One
 * processor code gets all or nothing by fixed limits on the sizes. For the others the team is
 * first capped if the product is tall and thin, then shrunk until what it saves exceeds what it
 * costs.
 */
#include "blas/level3/gemm/gemm_plan.hpp"

#include <algorithm>

#include "blas/level3/traits.hpp"
#include "core/serv/processor_codes.hpp"

template <class T>
int64_t gemm_num_threads(int32_t cpu_code, int64_t budget, const gemm_shape& shape) {
  using traits = level3_traits<T>;
  const int64_t m = shape.m, n = shape.n, k = shape.k;
  if (budget <= 1 || k < 1) return 1;
  if (cpu_code == cpu_many_core) {
    const bool tiny = m <= traits::small_m && n <= traits::small_n;
    if (tiny ? k <= 32 : k <= traits::flat_k && m <= traits::flat_m && n <= traits::flat_n) return 1;
    return k / std::max(m, n) >= 4 || (m / 8) * (n / 8) * (k / 8) >= traits::small_cubes ? budget : 1;
  }

  int64_t t = budget;
  const int64_t long_rows = traits::long_thin_rows * (cpu_code == cpu_avx512 ? 2 : 1);
  if (m > 10 * n && n < budget && m / budget < long_rows) t = std::max<int64_t>(m / long_rows, 1);
  const double work = traits::work * (cpu_code == cpu_avx512 ? 0.5 : 1) * m * n * k;
  // A team of t saves work (t - 1) / t and must save more than it costs to start.
  if (t <= 4) {
    if (work < 3000) return 1;
    while (t > 1 && (t - 1) * work <= 3000.0 * t) --t;
  } else {
    if (work < 5000) return 1;
    // Larger teams shrink by larger steps. Work 9000 on 8 threads: 63000 doesn't exceed 64000, so
    // 6 are tried, and 45000 exceeds 42000.
    const auto step = [](int64_t team) { return team < 10 ? 2 : team < 30 ? 4 : 8; };
    while (t > 1 && (t - 1) * work <= (500.0 * t + 4000) * t) t -= step(t);
  }
  // Steps of 2 can take an even team down to 0.
  return std::max<int64_t>(t, 1);
}

#define INSTANTIATE(p, T) template int64_t gemm_num_threads<T>(int32_t, int64_t, const gemm_shape&);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
