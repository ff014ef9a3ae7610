// The one place where parallel regions open.
#pragma once

#include <omp.h>

#include <algorithm>
#include <atomic>
#include <cstdint>

#include "core/serv/barrier.hpp"

namespace orvo {

/// Opens one parallel region and runs body(thread, team) on each of its threads. The team may be smaller than asked for
/// (inside another region, or at the runtime's limit): always divide the work by `team`, never by `threads`.
template <class Body>
void open_region(int64_t threads, Body&& body) {
  const int size = static_cast<int>(threads);
#pragma omp parallel num_threads(size)
  body(int64_t{omp_get_thread_num()}, int64_t{omp_get_num_threads()});
}

/// The same, without the cost of a region for a team of one.
template <class Body>
void run_team(int64_t threads, Body&& body) {
  if (threads <= 1) return body(int64_t{0}, int64_t{1});
  open_region(threads, body);
}

/// The same for functions that come from outside and don't know their team: a barrier or an ordered block that they
/// call acts on the innermost region, which must not be that of a caller.
template <class Body>
void run_foreign(int64_t threads, Body&& body) {
  if (threads <= 1 && omp_get_level() == 0) return body(int64_t{0}, int64_t{1});
  open_region(std::max<int64_t>(1, threads), body);
}

/// All threads of the team opened by run_team must arrive; `team` is its size, as the body got it. One thread alone
/// passes: it may have no region of its own, and must not wait for the team of a caller that runs in one.
inline void team_barrier(int64_t team) {
  if (team <= 1) return;
#pragma omp barrier
}

}  // namespace orvo
