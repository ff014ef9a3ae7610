// The solve of one column by levels of the elimination tree, whose workers all meet between the levels.
#include "direct_solver/solve/group_tree.hpp"
#include "services/budget.hpp"

namespace orvo::pds {

template <class T, class I>
bool solve_by_levels(const solve_factor<T, I>& factor, int64_t phase, const solve_tree<I>& tree, I* marks, T* x) {
  const int64_t budget = thread_budget(), leaves_per_worker = plan_leaves_per_worker(tree.leaves, budget);
  const levels_team team = leaves_per_worker > 1 ? levels_team{} : plan_levels(tree.leaves, budget);
  group_tree groups(tree, team.workers_per_leaf, leaves_per_worker);
  return solve_on_tree(
      factor, phase, groups, team.threads_per_worker, marks, x,
      [&](int64_t worker, solve_worker<T>& memory) { climb_levels(factor, groups, worker, marks, memory, x); },
      [&](int64_t worker, solve_worker<T>& memory) { descend_levels(factor, groups, worker, memory, x); });
}

#define INSTANTIATE(T, I) \
  template bool solve_by_levels(const solve_factor<T, I>&, int64_t, const solve_tree<I>&, I*, T*);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::pds
