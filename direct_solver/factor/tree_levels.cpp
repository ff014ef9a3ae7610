// The factorization by tree levels. At each level a group of threads has a range of panels, which its workers take from
// a queue that the group's leader makes; a barrier of the whole team separates the levels.
//
//     level 1     [          all threads: the separators          ]
//     level 0     [ group 0: one half ] [ group 1: the other half ]
#include <memory>

#include "core/direct_solver/ready_queue.hpp"
#include "core/serv/work_buffer.hpp"
#include "direct_solver/factor/schemes.hpp"
#include "direct_solver/factor/tree_plan.hpp"
#include "services/budget.hpp"

namespace orvo::pds {
namespace {

/// A range of panels, and what the group that factors it shares
struct group_task {
  range panels = {0, 0};
  barrier_cell barrier;
  panel_counter queue;
  factor_status status;
};

template <class T, class I>
class tree_scheme {
 public:
  tree_scheme(const factor_call<T, I>& call, const tree_options<I>& options)
      : call_(call),
        options_(options),
        layout_{call.job.structure, call.values},
        progress_(call.total_work, call.print_percent) {
    const folded_tree<I> tree = fold_subtrees(options.subtree_bounds, options.num_subtrees);
    leaves_ = tree.leaves;
    for (int64_t g = 0; g < leaves_; ++g)
      bottom_[g].panels = orvo_pds_get_ddist_bounds(tree.pairs.data(), leaves_, g, 0);
    if (leaves_ > 1) top_.panels = orvo_pds_get_ddist_bounds(tree.pairs.data(), leaves_, 0, 1);
  }

  factor_result run() {
    const int64_t budget = thread_budget();
    const int64_t settings = largest_budget();
    const work_buffer<lane_cell> cells(budget);
    if (!cells) return {status_no_memory, {}};
    std::uninitialized_value_construct_n(cells.data(), budget);
    std::fill_n(call_.job.super_done, call_.job.structure.num_supernodes, I{0});

    progress_.open();
    run_team(plan_tree_team(settings, budget, leaves_).threads, [&](int64_t thread, int64_t team) {
      const tree_team plan = plan_tree_team(settings, team, leaves_);
      if (thread >= plan.threads) return team_barrier(team);
      const int64_t number = thread / plan.lanes;
      worker me{{call_.job, call_.work[number], lanes(cells[number], plan.lanes, thread % plan.lanes)}, thread, number};

      const int64_t group_size = plan.threads / plan.groups;
      for (int64_t g = thread / group_size; g < leaves_; g += plan.groups) factor_range(bottom_[g], me, group_size);
      // Behind the barrier the lower level's status no longer changes, so all threads decide alike.
      team_barrier(team);
      if (bottom_status() == 0) factor_range(top_, me, plan.threads);
      merge_counts(me.step.counts(), counts_);
    });
    progress_.close();
    return {bottom_status() != 0 ? bottom_status() : top_.status.get(), counts_};
  }

 private:
  /// One lane of worker `number`
  struct worker {
    panel_step<T, I> step;
    int64_t thread, number;
    int64_t pending_work = 0;
  };

  int64_t bottom_status() const { return bottom_[bottom_[0].status.failed() ? 0 : 1].status.get(); }

  void factor_range(group_task& task, worker& me, int64_t group_size) {
    if (task.panels.empty()) return;
    panel_step<T, I>& step = me.step;
    const int64_t member = me.thread % group_size;
    if (member == 0)
      fill_ready_queue(task.panels, options_.super_parent, options_.ready_queue, call_.work[me.number].rel_rows);
    group_barrier(task.barrier, member, group_size);

    // Panels before the range were done at the level below.
    const auto rule_for = [&](int64_t source) {
      return source >= task.panels.first ? source_rule::await : source_rule::take;
    };
    queue_reader queue(task.queue, task.panels, group_size / step.team().size);
    while (const int64_t s = step.team().agree([&] { return next_panel(queue, task.status, step); })) {
      const panel_view<T, I> panel = layout_(s);
      queue.met(panel.height);
      step.load(panel);
      if (step.update(s, panel, layout_, rule_for, task.status)) step.factor(panel, task.status);
      step.finish(s);
      if (step.team().leads()) progress_.add(panel, me.pending_work);
      if (me.thread == 0 && progress_.tell(me.pending_work)) task.status.fail(status_failed);
    }
  }

  /// The next panel to work on, or 0. After a failure the rest of the queue is only marked as done.
  int64_t next_panel(queue_reader& queue, const factor_status& status, const panel_step<T, I>& step) const {
    while (const int64_t position = queue.next()) {
      const int64_t s = std::abs(options_.ready_queue[position - 1]);
      if (!status.failed()) return s;
      step.finish(s);
    }
    return 0;
  }

  const factor_call<T, I>& call_;
  const tree_options<I>& options_;
  const panel_layout<T, I> layout_;
  int64_t leaves_;
  group_task bottom_[2], top_;
  progress_report progress_;
  pivot_counts counts_;
};

}  // namespace

template <class T, class I>
factor_result factor_by_tree(const factor_call<T, I>& call, const tree_options<I>& options) {
  return tree_scheme<T, I>(call, options).run();
}

#define INSTANTIATE(T, I) template factor_result factor_by_tree(const factor_call<T, I>&, const tree_options<I>&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::pds
