#include "services/budget.hpp"

#include <omp.h>

#include <algorithm>
#include <utility>

#include "core/serv/callers.hpp"
#include "core/serv/machine_load.hpp"
#include "core/test_seam.h"
#include "orvo/serv.h"
#include "platform/processors.hpp"
#include "platform/system.hpp"
#include "services/reproducibility.hpp"

namespace orvo {

namespace {

/// Whether the settings alone decide: equal calls then get equal teams.
bool exact_teams() { return orvo_serv_get_dynamic() == 0 || must_reproduce(); }

int64_t cores_of_node() { return orvo_serv_get_ncpus() * orvo_serv_get_ncorespercpu(); }

/// The processors that this thread's team may use. Where this thread may not go everywhere, the others of its team are
/// asked once.
int64_t allowed_processors() {
  static thread_local double looked = -1;
  static thread_local int64_t own = 0, team = 0;
  const double now = platform::coarse_time();
  if (now < looked + load_estimate::interval) return team;
  looked = now;
  const int64_t former = std::exchange(own, platform::processors_of_this_thread());
  if (own != former) team = own < cores_of_node() ? platform::processors_of_team() : own;
  return team;
}

/// The most threads that a team may have: never less than this rank's share of its node, for ranks of one job poll
/// while they wait for each other, and would talk each other down. Inside a region the settings alone decide: its
/// threads wait for each other too, and are no callers of their own.
int64_t most_threads() {
  if (lost_threads_by_fork()) return 1;
  if (exact_teams() || omp_in_parallel() || !orvo_core_seam.follow_load) return all_cores;
  const int64_t ranks = orvo_serv_mpi_get_ppn();
  return std::min(allowed_processors(), cores_for_call(ranks > 1 ? cores_of_node() / ranks : 1));
}

}  // namespace

int64_t largest_budget(int32_t domain) { return std::max(1, orvo_serv_domain_get_max_threads(domain)); }

int64_t thread_budget(int32_t domain, double microseconds, double regions) {
  if (!worth_a_team(microseconds, regions)) return 1;
  const int64_t allowed = largest_budget(domain);
  if (allowed == 1) return 1;
  if (!exact_teams() && better_alone(microseconds)) return 1;
  return std::min(allowed, most_threads());
}

region_size size_of_region(int64_t wanted) {
  const int64_t most = most_threads(), team = std::clamp<int64_t>(wanted, 1, most);
  if (omp_in_parallel()) return {static_cast<int>(team), static_cast<int>(team)};
  const int64_t allowed = largest_budget();
  int64_t kept = std::min(allowed, most);
  // With more threads than processors the runtime lets them sleep between regions. One too many is enough.
  const bool may_have_all = allowed >= cores_of_node() && most < all_cores;
  if (may_have_all && cores_are_short()) kept = orvo_serv_get_nlogicalcores() + 1;
  return {static_cast<int>(team), static_cast<int>(std::max(team, kept))};
}

}  // namespace orvo
