// The factorization after an analysis on rank 0, on its way through the layer's border: from the front's store_call to
// the arguments of the exported driver and back. What the single machine has too goes through
// direct_solver/factor/arguments.hpp.
#pragma once

#include "cluster_solver/store/call.hpp"
#include "direct_solver/factor/arguments.hpp"
#include "orvo/cpds_factor.h"

namespace orvo::cluster {

ORVO_PDS_ARGUMENT_RECORD(ranks_arguments, ORVO_PDS_RANKS_ARGUMENTS)

/// Calls one of the two routines, by the storage. Negative pivot counts.
template <class T, class I, class Fixed, class Variable>
pds::factor_result call_on_ranks(Fixed* fixed, Variable* variable, const store_call<T, I>& call, int32_t comm_number) {
  const pds::factor_structure<I>& f = call.job.structure;
  const int64_t unit = call.variable_blocks ? 1 : f.block_size * f.block_size;
  const int64_t l_size = call.room.l / unit, u_size = call.room.u / (f.block_size * f.block_size);
  const I num_leaves = static_cast<I>(call.leaves), factor_index = static_cast<I>(call.factor_index);
  pds::passed_scalars<I> scalars(call);
  scalars.scaling_on = call.scaled ? 1 : 0;

  auto a = pds::arguments_of<ranks_arguments<T, I>>(call, scalars);
  a.a_row_start = call.a_row_start;
  a.l_size = &l_size;
  a.u_size = &u_size;
  a.tree = call.tree;
  a.num_leaves = &num_leaves;
  a.update_count = &call.sources;
  a.target_start = call.targets.start;
  a.target_row = call.targets.row;
  a.target_len = call.targets.len;
  a.factor_index = &factor_index;
  a.comm_number = &comm_number;
  if (call.variable_blocks)
    a.call(variable, call.store, f.col_value_start, f.row_offset, call.job.entries.input_block_offset,
           f.col_scalar_start, &call.stored_values);
  else
    a.call(fixed, call.store);
  return scalars.result();
}

/// `a_value_count` is null unless the blocks are variable. Rank 0 alone has arrays, and reads the sizes.
template <class T, class I>
store_call<T, I> store_call_from(void* store, const ranks_arguments<T, I>& a, const pds::vbsr_arrays& blocks,
                                 const int64_t* a_value_count, bool is_root) {
  store_call<T, I> call;
  static_cast<pds::factor_call<T, I>&>(call) = pds::call_from<T, I>(a, blocks);
  call.store = static_cast<rank_store<T, I>*>(store);
  call.scaled = *a.factor_kind == 2 && *a.scaling_on > 0;
  call.variable_blocks = a_value_count != nullptr;
  call.sum_counts = *a.factor_kind == 2;
  call.single_pivots = *a.kernel_param2 != 0;
  call.leaves = *a.num_leaves;
  call.tree = a.tree;
  call.targets = {a.target_start, a.target_row, a.target_len};
  call.a_row_start = a.a_row_start;
  call.factor_index = *a.factor_index;
  if (!is_root) return call;

  const int64_t area = int64_t{*a.block_size} * *a.block_size;
  call.room = {call.variable_blocks ? *a.l_size : *a.l_size * area, *a.unsymmetric != 0 ? *a.u_size * area : 0};
  call.stored_values = call.variable_blocks ? *a_value_count : (a.a_row_start[*a.n] - 1) * area;
  call.sources = *a.update_count;
  call.job.entries.blocks_by_rows = a.super_done[0] != 0;
  return call;
}

}  // namespace orvo::cluster
