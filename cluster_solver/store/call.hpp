// The factorization after an analysis on rank 0: its arguments, and the steps that bring them to the other ranks.
#pragma once

#include "cluster_solver/factor/levels.hpp"
#include "core/cluster/rank_store.hpp"
#include "core/serv/work_buffer.hpp"

namespace orvo::cluster {

/// Of what the single machine has too, the arrays are rank 0's. On the other ranks the steps below make them those of
/// the store.
template <class T, class I>
struct store_call : pds::factor_call<T, I> {
  rank_store<T, I>* store = nullptr;  // rank 0 needs none
  bool scaled = false;                // alike on all ranks, as are these two
  bool variable_blocks = false;
  int64_t leaves = 1;
  const I* tree = nullptr;
  target_lists<I> targets;
  const I* a_row_start = nullptr;
  int64_t factor_index = 1;  // from 1

  // Read on rank 0 only
  value_counts room;  // in its `values`
  int64_t stored_values = 0, sources = 0;

  // Noted by the driver
  bool sum_counts = false, single_pivots = false;
};

// All ranks call these together. Those that allocate agree first, and are false on all ranks if one has failed.

/// Rank 0's sizes, as this rank's store would note them
template <class T, class I>
store_shape shape_for(const communicator& comm, const store_call<T, I>& call);

/// Empties the stores of the other ranks, and fills them with copies of the arrays that every rank needs whole.
template <class T, class I>
bool send_replicas(const communicator& comm, const store_shape& shape, store_call<T, I>& call);

/// Then gives each of them the lists of entries and of rows for its own pieces.
template <class T, class I>
bool send_shares(const communicator& comm, const rank_map<I>& map, store_call<T, I>& call);

/// The matrix's values and scale factors, which may change from call to call
template <class T, class I>
void send_values(const communicator& comm, const store_shape& shape, store_call<T, I>& call);

/// Not together: on a rank other than 0, points the call at what the store holds by now.
template <class T, class I>
void take_from_store(store_call<T, I>& call);

}  // namespace orvo::cluster
