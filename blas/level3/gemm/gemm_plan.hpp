// How many threads a matrix product deserves and how they divide it: functions of the sizes and of what the core
// answers about the machine, without a look at the matrices.
#pragma once

#include "core/blas/records.hpp"

struct gemm_shape {
  int64_t m, n, k;    // k 0: C is only scaled
  bool thin = false;  // so that packing wouldn't pay; counts on processor codes without rules of their own
};

/// Answers that only the plan of many-core processors needs
struct gemm_machine {
  uint64_t fast_memory = ~uint64_t{0};  // bytes for packed panels; all ones: no limit
  int64_t cores = 1;
  int64_t group_limit = 1;  // threads that may share a panel
  int64_t unit_m = 1, unit_n = 1, panel_n = 1;
};

/// At most `budget` threads, at least 1
template <class T>
int64_t gemm_num_threads(int32_t cpu_code, int64_t budget, const gemm_shape& shape);

/// Divides the product among info.num_threads threads by the rules of info.cpu_code: sets the split, the compute mode,
/// the grid and its division rule. Some plans leave threads without work and lower num_threads.
template <class T>
void gemm_partition(const gemm_shape& shape, const gemm_machine& machine, orvo_blas_thread_info& info);
