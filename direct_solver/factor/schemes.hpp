// The two schemes that factor in memory, without their long lists of arguments.
#pragma once

#include "direct_solver/factor/panel_step.hpp"

namespace orvo::pds {

/// What both schemes take
template <class T, class I>
struct factor_call {
  factor_job<T, I> job;  // the schemes clear its flags
  factor_values<T, I> values;
  work_slices<T> work;
  int64_t total_work = 0;
  bool print_percent = false;
};

struct factor_result {
  int64_t status = 0;
  pivot_counts counts;
};

enum class schur_use { none = 0, complement_only = 1, complement_and_factor = 2 };

template <class T, class I>
struct queue_options {
  int64_t threads = 1;
  const I* super_order = nullptr;  // read with more than one thread
  schur_use schur_mode = schur_use::none;
  schur_block<T> schur;
  T* diag_out = nullptr;  // both or neither
  T* factor_diag_out = nullptr;
};

/// Every thread takes the next panel of one queue.
template <class T, class I>
factor_result factor_by_queue(const factor_call<T, I>& call, const queue_options<T, I>& options);

template <class I>
struct tree_options {
  const I* subtree_bounds = nullptr;  // the tree table
  int64_t num_subtrees = 1;
  const I* super_parent = nullptr;
  I* ready_queue = nullptr;  // work space
};

/// Two groups of threads take the halves of the tree, then all take its top. The team is the thread budget.
template <class T, class I>
factor_result factor_by_tree(const factor_call<T, I>& call, const tree_options<I>& options);

}  // namespace orvo::pds
