// The product by a plan that is made for the processor (gemm_partition.hpp): it divides C or the depth, and chooses the
// compute mode.
#include "blas/level3/gemm/gemm.hpp"
#include "blas/level3/other_cores/gemm_nocopy_plan.hpp"
#include "blas/level3/other_cores/gemm_partition.hpp"
#include "blas/level3/split.hpp"
#include "blas/level3/traits.hpp"
#include "core/serv/processor_codes.hpp"
#include "orvo/serv.h"

namespace {

/// Null: direct mode
template <class T>
gemm_compute_mode<T>* compute_mode_of(const orvo_blas_thread_info& info) {
  if (info.split_kind == split_depth) return omp_parallel_ksplit;
  switch (info.compute_mode) {
    case mode_shared_a: return omp_parallel_acopy;
    case mode_lookahead: return omp_parallel_acopy_lookahead;
    case mode_shared_ab: return omp_parallel_abcopy;
    default: return nullptr;
  }
}

/// Narrows the operands to the thread's part of the plan, unless the compute mode divides the work itself.
template <class T>
void take_part(level3_call<T>& own, bool dynamic) {
  switch (own.info.split_kind) {
    case split_rows:
      gemm_partition_1d(own.a, own.info, own.kernels.map);
      gemm_partition_1d(own.c, own.info, own.kernels.map);
      break;
    case split_columns:
      gemm_partition_1d(own.b, own.info, own.kernels.map);
      gemm_partition_1d(own.c, own.info, own.kernels.map);
      break;
    case split_grid_by_columns:
    case split_grid_by_rows: gemm_partition_grid(own.a, own.b, own.c, own.info, own.kernels.map, dynamic); break;
  }
}

/// Direct mode: the sequential kernel on the blocks of C that the plan gives to the threads. Large blocks are worked
/// off in pieces, the first pieces of all blocks first.
template <class T>
void omp_parallel_direct(const level3_call<T>& whole, const gemm_shape& shape, bool dynamic) {
  // From so much work on each thread, in the unit of the thread-count rule, packing some operands twice costs less than
  // waiting for the slowest thread.
  constexpr double least = 32000;
  const double work = level3_traits<T>::work * shape.m * shape.n * shape.k;
  const int64_t blocks = whole.info.num_threads, pieces = work >= least * blocks ? 4 : 1;
  take_pieces(whole.info, blocks * pieces, [&](int64_t i) {
    const int64_t piece = i / blocks;
    level3_call<T> own = whole;
    own.info.thread_id = static_cast<int32_t>(i % blocks);
    take_part(own, dynamic);
    if (own.info.thread_id >= own.info.num_threads) return;
    if (pieces > 1 && own.c.rows > own.c.cols) {
      const orvo::range rows = orvo::split_shrinking(own.c.rows, piece, own.kernels.map.unit_m);
      gemm_narrow_rows(own.a, rows);
      gemm_narrow_rows(own.c, rows);
    } else if (pieces > 1) {
      const orvo::range columns = orvo::split_shrinking(own.c.cols, piece, own.kernels.map.unit_n);
      gemm_narrow_columns(own.b, columns);
      gemm_narrow_columns(own.c, columns);
    }
    own.run_kernel();
  });
}

/// What the plan of many-core processors asks the core
template <class T>
gemm_machine ask_machine(level3_call<T> call) {
  gemm_machine machine;
  machine.fast_memory = orvo_serv_check_fast_memory_size();
  machine.cores = int64_t{orvo_serv_get_ncpus()} * orvo_serv_get_ncorespercpu();
  orvo_blas_kernel_map map{};
  map.group_limit = (machine.cores + 3) / 4;
  orvo_blas_gemm_map_thread_to_kernel(call.info, map);
  orvo_blas_gemm_buffers<T> buffers;
  orvo_blas_gemm_initialize_buffers(call.a, call.b, map, buffers);
  machine.group_limit = map.group_limit;
  machine.unit_m = map.unit_m;
  machine.unit_n = map.unit_n;
  machine.panel_n = buffers.panel_n;
  return machine;
}

}  // namespace

template <class T>
void gemm_by_plan(const level3_call<T>& call) {
  // With alpha 0 the operands don't count: what remains of the product is a scaling of C.
  const gemm_shape whole{call.c.rows, call.c.cols, call.params.alpha == T(0) ? 0 : call.a.cols};
  const int32_t cpu_code = call.info.cpu_code;
  if constexpr (!orvo::is_complex<T>)
    if (whole.k > 0 && gemm_takes_nocopy(cpu_code, call.info.num_threads, call.a, call.b, call.c))
      return omp_driver_nocopy(call);
  const gemm_machine machine = cpu_code == cpu_many_core ? ask_machine(call) : gemm_machine{};
  const bool dynamic = orvo_serv_get_dynamic();  // once, so that all threads see the same

  run_level3(call.info.num_threads, call, [&](level3_call<T>& own) {
    if (own.info.num_threads == 1) return own.run_alone();
    gemm_shape shape = whole;
    shape.thin = gemm_takes_nocopy(cpu_avx2, own.info.num_threads, own.a, own.b, own.c);
    gemm_partition<T>(shape, machine, own.info);
    own.choose_kernels();
    const auto compute = compute_mode_of<T>(own.info);
    if (!compute) return omp_parallel_direct(own, shape, dynamic);
    take_part(own, dynamic);
    if (own.info.thread_id >= own.info.num_threads) return;
    own.join_groups();
    compute(own);
  });
}

#define INSTANTIATE(p, T) template void gemm_by_plan(const level3_call<T>&);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
