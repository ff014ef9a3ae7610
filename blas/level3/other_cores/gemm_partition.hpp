// How threads divide a matrix product where the core answers as another processor: functions of the sizes and of these
// answers, without a look at the matrices.
#pragma once

#include "blas/level3/gemm/gemm_plan.hpp"

/// Answers that only the plan of many-core processors needs
struct gemm_machine {
  uint64_t fast_memory = ~uint64_t{0};  // bytes for packed panels; all ones: no limit
  int64_t cores = 1;
  int64_t group_limit = 1;  // threads that may share a panel
  int64_t unit_m = 1, unit_n = 1, panel_n = 1;
};

/// Divides the product among info.num_threads threads by the rules of info.cpu_code: sets the split, the compute mode,
/// the grid and its division rule. Some plans leave threads without work and lower num_threads.
template <class T>
void gemm_partition(const gemm_shape& shape, const gemm_machine& machine, orvo_blas_thread_info& info);
