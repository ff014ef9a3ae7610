/*
 * Runs a general product on a team, or on the calling thread if the size doesn't deserve one. The
 * driver settles the trivial cases, bundles the arguments into one call object and opens the team;
 * each thread then chooses the same strategy from the team's real size and finds its part from its
 * own number. All strategies end in one multiply method, which takes ranges of rows, columns and
 * depth. It applies beta only where the depth starts at zero, so for each part of C that block has
 * to come first.
 */
#include "blas/level3/other_cores/gemm_v1.hpp"

#include "blas/level3/gemm/gemm.hpp"
#include "blas/level3/shared_panel.hpp"
#include "blas/level3/split.hpp"
#include "core/blas/gemm/gemmger.hpp"
#include "core/blas/level3.hpp"
#include "core/serv/work_buffer.hpp"
#include "orvo/serv.h"
#include "services/team.hpp"

using orvo::range;

template <class T>
void gemm_call<T>::multiply(range rows, range columns, range depth, const T* packed_a, const T* packed_b) const {
  // Cuts with more parts than rows or columns leave some threads an empty range.
  if (rows.empty() || columns.empty()) return;
  // The parameters hide the enum constants of the same names, hence the `::`.
  const auto packed = static_cast<orvo_blas_gemm_packed>((packed_a ? ::packed_a : 0) | (packed_b ? ::packed_b : 0));
  // A packed block replaces the address within the operand. Depth blocks after the first pass 1
  // for beta, or C would be scaled again and lose what was already added.
  orvo_blas_xgemm_par(transa, transb, rows.size(), columns.size(), depth.size(), alpha,
                      packed_a ? packed_a : a_at(rows.first, depth.first), lda,
                      packed_b ? packed_b : b_at(depth.first, columns.first), ldb, depth.first == 0 ? beta : T(1),
                      c + rows.first + columns.first * ldc, ldc, packed);
}

template <class T>
void orvo_blas_gemm_2d_balanced(const gemm_call<T>& call, const orvo_blas_gemm_v1_strategy<T>& s, T*, int64_t thread,
                                int64_t) {
  // With `dynamic` the cut may yield fewer parts than the strategy's grid has, so the thread
  // number is checked against the real counts. In a 3 x 2 grid, thread 4 takes row part 1 and
  // column part 1.
  const gemm_grid_line rows = gemm_cut_grid_line(call.m, s.grid_rows, divide_even, 1, s.dynamic, false);
  const gemm_grid_line columns = gemm_cut_grid_line(call.n, s.grid_cols, divide_even, 1, s.dynamic, false);
  if (thread < rows.parts * columns.parts)
    call.multiply(rows.block(thread % rows.parts), columns.block(thread / rows.parts), {0, call.k});
}

template <class T>
void orvo_blas_gemm_2d_grid(const gemm_call<T>& call, const orvo_blas_gemm_v1_strategy<T>& s, T*, int64_t thread,
                            int64_t) {
  if (thread >= s.threads) return;
  const range rows = orvo::split_tail(call.m, s.grid_rows, thread % s.grid_rows, s.sizes.row_granule);
  const range columns = orvo::split_tail(call.n, s.grid_cols, thread / s.grid_rows, 4);
  // Depth is the innermost loop: each block of C is finished, from depth zero on, before the next
  // one starts.
  orvo::in_blocks(columns, s.sizes.column_block, [&](range some_columns) {
    orvo::in_blocks(rows, s.sizes.row_block, [&](range some_rows) {
      orvo::in_blocks({0, call.k}, s.sizes.depth_block,
                      [&](range depth) { call.multiply(some_rows, some_columns, depth); });
    });
  });
}

template <class T>
void gemm_run_v1(const gemm_call<T>& call, int64_t threads, const gemm_core_v1& core,
                 const std::function<orvo_blas_gemm_v1_strategy<T>(int64_t team)>& choose) {
  // Declared outside the region because all threads share it and it must outlast the last one that
  // reads it.
  orvo::work_buffer<T> blocks;
  orvo::run_team(threads, [&](int64_t thread, int64_t team) {
    if (team == 1) return call.multiply({0, call.m}, {0, call.n}, {0, call.k});
    // Each thread calls this for itself, so `choose` must give all of them the same answer;
    // otherwise they would disagree on the barriers.
    orvo_blas_gemm_v1_strategy<T> strategy = choose(team);
    if (const int64_t count = strategy.shared_blocks()) {
      if (thread == 0) {
        blocks = orvo::work_buffer<T>(count * orvo_blas_gemm_get_bufs_size<T>(strategy.shared, strategy.sizes));
        if (!blocks) orvo::warn_no_memory<T>("GEMM");
      }
      // No thread may look at `blocks` before thread 0 has tried to allocate it. After the barrier
      // all see the same outcome, so either the whole team changes to the plan without shared
      // blocks or nobody does.
      orvo::team_barrier(team);
      if (!blocks) strategy = gemm_rows_or_columns_v1<T>(core, call.m, call.n, team);
    }
    strategy.run(call, strategy, blocks.data(), thread, team);
  });
}

/// C = beta C
template <class T>
static void scale(const gemm_call<T>& call, int64_t threads) {
  if (call.beta == T(1)) return;
  orvo::run_team(threads, [&](int64_t thread, int64_t team) {
    // Rows are cut only if each thread's share is still taller than C is wide. With 4 threads and
    // m = 1000, n = 100 gives stripes of 250 rows, while n = 300 gives 75 columns each.
    const bool tall = call.m > call.n * team;
    const range part = orvo::split_tail(tall ? call.m : call.n, team, thread);
    if (tall)
      orvo_blas_gemm_mscale(part.size(), call.n, call.beta, call.c + part.first, call.ldc);
    else
      orvo_blas_gemm_mscale(call.m, part.size(), call.beta, call.c + part.first * call.ldc, call.ldc);
  });
}

template <class T>
void orvo_blas_gemm_omp_driver_v1(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a,
                                  int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  if (m <= 0 || n <= 0) return;
  const gemm_core_v1 core = gemm_ask_core_v1<T>();
  const int64_t budget = orvo::thread_budget(ORVO_DOMAIN_BLAS);
  if (!gemm_deserves_team_v1<T>(core, budget, m, n, k))
    return orvo_blas_xgemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);

  const gemm_call<T> call{transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc};
  // Nothing is added to C here, so only beta matters. Calls too small for a team have already left
  // with these cases unresolved, for the serial routine to handle.
  if (alpha == T(0) || k <= 0) return scale(call, budget);
  gemm_run_v1<T>(call, budget, core,
                 [&](int64_t team) { return orvo_blas_gemm_select_strategy<T>(core, m, n, k, team); });
}

// The template bodies are visible only in this source, so a function that others call needs its
// line here for each precision.
#define INSTANTIATE(p, T)                                                                                           \
  template void orvo_blas_gemm_omp_driver_v1(char, char, int64_t, int64_t, int64_t, T, const T*, int64_t, const T*, \
                                             int64_t, T, T*, int64_t);                                              \
  template struct gemm_call<T>;                                                                                     \
  template void gemm_run_v1(const gemm_call<T>&, int64_t, const gemm_core_v1&,                                      \
                            const std::function<orvo_blas_gemm_v1_strategy<T>(int64_t)>&);                          \
  template void orvo_blas_gemm_2d_balanced(const gemm_call<T>&, const orvo_blas_gemm_v1_strategy<T>&, T*, int64_t,  \
                                           int64_t);                                                                \
  template void orvo_blas_gemm_2d_grid(const gemm_call<T>&, const orvo_blas_gemm_v1_strategy<T>&, T*, int64_t, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
