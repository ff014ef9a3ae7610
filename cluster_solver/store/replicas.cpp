// The arrays that every rank needs whole: rank 0 broadcasts them, and the others keep them in their stores.
#include "cluster_solver/store/call.hpp"

namespace orvo::cluster {
namespace {

/// When an array of the store is filled
enum class arrives { once, every_call, by_factoring };

/// The table of these arrays: visit(the store's, the call's, elements, when) for each that the shape has. `store` may
/// be a stand-in where only the call's arrays are wanted.
template <class T, class I, class Visit>
void for_each_replica(const store_shape& shape, rank_store<T, I>& store, store_call<T, I>& call, Visit&& visit) {
  // References, so that a visitor can redirect the call's own pointers, as take_from_store() does.
  pds::factor_structure<I>& f = call.job.structure;
  pds::matrix_entries<T, I>& entries = call.job.entries;
  const int64_t columns = shape.n, supernodes = shape.num_supernodes;
  constexpr arrives once = arrives::once;

  // The broadcasts are matched by their order alone, so all ranks must visit the same arrays in
  // the same order. That holds because the conditions below read nothing but the shape, whose
  // fields agree on all ranks except for the rank itself.
  visit(store.tree, call.tree, 4 * shape.leaves, once);
  // Arrays of starts have one entry more than there are items, and the last one tells where the
  // final list ends.
  visit(store.super_first_col, f.super_first_col, supernodes + 1, once);
  visit(store.col_super, f.col_super, columns, once);
  visit(store.super_rows_start, f.super_rows_start, supernodes + 1, once);
  visit(store.l_col_start, f.l_col_start, columns + 1, once);
  visit(store.super_has_updates, f.super_has_updates, supernodes, once);
  visit(store.update_start, f.update_start, supernodes + 1, once);
  visit(store.update_super, f.update_super, shape.sources, once);
  visit(store.update_len, f.update_len, shape.sources, once);
  visit(store.target_start, call.targets.start, supernodes + 1, once);
  visit(store.target_row, call.targets.row, shape.targets, once);
  visit(store.target_len, call.targets.len, shape.targets, once);
  visit(store.a_row_start, call.a_row_start, columns + 1, once);
  visit(store.entry_col_start, entries.entry_col_start, columns + 1, once);
  // send_replicas() makes room for these but leaves them unfilled until send_values().
  visit(store.a_values, entries.a_values, shape.stored_values, arrives::every_call);
  // Allocated with the rest but never broadcast: each rank's own factorization writes it.
  if (shape.has_pivots)
    visit(store.col_factor_data, call.values.col_factor_data, shape.scalar_rows, arrives::by_factoring);
  if (shape.has_u) {
    visit(store.u_col_start, f.u_col_start, columns + 1, once);
    visit(store.u_entry_col_start, entries.u_entry_col_start, columns + 1, once);
    visit(store.col_fct_data, call.values.col_fct_data, shape.scalar_rows, arrives::by_factoring);
  }
  if (shape.scaled) {
    visit(store.col_global_index, f.col_global_index, columns, once);
    visit(store.entry_scale_col, entries.entry_scale_col, shape.stored_blocks, once);
    // Twice as long with U: for 1000 columns, 2000 factors instead of 1000.
    visit(store.scale, entries.scale, shape.has_u ? 2 * columns : columns, arrives::every_call);
  }
  if (shape.variable_blocks) {
    visit(store.vbsr->col_value_start, f.col_value_start, columns + 1, once);
    visit(store.vbsr->col_scalar_start, f.col_scalar_start, columns + 1, once);
    if (!shape.has_u && shape.block_size > 1)
      visit(store.vbsr->input_block_offset, entries.input_block_offset, shape.stored_blocks, once);
  }
}

/// Of those that arrive at this time. Rank 0 doesn't touch its store.
template <class T, class I>
void broadcast(const communicator& comm, const store_shape& shape, store_call<T, I>& call, arrives now) {
  orvo_pds_vbsr_record no_blocks = {};
  rank_store<T, I> stand_in = {};
  stand_in.vbsr = &no_blocks;
  const bool sends = comm.rank() == 0;
  for_each_replica(shape, sends ? stand_in : *call.store, call,
                   [&]<class E>(E* kept, const auto* given, int64_t count, arrives when) {
                     // The cast is only there because a broadcast takes one pointer for both
                     // directions. On rank 0, the sender, the array is just read.
                     if (when == now) comm.bcast(sends ? const_cast<E*>(given) : kept, count);
                   });
}

// Cleared after allocation, so that its pointers are null and its counts, such as share_info's
// factors and work_scalars, start from 0.
template <class Record>
bool make_record(Record*& record) {
  if (!renew(record, 1)) return false;
  *record = {};
  return true;
}

template <class T, class I>
bool make_replicas(const store_shape& shape, store_call<T, I>& call) {
  rank_store<T, I>& store = *call.store;
  // What the store held may belong to another shape, so nothing of it is kept.
  release_store(store);
  if (!make_record(store.share_info) || (shape.variable_blocks && !make_record(store.vbsr))) return false;
  store.share_info->shape = shape;
  // After the first failure nothing more is allocated, and the arrays made so far stay in the
  // store until the driver releases it.
  bool made = true;
  for_each_replica(shape, store, call,
                   [&](auto*& kept, const auto*, int64_t count, arrives) { made = made && renew(kept, count); });
  return made;
}

}  // namespace

// Rank 0 alone knows the sizes, so the others pass through with an empty record until the
// broadcast.
template <class T, class I>
store_shape shape_for(const communicator& comm, const store_call<T, I>& call) {
  const pds::factor_structure<I>& f = call.job.structure;
  store_shape shape = {};
  if (comm.rank() == 0) {
    // Starts count from 1, so the last one is one more than the number of entries: 501 in
    // a_row_start[n] means 500 stored blocks.
    shape = {.ranks = comm.size(),
             .rank = 0,
             .leaves = call.leaves,
             .n = f.n,
             .scalar_rows = pds::first_scalar_of(f, f.n + 1),
             .num_supernodes = f.num_supernodes,
             .block_size = f.block_size,
             .stored_blocks = call.a_row_start[f.n] - 1,
             .stored_values = call.stored_values,
             .sources = call.sources,
             .targets = call.targets.start[f.num_supernodes] - 1,
             .has_u = call.job.form.has_u(),
             .has_pivots = call.job.form.shape != pds::factor_shape::cholesky,
             .scaled = call.scaled,
             .variable_blocks = call.variable_blocks};
  }
  comm.bcast_record(shape);
  // Set after the broadcast, which would otherwise leave 0 on every rank. The driver compares the
  // whole shape with the one in the store.
  shape.rank = comm.rank();
  return shape;
}

template <class T, class I>
bool send_replicas(const communicator& comm, const store_shape& shape, store_call<T, I>& call) {
  // Rank 0 allocates nothing but takes part in the agreement, and must not start broadcasting to a
  // rank without room.
  if (comm.agree(comm.rank() != 0 && !make_replicas(shape, call))) return false;
  broadcast(comm, shape, call, arrives::once);
  comm.bcast(&call.job.threshold, 1);
  // send_shares() reads the tree and the starts through the call, so these must point at the
  // copies by then.
  if (comm.rank() != 0) take_from_store(call);
  return true;
}

// Needs stores made for this same shape, because the lengths come from it and not from the store.
template <class T, class I>
void send_values(const communicator& comm, const store_shape& shape, store_call<T, I>& call) {
  broadcast(comm, shape, call, arrives::every_call);
}

template <class T, class I>
void take_from_store(store_call<T, I>& call) {
  rank_store<T, I>& store = *call.store;
  // The shape is the one noted in the store, so exactly the arrays that were made for it are
  // taken.
  for_each_replica(store.share_info->shape, store, call,
                   [](auto* kept, auto*& used, int64_t, arrives) { used = kept; });
  // The arrays of the shares have a length of their own on each rank and aren't in the table, so
  // they are taken one by one.
  call.job.structure.super_rows = store.super_rows;
  // Only a store for variable blocks has the vbsr record, so it mustn't be read otherwise.
  call.job.structure.row_offset = call.variable_blocks ? store.vbsr->row_offset : nullptr;
  call.job.entries.entry_target = store.entry_target;
  call.job.entries.u_entry_target = store.u_entry_target;
  call.job.entries.entry_value_pos = store.entry_value_pos;
  call.job.entries.entry_scale_row = store.entry_scale_row;
  // The table passes over these two when the shape has no pivots or no U. They are set in any
  // case, so that the call doesn't keep the pointers from its arguments.
  call.values.col_factor_data = store.col_factor_data;
  call.values.col_fct_data = store.col_fct_data;
}

// The templates are defined in this source file, so the driver can link only to the types
// instantiated here.
#define INSTANTIATE(T, I)                                                                  \
  template store_shape shape_for(const communicator&, const store_call<T, I>&);            \
  template bool send_replicas(const communicator&, const store_shape&, store_call<T, I>&); \
  template void send_values(const communicator&, const store_shape&, store_call<T, I>&);   \
  template void take_from_store(store_call<T, I>&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::cluster
