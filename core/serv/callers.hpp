// Which share of the machine a call gets. A process may call the library from several threads, and keep others busy
// with work of its own:
//
//   cores for a call = min(processors of its thread, (cores left by other programs - own busy threads) / callers)
//
//   8 cores, 1 held by another program, 1 own busy thread:  one caller -> 6,  three callers -> 2 each
//
// Ten times a second the thread that calls looks at the clocks, and the answer follows.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>

#include "core/types.hpp"

namespace orvo {

/// The cores for a call of this thread, at least 1. So many as `least` belong to this process whatever others do.
ORVO_CORE_API int64_t cores_for_call(int64_t least);

/// Whether this call, which takes one thread so long, does better without a team because the runtime's threads sleep:
/// they do after a pause, and waking them takes some 300 microseconds.
ORVO_CORE_API bool finishes_before_team_wakes(double microseconds);

/// Threads that this thread's last region opened, 0 before the first
ORVO_CORE_API int64_t last_region_size();

/// Accompanies each region on the thread that opens it. Now and then it watches which other threads of the process keep
/// a core busy during the region: over a longer time a program that takes turns between its own threads and our calls
/// would seem busy.
class ORVO_CORE_API region_watch {
 public:
  explicit region_watch(int64_t opened);
  ~region_watch();
  region_watch(const region_watch&) = delete;

  /// Each thread of the region calls it, so that it isn't taken for one of the others.
  void join() {
    if (watched_ > 0) leave_out_this_thread();
  }

 private:
  struct thread_clock {
    std::atomic<int32_t> thread;  // 0: of the team
    double worked, now;           // as the region began
  };
  void leave_out_this_thread();

  int64_t watched_ = 0;
  std::array<thread_clock, 64> clocks_;  // a process with more threads isn't watched: it would take too long
};

}  // namespace orvo
