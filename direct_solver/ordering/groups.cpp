// The top of a nested dissection on groups of threads. A group's first member bisects its graph while the others wait;
// then the first half of the group takes the right part and the second half the left one, until a thread is alone.
//
//   workers   0 1 2 3    the top graph, bisected by 0
//             0 1 | 2 3  its right part, by 0, and its left part, by 2
//             0|1 | 2|3  four subtrees, each by the recursion
#include <memory>

#include "core/serv/work_buffer.hpp"
#include "direct_solver/ordering/dissection.hpp"
#include "services/team.hpp"
#include "services/team_status.hpp"

namespace orvo::pds {
namespace {

/// What a group's leader hands to its members. The tasks lie in pre-order, right before left, and last as long as the
/// region, so a group meets only once.
template <class I>
struct orvo_pds_nd_task {
  barrier_cell cell;
  ordering_status status = ordered;
  graph_part<I> left, right;
};

/// Run by each of the `size` members of a group, a power of two above 1. Only the leader touches `whole`.
template <class I>
ordering_status orvo_pds_metis_nd_group(orvo_pds_metis_ctrl<I>& control, const dissection<I>& job, graph_part<I>& whole,
                                        orvo_pds_nd_task<I>* task, int64_t member, int64_t size) {
  if (member == 0) task->status = bisect(control, job, whole, task->left, task->right);
  group_barrier(task->cell, member, size);
  if (task->status) return task->status;

  const int64_t half = size / 2;
  const bool on_right = member < half;
  graph_part<I>& part = on_right ? task->right : task->left;
  // A group of `half` threads needs half - 1 tasks.
  if (half > 1 && !part.small())
    return orvo_pds_metis_nd_group(control, job, part, task + (on_right ? 1 : half), member % half, half);
  return member % half == 0 ? order_part(control, job, part) : ordered;
}

}  // namespace

template <class I>
ordering_status dissect_in_groups(const orvo_pds_metis_ctrl<I>& control, const dissection<I>& job, graph_part<I>& whole,
                                  int64_t threads) {
  const group_plan asked = plan_groups(threads);
  const int64_t task_count = asked.workers - 1;
  work_buffer<orvo_pds_nd_task<I>> tasks(task_count);
  if (!tasks) return ordering_failed;
  std::uninitialized_default_construct_n(tasks.data(), task_count);

  team_status<ordering_status> outcome;
  run_team(asked.team(), [&](int64_t t, int64_t team) {
    const group_plan plan = plan_groups(team);
    const int64_t member = t / plan.stride;
    if (t % plan.stride != 0 || member >= plan.workers) return;
    orvo_pds_metis_ctrl<I> own = control;
    const ordering_status status = plan.workers == 1
                                       ? dissect(own, job, whole)
                                       : orvo_pds_metis_nd_group(own, job, whole, tasks.data(), member, plan.workers);
    outcome.fail(status);
  });
  std::destroy_n(tasks.data(), task_count);
  return outcome.get();
}

#define INSTANTIATE(I)                                                                                            \
  template ordering_status dissect_in_groups(const orvo_pds_metis_ctrl<I>&, const dissection<I>&, graph_part<I>&, \
                                             int64_t);
INSTANTIATE(int32_t)
INSTANTIATE(int64_t)

}  // namespace orvo::pds
