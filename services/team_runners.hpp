// Teams for the Fourier transforms: each runner calls fn once on every thread of one team and returns a nonzero status
// that one of the calls returned, or 0. The transforms reach these functions through a table of pointers.
#pragma once

#include <cstdint>

/// Room in which the threads of a team (or of a group in it) meet; zero at first, else the callbacks' own.
struct alignas(64) orvo_ttl_sync_block {
  char bytes[128];
};

using ttl_team_fn = int64_t(int64_t thread, int64_t threads, void* context);
using ttl_syncable_team_fn = int64_t(orvo_ttl_sync_block* sync, int64_t thread, int64_t threads, void* context);
using ttl_nested_team_fn = int64_t(orvo_ttl_sync_block* sync, int64_t groups, int64_t group, int64_t group_size,
                                   int64_t member, void* context);

extern "C" {
void ttl_set_dynamic(int32_t flag);
int32_t ttl_get_max_threads();
int32_t ttl_get_ncorespercpu();
int32_t ttl_get_ncpus();

/// A request below 2 runs fn on the caller alone (a syncable or nested one without a block). Otherwise the team has the
/// size of the budget: the dynamic runners never take more than the request, the others only without dynamic mode.
int64_t ttl_parallel_team(int64_t request, ttl_team_fn* fn, void* context);
int64_t ttl_parallel_dynamic_team(int64_t request, ttl_team_fn* fn, void* context);
int64_t ttl_parallel_syncable_team(int64_t request, ttl_syncable_team_fn* fn, void* context);
int64_t ttl_parallel_syncable_dynamic_team(int64_t request, ttl_syncable_team_fn* fn, void* context);
/// A team of groups of equal size, each with a block. With more groups than threads (or none) all are one group
/// without.
int64_t ttl_parallel_syncable_nested_team(int64_t request, int64_t groups, ttl_nested_team_fn* fn, void* context);
/// Barrier of the runner's team; nothing when x is negative.
void ttl_barrier(int64_t x);
}
