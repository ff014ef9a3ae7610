// Right-hand sides into the order of elimination, and solutions back. No region opens here: without MPI the team of the
// caller shares the work; with MPI thread 0 of rank 0 does it, and broadcasts the result.
#include "core/cluster/communicator.hpp"
#include "core/cluster/structure.hpp"
#include "orvo/cpds_solve.h"
#include "services/split.hpp"
#include "services/team.hpp"

namespace orvo::cluster {
namespace {

enum class direction { forward, backward };

/// The threads share the rows of one column, or else the columns.
template <direction Way, class T, class I>
void permute_share(const structure<I>& s, const T* from, T* to, int64_t thread, int64_t team) {
  const int64_t n = s.n;
  if (n < 1 || s.nrhs < 1) return;
  const range rows = s.nrhs == 1 ? split_remainder_first(n, team, thread) : range{0, n};
  const range columns = s.nrhs == 1 ? range{0, 1} : split_remainder_first(s.nrhs, team, thread);
  const I* perm = s.perm;
  for (int64_t j = columns.first; j < columns.last; ++j) {
    for (int64_t i = rows.first; i < rows.last; ++i) {
      if constexpr (Way == direction::forward)
        to[j * n + i] = from[j * n + perm[i]];
      else
        to[j * n + perm[i]] = from[j * n + i];
    }
  }
}

template <direction Way, class T, class I>
int32_t orvo_cpds_perm_sol(const structure<I>& s) {
  const T* from = static_cast<const T*>(Way == direction::forward ? s.rhs : s.perm_rhs);
  T* to = static_cast<T*>(Way == direction::forward ? s.perm_rhs : s.solution);
  const int64_t thread = omp_get_thread_num(), team = omp_get_num_threads();
  if (s.comm == no_mpi) {
    permute_share<Way>(s, from, to, thread, team);
  } else if (thread == 0) {
    const communicator comm(s.comm);
    if (comm.rank() == 0) permute_share<Way>(s, from, to, 0, 1);
    if (s.n > 0) comm.bcast(to, int64_t{s.n} * s.nrhs);
  }
  team_barrier(team);
  return 0;
}

}  // namespace
}  // namespace orvo::cluster

using namespace orvo::cluster;

#define EXPORT_OF(copy, values, T, I)                                                             \
  extern "C" int32_t orvo_cpds_##copy##fwd_perm_sol_##values(const void* record) {                \
    return orvo_cpds_perm_sol<direction::forward, T>(*static_cast<const structure<I>*>(record));  \
  }                                                                                               \
  extern "C" int32_t orvo_cpds_##copy##bwd_perm_sol_##values(const void* record) {                \
    return orvo_cpds_perm_sol<direction::backward, T>(*static_cast<const structure<I>*>(record)); \
  }
#define EXPORT(copy, R, C, I) EXPORT_OF(copy, real, R, I) EXPORT_OF(copy, cmplx, C, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)
