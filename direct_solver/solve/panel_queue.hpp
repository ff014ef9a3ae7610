// The forward sweep of a group of threads on one column.
//
// The panels are taken in windows. The leader solves those of a window in order, and applies at once their updates to
// the rows inside it. The updates to the rows beyond go into each member's own vector, which it adds to x when the
// window that holds them opens. So no row of x has two writers.
//
//   leader    merge | solve 1, near 1   solve 2, near 2   solve 3, near 3   far 3     merge | ...
//   member    merge |                   far 1 ...........................             merge | ...
//   member    merge |                                     far 2 ...................   merge | ...
#pragma once

#include "direct_solver/solve/phases.hpp"
#include "direct_solver/sync.hpp"

namespace orvo::pds {

/// What the members of a group share. It is at rest between two calls, and may serve again.
struct panel_group {
  barrier_cell cell;
  panel_counter counter;
  word_lock merge_lock;
};

/// A thread's place in its group
struct queue_role {
  int64_t member, size;
  int64_t window;  // panels in a window
  bool takes_far_updates = true;
};

/// The window of a group at a level of the tree; one group for all panels is at level 0.   8 threads: 9, 5, 3, 3
constexpr int64_t queue_window(int64_t group_size, int64_t level) {
  return std::max<int64_t>(1, group_size / (level + 1)) + 1;
}

/// A panel's mark before the sweep. Once it is solved, the mark counts the entries of its list inside the window.
inline constexpr int unsolved_mark = -1;

/// Adds what a worker has collected for the rows of these panels to x. Its vector keeps them: once only for each row.
template <class T, class I>
void orvo_pds_copy_rhs_omp_to_rhs(const solve_factor<T, I>& factor, range panels, word_lock& lock,
                                  const solve_worker<T>& worker, T* x);

/// All members call it with the same panels, whose marks (panel s has marks[s - 1]) say unsolved. It merges the rows of
/// these panels itself; the updates to later rows stay with the workers. It doesn't end in a barrier.
template <class T, class I>
void orvo_pds_ll_fwd_queue(const solve_factor<T, I>& factor, range panels, panel_group& group, queue_role role,
                           I* marks, solve_worker<T>& worker, T* x);

}  // namespace orvo::pds
