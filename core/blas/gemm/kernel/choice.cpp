#include <strings.h>

#include <algorithm>
#include <cstdlib>
#include <initializer_list>

#include "core/blas/gemm/kernel/kernel.hpp"
#include "core/serv/made_once.hpp"
#include "core/serv/reproducibility.hpp"

namespace orvo {

namespace {

enum class vectors { older, avx2, avx512 };

/// What the processor has. The variable that makes OpenBLAS use the kernels of another one counts here too, so that one
/// setting decides about all kernels.
vectors ask_processor() {
  __builtin_cpu_init();
  const bool avx2 = __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma") && __builtin_cpu_supports("bmi2");
  const bool avx512 = avx2 && __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512dq") &&
                      __builtin_cpu_supports("avx512bw") && __builtin_cpu_supports("avx512vl");
  const char* const core = getenv("OPENBLAS_CORETYPE");
  const auto is_set_to = [core](std::initializer_list<const char*> names) {
    return std::ranges::any_of(names, [core](const char* name) { return strcasecmp(core, name) == 0; });
  };
  if (avx2 && core && is_set_to({"Haswell", "Zen"})) return vectors::avx2;
  if (core && *core && !is_set_to({"SkylakeX", "Cooperlake", "SapphireRapids"})) return vectors::older;
  return avx512 ? vectors::avx512 : avx2 ? vectors::avx2 : vectors::older;
}

struct caches {
  int64_t first, second;
};
caches ask_caches() { return {orvo_serv_get_cache_size(1), orvo_serv_get_cache_size(2)}; }

}  // namespace

template <class T>
const gemm_kernel<T>* choose_gemm_kernel() {
  const vectors widest = made_once<ask_processor>();
  int mode = orvo_serv_cbwr_get(1);
  if (mode == reproduce_automatic) mode = orvo_serv_cbwr_get_auto_branch();
  if (widest == vectors::older || (mode != reproduce_off && mode < reproduce_avx2)) return nullptr;
  return widest == vectors::avx512 && mode != reproduce_avx2 ? gemm_kernel_avx512<T>() : gemm_kernel_avx2<T>();
}

template <class T>
gemm_blocks choose_gemm_blocks(const gemm_kernel<T>& kernel, int64_t m, int64_t n, int64_t k) {
  constexpr int64_t b_bytes = 4 << 20;  // of the third cache
  const auto [first_cache, second_cache] = made_once<ask_caches>();
  // A strip of B leaves a quarter of the first cache free, a block of A half of the second.
  const int64_t deepest = std::min<int64_t>(2560, first_cache / 4 * 3 / kernel.columns) / sizeof(T);
  const int64_t step_bytes = deepest * sizeof(T);
  // `length` in equal blocks of whole units, as few as `largest` allows
  const auto block = [](int64_t length, int64_t largest, int64_t unit) {
    return round_up(ceil_div(length, ceil_div(length, largest)), unit);
  };
  return {.rows = block(m, second_cache / 2 / step_bytes, kernel.rows),
          .columns = block(n, b_bytes / step_bytes, kernel.columns),
          .depth = block(k, deepest, 8)};
}

#define INSTANTIATE(p, T)                                 \
  template const gemm_kernel<T>* choose_gemm_kernel<T>(); \
  template gemm_blocks choose_gemm_blocks(const gemm_kernel<T>&, int64_t, int64_t, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

}  // namespace orvo
