// The threaded schemes of a solve with a factor in memory. x is in the factor's order and is solved in place. Each
// returns false, and leaves x as it was, if there is no memory. `marks` has one word for each panel.
#pragma once

#include "core/direct_solver/solve/sweeps.hpp"

namespace orvo::pds {

/// The team of the next scheme: a thread for each column at most; all threads share a single one.
constexpr int64_t columns_team(int64_t threads, int64_t nrhs) {
  return std::max<int64_t>(1, nrhs == 1 ? threads : std::min(threads, nrhs));
}

/// Each thread solves its own columns. A single column goes through the panel queue, and back on one thread.
template <class T, class I>
bool solve_by_columns(const solve_factor<T, I>& factor, const solve_steps& steps, int64_t threads, I* marks,
                      rhs_block<T> x);

/// The tree table, of `leaves` leaves, and the map that gives each thread its leaf
template <class I>
struct solve_tree {
  int64_t leaves;
  const I* table;
  const I* panel_bounds;
};

/// The team of the next scheme
struct levels_team {
  int64_t workers_per_leaf = 1;
  int64_t threads_per_worker = 1;  // the others idle in the sweeps
};

/// Budgets of 64 and 128 threads are taken for 2 and 4 threads a core.   2 leaves: 63 -> 2, 64 -> 4, 128 -> 8 threads
constexpr levels_team plan_levels(int64_t leaves, int64_t budget) {
  levels_team team = {budget >= 64 ? 2 : 1, budget >= 128 ? 2 : 1};
  if (leaves * team.workers_per_leaf * team.threads_per_worker >= 2 * budget) team.threads_per_worker = 1;
  if (leaves * team.workers_per_leaf >= 2 * budget) team.workers_per_leaf = 1;
  return team;
}

/// How many leaves each worker takes where there are more leaves than threads: a power of two.   8 leaves: 6 -> 2, 3 ->
/// 4
constexpr int64_t plan_leaves_per_worker(int64_t leaves, int64_t budget) {
  int64_t each = 1;
  while (leaves / each > std::max<int64_t>(1, budget)) each *= 2;
  return each;
}

/// One column, by groups of threads that climb the tree together; their leaders come down.
template <class T, class I>
bool solve_by_levels(const solve_factor<T, I>& factor, int64_t phase, const solve_tree<I>& tree, I* marks, T* x);

/// The same with a thread for each leaf or for several; on the way down the others work ahead of their leader. For real
/// values.
template <class T, class I>
bool solve_with_look_ahead(const solve_factor<T, I>& factor, int64_t phase, const solve_tree<I>& tree, I* marks, T* x);

}  // namespace orvo::pds
