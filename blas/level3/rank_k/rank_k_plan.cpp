#include "blas/level3/rank_k/rank_k_plan.hpp"

#include <algorithm>
#include <cmath>

#include "blas/level3/gemm/gemm_plan.hpp"
#include "blas/level3/rank_k/rank_k_model.hpp"
#include "blas/level3/traits.hpp"
#include "core/serv/processor_codes.hpp"

template <class T>
int64_t rank_k_num_threads(blas_op op, int32_t cpu_code, int64_t budget, int64_t n, int64_t k) {
  if (n <= 16 && k <= 16) return 1;
  // One triangle is half the work of the whole product.
  return gemm_num_threads<T>(cpu_code, budget, {n, rank_k_has_two_products(op) ? n : n / 2, k});
}

namespace {

template <class T>
bool divides_depth(blas_op op, int64_t n, int64_t k, const orvo_blas_thread_info& info) {
  using traits = level3_traits<T>;
  if (info.num_threads < 2) return false;
  if (info.cpu_code != cpu_many_core) return n >= 16 && n <= 450 && k >= 288 && rank_k_depth_model<T>(op, n, k) >= 0.5;
  const int64_t elements = traits::update_deep_bytes / static_cast<int64_t>(sizeof(T)) / info.num_threads;
  if (std::sqrt(static_cast<double>(elements)) <= n) return false;
  return n < traits::update_deep_min_n ? k >= 2000 : n <= traits::update_deep_max_n && k >= traits::update_deep_k;
}

template <class T>
bool shares_panels(int64_t n, int64_t k, const orvo_blas_thread_info& info) {
  using traits = level3_traits<T>;
  if (info.cpu_code != cpu_many_core) return n >= traits::update_shared_columns * info.num_threads && k >= 100;
  return k >= 1 && k >= traits::update_fast_rows / n * 336 && n >= 1008 / k * traits::update_fast_columns;
}

/// Square tiles pack less than strips. One for each thread, which is side^2 / 2 of them, or four when they are large
/// enough: then a thread that is held up takes fewer. In shallow updates packing counts less than the cache lines that
/// two tiles share in every column, so each thread gets whole columns: 0.
template <class T>
int32_t tiles_along_side(int64_t n, int64_t k, int32_t threads) {
  constexpr int64_t shallow = 48;  // measured: equal from 64 on
  if (k <= shallow) return 0;
  const auto side = static_cast<int32_t>(std::ceil(std::sqrt(2.0 * threads)));
  return n >= 2 * side * level3_traits<T>::update_tile ? 2 * side : side;
}

}  // namespace

template <class T>
void rank_k_partition(blas_op op, int64_t n, int64_t k, orvo_blas_thread_info& info) {
  info.compute_mode = mode_direct;
  info.split_kind = divides_depth<T>(op, n, k, info) ? split_depth : split_columns;
  if (info.split_kind == split_columns) {
    if (shares_panels<T>(n, k, info)) info.compute_mode = mode_shared_a;
    info.num_threads = static_cast<int32_t>(std::max<int64_t>(1, std::min<int64_t>(info.num_threads, n / 2)));
  }
  info.grid_rows = tiles_along_side<T>(n, k, info.num_threads);
}

#define INSTANTIATE(p, T)                                                              \
  template int64_t rank_k_num_threads<T>(blas_op, int32_t, int64_t, int64_t, int64_t); \
  template void rank_k_partition<T>(blas_op, int64_t, int64_t, orvo_blas_thread_info&);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
