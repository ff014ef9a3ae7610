// The solve of one real column with a thread for each leaf of the tree. Only groups meet, never the whole team.
//
// On the way down the leader of a group solves its separator. Meanwhile the other members look ahead: the rows above
// that separator are final, so they subtract them from the panels of the level below, each in its own half of the
// group. done_ahead(s) counts the entries at the end of panel s's list that are done with.
//
//   level 2   thread 0: root
//   level 1   thread 0: separator   1: root from leaf 1     2: separator   3: root from leaf 3
//   level 0   thread 0: leaf 0      1: the rest of leaf 1   2: leaf 2      3: the rest of leaf 3
#include "core/direct_solver/solve/panel_steps.hpp"
#include "direct_solver/solve/group_tree.hpp"
#include "services/budget.hpp"

namespace orvo::pds {
namespace {

/// So many members of a group take the far updates of the forward sweep.
constexpr int64_t most_far_updaters = 5;

template <class T, class I>
void climb(const solve_factor<T, I>& factor, group_tree& tree, int64_t thread, I* marks, solve_worker<T>& memory,
           T* x) {
  for (int64_t level = 0; level < tree.levels(); ++level) {
    tree_group& group = tree.group_of(thread, level);
    const int64_t size = tree.group_size(level), member = thread % size;
    const queue_role role = {member, size, 2 * size + 1, member < most_far_updaters};
    orvo_pds_ll_fwd_queue(factor, group.panels, group.queue, role, marks, memory, x);
    orvo_pds_ll_fwd_queue(factor, group.inner, group.queue, role, marks, memory, x);
  }
}

/// The backward sweep, less what was subtracted ahead
template <class T, class I>
void finish_panels(const solve_factor<T, I>& factor, range panels, const I* done_ahead, rhs_block<T> x, T* work) {
  for (int64_t s = panels.last - 1; s >= panels.first; --s) {
    const auto panel = factor.layout(s);
    const row_run<I> below = factor.rows_below(panel);
    solve_backward(factor.form, panel, below.before(below.list.length - done_ahead[s - 1]), x, work);
  }
}

/// Subtracts the rows of the panels from `first_final` on from those of `half`, its last panel first.
template <class T, class I>
void subtract_ahead(const solve_factor<T, I>& factor, tree_group& half, int64_t first_final, I* done_ahead,
                    rhs_block<T> x, T* work) {
  const int64_t final_rows = factor.list_entry_of(first_final);
  const auto take = [&] { return half.panels.last - 1 - orvo_pds_get_jpanel(half.ahead); };
  for (int64_t s = take(); s >= half.panels.first; s = take()) {
    const auto panel = factor.layout(s);
    const row_run<I> below = factor.rows_below(panel);
    const row_run<I> done = below.after(below.entries_less_than(final_rows));
    backward_update(factor.form, panel, done, x, work);
    done_ahead[s - 1] = static_cast<I>(done.list.length);
  }
}

template <class T, class I>
void descend(const solve_factor<T, I>& factor, group_tree& tree, int64_t thread, I* done_ahead, rhs_block<T> x,
             T* work) {
  const range share = split_even(factor.panels().size(), tree.workers(), thread);
  std::fill(done_ahead + share.first, done_ahead + share.last, I{0});
  tree.meet(thread);

  for (int64_t level = tree.levels() - 1; level >= 0; --level) {
    tree_group& group = tree.group_of(thread, level);
    const int64_t size = tree.group_size(level), member = thread % size;
    if (member == 0) finish_panels(factor, group.inner, done_ahead, x, work);
    if (group.panels.empty()) continue;
    if (member == 0)
      finish_panels(factor, group.panels, done_ahead, x, work);
    else if (level < tree.levels() - 1)
      subtract_ahead(factor, tree.group_of(thread, level - 1), group.panels.last, done_ahead, x, work);
    group_barrier(group.queue.cell, member, size);
  }
}

}  // namespace

template <class T, class I>
bool solve_with_look_ahead(const solve_factor<T, I>& factor, int64_t phase, const solve_tree<I>& tree, I* marks, T* x) {
  group_tree groups(tree, 1, plan_leaves_per_worker(tree.leaves, thread_budget()));
  const rhs_block<T> column = {x, factor.scalar_rows(), 1};
  return solve_on_tree(
      factor, phase, groups, 1, marks, x,
      [&](int64_t thread, solve_worker<T>& memory) { climb(factor, groups, thread, marks, memory, x); },
      [&](int64_t thread, solve_worker<T>& memory) {
        descend(factor, groups, thread, marks, column, memory.work.data());
      });
}

#define INSTANTIATE(T, I) \
  template bool solve_with_look_ahead(const solve_factor<T, I>&, int64_t, const solve_tree<I>&, I*, T*);
INSTANTIATE(float, int32_t)
INSTANTIATE(float, int64_t)
INSTANTIATE(double, int32_t)
INSTANTIATE(double, int64_t)

}  // namespace orvo::pds
