// The top of a nested dissection on groups of threads. A group cuts its graph together, led by its first member; then
// the first half of the group takes the right part and the second half the left one, until a thread is alone.
//
//   workers   0 1 2 3    the top graph
//             0 1 | 2 3  its right part, and its left part
//             0|1 | 2|3  four subtrees, each by the recursion
#include <memory>

#include "core/serv/work_buffer.hpp"
#include "direct_solver/ordering/dissection.hpp"
#include "services/team.hpp"

namespace orvo::pds {

template <class I>
ordering_status dissect_in_groups(const orvo_pds_metis_ctrl<I>& control, const dissection<I>& job, graph_part<I>& whole,
                                  int64_t threads) {
  const group_plan asked = plan_groups(threads);
  const work_buffer<thread_group::cell> cells(2 * asked.workers);
  if (!cells) return ordering_failed;
  std::uninitialized_default_construct_n(cells.data(), 2 * asked.workers);

  ordering_status status = ordered;
  run_team(asked.team(), [&](int64_t t, int64_t team) {
    const group_plan plan = plan_groups(team);
    const int64_t member = t / plan.stride;
    if (t % plan.stride != 0 || member >= plan.workers) return;
    thread_group::form(cells.data(), member, plan.workers, [&](const thread_group& all) {
      orvo_pds_metis_ctrl<I> own = control;
      status = dissect(own, job, whole, all);
    });
  });
  return status;
}

#define INSTANTIATE(I)                                                                                            \
  template ordering_status dissect_in_groups(const orvo_pds_metis_ctrl<I>&, const dissection<I>&, graph_part<I>&, \
                                             int64_t);
INSTANTIATE(int32_t)
INSTANTIATE(int64_t)

}  // namespace orvo::pds
