// The elimination tree of the permuted graph, and the entries in each column of its factor. Every rank does all of it.
#include "cluster_solver/steps.hpp"
#include "core/direct_solver/panel_map.hpp"
#include "direct_solver/symbolic/counts.hpp"

namespace orvo::cluster {
namespace {

/// Liu's method: each entry (k, j) left of the diagonal hangs the tree that holds j below k. The paths to the roots are
/// shortened on the way.
template <class I>
void attach_subtrees(const structure<I>& s, range columns) {
  I* const ancestor = s.counters;
  for (I k = static_cast<I>(columns.first); k < columns.last; ++k) {
    for (I p = s.perm_offd_ptr[k]; p < s.perm_offd_ptr[k + 1]; ++p) {
      for (I j = s.iperm[s.perm_offd_col[p]]; j < k;) {
        const I next = std::exchange(ancestor[j], k);
        if (next < 0) s.parent[j] = k;
        j = next < 0 ? k : next;
      }
    }
  }
}

template <class I>
int32_t orvo_cpds_parent_omp(structure<I>& s) {
  std::fill_n(s.parent, s.n, -1);
  std::fill_n(s.counters, s.n, -1);
  // No edge joins two leaves.
  run_team(std::min(s.num_threads, s.num_domains), [&](int64_t t, int64_t team) {
    for (int64_t leaf = t; leaf < s.num_domains; leaf += team)
      attach_subtrees(s, pds::load_pair(s.domain_bounds, leaf));
  });
  if (s.num_domains > 1) attach_subtrees(s, pds::load_pair(s.domain_bounds, s.num_domains));
  return 0;
}

template <class I>
int32_t orvo_cpds_nnz_count_omp(structure<I>& s) {
  const pds::row_counter<I> counter(s.n, std::max<int64_t>(s.num_threads, 1));
  if (!counter) return status_no_memory;
  std::fill_n(s.colcnt, s.n, 0);
  const pds::permuted_pattern<I, 0> graph{s.n, s.offd_ptr_local, s.offd_col_local, s.perm, s.iperm, s.parent};
  counter.count(graph, nullptr, s.colcnt, [](int64_t) { return true; });
  return 0;
}

}  // namespace

#define EXPORT(infix, R, C, I)                \
  ORVO_CPDS_EXPORT_STEP(infix, parent_omp, I) \
  ORVO_CPDS_EXPORT_STEP(infix, nnz_count_omp, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)

}  // namespace orvo::cluster
