// The one place where parallel regions open, and what the threads of a team share.
#pragma once

#include <omp.h>

#include <algorithm>
#include <atomic>
#include <cstdint>

#include "core/serv/services.hpp"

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

/// Polls until ready() holds: a few thousand pauses, then the processor is given up before each further poll, so that
/// a team larger than the machine gets on.
template <class Ready>
void spin_wait(Ready&& ready) {
  for (int polls = 0; !ready();) {
    if (polls < 5000) {
      ++polls;
      __builtin_ia32_pause();
    } else {
      orvo_serv_thread_yield();
    }
  }
}

/// The counters of a barrier, each on a cache line of its own. Zero before the region; they only grow.
struct alignas(64) barrier_cell {
  std::atomic<uint64_t> arrive{0};
  alignas(64) std::atomic<uint64_t> release{0};
};
static_assert(sizeof(barrier_cell) == 128);

/// Barrier of one group inside a team. Every member passes the same cell and size and its own number; number 0 leads.
inline void group_barrier(barrier_cell& cell, int64_t member, int64_t size) {
  if (size <= 1) return;
  // Read before arriving: the leader can't release this round until all have arrived.
  const uint64_t target = cell.release.load(std::memory_order_relaxed) + static_cast<uint64_t>(size - 1);
  if (member == 0) {
    spin_wait([&] { return cell.arrive.load(std::memory_order_acquire) >= target; });
    cell.release.store(target, std::memory_order_release);
  } else {
    cell.arrive.fetch_add(1, std::memory_order_acq_rel);
    spin_wait([&] { return cell.release.load(std::memory_order_acquire) >= target; });
  }
}

}  // namespace orvo
