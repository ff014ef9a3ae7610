// The general product of the older generation. The driver chooses a strategy for the team that it got, and every thread
// runs it.
#pragma once

#include <functional>

#include "blas/level3/gemm/gemm_call.hpp"
#include "core/blas/gemm/gemm_services_v1.hpp"
#include "services/split.hpp"

/// How a team divides one product. `run` is called by every thread; those from number `threads` on have no share, but
/// take part in its barriers.
template <class T>
struct orvo_blas_gemm_v1_strategy {
  void (*run)(const gemm_call<T>& call, const orvo_blas_gemm_v1_strategy& strategy, T* blocks, int64_t thread,
              int64_t team);
  int64_t threads;
  int64_t grid_rows, grid_cols;  // of the parts of C, numbered down the columns
  bool dynamic;                  // threads may stay idle, so that all others get equal parts
  orvo_blas_gemm_kernel_desc sizes;
  orvo_blas_gemm_packed shared = packed_none;  // the operand of which each row or column of the grid shares a block

  constexpr int64_t shared_blocks() const {
    return shared == packed_a ? grid_rows : shared == packed_b ? grid_cols : 0;
  }
  constexpr bool operator==(const orvo_blas_gemm_v1_strategy&) const = default;
};

// --- strategies

/// One plain call a thread, the parts as equal as they can be
template <class T>
void orvo_blas_gemm_2d_balanced(const gemm_call<T>&, const orvo_blas_gemm_v1_strategy<T>&, T*, int64_t, int64_t);
/// Parts of whole granules, walked in blocks where the strategy names any
template <class T>
void orvo_blas_gemm_2d_grid(const gemm_call<T>&, const orvo_blas_gemm_v1_strategy<T>&, T*, int64_t, int64_t);
/// The threads of each row (or column) of the grid pack the blocks of A (or B) that they all need together.
template <class T>
void orvo_blas_gemm_2d_acopy(const gemm_call<T>&, const orvo_blas_gemm_v1_strategy<T>&, T*, int64_t, int64_t);
template <class T>
void orvo_blas_gemm_2d_bcopy(const gemm_call<T>&, const orvo_blas_gemm_v1_strategy<T>&, T*, int64_t, int64_t);
/// Each thread takes a stripe of rows and packs both operands for itself.
template <class T>
void orvo_blas_gemm_2d_abcopy(const gemm_call<T>&, const orvo_blas_gemm_v1_strategy<T>&, T*, int64_t, int64_t);

// --- plan: functions of the sizes and of what the core answers

/// The processors that this generation tells apart
enum gemm_processor_class : int32_t {
  class_untuned = 0,
  class_ssse3_early = 1,
  class_ssse3_large_cache = 2,
  class_sse4_2 = 3,
  class_ssse3_small_cache = 4,
  class_avx = 5,
  class_foreign_older = 6,
  class_avx2 = 7,
  class_foreign_newer = 8
};

struct gemm_core_v1 {
  int32_t processor_class;  // a gemm_processor_class
  bool packs;               // whether threads may pack operands
  bool any_results;         // no reproducibility mode is set
  bool dynamic;
  int64_t cache;  // bytes of the last level
  orvo_blas_gemm_kernel_desc sizes;
};
template <class T>
gemm_core_v1 gemm_ask_core_v1();

template <class T>
bool gemm_deserves_team_v1(const gemm_core_v1& core, int64_t budget, int64_t m, int64_t n, int64_t k);

/// Equal rows when C is tall, equal columns otherwise
template <class T>
orvo_blas_gemm_v1_strategy<T> gemm_rows_or_columns_v1(const gemm_core_v1& core, int64_t m, int64_t n, int64_t team);
template <class T>
orvo_blas_gemm_v1_strategy<T> orvo_blas_gemm_select_strategy(const gemm_core_v1& core, int64_t m, int64_t n, int64_t k,
                                                             int64_t team);

// --- region

/// Runs choose(team) on a team of at most `threads`. Without memory for the blocks that the strategy shares, the
/// threads divide rows or columns instead.
template <class T>
void gemm_run_v1(const gemm_call<T>& call, int64_t threads, const gemm_core_v1& core,
                 const std::function<orvo_blas_gemm_v1_strategy<T>(int64_t team)>& choose);
