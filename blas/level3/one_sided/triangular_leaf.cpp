#include <atomic>

#include "blas/level3/one_sided/triangular.hpp"
#include "blas/level3/shared_panel.hpp"
#include "blas/level3/split.hpp"

namespace {

/// B = op(A) B with A on the left. The team packs one piece of op(A) after the other, and each thread multiplies its
/// own columns of B by it.
template <class T>
void multiply_together(const triangular_call<T>& own, const orvo::thread_group& team,
                       const orvo_blas_gemm_buffers<T>& shared, const orvo_blas_gemm_buffers<T>& mine) {
  const auto &a = own.a, &b = own.b;
  const auto& kernels = own.kernels;
  const auto rows_by_block = [&](orvo::range i, orvo::range r, bool on_diagonal) {
    const auto a_panel = team.pack_a(a.view(i.first, r.first, i.size(), r.size()), shared.a_panel, T(1), kernels);
    for_each_block({0, b.cols}, mine.panel_n, true, [&](orvo::range j) {
      const auto b_panel = mine.b_panel.view(0, 0, r.size(), j.size());
      const auto result = b.view(i.first, j.first, i.size(), j.size());
      kernels.copy_b(b.view(r.first, j.first, r.size(), j.size()), b_panel, T(1), 0);
      if (on_diagonal)
        kernels.triangle_piece(T(1), a_panel, b_panel, T(0), result, i.first - r.first);
      else
        kernels.block_kernel(T(1), a_panel, b_panel, T(1), result, nullptr);
    });
  };
  // Blocks of B, and the rows within a block, are overwritten only when nothing needs them any more.
  own.walk(!own.forward, [&](orvo::range r) {
    for_each_block(own.reached_from(r), shared.panel_m, true, [&](orvo::range i) { rows_by_block(i, r, false); });
    for_each_block(r, shared.panel_m, !own.forward, [&](orvo::range i) { rows_by_block(i, r, true); });
  });
}

template <class T>
void omp_leaf_worker(triangular_call<T> own) {
  const orvo::thread_group team = orvo::first_group(own.info);
  auto& shared = own.group_panels();
  orvo_blas_gemm_buffers<T> mine;
  std::atomic_ref<int32_t> failed = own.failed();
  const auto allocate = [&](orvo_blas_gemm_buffers<T>& buffers, int32_t kind) {
    orvo_blas_gemm_initialize_buffers(own.a, own.b, own.kernels.map, buffers);
    buffers.panel_kind = kind;
    buffers.allocate(buffers);
    if (!buffers.memory) failed = 1;
  };
  if (team.member == 0) allocate(shared, panel_of_a);
  allocate(mine, panel_of_b);
  team.barrier();
  if (failed) {
    if (team.member == 0) orvo::warn_no_memory<T>("TRMM");
    own.kernels.fallback(own.params, own.a, own.b, nullptr);
  } else {
    if (own.params.alpha != T(1)) own.kernels.scale_c(own.b, own.params.alpha);
    multiply_together(own, team, shared, mine);
  }
  mine.release(mine);
  team.barrier();
  if (team.member == 0) shared.release(shared);
}

}  // namespace

template <class T>
void omp_driver_v2_leaf(const triangular_call<T>& call) {
  run_level3<T>(call.info.max_threads, call, [&](level3_call<T>& own) {
    orvo_blas_thread_info& info = own.info;
    if (info.num_threads == 1) return own.run_alone();
    info.split_kind = call.left ? split_columns : split_rows;
    info.division_rule = divide_granules;
    info.compute_mode = call.multiplies_together() ? mode_shared_a : mode_direct;
    own.choose_kernels();
    gemm_partition_1d(own.b, info, own.kernels.map);
    if (info.compute_mode == mode_shared_a)
      omp_leaf_worker<T>({{own}});
    else
      own.run_kernel();
  });
}

#define INSTANTIATE(p, T) template void omp_driver_v2_leaf(const triangular_call<T>&);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
