// Who updates whom: for every supernode its targets, and its sources in ascending order.
#include "cluster_solver/rank_factor.hpp"
#include "cluster_solver/steps.hpp"
#include "core/cluster/targets.hpp"

namespace orvo::cluster {
namespace {

// Counts, for each target, the sources that update it. One thread does it, since different sources
// raise the same counter.
template <class I>
int32_t orvo_cpds_nmod_omp(structure<I>& s) {
  const pds::factor_structure<I> f = structure_of(s);
  std::fill_n(s.nmod, s.nsuper, 0);
  for (int64_t source = 1; source <= s.nsuper; ++source)
    for_each_target(f, source, [&](I target, I) { ++s.nmod[target - 1]; });
  return 0;
}

// Needs the counts in nmod, which become the starts of the incoming lists. A first pass over the
// targets only measures the outgoing lists, so that a second can fill them in place.
template <class I>
int32_t orvo_cpds_for_parallel_fct_omp(structure<I>& s) {
  const pds::factor_structure<I> f = structure_of(s);
  const range sources{1, int64_t{s.nsuper} + 1};
  share_loop(s.num_threads, sources, [&](int64_t source) {
    int64_t count = 0;
    for_each_target(f, source, [&](I, I) { ++count; });
    s.upd_out_ptr[source] = count;
  });
  // Outgoing starts count from 1, incoming ones from 0: lengths 2, 0, 3 become 1, 3, 3, 6 here,
  // and upd_out_size 5.
  lengths_to_starts(s.upd_out_ptr, s.nsuper, 1);
  std::copy_n(s.nmod, s.nsuper, s.upd_in_ptr + 1);
  lengths_to_starts(s.upd_in_ptr, s.nsuper);
  s.upd_out_size = s.upd_out_ptr[s.nsuper] - 1;
  s.upd_in_size = s.upd_in_ptr[s.nsuper];
  if (orvo_cpds_f_alloc_data(s, allocation::update_lists) != 0) return status_no_memory;

  // Each source writes only between its own two starts, so the threads need no lock.
  share_loop(s.num_threads, sources, [&](int64_t source) {
    int64_t next = s.upd_out_ptr[source - 1] - 1;
    for_each_target(f, source, [&](I target, I length) {
      s.upd_out_col[next] = s.xsuper[target - 1];
      s.upd_out_len[next++] = length;
    });
  });

  I* const entered = s.counters;
  std::fill_n(entered, s.nsuper, 0);
  // Ascending sources on one thread keep each incoming list ascending; `entered` counts the places
  // already taken in a target's list.
  for (I source = 1; source <= s.nsuper; ++source) {
    for (int64_t e = s.upd_out_ptr[source - 1] - 1; e < s.upd_out_ptr[source] - 1; ++e) {
      const I target = s.snode[s.upd_out_col[e] - 1] - 1;
      const int64_t place = s.upd_in_ptr[target] + entered[target]++;
      s.upd_in_src[place] = source;
      s.upd_in_len[place] = s.upd_out_len[e];
    }
  }
  return 0;
}

}  // namespace

#define EXPORT(infix, R, C, I)              \
  ORVO_CPDS_EXPORT_STEP(infix, nmod_omp, I) \
  ORVO_CPDS_EXPORT_STEP(infix, for_parallel_fct_omp, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)

}  // namespace orvo::cluster
