// Which share of the machine a call gets:
//
//   1. Ours are all cores but those that other programs used in the last tenth of a second, or use still after
//      a pause of ours (machine_load.hpp).
//   2. Threads of this process that are busy, but don't call the library, keep theirs.
//   3. A call gets what the other callers leave of the rest, and never less than an equal part of it.
//   4. One thread, where that is done before a team wakes, or where teams have been slower of late (team_or_alone.hpp).
//
//   8 cores, 1 used by another program, 1 own busy thread:   one caller -> 6,   beside another one that has all 6 -> 3
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>

#include "core/types.hpp"

namespace orvo {

/// The other threads of this process that call the library and are at work now, and the cores that they hold
struct company {
  int64_t callers = 0, cores = 0;
};

constexpr int64_t share_of_call(int64_t cores_left, const company& others) {
  return std::max<int64_t>({1, cores_left - others.cores, cores_left / (others.callers + 1)});
}

/// The cores for a call of this thread, at least 1. So many as `least` belong to this process whatever others do.
ORVO_CORE_API int64_t cores_for_call(int64_t least);

/// Whether this call, which takes one thread so long, does better without a team: it is done before the team wakes, or
/// teams have lost to one thread of late (team_or_alone.hpp).
ORVO_CORE_API bool better_alone(double microseconds);

/// Accompanies each region on the thread that opens it, and takes its time. Now and then it watches which other threads
/// of the process keep a core busy during the region: over a longer time a program that takes turns between its own
/// threads and our calls would seem busy.
class ORVO_CORE_API region_watch {
 public:
  /// So many threads get a part of the work. Inside another region it does nothing.
  region_watch(int64_t team, bool nested);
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

  const bool of_caller_;    // the settings alone decide for a thread that has never asked for its share
  bool is_judged_ = false;  // the first since the thread asked: later ones may belong to the call around that
  double began_ = 0;        // when its threads should be there
  int64_t watched_ = 0;
  std::array<thread_clock, 64> clocks_;  // a process with more threads isn't watched: it would take too long
};

}  // namespace orvo
