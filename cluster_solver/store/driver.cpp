// The factorization after an analysis on rank 0.
//
//   map        rank 0 deals the supernodes out, and broadcasts the two tables
//   stores     unless all other ranks have one that fits: replicas, then shares
//   storage    the others' pieces of the factor, work space, and every rank's buffers
//   values     the matrix and its scale factors, to all
//   levels     the factorization; each supernode is loaded when it is first touched
//
// Every group of allocations ends in an agreement, and the ranks leave only there.
#include "cluster_solver/store/arguments.hpp"
#include "services/budget.hpp"

namespace orvo::cluster {
namespace {

// Every rank builds one driver for one factorization and calls run() once. The steps rewrite call_
// as they go: it starts as the arguments, and on ranks other than 0 its pointers are turned to the
// store and to the work buffers held here. Rank 0 keeps working in its caller's arrays. map_ and
// the record from on_this_rank() only point at memory that the buffers or the store own, so the
// driver must outlive the factorization.
template <class T, class I>
class store_driver {
 public:
  // call_ is a copy, so the steps can redirect its pointers without touching the caller's record.
  store_driver(const communicator& comm, const store_call<T, I>& call)
      : comm_(comm), call_(call), threads_(team_for_quarters(thread_budget(), call.job.structure.n, comm.size())) {}

  /// The status is status_no_memory also for a map or a storage that can't be used.
  pds::factor_result run() {
    // Nothing has been allocated for the levels yet, so each of these early exits may simply
    // return. All ranks take the same one.
    if (!make_map()) return {status_no_memory, {}};
    const store_shape shape = shape_for(comm_, call_);
    // fill_stores() has already agreed on its result, while provide_storage() knows only this
    // rank's and needs the agreement here.
    if (!fill_stores(shape) || comm_.agree(!provide_storage())) return {status_no_memory, {}};
    // Sent in every call, also when the stores were kept, because the values may have changed
    // under the same structure.
    send_values(comm_, shape, call_);

    // These communicators live only from split_levels to free_levels, so no return may come
    // between the two.
    int64_t level_comms[rank_pieces::most_levels];
    split_levels(comm_, map_.tree_ranks, map_.leaves, level_comms);
    pds::factor_result result = factor_by_levels(on_this_rank(level_comms), call_.sum_counts);
    free_levels(level_comms, map_.levels());
    result.status = in_callers_rows(comm_, result.status, call_.job.structure.col_global_index);
    return result;
  }

 private:
  bool is_root() const { return comm_.rank() == 0; }

  // Rank 0 computes both tables and the others receive them, so that all ranks work from one map.
  // For 4 ranks and 3 levels the bounds have 2 * 4 * 3 = 24 entries.
  bool make_map() {
    const int64_t leaves = call_.leaves, ranks = comm_.size();
    // This may return without an agreement, since the number of leaves is alike on all ranks.
    if (!is_leaf_count(leaves)) return false;
    const int64_t levels = pds::level_count(leaves);
    panel_bounds_ = work_buffer<I>(2 * ranks * levels);
    tree_ranks_ = work_buffer<I>(4 * leaves);
    // The broadcasts below write into both tables, so no rank may start them before all have room.
    if (comm_.agree(!panel_bounds_ || !tree_ranks_)) return false;

    // Only rank 0 has read this flag from its arguments. It travels as an integer and is set on
    // all ranks below.
    int32_t blocks_by_rows = call_.job.entries.blocks_by_rows ? 1 : 0;
    if (is_root()) {
      const pds::factor_structure<I>& f = call_.job.structure;
      pds::orvo_pds_new_pdist_calc(call_.tree, leaves, ranks, f.super_first_col, f.l_col_start, panel_bounds_.data(),
                                   tree_ranks_.data());
      // Rank 0's thread count alone decides this, and the others get the changed bounds by the
      // broadcast.
      if (threads_ >= quarters) pds::orvo_pds_pdist_update(ranks, levels, panel_bounds_.data());
    }
    comm_.bcast(&blocks_by_rows, 1);
    comm_.bcast(panel_bounds_.data(), 2 * ranks * levels);
    comm_.bcast(tree_ranks_.data(), 4 * leaves);
    call_.job.entries.blocks_by_rows = blocks_by_rows != 0;
    map_ = {ranks, leaves, panel_bounds_.data(), tree_ranks_.data()};
    return !comm_.agree(!is_sound(map_, comm_.rank(), call_.job.structure.num_supernodes));
  }

  /// A store that could be filled only in part is left empty.
  bool fill_stores(const store_shape& shape) {
    // Null on rank 0, which therefore never reports a missing store.
    rank_store<T, I>* const store = is_root() ? nullptr : call_.store;
    // super_rows_start is tested first, because an empty store may have no share_info to read. The
    // shape includes the rank itself, as shape_for() sets it.
    const bool missing = store && !(store->super_rows_start && store->share_info->shape == shape);
    // If one rank lacks its store, all are filled again, since the sending steps need every rank.
    // The shares come second: they are cut out by means of the replicated starts.
    if (comm_.agree(missing) && !(send_replicas(comm_, shape, call_) && send_shares(comm_, map_, call_))) {
      if (store) release_store(*store);
      return false;
    }
    if (!store) return true;
    // Needed for a new store too: send_replicas() took the pointers before send_shares() had made
    // the arrays of the shares.
    take_from_store(call_);
    store->share_info->single_pivots = call_.single_pivots ? 1 : 0;
    // The tables change owner but not their place, so map_ stays valid. Those of an earlier call
    // are freed.
    orvo_serv_free(std::exchange(store->panel_bounds, panel_bounds_.release()));
    orvo_serv_free(std::exchange(store->tree_ranks, tree_ranks_.release()));
    return true;
  }

  // Works on this rank alone and doesn't communicate, so it may return at any point.
  bool provide_storage() {
    const bool has_u = call_.job.form.has_u();
    pieces_ = rank_pieces::of(call_.job.structure, has_u, map_.panel_bounds, map_.levels(), comm_.rank());
    const value_counts longest = buffer_length(map_, comm_.rank(), call_.job.structure, has_u);
    l_buffer_ = work_buffer<T>(longest.l);
    u_buffer_ = work_buffer<T>(longest.u);
    queue_space_ = work_buffer<I>(2 * call_.job.structure.num_supernodes);
    if (!l_buffer_ || !u_buffer_ || !queue_space_) return false;
    return is_root() ? check_room() : provide_factor() && provide_work();
  }

  /// Rank 0's pieces stand at the start of its caller's arrays, and what is left of these is cleared.
  bool check_room() const {
    // With 800 values used and room for 1000, those from 800 to 999 are cleared. Without U its
    // room isn't touched.
    const value_counts used = pieces_.size(), room = call_.room;
    if (used.l > room.l || used.u > room.u) return false;
    std::fill(call_.values.l_values + used.l, call_.values.l_values + room.l, T(0));
    if (call_.job.form.has_u()) std::fill(call_.values.u_values + used.u, call_.values.u_values + room.u, T(0));
    return true;
  }

  // The store keeps one factor for each index. Indices count from 1, so index 3 uses entry 2 of
  // the tables.
  bool provide_factor() {
    rank_store<T, I>& store = *call_.store;
    if (call_.factor_index < 1) return false;
    // Raised before anything is allocated, so that the count covers this index even if only L can
    // be provided.
    store.share_info->factors = std::max(store.share_info->factors, call_.factor_index);
    const auto provide = [&](T** table, int64_t count, T*& values) {
      T*& kept = table[call_.factor_index - 1];
      // Storage left by an earlier call with the same index is used again, and its values are
      // overwritten.
      if (!kept) renew(kept, count);
      values = kept;
      return kept != nullptr;
    };
    return provide(store.l_factors, pieces_.size().l, call_.values.l_values) &&
           (!call_.job.form.has_u() || provide(store.u_factors, pieces_.size().u, call_.values.u_values));
  }

  // Rank 0 skips this and uses the work arrays it was called with.
  bool provide_work() {
    rank_store<T, I>& store = *call_.store;
    const int64_t scalars = threads_ * call_.work.scalars;
    // The scalar work space stays in the store and only grows: after a call that needed 4000
    // scalars, one that needs 3000 keeps the 4000.
    if (!store.thread_work || store.share_info->work_scalars < scalars) {
      if (!renew(store.thread_work, scalars)) return false;
      store.share_info->work_scalars = scalars;
    }
    // Both have n entries for each thread, so that the threads needn't share them.
    row_maps_ = work_buffer<int64_t>(threads_ * call_.job.structure.n);
    rel_rows_ = work_buffer<int64_t>(threads_ * call_.job.structure.n);
    super_done_ = work_buffer<I>(call_.job.structure.num_supernodes);
    call_.work.row_map = row_maps_.data();
    call_.work.rel_rows = rel_rows_.data();
    call_.work.values = store.thread_work;
    call_.job.super_done = super_done_.data();
    return row_maps_ && rel_rows_ && super_done_;
  }

  // Away from rank 0 the row lists are a share: first those of the rank's leaves, then those of
  // the separators. The origins translate positions in the whole array into positions in it. Rank
  // 0 has the whole array and leaves them at their defaults.
  rank_call<T, I> on_this_rank(const int64_t* level_comms) const {
    row_origins rows;
    if (!is_root()) {
      const orvo_pds_share_info& info = *call_.store->share_info;
      rows = row_origins::of(call_.job.structure, call_.tree, call_.leaves, info.leaf_row_start, info.leaf_row_count);
    }
    return {.comm = comm_,
            .map = map_,
            .level_comms = level_comms,
            .factor = {pieces_, call_.job.structure, call_.values, rows},
            .form = call_.job.form,
            .threshold = call_.job.threshold,
            .entries = call_.job.entries,
            .targets = call_.targets,
            .threads = threads_,
            .quartered_tree = call_.tree,
            .work = call_.work,
            .super_done = call_.job.super_done,
            .queue_space = queue_space_.data(),
            .l_buffer = l_buffer_.data(),
            .u_buffer = u_buffer_.data(),
            .print_percent = call_.print_percent};
  }

  const communicator comm_;
  store_call<T, I> call_;
  const int64_t threads_;
  rank_map<I> map_;
  rank_pieces pieces_;
  work_buffer<I> panel_bounds_, tree_ranks_;  // a store takes them over
  work_buffer<T> l_buffer_, u_buffer_;
  work_buffer<I> queue_space_;
  work_buffer<int64_t> row_maps_, rel_rows_;  // these three on the ranks other than 0
  work_buffer<I> super_done_;
};

// The common body of all exported routines. The counts are written even after an early failure,
// when they are zero, and any negative status reaches the caller as pds::status_no_memory.
template <class T, class I>
void factor(void* store, const ranks_arguments<T, I>& a, const pds::vbsr_arrays& blocks, const int64_t* a_value_count) {
  const communicator comm = communicator::from_number(*a.comm_number);
  const store_call<T, I> call = store_call_from(store, a, blocks, a_value_count, comm.rank() == 0);
  const pds::factor_result result = store_driver<T, I>(comm, call).run();
  *a.error_out = static_cast<I>(result.status < 0 ? pds::status_no_memory : result.status);
  // With any status: a singular matrix has perturbed pivots, and lack of memory has none.
  *a.fct_count1_out = static_cast<I>(result.counts.perturbed);
  *a.fct_count3_out = static_cast<I>(result.counts.positive);
  *a.fct_count2_out = static_cast<I>(result.counts.negative);
}

}  // namespace
}  // namespace orvo::cluster

using namespace orvo::cluster;

// Turns the list of typed parameters into the bare names that fill the argument record, in the
// same order.
#define NAME(type, name) name,
// Each use defines two routines. The plain one passes a null a_value_count, and that is what makes
// store_call_from() choose blocks of fixed size.
#define EXPORT_STORAGES(name, kind, T, R, I)                                                               \
  extern "C" void name##_##kind(ORVO_PDS_RANKS_PARAMETERS(T, R, I)) {                                      \
    factor(store, ranks_arguments<T, I>{ORVO_PDS_RANKS_ARGUMENTS(NAME, T, R, I)}, {}, nullptr);            \
  }                                                                                                        \
  extern "C" void name##_vbsr_##kind(ORVO_PDS_RANKS_PARAMETERS(T, R, I), ORVO_PDS_RANKS_VBSR_PARAMETERS) { \
    factor(store, ranks_arguments<T, I>{ORVO_PDS_RANKS_ARGUMENTS(NAME, T, R, I)},                          \
           {col_value_start, row_offset, input_block_offset, col_scalar_start}, a_value_count);            \
  }
// R remains the real type in the complex routines, where only T becomes C.
#define EXPORT(copy, R, C, I)                                    \
  EXPORT_STORAGES(orvo_pds_##copy##blkl_czovuvod, real, R, R, I) \
  EXPORT_STORAGES(orvo_pds_##copy##blkl_czovuvod, cmplx, C, R, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)
