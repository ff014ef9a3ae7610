// What other programs leave of the machine, and what is left of the threads of a process that was copied.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "core/types.hpp"

namespace orvo {

/// A count that follows a measured number, and changes only when that is clearly away from it: each change costs the
/// runtime's team, and two programs that make room for each other must not swing.
class steady_count {
 public:
  int64_t update(double measured) {
    constexpr double clearly_away = 0.6;
    const double distance = measured - static_cast<double>(count_);
    if (distance > clearly_away || distance < -clearly_away) count_ = static_cast<int64_t>(measured + 0.5);
    return count_;
  }
  int64_t get() const { return count_; }

 private:
  int64_t count_ = 0;
};

inline constexpr int64_t all_cores = INT32_MAX;

/// One look at the clocks, in seconds
struct machine_look {
  double now = 0;
  double busy = 0;  // what the processors of this process have worked, all together
  double own = 0;   // what this process has worked
  int64_t processors = 1;
  int64_t running = 0;  // threads of others that want to run at this moment
};

/// Follows from look to look how many processors others use.
class ORVO_CORE_API load_estimate {
 public:
  static constexpr double interval = 0.1;  // seconds from one look to the next; the system counts in hundredths

  int64_t update(const machine_look& look);

 private:
  machine_look last_{.now = -INFINITY};
  steady_count count_;
};

/// The cores that are left when others hold so many logical processors. Where a core has two threads, it still serves
/// with one:   64 cores of 128 threads, 20 held -> 44 cores, 64 held -> 64
constexpr int64_t cores_left(int64_t cores, int64_t logical, int64_t held) {
  const int64_t untouched = cores - held;
  return 2 * untouched >= cores ? untouched : std::max<int64_t>(1, std::min(cores, logical - held));
}

/// Looks at the machine: the cores that other programs leave to this process, at least 1. One thread at a time may ask,
/// and can't be cancelled meanwhile.
int64_t look_at_machine();

/// Whether this process is a copy of one that had threads. The OpenMP runtime still counts on them and would wait for
/// ever, so all calls run on one thread.
ORVO_CORE_API bool lost_threads_by_fork();

}  // namespace orvo
