// One column: the workers share the rank's own subtree as on the single machine, and thread 0 takes the levels above.
//
//              in general                     two ranks, eight leaves, four workers
//   level 3    thread 0                       thread 0
//   level 2    thread 0                       workers 0 1 2 3
//   level 1    thread 0                       0 1          2 3
//   level 0    all workers, if it is local    0     1      2     3
#include "cluster_solver/solve/levels.hpp"
#include "core/serv/reproducibility.hpp"
#include "direct_solver/solve/group_tree.hpp"
#include "services/budget.hpp"

namespace orvo::cluster {
namespace {

constexpr int64_t quarter_levels = pds::level_count(quarters);

/// The supernodes of the group that starts at a worker, when each worker has one of the rank's four leaves
template <class I>
range quarter_of(const rank_map<I>& map, const I* tree, int64_t rank, int64_t worker, int64_t level) {
  return pds::load_pair(tree, pds::pair_above(map.leaves, map.leaves_of(rank).first + worker, level));
}

template <class T, class I>
bool has_quarters(const solve_context<T, I>& context, const I* tree, int64_t workers) {
  const int64_t rank = context.comm.rank();
  return tree && context.map.leaves == 2 * quarters && workers == quarters && in_quarters(context.map, rank, workers) &&
         context.node(quarter_levels - 1).members() == 1;
}

template <class T, class I>
class one_column {
 public:
  one_column(const solve_context<T, I>& context, const I* tree, I* marks)
      : context_(context),
        tree_(tree),
        marks_(marks),
        x_(context.x.columns({0, 1})),
        lengths_(work_lengths_of(context)),
        plan_(plan_one_column(thread_budget(), context.factor.structure.n, tree && context.comm.size() == 2)) {}

  int32_t solve() {
    run_team(plan_.threads, [&](int64_t thread, int64_t team) { run(thread, team); });
    if (!opening_.passed()) return status_no_memory;
    conjugate_own_rows(context_, x_);
    collect_solution(context_, x_);
    return 0;
  }

 private:
  void run(int64_t thread, int64_t team) {
    const int64_t workers = plan_.workers(team), worker = thread / plan_.stride;
    const int64_t threaded_levels = count_threaded_levels(workers);
    const bool works = thread == 0 || (threaded_levels > 0 && thread % plan_.stride == 0);
    pds::solve_worker<T> memory;
    const bool have_memory = !works || allocate(thread, workers, threaded_levels, memory);
    if (!opening_.pass(context_.comm, context_.x, have_memory, thread, team)) return;
    if (thread == 0) {
      zero_rows_of_others(context_, x_);
      conjugate_own_rows(context_, x_);
      std::fill_n(marks_, context_.factor.structure.num_supernodes, I{pds::unsolved_mark});
    }

    const pds::solve_steps steps = context_.steps();
    if (steps.forward && works) go_up(worker, threaded_levels, memory);
    if (context_.form.has_d()) {
      team_barrier(team);
      between_sweeps(thread, team);
      team_barrier(team);
    }
    if (steps.backward && works) go_down(worker, threaded_levels, memory);
  }

  /// The levels, from the leaves on, that the workers share
  int64_t count_threaded_levels(int64_t workers) const {
    if (must_reproduce()) return 0;  // their updates add up in the order of arrival
    if (has_quarters(context_, tree_, workers)) return quarter_levels;
    return workers > 1 && context_.node(0).form() == level_form::local ? 1 : 0;
  }

  bool allocate(int64_t thread, int64_t workers, int64_t threaded_levels, pds::solve_worker<T>& memory) {
    memory.work = work_buffer<T>(lengths_.of_thread(thread, 1));
    if (threaded_levels == 0) return static_cast<bool>(memory.work);
    memory.updates = work_buffer<T>::zeroed(x_.ldx);
    if (thread == 0) form_groups(workers, threaded_levels);
    return memory.work && memory.updates && (thread != 0 || *groups_);
  }

  void form_groups(int64_t workers, int64_t threaded_levels) {
    if (threaded_levels == quarter_levels) {
      groups_.emplace(quarters, 1, [&](int64_t worker, int64_t level) {
        return quarter_of(context_.map, tree_, context_.comm.rank(), worker, level);
      });
    } else {
      groups_.emplace(1, workers, [&](int64_t, int64_t) { return context_.factor.pieces[0]; });
    }
  }

  /// The piece that holds a group's supernodes; the map may have joined those of two levels.
  pds::solve_factor<T, I> factor_of_group(int64_t worker, int64_t level) const {
    const range panels = groups_->group_of(worker, level).panels;
    return context_.factor_at(panels.empty() ? 0 : context_.factor.level_of(panels.first));
  }

  level_worker<T> alone(pds::solve_worker<T>& memory) const { return {0, 1, x_, x_, memory.work.data()}; }

  void go_up(int64_t worker, int64_t threaded_levels, pds::solve_worker<T>& memory) {
    const int64_t levels = context_.factor.levels;
    if (threaded_levels > 0) {
      for (int64_t level = 0; level < threaded_levels; ++level)
        pds::climb_level(factor_of_group(worker, level), *groups_, level, worker, marks_, memory, x_.x);
      // What the workers have collected for the nodes above
      for (int64_t level = threaded_levels; level < levels; ++level)
        pds::orvo_pds_copy_rhs_omp_to_rhs(context_.factor_at(level), context_.node(level).supernodes(), merge_lock_,
                                          memory, x_.x);
      groups_->meet(worker);
    }
    if (worker != 0) return;
    for (int64_t level = threaded_levels; level < levels; ++level) forward_level(context_, level, alone(memory));
  }

  void between_sweeps(int64_t thread, int64_t team) const {
    for (int64_t level = 0; level < context_.factor.levels; ++level) {
      const range piece = context_.factor.pieces[level];
      const range own = split_even(piece.size(), team, thread).moved_by(piece.first);
      pds::solve_between_sweeps(context_.factor_at(level), context_.steps(), own, x_);
    }
  }

  void go_down(int64_t worker, int64_t threaded_levels, pds::solve_worker<T>& memory) {
    if (worker == 0)
      for (int64_t level = context_.factor.levels - 1; level >= threaded_levels; --level)
        backward_level(context_, level, alone(memory));
    for (int64_t level = threaded_levels - 1; level >= 0; --level)
      pds::descend_level(factor_of_group(worker, level), *groups_, level, worker, memory, x_.x);
  }

  const solve_context<T, I>& context_;
  const I* tree_;
  I* marks_;
  pds::rhs_block<T> x_;
  work_lengths lengths_;
  column_team plan_;
  solve_opening opening_;
  std::optional<pds::group_tree> groups_;  // made by thread 0, for the team that came
  pds::word_lock merge_lock_;
};

}  // namespace

template <class T, class I>
int32_t solve_one_column(const solve_context<T, I>& context, const I* tree, I* marks) {
  return one_column<T, I>(context, tree, marks).solve();
}

#define INSTANTIATE(T, I) template int32_t solve_one_column(const solve_context<T, I>&, const I*, I*);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::cluster
