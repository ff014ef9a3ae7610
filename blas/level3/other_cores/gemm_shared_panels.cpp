// Products whose threads pack common panels of A, or of A and B
#include "blas/level3/gemm/gemm.hpp"

#include <atomic>

#include "blas/level3/shared_panel.hpp"
#include "blas/level3/split.hpp"
#include "blas/level3/traits.hpp"

using orvo::range;
using orvo::thread_group;

namespace {

/// The whole grid as one group. Its barrier takes the free cell behind those of the row and column groups.
thread_group grid(const orvo_blas_thread_info& info) {
  return {info.group_cell - info.group_id + info.num_groups, info.thread_id2 * info.num_threads + info.thread_id,
          info.num_threads * info.num_threads2};
}

/// Rows of a packed block of op(A) for a group: the core's own height for each thread, up to ten, and not above `rows`
template <class T>
int64_t group_panel_rows(const orvo_blas_gemm_buffers<T>& sizes, const thread_group& group, int64_t rows,
                         int64_t unit) {
  return std::min(std::min<int64_t>(group.size, 10) * sizes.panel_m, orvo::round_up(rows, unit));
}

}  // namespace

template <class T>
void omp_parallel_acopy(level3_call<T>& own) {
  auto& [params, a, b, c, info, kernels, shares] = own;
  const thread_group group = orvo::first_group(info);
  auto& shared = own.group_panels();
  if (group.member == 0) {
    orvo_blas_gemm_initialize_buffers(a, b, kernels.map, shared);
    shared.panel_m = group_panel_rows(shared, group, a.rows, kernels.map.unit_m);
    shared.panel_kind = panel_of_a;
    shared.allocate(shared);
  }
  group.barrier();
  if (!shared.memory) {
    if (group.member == 0) orvo::warn_no_memory<T>("GEMM");
    kernels.fallback(params, a, b, &c);
    return;
  }

  orvo_blas_gemm_buffers<T> packed = shared;  // a view of the block that only this thread changes
  for (int64_t l = 0; l < a.cols; l += packed.panel_k) {
    const int64_t depth = std::min(packed.panel_k, a.cols - l);
    for (int64_t i = 0; i < a.rows; i += packed.panel_m) {
      const int64_t rows = std::min(packed.panel_m, a.rows - i);
      // C(i, :) = alpha A(i, l) B(l, :) + beta C(i, :)
      const auto a_block = a.view(i, l, rows, depth), c_block = c.view(i, 0, rows, c.cols);
      packed.a_panel = group.pack_a(a_block, shared.a_panel, params.alpha, kernels);
      kernels.kernel(params, a_block, b.view(l, 0, depth, b.cols), &c_block, &packed, &kernels);
    }
    params.beta = T(1);
  }
  group.barrier();
  if (group.member == 0) shared.release(shared);
}

template <class T>
void omp_parallel_abcopy(level3_call<T>& own) {
  auto& [params, a, b, c, info, kernels, shares] = own;
  const thread_group row = orvo::first_group(info), column = orvo::second_group(info);
  auto &shared_a = own.group_panels(), &shared_b = own.group_panels2();

  // Blocks of C differ in height, but a column group packs op(B) with all its members in every step. So all threads
  // take the steps of the highest block, some of them without rows.
  orvo_blas_gemm_buffers<T> sizes;
  orvo_blas_gemm_initialize_buffers(a, b, kernels.map, sizes);
  const int64_t height = group_panel_rows(sizes, row, info.block_m, kernels.map.unit_m);
  const int64_t width = std::min(2 * column.size * sizes.panel_n, orvo::round_up(c.cols, kernels.map.unit_n));

  std::atomic_ref<int32_t> failed = own.failed();
  const auto allocate = [&](orvo_blas_gemm_buffers<T>& shared, int32_t kind) {
    shared = sizes;
    shared.panel_kind = kind;
    shared.panel_m = height;
    shared.panel_n = width;
    shared.allocate(shared);
    if (!shared.memory) failed = 1;
  };
  const auto release = [&] {
    if (row.member == 0) shared_a.release(shared_a);
    if (column.member == 0) shared_b.release(shared_b);
  };
  if (row.member == 0) allocate(shared_a, panel_of_a);
  if (column.member == 0) allocate(shared_b, panel_of_b);
  grid(info).barrier();  // all threads, because all must take the same way
  if (failed) {
    if (grid(info).member == 0) orvo::warn_no_memory<T>("GEMM");
    release();
    kernels.fallback(params, a, b, &c);
    return;
  }

  for (int64_t l = 0; l < a.cols; l += sizes.panel_k) {
    const int64_t depth = std::min(sizes.panel_k, a.cols - l);
    for (int64_t step = 0; step < info.block_m; step += height) {
      const int64_t i = std::min(step, a.rows), rows = std::min(height, a.rows - i);
      const auto a_panel = row.pack_a(a.view(i, l, rows, depth), shared_a.a_panel, params.alpha, kernels);
      for (int64_t j = 0; j < c.cols; j += width) {
        const int64_t columns = std::min(width, c.cols - j);
        const auto b_panel = column.pack_b(b.view(l, j, depth, columns), shared_b.b_panel, kernels);
        // C(i, j) = alpha A(i, l) B(l, j) + beta C(i, j)
        kernels.block_kernel(T(1), a_panel, b_panel, params.beta, c.view(i, j, rows, columns), nullptr);
      }
    }
    params.beta = T(1);
  }
  grid(info).barrier();
  release();
}

#define INSTANTIATE(p, T)                            \
  template void omp_parallel_acopy(level3_call<T>&); \
  template void omp_parallel_abcopy(level3_call<T>&);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
