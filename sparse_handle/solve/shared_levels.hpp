// Levels of work, one after another, each cut into one run a thread.
//
// A barrier between levels would wait for threads: one that has lost its processor to another program would hold up
// the team for a time slice, at every level. Here a level waits for its runs only. A run that its owner hasn't begun
// is taken by another thread, and the owner joins in again at whatever level is then open.
#pragma once

#include <array>
#include <atomic>

#include "core/serv/barrier.hpp"

namespace orvo::handles {

/// Make one before each region.
class shared_levels {
 public:
  static constexpr int64_t largest_team = 256;

  /// All threads of a team call this. work(level, run) runs once for each level and each of `team` runs, on any of
  /// them, and sees all that earlier levels have written.
  template <class Work>
  void work_off(int64_t levels, int64_t t, int64_t team, Work&& work) {
    bool stood_in = false;  // at the last level; that owner is probably still away
    for (int64_t level; (level = open_.value.load(std::memory_order_acquire)) < levels;) {
      const auto complete = [&] { return open_.value.load(std::memory_order_relaxed) > level; };
      const auto take = [&](int64_t run) {
        if (!claim(level, run)) return false;
        work(level, run);
        finish(level, team);
        return true;
      };

      take(t);
      for (int polls = 0; !stood_in && polls < pauses_before_help && !complete(); ++polls) __builtin_ia32_pause();
      stood_in = false;
      for (int64_t k = 1; k < team && !complete(); ++k)
        if (take((t + k) % team)) stood_in = true;
      spin_wait(complete);
    }
  }

 private:
  /// A few microseconds. Looking at the others' claims takes them out of their owners' caches.
  static constexpr int pauses_before_help = 200;

  struct alignas(64) counter {
    std::atomic<int64_t> value{0};
  };

  bool claim(int64_t level, int64_t run) {
    std::atomic<int64_t>& next = unclaimed_[run].value;
    return next.load(std::memory_order_relaxed) == level &&
           next.compare_exchange_strong(level, level + 1, std::memory_order_relaxed);
  }

  /// Whoever ends the last run of a level opens the next level.
  void finish(int64_t level, int64_t team) {
    if (finished_.value.fetch_add(1, std::memory_order_acq_rel) + 1 == (level + 1) * team)
      open_.value.store(level + 1, std::memory_order_release);
  }

  counter open_;                                 // the level being worked on
  counter finished_;                             // runs, of all levels
  std::array<counter, largest_team> unclaimed_;  // for each run, the first level at which nobody has taken it
};

}  // namespace orvo::handles
