// One level of the tree, up or down, for a team whose threads have columns of their own.
#pragma once

#include "cluster_solver/solve/context.hpp"

namespace orvo::cluster {

/// A thread's part in a level. One column is a team of one.
template <class T>
struct level_worker {
  int64_t thread = 0, team = 1;
  pds::rhs_block<T> all;   // the team's columns, which thread 0 sends and receives
  pds::rhs_block<T> mine;  // this thread's
  T* work = nullptr;       // of work_lengths::of_thread values
};

/// All threads of the team, on all ranks of the node, call these together.
template <class T, class I>
void forward_level(const solve_context<T, I>& context, int64_t level, const level_worker<T>& worker);
template <class T, class I>
void backward_level(const solve_context<T, I>& context, int64_t level, const level_worker<T>& worker);

}  // namespace orvo::cluster
