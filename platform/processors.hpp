// What the system tells about the processors that this process may use, and on which of them a thread runs.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "core/types.hpp"

namespace orvo::platform {

/// One entry of the system's list. Entries may grow: step from one to the next by their size.
struct processor_record {
  int32_t relationship;
  uint32_t size;
};
enum : int32_t { RelationProcessorCore = 0, RelationNumaNode = 1 };

enum : uint32_t { ERROR_NOT_SUPPORTED = 50, ERROR_INSUFFICIENT_BUFFER = 122 };
/// Why the last call on this thread failed
ORVO_CORE_API uint32_t GetLastError();

/// Fills the buffer with one record a core and one a NUMA node, and sets its length. A buffer that is too short fails
/// with ERROR_INSUFFICIENT_BUFFER and the length that it needs; ERROR_NOT_SUPPORTED: this system keeps no such list.
ORVO_CORE_API bool GetLogicalProcessorInformationEx(void* buffer, uint32_t* length);
/// Logical processors
ORVO_CORE_API int32_t GetActiveProcessorCount();

/// The processors' worth of time that this process may use, rounded up, where it runs under a quota (a container may
/// have 2 of 8 processors' time on all 8 of them); else a number above any machine's.
ORVO_CORE_API int32_t GetProcessorQuota();

/// Logical processors that the calling thread may run on. Its team has the same, unless the program has pinned the
/// team's threads one by one.
ORVO_CORE_API int64_t processors_of_this_thread();
/// Opens a parallel region to ask each thread of the team.
ORVO_CORE_API int64_t processors_of_team();

/// Threads of the whole machine that run or wait for a processor at this moment, the calling one included
ORVO_CORE_API int64_t running_threads();
/// Those of this process, without the calling one and these; 0 when it has more than 64 threads: to ask the system for
/// each would take too long.
ORVO_CORE_API int64_t running_beside(std::span<const int32_t> these = {});

/// Tells how long the processors that this process may use have worked since the machine started. Work that is nicer
/// than normal isn't counted, for it makes room at once, unless this process is nicer itself.
class ORVO_CORE_API busy_clock {
 public:
  busy_clock();
  /// Of all of them together; negative when the system doesn't tell
  double seconds() const;
  int64_t cores() const { return cores_; }
  int64_t processors() const { return processors_; }

 private:
  std::vector<bool> counted_;  // by processor number
  bool counts_nice_ = false;
  int64_t cores_ = 0, processors_ = 0;
};

/// One bit a processor: those of the process and those of the machine. Both are zero when there are more than 64.
ORVO_CORE_API void GetProcessAffinityMask(uint64_t* process, uint64_t* system);
/// Moves the calling thread to the processors of the mask; returns its former mask, or 0 when none of them is there.
ORVO_CORE_API uint64_t SetThreadAffinityMask(uint64_t mask);

}  // namespace orvo::platform
