// The values into the whole factor, by the threads of a process that has all rows.
#include "cluster_solver/values/load.hpp"

namespace orvo::cluster {
namespace {

template <class T, class I>
int32_t orvo_cpds_copy_a2l_value_omp(structure<I>& s) {
  const int64_t threads = s.num_threads;
  take_thread_budget(s);
  const whole_rows<T, I> rows = complete_rows<T>(s, communicator(), threads);
  share_loop(threads, {0, s.n}, [&](int64_t k) {
    const int64_t start = s.full_rows ? s.perm_ptr[k] : s.perm_offd_ptr[k] + k;
    std::copy_n(rows.begin(s.perm[k]), rows.length(s.perm[k]), static_cast<T*>(s.g_values) + start);
  });

  const rank_pieces all = rank_pieces::whole(structure_of(s), s.full_rows);
  if (!allocate_factor<T>(s, 0, all)) return status_no_memory;
  place_values<T>(s, all, threads);
  return 0;
}

}  // namespace

#define EXPORT(infix, R, C, I) ORVO_CPDS_EXPORT_FOR_VALUES(infix, copy_a2l_value_omp, R, C, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)

}  // namespace orvo::cluster
