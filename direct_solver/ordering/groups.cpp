// The top of a nested dissection on groups of threads. A group cuts its graph together, led by its first member; then
// the first half of the group takes the right part and the second half the left one, until a thread is alone. The parts
// that remain go to a list, from which all threads take them: some cores are faster, and some parts easier.
//
//   workers   0 1 2 3    the top graph
//             0 1 | 2 3  its right part, and its left part
//             any        the four parts of these, and their parts
#include <algorithm>
#include <memory>

#include "core/serv/work_buffer.hpp"
#include "direct_solver/ordering/dissection.hpp"
#include "services/team.hpp"

namespace orvo::pds {

namespace {

/// Orders parts until none is left. Large ones go back in two pieces.
template <class I>
void order_listed_parts(orvo_pds_metis_ctrl<I> control, const dissection<I>& job, int64_t large,
                        const thread_group& alone) {
  for (graph_part<I> part; job.parts->take(part);) {
    const auto order_later = [&](graph_part<I>& piece) {
      return job.parts->add(piece) ? ordered : order_part(control, job, piece, alone);
    };
    bool done;
    ordering_status status = order_by_minimum_degree(job, part, done);
    if (!status && !done && part.graph.vertex_count <= large) {
      status = dissect(control, job, part, alone);
    } else if (!status && !done) {
      graph_part<I> left, right;
      status = bisect(control, job, part, left, right, alone);
      if (!status) status = order_later(right);
      if (!status) status = order_later(left);
    }
    job.parts->finish(status);
  }
}

}  // namespace

template <class I>
ordering_status dissect_in_groups(const orvo_pds_metis_ctrl<I>& control, const dissection<I>& job, graph_part<I>& whole,
                                  int64_t threads) {
  const group_plan asked = plan_groups(threads);
  const work_buffer<thread_group::cell> cells(2 * asked.workers);
  if (!cells) return ordering_failed;
  std::uninitialized_default_construct_n(cells.data(), 2 * asked.workers);

  constexpr int64_t parts_a_worker = 8;
  const int64_t large = std::max<int64_t>(whole.graph.vertex_count / (parts_a_worker * asked.workers), 1000);
  part_list<I> parts;
  dissection<I> shared = job;
  shared.parts = &parts;
  ordering_status status = ordered;
  run_team(asked.team(), [&](int64_t t, int64_t team) {
    const group_plan plan = plan_groups(team);
    const int64_t member = t / plan.stride;
    if (t % plan.stride != 0 || member >= plan.workers) return;
    thread_group::form(cells.data(), member, plan.workers, [&](const thread_group& all) {
      orvo_pds_metis_ctrl<I> own = control;
      status = whole.place.domains == 1 ? order_part(own, shared, whole, all) : dissect(own, shared, whole, all);
    });
    thread_group::alone([&](const thread_group& one) { order_listed_parts(control, shared, large, one); });
  });
  return status ? status : parts.status();
}

#define INSTANTIATE(I)                                                                                            \
  template ordering_status dissect_in_groups(const orvo_pds_metis_ctrl<I>&, const dissection<I>&, graph_part<I>&, \
                                             int64_t);
INSTANTIATE(int32_t)
INSTANTIATE(int64_t)

}  // namespace orvo::pds
