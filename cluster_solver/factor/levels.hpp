// The factorization on all ranks, from the leaves of the tree to its root. Both drivers prepare one record and run it.
#pragma once

#include "cluster_solver/factor/level_plan.hpp"
#include "core/cluster/communicator.hpp"
#include "direct_solver/factor/schemes.hpp"

namespace orvo::cluster {

/// For each supernode, those that it updates, as for_each_target finds them
template <class I>
struct target_lists {
  const int64_t* start = nullptr;  // supernodes + 1, from 1
  const I* row = nullptr;          // ascending: a row that is a column of the target
  const I* len = nullptr;
};

/// All that one rank works with; it owns nothing.
template <class T, class I>
struct rank_call {
  communicator comm;
  rank_map<I> map;                       // sound
  const int64_t* level_comms = nullptr;  // as split_levels makes them

  rank_factor<T, I> factor;
  pds::factor_form form;
  real_of<T> threshold = 0;
  pds::matrix_entries<T, I> entries = {};  // none: the factor holds the values already
  target_lists<I> targets;

  int64_t threads = 1;
  const I* quartered_tree = nullptr;  // the tree table, if the team may work in quarters
  pds::work_slices<T> work;
  I* super_done = nullptr;
  I* queue_space = nullptr;                    // two entries a supernode
  T *l_buffer = nullptr, *u_buffer = nullptr;  // of buffer_length

  bool print_percent = false;
};

/// All ranks call it together, and get the same status: 0, the factor's own (block) column where Cholesky failed, or
/// status_failed. A pivot that can't be used counts as a perturbed one, which tells it from a stop.
///
/// If `sum_counts` is set, rank 0 gets the counts of all ranks and the others 0; else each gets its own. Of an L D L^T,
/// rank 0 gets all pivots.
template <class T, class I>
pds::factor_result factor_by_levels(const rank_call<T, I>& call, bool sum_counts);

/// The status of factor_by_levels with the caller's (block) row in place of a column. Only rank 0 needs the order.
template <class I>
int64_t in_callers_rows(const communicator& comm, int64_t status, const I* col_global_index) {
  if (status <= 0) return status;
  if (comm.rank() == 0) status = col_global_index[status - 1];
  comm.bcast(&status, 1);
  return status;
}

}  // namespace orvo::cluster
