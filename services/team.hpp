// The one place where parallel regions open.
#pragma once

#include <omp.h>

#include <algorithm>
#include <atomic>
#include <cstdint>

#include "core/serv/barrier.hpp"
#include "core/serv/callers.hpp"
#include "core/serv/machine_load.hpp"
#include "platform/system.hpp"
#include "services/budget.hpp"

namespace orvo {

/// The team of the innermost region, and where it meets: null outside of those that open_region opened
struct region_team {
  team_meeting* meeting = nullptr;
  int64_t size = 1;
};
inline thread_local region_team innermost_team;

/// Opens one parallel region and runs body(thread, team) on each thread of a team. The team may be smaller than asked
/// for (inside another region, at the runtime's limit, or when others have taken cores meanwhile): always divide the
/// work by `team`, never by `threads`.
///
/// The runtime ends threads whenever a region is smaller than the last one, and starts them again for the next larger
/// one, which costs a thousand times as much as a region; also those of the program's own loops. So each region opens
/// all threads that the caller may have, or more, and those who have no part in it return at once. OpenMP's own
/// barriers and loops would wait for them: a body uses team_barrier.
template <class Body>
void open_region(int64_t threads, Body&& body) {
  if (lost_threads_by_fork()) return body(int64_t{0}, int64_t{1});
  const region_size size = size_of_region(threads);
  team_meeting meeting;
  region_watch watch(size.team, omp_in_parallel());
#pragma omp parallel num_threads(size.opened)
  {
    watch.join();
    const int64_t thread = omp_get_thread_num();
    const int64_t team = std::min(size.team, omp_get_num_threads());
    if (thread < team) {
      const region_team outer = innermost_team;
      innermost_team = {&meeting, team};
      body(thread, team);
      innermost_team = outer;
    }
  }
}

/// The same, without the cost of a region for a team of one.
template <class Body>
void run_team(int64_t threads, Body&& body) {
  if (threads <= 1) return body(int64_t{0}, int64_t{1});
  open_region(threads, body);
}

/// The same for functions that come from outside, which may use OpenMP's own barriers and ordered blocks: these act on
/// the innermost region, so it has just the threads that run the body, and is not that of a caller. A thread that is
/// cancelled meanwhile ends later: within a region that would end the process.
template <class Body>
void run_foreign(int64_t threads, Body&& body) {
  const platform::no_cancellation uninterrupted;
  if (omp_get_level() == 0 && (threads <= 1 || lost_threads_by_fork())) return body(int64_t{0}, int64_t{1});
  const region_size size = size_of_region(threads);
  region_watch watch(size.team, omp_in_parallel());
#pragma omp parallel num_threads(size.team)
  {
    watch.join();
    const region_team outer = innermost_team;
    innermost_team = {};
    body(int64_t{omp_get_thread_num()}, int64_t{omp_get_num_threads()});
    innermost_team = outer;
  }
}

/// All threads of the team opened by run_team must arrive; `team` is its size, as the body got it. One thread alone
/// passes: it may have no region of its own, and must not wait for the team of a caller that runs in one.
inline void team_barrier(int64_t team) {
  if (team <= 1) return;
  if (innermost_team.meeting) return innermost_team.meeting->wait(innermost_team.size);
#pragma omp barrier
}

}  // namespace orvo
