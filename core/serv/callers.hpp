// Which share of the machine a call gets:
//
//   1. Ours are all cores but those that other programs used in the last tenth of a second, or use still after
//      a pause of ours (machine_load.hpp).
//   2. Threads of this process that are busy, but don't call the library, keep theirs, up to half of these cores: those
//      of another library look busy, too, while they wait for its next call.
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

/// What so many busy threads leave of the cores
constexpr int64_t cores_beside(int64_t busy_threads, int64_t cores) {
  return std::max(cores - busy_threads, cores / 2);
}

constexpr int64_t share_of_call(int64_t cores_left, const company& others) {
  return std::max<int64_t>({1, cores_left - others.cores, cores_left / (others.callers + 1)});
}

/// Whether a team that spun between two calls kept other threads of the process from working: then threads were often
/// preempted in these seconds. On a quiet machine that happens to a busy one some ten times a second, mostly to several
/// at a time.
constexpr bool was_in_the_way(int64_t team, int64_t preempted, double seconds) {
  return static_cast<double>(preempted) > 3 + 30 * static_cast<double>(team) * seconds;
}

/// The cores for a call of this thread, at least 1. So many as `least` belong to this process whatever others do.
ORVO_CORE_API int64_t cores_for_call(int64_t least);

/// Whether a team and the busy threads of this process need more cores than there are, also if these work only between
/// the calls. The team's threads should then sleep between regions, for while they spin they keep the others from
/// working.
ORVO_CORE_API bool cores_are_short();

/// Whether this call, which takes one thread so long, does better without a team: it is done before the team wakes, or
/// teams have lost to one thread of late (team_or_alone.hpp).
ORVO_CORE_API bool better_alone(double microseconds);

/// Accompanies each region on the thread that opens it, and takes its time. Now and then it counts the other threads of
/// the process that want to run as the region ends: at another time a program that takes turns between its own threads
/// and our calls would seem busy.
class ORVO_CORE_API region_watch {
 public:
  /// So many threads get a part of the work. Inside another region it does nothing.
  region_watch(int64_t team, bool nested);
  ~region_watch();
  region_watch(const region_watch&) = delete;

  /// Each thread of the region calls it, so that it isn't taken for one of the others.
  void join() {
    if (counts_others_) add_this_thread();
  }

 private:
  void add_this_thread();

  const bool of_caller_;        // the settings alone decide for a thread that has never asked for its share
  bool is_judged_ = false;      // the first since the thread asked: later ones may belong to the call around that
  double began_ = 0;            // when its threads should be there
  bool counts_others_ = false;  // at the end of this region
  std::atomic<size_t> joined_{0};
  std::array<int32_t, 64> team_;  // the threads that joined; a process with more than these counts none
};

}  // namespace orvo
