// How many threads a call may use at this moment.
#pragma once

#include <cstdint>

#include "core/test_seam.h"

namespace orvo {

/// Whether a call that takes one thread so long is worth a team: waking and joining one costs some microseconds. A team
/// may cost as much as several regions: it opens them, its threads wait for each other, or they add up copies.
inline bool worth_a_team(double microseconds, double regions = 1) {
  constexpr double least = 6;  // measured: where vectors, products and solves break even
  return microseconds / regions >= least || orvo_core_seam.teams_for_any_work;
}

/// The time of calls that are always worth a team, or know by themselves when they are
inline constexpr double long_work = 1e9;

/// The threads for a call that takes one thread so long, and costs a team so many regions: 1 where that isn't worth a
/// team, or would be done before a sleeping team wakes; else what the settings allow in this domain (0: all), but no
/// more than the call's share of the cores (core/serv/callers.hpp). Without dynamic mode, and in every reproducibility
/// mode, only the settings and the work decide.
///
/// The answer follows the machine, so it may differ from one question to the next: ask once a call, and size the work
/// arrays by the same answer.
int64_t thread_budget(int32_t domain = 0, double microseconds = long_work, double regions = 1);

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
