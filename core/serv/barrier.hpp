// How threads wait for each other: the one spin wait, and the barrier of a group inside a team.
#pragma once

#include <atomic>
#include <cstdint>

#include "core/serv/services.hpp"

namespace orvo {

/// Some 10 microseconds. Longer waits are rare while every thread has a core of its own; in a team that is larger than
/// the machine each of them keeps a core from the thread that it waits for.
inline constexpr int pauses_before_yield = 500;

/// Polls until ready() holds: some hundred pauses, then the processor is given up before each further poll, so that
/// a team larger than the machine gets on.
template <class Ready>
void spin_wait(Ready&& ready) {
  for (int polls = 0; !ready();) {
    if (polls < pauses_before_yield) {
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

/// Barrier of a whole team. Its threads may have to wait for one that doesn't run, as other programs or a larger team
/// hold the cores; so after a while they sleep.
class team_meeting {
 public:
  void wait(int64_t team) {
    const int32_t round = round_.load(std::memory_order_relaxed);  // can't end before this thread has arrived
    if (arrived_.fetch_add(1, std::memory_order_acq_rel) + 1 == team) {
      arrived_.store(0, std::memory_order_relaxed);
      round_.store(round + 1, std::memory_order_release);
      round_.notify_all();
      return;
    }
    const auto ended = [&] { return round_.load(std::memory_order_acquire) != round; };
    for (int polls = 0; polls < pauses_before_yield; ++polls) {
      if (ended()) return;
      __builtin_ia32_pause();
    }
    for (int yields = 0; yields < yields_before_sleep; ++yields) {
      if (ended()) return;
      orvo_serv_thread_yield();
    }
    while (!ended()) round_.wait(round, std::memory_order_acquire);
  }

 private:
  static constexpr int yields_before_sleep = 1000;
  alignas(64) std::atomic<int32_t> arrived_{0};
  alignas(64) std::atomic<int32_t> round_{0};
};

}  // namespace orvo
