// What other programs leave of the machine, and what is left of the threads of a process that was copied.
#pragma once

#include <cstdint>

#include "core/types.hpp"

namespace orvo {

/// One look at the clocks, all in seconds
struct machine_look {
  double now = 0;
  double busy = 0;  // what the processors of this process have worked, all together
  double own = 0;   // what this process has worked
};

/// Follows from look to look how many processors are held by others.
class ORVO_CORE_API load_estimate {
 public:
  static constexpr double interval = 0.1;  // seconds from one look to the next; the system counts in hundredths

  int64_t update(const machine_look& look);

 private:
  machine_look last_;
  bool started_ = false, known_ = false;
  double held_ = 0;
  int64_t count_ = 0;
};

inline constexpr int64_t all_cores = INT32_MAX;

/// The cores that other programs leave, at least 1; all_cores where they hold none, and where the system doesn't tell.
/// Looks at the machine when the last look is old enough. Any thread may ask.
ORVO_CORE_API int64_t free_cores();

/// Whether this process is a copy of one that had threads. The OpenMP runtime still counts on them and would wait for
/// ever, so all calls run on one thread.
ORVO_CORE_API bool lost_threads_by_fork();

}  // namespace orvo
