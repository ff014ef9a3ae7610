#include "services/budget.hpp"

#include <omp.h>

#include <algorithm>

#include "core/serv/machine_load.hpp"
#include "orvo/serv.h"
#include "services/reproducibility.hpp"

namespace orvo {

namespace {

/// The most threads that a team may have: never less than this rank's share of its node, for ranks of one job poll
/// while they wait for each other, and would talk each other down.
int64_t most_threads() {
  if (lost_threads_by_fork()) return 1;
  const bool exact_team = orvo_serv_get_dynamic() == 0 || must_reproduce();
  if (exact_team) return all_cores;
  const int64_t ranks = orvo_serv_mpi_get_ppn();
  const int64_t share = ranks > 1 ? orvo_serv_get_ncpus() * orvo_serv_get_ncorespercpu() / ranks : 1;
  return std::max(share, free_cores());
}

int64_t budget_within(int64_t most, int32_t domain) { return std::min(largest_budget(domain), most); }

}  // namespace

int64_t largest_budget(int32_t domain) { return std::max(1, orvo_serv_domain_get_max_threads(domain)); }

int64_t thread_budget(int32_t domain) { return budget_within(most_threads(), domain); }

region_size size_of_region(int64_t wanted) {
  static const int64_t processors = omp_get_num_procs();
  const int64_t most = most_threads(), team = std::clamp<int64_t>(wanted, 1, most);
  const int64_t kept = omp_in_parallel() ? 1 : std::min(budget_within(most, ORVO_DOMAIN_ALL), processors);
  return {static_cast<int>(team), static_cast<int>(std::max(team, kept))};
}

}  // namespace orvo
