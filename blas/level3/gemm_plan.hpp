// How many threads a matrix product deserves and how they divide it: functions of sizes and of what the core answers.
#pragma once

#include "blas/level3/traits.hpp"
#include "core/blas/records.hpp"

/// At most `budget` threads, at least 1
template <class T>
int64_t gemm_num_threads(int32_t cpu_code, int64_t budget, int64_t m, int64_t n, int64_t k);
