/*
 * Cuts B alone among the threads: each keeps the whole triangle and runs the sequential kernel on
 * its own slice.
 */
#include "blas/level3/split.hpp"
#include "blas/level3/triangular.hpp"

template <class T>
void omp_driver_v2_leaf(const triangular_call<T>& call) {
  run_level3<T>(call.info.max_threads, call, [&](level3_call<T>& own) {
    orvo_blas_thread_info& info = own.info;
    if (info.num_threads == 1) return own.run_alone();
    // A triangle on the left leaves B's columns independent of each other; on the right, its rows.
    info.split_kind = call.left ? split_columns : split_rows;
    info.division_rule = divide_granules;
    info.compute_mode = mode_direct;
    own.choose_kernels();
    gemm_partition_1d(own.b, info, own.kernels.map);
    own.run_kernel();
  });
}

#define INSTANTIATE(p, T) template void omp_driver_v2_leaf(const triangular_call<T>&);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
