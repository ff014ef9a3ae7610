// What every threaded LAPACK driver uses. A driver is a template over the element type that takes scalars by value and
// returns its info; its exported names only read their pointers. It goes through these steps:
//
//   if (const int64_t position = refused_by_getrf(m, n, lda)) return refuse<T>("GETRF", position);
//   const int64_t nb = tuned<T>(ispec::block_size, "GETRF", m, n, lapack_budget());
//   lapack_region(threads, [&](int64_t thread, int64_t team) { ... });
#pragma once

#include "core/blas/level1.hpp"
#include "core/blas/refused.hpp"
#include "core/lapack/basics.hpp"
#include "core/lapack/tuning.hpp"
#include "core/serv/work_buffer.hpp"
#include "lapack/speed.hpp"
#include "orvo/lapack.h"
#include "orvo/serv.h"
#include "services/split.hpp"
#include "services/team.hpp"

namespace orvo {

/// The threads that a LAPACK call may use. Without its time it knows by itself when a team pays.
inline int64_t lapack_budget() { return thread_budget(); }
/// For a call that takes one thread so long, and costs a team so many regions
inline int64_t lapack_budget(double microseconds, double regions = 1) {
  return thread_budget(0, microseconds, regions);
}
/// The same for so much work, in the unit of its speed
template <class T>
int64_t lapack_budget(const speed_alone& speed, double work, double regions = 1) {
  return lapack_budget(work / speed.of<T>(), regions);
}
/// For one with a work array. The question for its size takes no cores, and is answered for the largest team.
inline int64_t lapack_budget_or_size(int64_t lwork, double microseconds, double regions = 1) {
  if (lwork == work_query) return worth_a_team(microseconds, regions) ? largest_budget() : 1;
  return lapack_budget(microseconds, regions);
}

/// run_team for bodies that call kernels. A team of one has no region of its own, so a body uses no OpenMP construct:
/// it divides by the splits or an atomic counter, and waits by team_barrier or group_barrier.
template <class Body>
void lapack_region(int64_t threads, Body&& body) {
  run_team(threads, [&](int64_t thread, int64_t team) {
    orvo_lapack_omp_parallel_enter();
    body(thread, team);
    orvo_lapack_omp_parallel_exit();
  });
}

/// Runs body(i) for i = 0 .. count - 1, handed out in this order to whichever thread is free. A body with scratch
/// of the thread's own is body(i, thread).
template <class Body>
void lapack_dynamic_loop(int64_t threads, int64_t count, Body&& body) {
  std::atomic<int64_t> next{0};
  lapack_region(threads, [&]([[maybe_unused]] int64_t thread, int64_t) {
    for (int64_t i = next++; i < count; i = next++) {
      if constexpr (std::is_invocable_v<Body, int64_t>)
        body(i);
      else
        body(i, thread);
    }
  });
}

/// y += the partial vectors that threads have left, `stride` elements apart, in their order
template <class T>
void add_partial_vectors(int64_t n, int64_t count, const T* partials, int64_t stride, T* y) {
  for (int64_t k = 0; k < count; ++k) orvo_blas_xaxpy(n, T(1), partials + k * stride, 1, y, 1);
}

}  // namespace orvo
