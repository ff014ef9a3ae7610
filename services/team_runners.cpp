/*
 * Settles how many threads a callback gets and runs it on a team of that size. The transform
 * runners take the size from team_size and go through collect_status, which opens the region with
 * run_foreign and hands back a status. Meeting blocks lie on the caller's stack, which works
 * because the region ends before the runner returns. The network and convolution entries use
 * run_dnn, which has no status to report.
 */
#include "services/team_runners.hpp"

#include <cstring>

#include "core/serv/processor_codes.hpp"
#include "core/serv/services.hpp"
#include "orvo/serv.h"
#include "orvo/threaders.h"
#include "services/team.hpp"

namespace {

/// Runs call(thread, team) on each thread; returns the status of one that failed, or 0.
template <class Call>
int64_t collect_status(int64_t threads, Call&& call) {
  // Relaxed order is enough, since the end of the region joins all threads before the status is
  // read. If several calls fail, the last store wins.
  std::atomic<int64_t> status{0};
  orvo::run_foreign(threads, [&](int64_t thread, int64_t team) {
    if (const int64_t result = call(thread, team)) status.store(result, std::memory_order_relaxed);
  });
  return status;
}

// With a budget of 8, a request of 4 gives 4 if capped or in dynamic mode, else 8. With a budget
// of 4, a request of 8 gives 4 either way.
int64_t team_size(int64_t request, bool always_capped) {
  if (request < 2) return 1;
  const int64_t budget = orvo_serv_domain_get_max_threads(ORVO_DOMAIN_FFT);
  return budget > request && (always_capped || orvo_serv_get_dynamic()) ? request : budget;
}

int64_t run_plain(int64_t request, bool always_capped, ttl_team_fn* fn, void* context) {
  return collect_status(team_size(request, always_capped),
                        [=](int64_t thread, int64_t team) { return fn(thread, team, context); });
}

int64_t run_syncable(int64_t request, bool always_capped, ttl_syncable_team_fn* fn, void* context) {
  orvo_ttl_sync_block block = {};
  orvo_ttl_sync_block* sync = request < 2 ? nullptr : &block;
  return collect_status(team_size(request, always_capped),
                        [=](int64_t thread, int64_t team) { return fn(sync, thread, team, context); });
}

struct grouping {
  int64_t groups, size;
  bool synced;
};

/// 8 threads in 3 groups: 3 groups of 2, two threads are left over
constexpr grouping divide(int64_t threads, int64_t groups) {
  return groups >= 1 && groups <= threads ? grouping{groups, threads / groups, true} : grouping{1, threads, false};
}

/// On a many-core processor a team takes one thread of each core, then the next of each: the threads of one core belong
/// together.
int64_t number_by_core(int64_t thread, int64_t team) {
  // With 4 cores and a team of 8, threads 1 and 5 become 0 + 1 * 2 = 2 and 1 + 1 * 2 = 3, so they
  // share a group of two. A team that is no multiple of the cores keeps its numbers, since the
  // formula would give some of them twice.
  if (orvo_serv_cpu_detect() != cpu_many_core) return thread;
  const int64_t cores = int64_t{orvo_serv_get_ncorespercpu()} * orvo_serv_get_ncpus();
  return team % cores == 0 ? thread / cores + thread % cores * (team / cores) : thread;
}

}  // namespace

void ttl_set_dynamic(int32_t flag) { orvo_serv_set_dynamic(flag); }
int32_t ttl_get_max_threads() { return orvo_serv_domain_get_max_threads(ORVO_DOMAIN_FFT); }
int32_t ttl_get_ncorespercpu() { return orvo_serv_get_ncorespercpu(); }
int32_t ttl_get_ncpus() { return orvo_serv_get_ncpus(); }

int64_t ttl_parallel_team(int64_t request, ttl_team_fn* fn, void* context) {
  return run_plain(request, false, fn, context);
}
int64_t ttl_parallel_dynamic_team(int64_t request, ttl_team_fn* fn, void* context) {
  return run_plain(request, true, fn, context);
}
int64_t ttl_parallel_syncable_team(int64_t request, ttl_syncable_team_fn* fn, void* context) {
  return run_syncable(request, false, fn, context);
}
int64_t ttl_parallel_syncable_dynamic_team(int64_t request, ttl_syncable_team_fn* fn, void* context) {
  return run_syncable(request, true, fn, context);
}

int64_t ttl_parallel_syncable_nested_team(int64_t request, int64_t groups, ttl_nested_team_fn* fn, void* context) {
  const int64_t threads = team_size(request, true);
  const grouping asked = request < 2 ? divide(1, 0) : divide(threads, groups);
  const size_t bytes = asked.groups * sizeof(orvo_ttl_sync_block);
  // The builtin takes its alignment in bits, hence the factor 8.
  auto* blocks =
      static_cast<orvo_ttl_sync_block*>(__builtin_alloca_with_align(bytes, 8 * alignof(orvo_ttl_sync_block)));
  memset(blocks, 0, bytes);

  // Threads that fill no group aren't asked for: 8 in 3 groups ask for 6.
  return collect_status(asked.groups * asked.size, [=](int64_t thread, int64_t team) -> int64_t {
    // A smaller team than asked for is divided anew: a group whose members don't all exist would wait for them forever.
    const grouping g = asked.synced ? divide(team, groups) : divide(team, 0);
    if (g.synced) thread = number_by_core(thread, team);
    const int64_t group = thread / g.size;
    // If only 5 of 6 threads come for 3 groups, each group has one member, and threads 3 and 4
    // have no part.
    if (group >= g.groups) return 0;
    return fn(g.synced ? blocks + group : nullptr, g.groups, group, g.size, thread % g.size, context);
  });
}

void ttl_barrier(int64_t x) {
  // run_foreign clears innermost_team, so in a runner's team this ends at OpenMP's own barrier.
  if (x >= 0) orvo::team_barrier(omp_get_num_threads());
}

// --- neural networks and convolutions

namespace {

void run_dnn(int64_t threads, orvo_dnn_team_fn fn, void* context) {
  orvo::run_foreign(threads, [=](int64_t thread, int64_t team) {
    fn(static_cast<int32_t>(thread), static_cast<int32_t>(team), context);
  });
}

/// The services of one precision; each remembers a budget of its own.
template <class T>
struct dnn {
  static inline std::atomic<int32_t> first_budget{-1};

  static int32_t get_num_threads() {
    const int32_t budget = orvo_serv_get_max_threads();
    int32_t first = -1;
    // A failed exchange loads the stored budget into first. A later query thus gets its budget
    // only if it equals the first one: after 8, a budget of 4 yields 0.
    return first_budget.compare_exchange_strong(first, budget) || first == budget ? budget : 0;
  }
  static void do_parallel(orvo_dnn_team_fn fn, void* context) { run_dnn(get_num_threads(), fn, context); }
  static void barrier() { orvo::team_barrier(omp_get_num_threads()); }

  static constexpr orvo_dnn_ttl table = {get_num_threads, do_parallel, barrier};
};

}  // namespace

const orvo_dnn_ttl* orvo_dnn_getTtl_F32() { return &dnn<float>::table; }
const orvo_dnn_ttl* orvo_dnn_getTtl_F64() { return &dnn<double>::table; }

void orvo_conv_do_parallel(orvo_dnn_team_fn fn, void* context) {
  run_dnn(orvo_serv_domain_get_max_threads(ORVO_DOMAIN_FFT), fn, context);
}
