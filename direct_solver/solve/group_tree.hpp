// Groups of threads on the levels of the elimination tree, for the schemes that solve one column.
//
//   level 2            root: workers 0 1 2 3
//   level 1     separator: 0 1       separator: 2 3         The first worker of a group leads it.
//   level 0    leaf: 0   leaf: 1    leaf: 2   leaf: 3
//
// The rows below a panel belong to its own group or to those above it, so the groups of a level work side by side.
#pragma once

#include <memory>

#include "core/direct_solver/panel_map.hpp"
#include "core/serv/reproducibility.hpp"
#include "direct_solver/solve/panel_queue.hpp"
#include "direct_solver/solve/schemes.hpp"

namespace orvo::pds {

struct tree_group {
  range panels = {1, 1};
  range inner = {1, 1};  // at level 0: the separators between the leaves of a worker that has several
  panel_group queue;
  panel_counter ahead;  // of its panels, how many have been taken to work ahead on
};

class group_tree {
 public:
  /// panels_of(first leaf of a group, level) gives its panels. False without memory.
  template <class PanelsOf>
  group_tree(int64_t leaves, int64_t workers_per_leaf, PanelsOf&& panels_of)
      : leaves_(leaves), workers_per_leaf_(workers_per_leaf), groups_(leaves * levels()) {
    if (!groups_) return;
    std::uninitialized_default_construct_n(groups_.data(), leaves * levels());
    for (int64_t level = 0; level < levels(); ++level)
      for (int64_t leaf = 0; leaf < leaves; leaf += int64_t{1} << level)
        group_of(leaf * workers_per_leaf, level).panels = panels_of(leaf, level);
  }
  template <class I>
  group_tree(const solve_tree<I>& tree, int64_t workers_per_leaf, int64_t leaves_per_worker)
      : group_tree(tree.leaves / leaves_per_worker, workers_per_leaf, [&](int64_t worker, int64_t level) {
          const int64_t first = worker * leaves_per_worker;
          if (level > 0)
            return orvo_pds_get_ddist_bounds(tree.table, tree.leaves, first,
                                             level + level_count(leaves_per_worker) - 1);
          range panels = {1, 1};
          for (int64_t leaf = first; leaf < first + leaves_per_worker; ++leaf)
            panels = hull(panels, load_pair(tree.panel_bounds, leaf * level_count(tree.leaves)));
          return panels;
        }) {
    if (!groups_) return;
    // A subtree's separators follow each other, the lower ones first.
    for (int64_t level = 1; level < level_count(leaves_per_worker); ++level)
      for (int64_t leaf = 0; leaf < tree.leaves; leaf += int64_t{1} << level) {
        range& inner = group_of(leaf / leaves_per_worker, 0).inner;
        inner = hull(inner, orvo_pds_get_ddist_bounds(tree.table, tree.leaves, leaf, level));
      }
  }

  explicit operator bool() const { return static_cast<bool>(groups_); }
  int64_t levels() const { return level_count(leaves_); }
  int64_t workers() const { return leaves_ * workers_per_leaf_; }
  int64_t group_size(int64_t level) const { return workers_per_leaf_ << level; }
  tree_group& group_of(int64_t worker, int64_t level) const {
    return groups_[level * leaves_ + worker / group_size(level)];
  }
  /// The barrier of all workers
  void meet(int64_t worker) { group_barrier(everybody_, worker, workers()); }

 private:
  int64_t leaves_, workers_per_leaf_;
  work_buffer<tree_group> groups_;
  barrier_cell everybody_;
};

/// One level of the forward sweep, run by every worker: all meet, then each group runs the panel queue.
template <class T, class I>
void climb_level(const solve_factor<T, I>& factor, group_tree& tree, int64_t level, int64_t worker, I* marks,
                 solve_worker<T>& memory, T* x) {
  tree_group& group = tree.group_of(worker, level);
  const int64_t size = tree.group_size(level);
  tree.meet(worker);
  const queue_role role = {worker % size, size, queue_window(size, level)};
  orvo_pds_ll_fwd_queue(factor, group.panels, group.queue, role, marks, memory, x);
  orvo_pds_ll_fwd_queue(factor, group.inner, group.queue, role, marks, memory, x);
}

/// One level of the backward sweep: all meet, then each leader sweeps alone.
template <class T, class I>
void descend_level(const solve_factor<T, I>& factor, group_tree& tree, int64_t level, int64_t worker,
                   solve_worker<T>& memory, T* x) {
  tree.meet(worker);
  if (worker % tree.group_size(level) != 0) return;
  const tree_group& group = tree.group_of(worker, level);
  for (const range panels : {group.inner, group.panels})
    orvo_pds_ll_bwd(factor, panels, {x, factor.scalar_rows(), 1}, memory.work.data());
}

/// The whole forward sweep. The updates to rows above the tree stay with the workers.
template <class T, class I>
void climb_levels(const solve_factor<T, I>& factor, group_tree& tree, int64_t worker, I* marks, solve_worker<T>& memory,
                  T* x) {
  for (int64_t level = 0; level < tree.levels(); ++level) climb_level(factor, tree, level, worker, marks, memory, x);
}

template <class T, class I>
void descend_levels(const solve_factor<T, I>& factor, group_tree& tree, int64_t worker, solve_worker<T>& memory, T* x) {
  for (int64_t level = tree.levels() - 1; level >= 0; --level) descend_level(factor, tree, level, worker, memory, x);
}

/// The region of a tree scheme, with climb(worker, memory) and descend(worker, memory) as its sweeps. The groups need
/// all their members: in a team that comes short, thread 0 solves alone. So it does if results must be reproduced,
/// since the workers' updates add up in the order of their arrival. False without memory.
template <class T, class I, class Climb, class Descend>
bool solve_on_tree(const solve_factor<T, I>& factor, int64_t phase, const group_tree& tree, int64_t threads_per_worker,
                   I* marks, T* x, Climb&& climb, Descend&& descend) {
  if (!tree) return false;
  std::fill_n(marks, factor.panels().size(), I{unsolved_mark});
  const solve_steps steps = solve_steps_of(phase, factor.panels());
  const rhs_block<T> column = {x, factor.scalar_rows(), 1};
  const int64_t threads = tree.workers() * threads_per_worker;
  memory_agreement agreement;
  run_team(threads, [&](int64_t thread, int64_t team) {
    const bool alone = team == 1 || team < threads || must_reproduce();
    const bool works = alone ? thread == 0 : thread % threads_per_worker == 0;
    solve_worker<T> memory;
    if (!agreement.agree(!works || memory.allocate_shared(factor, alone ? 1 : tree.workers()), team)) return;
    if (alone) {
      if (works) solve_alone(factor, steps, column, memory.work.data());
      return;
    }
    const auto by_workers = [&](auto& sweep) {
      return [&](range) {
        if (works) sweep(thread / threads_per_worker, memory);
      };
    };
    run_phases(factor, steps, column, thread, team, by_workers(climb), by_workers(descend));
  });
  return agreement.reached();
}

}  // namespace orvo::pds
