// How many threads a call may use at this moment.
#pragma once

#include <cstdint>

namespace orvo {

/// What the settings allow in this domain (0: all), less the cores that other programs hold: one late thread would keep
/// its whole team waiting. Without dynamic mode, and in every reproducibility mode, it is just what the settings say.
///
/// The answer follows the machine, so it may differ from one question to the next: ask once a call, and size the work
/// arrays by the same answer.
int64_t thread_budget(int32_t domain = 0);

/// What the settings alone allow; no budget exceeds it. It sizes what outlives the call: a work array that the caller
/// allocates for a later one, or tables that many calls will use.
int64_t largest_budget(int32_t domain = 0);

/// The threads of a region
struct region_size {
  int team;    // that get a part of the work
  int opened;  // that the runtime starts (see open_region)
};
/// For a body that wants so many threads, at least 1
region_size size_of_region(int64_t wanted);

}  // namespace orvo
