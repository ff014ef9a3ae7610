// The frame of every matrix-matrix driver that works on records:
//
//   the host        describes the call once, as a level3_call
//   run_level3      opens the region and owns what its threads share: a region_shared, and for each group that they may
//                   form a barrier cell and a record of packed panels; and a share of lines for each thread
//   each thread     runs a step on `own`, a copy of the call that it may change: it asks the plan for its part, narrows
//                   the operands to it and calls the kernels; `own.info` points to what is shared
#pragma once

#include <algorithm>
#include <atomic>
#include <new>

#include "core/blas/gemm/gemm_services.hpp"
#include "services/shared_lines.hpp"
#include "services/team.hpp"

/// What all threads of a region share
struct region_shared {
  alignas(64) unsigned char words[160] = {};  // the pieces taken (take_pieces), or the schedule of the look-ahead mode
  int32_t failed = 0;                         // 1: a thread found no memory for packed panels
};

/// A call as its host describes it, or a thread's part of it. Operations that work in place on B leave C empty.
template <class T>
struct level3_call {
  orvo_blas_call_params<T> params;
  orvo_blas_matrix_desc<T> a, b, c;
  orvo_blas_thread_info info;
  orvo_blas_kernel_info<T> kernels{};
  std::span<orvo::line_share> shares{};  // of the region's threads, for work_off

  level3_call(const orvo_blas_call_params<T>& params_, const orvo_blas_matrix_desc<T>& a_,
              const orvo_blas_matrix_desc<T>& b_, const orvo_blas_matrix_desc<T>& c_, int64_t budget)
      : params(params_), a(a_), b(b_), c(c_), info{} {
    info.cpu_code = orvo_serv_cpu_detect();
    info.max_threads = static_cast<int32_t>(budget);
    info.api_version = 2;
    info.buffer_ways = 1;
    info.num_groups = 3;
  }

  const orvo_blas_matrix_desc<T>* result() const { return c.base ? &c : nullptr; }

  /// Has the core fill `kernels` for the plan in `info`. The core may change the plan, so ask before acting on it.
  void choose_kernels() {
    orvo_blas_gemm_map_thread_to_kernel(info, kernels.map);
    orvo_blas_gemm_initialize_kernel_info(params, a, b, result(), kernels.map, kernels);
  }
  /// How deep the core packs its panels: the step of drivers that walk along the diagonal of A
  int64_t panel_depth() const {
    orvo_blas_thread_info plan = info;
    plan.compute_mode = mode_direct;
    orvo_blas_kernel_map map{};
    orvo_blas_gemm_buffers<T> buffers;
    orvo_blas_gemm_map_thread_to_kernel(plan, map);
    orvo_blas_gemm_initialize_buffers(a, b, map, buffers);
    return buffers.panel_k;
  }
  /// The whole operation on the operands as they are described now, by this thread alone
  void run_kernel() const { kernels.kernel(params, a, b, result(), nullptr, &kernels); }
  /// The same when nothing but the core's sequential routine is wanted
  void run_alone() {
    info.compute_mode = mode_direct;
    choose_kernels();
    run_kernel();
  }

  /// The panels that the thread's first group packs together; in plans without a grid, the whole team. Before
  /// join_groups every thread has those of the first group of all.
  orvo_blas_gemm_buffers<T>& group_panels() const { return *static_cast<orvo_blas_gemm_buffers<T>*>(info.group_slot); }
  /// Those of the second group
  orvo_blas_gemm_buffers<T>& group_panels2() const {
    return *static_cast<orvo_blas_gemm_buffers<T>*>(info.group_slot2);
  }
  std::atomic_ref<int32_t> failed() const { return std::atomic_ref(*info.fail_flag); }

  /// Once the plan has formed groups: finds the barrier cells and the panels of those that the thread belongs to.
  void join_groups() {
    auto* slots = &group_panels();
    info.group_cell2 = info.group_cell + std::max(info.group_id2, 0);
    info.group_slot2 = slots + std::max(info.group_id2, 0);
    info.group_cell += std::max(info.group_id, 0);
    info.group_slot = slots + std::max(info.group_id, 0);
  }
};

/// Opens a region of at most `threads` threads and runs step(own) on each, where `own` is the thread's copy of the call
/// with its number and the size of the team.
template <class T, class Step>
void run_level3(int64_t threads, const level3_call<T>& call, Step&& step) {
  using buffers = orvo_blas_gemm_buffers<T>;
  const int64_t groups = threads / 2 + 3;  // enough for the rows and columns of any grid, and one more
  // On the stack: a small product can't afford an allocation, and this one can't fail.
  auto* cells = static_cast<orvo::barrier_cell*>(
      __builtin_alloca_with_align(groups * sizeof(orvo::barrier_cell), 8 * alignof(orvo::barrier_cell)));
  auto* slots = static_cast<buffers*>(__builtin_alloca_with_align(groups * sizeof(buffers), 8 * 64));
  auto* shares = static_cast<orvo::line_share*>(
      __builtin_alloca_with_align(threads * sizeof(orvo::line_share), 8 * alignof(orvo::line_share)));
  for (int64_t t = 0; t < threads; ++t) new (&shares[t]) orvo::line_share;
  for (int64_t g = 0; g < groups; ++g) {
    new (&cells[g]) orvo::barrier_cell;
    new (&slots[g]) buffers{};
  }
  region_shared shared;

  orvo::run_team(threads, [&](int64_t thread, int64_t team) {
    level3_call<T> own = call;
    own.info.thread_id = static_cast<int32_t>(thread);
    own.info.num_threads = static_cast<int32_t>(team);
    own.info.shared_word = shared.words;
    own.info.fail_flag = &shared.failed;
    own.info.group_cell = own.info.group_cell2 = cells;
    own.info.group_slot = own.info.group_slot2 = slots;
    own.shares = {shares, static_cast<size_t>(team)};
    step(own);
  });
}

/// Threads don't run equally fast: a neighbour or the clock holds one up, and in the end all wait for it. So work may
/// be cut into more pieces than there are threads, the large ones first: thread t begins with piece t and then takes
/// whatever is left. Every thread of the region calls this once, with the same number of pieces; work(piece) runs once
/// for each. Counts in region_shared::words.
template <class Work>
void take_pieces(const orvo_blas_thread_info& info, int64_t pieces, Work&& work) {
  std::atomic_ref<int64_t> taken(*static_cast<int64_t*>(info.shared_word));
  const auto next = [&] { return info.num_threads + taken.fetch_add(1, std::memory_order_relaxed); };
  for (int64_t p = info.thread_id < info.num_threads ? info.thread_id : next(); p < pieces; p = next()) work(p);
}
