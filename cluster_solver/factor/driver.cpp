// The factorization after the distributed analysis: every rank finds all tables, and its values, in its record.
#include "cluster_solver/factor/levels.hpp"
#include "cluster_solver/steps.hpp"
#include "core/direct_solver/ready_queue.hpp"
#include "core/direct_solver/records.hpp"
#include "orvo/cpds_factor.h"
#include "services/budget.hpp"

namespace orvo::cluster {
namespace {

template <class I>
bool is_definite(const structure<I>& s) {
  return s.mtype == pds::real_definite || s.mtype == pds::complex_definite;
}

// The second switch is 0 for definite matrices and 2 for others; the last is -1 for the two
// complex Hermitian types and 1 otherwise.
template <class I>
pds::factor_form form_of(const structure<I>& s) {
  const bool hermitian = s.mtype == pds::complex_definite || s.mtype == pds::complex_hermitian;
  return pds::factor_form::from_switches(s.full_rows, is_definite(s) ? 0 : 2, s.pivot_kind, hermitian ? -1 : 1);
}

// The slices borrow the record's arrays, so they are valid only as long as those stay allocated.
template <class T, class I>
pds::work_slices<T> work_of(const structure<I>& s) {
  return {s.index_map, s.rel_index, s.n, static_cast<T*>(s.work), s.work_len};
}

/// Empty pairs stay as they are.
template <class I>
void count_from_one(I* pairs, int64_t count) {
  for (int64_t k = 0; k < count; ++k) {
    // Both ends belong to a pair: (0, 3) becomes (1, 4), while (0, -1) is empty and stays.
    if (pairs[2 * k] > pairs[2 * k + 1]) continue;
    ++pairs[2 * k];
    ++pairs[2 * k + 1];
  }
}

/// Lets go of the communicators of the call before, and makes an empty table; false without memory.
template <class I>
bool renew_level_comms(structure<I>& s) {
  // A first entry equal to the caller's own communicator was put there by on_one_process, and must
  // not be freed here.
  if (s.level_comms && s.level_comms[0] != s.comm) free_levels(s.level_comms, s.num_levels);
  if (!renew(s.level_comms, s.num_levels)) return false;
  // No entry is left undefined if the call stops before the table is filled.
  std::fill_n(s.level_comms, s.num_levels, 0);
  return true;
}

// Compares what the pieces need with the lengths in the record, for L and U separately, before a
// value is written.
template <class I>
bool has_room_for(const structure<I>& s, const rank_pieces& pieces) {
  return pieces.size().l <= s.l_size && pieces.size().u <= s.u_size;
}

template <class T, class I>
pds::factor_result on_one_process(structure<I>& s) {
  const work_buffer<I> queue(s.nsuper);
  if (!renew_level_comms(s) || !queue) return {status_no_memory, {}};
  // Stores the caller's communicator itself and no duplicate, which renew_level_comms recognises
  // on the next call.
  s.level_comms[0] = s.comm;

  const rank_factor<T, I> factor = factor_of<T>(s, 0, 1, 1);
  if (!has_room_for(s, factor)) return {status_no_memory, {}};
  const pds::factor_call<T, I> call{
      {factor.structure, form_of(s), static_cast<real_of<T>>(s.fct_aux), {}, s.snode_done},
      factor.values,
      work_of<T>(s),
      s.l_size,
      s.msglvl != 0};
  // Several domains go through the tree, with the queue passed along unfilled; a single one needs
  // its order filled in first.
  if (s.num_domains > 1)
    return pds::factor_by_tree(call, {s.domain_bounds, s.num_domains, s.local_aux_b, queue.data()});
  // The range is half open and counts from 1: 5 supernodes give {1, 6}.
  pds::fill_ready_queue({1, int64_t{s.nsuper} + 1}, s.local_aux_b, queue.data(), s.rel_index);
  pds::queue_options<T, I> options;
  options.threads = std::min<int64_t>(thread_budget(), s.n);
  // Only the pointer is kept, so queue has to outlive the factorization.
  options.super_order = queue.data();
  return pds::factor_by_queue(call, options);
}

/// False if this rank can't take part
template <class T, class I>
bool prepare_rank(structure<I>& s, const rank_map<I>& map, int64_t rank) {
  // The map is checked before factor_of relies on it, and the level counts must match because
  // level_comms has num_levels entries but is indexed by the map's levels.
  if (!renew_level_comms(s) || !is_sound(map, rank, s.nsuper) || s.num_levels != map.levels()) return false;
  const rank_factor<T, I> factor = factor_of<T>(s, rank, map.ranks, 1);
  if (!has_room_for(s, factor)) return false;
  // At least 1, so that a rank that needs no message room still asks for a nonempty buffer.
  s.panel_buf_len = std::max<int64_t>(buffer_length(map, rank, factor.structure, s.full_rows != 0).l, 1);
  return orvo_cpds_f_alloc_data(s, allocation::panel_buffers, sizeof(T)) == 0;
}

template <class T, class I>
pds::factor_result across_ranks(structure<I>& s, const communicator& comm) {
  const rank_map<I> map{comm.size(), s.num_domains, s.panel_bounds, s.tree_rank_ranges};
  const work_buffer<I> queue_space(2 * int64_t{s.nsuper});
  // All ranks leave together if one of them fails. Otherwise the others would go on to
  // split_levels and wait there for a rank that has returned.
  if (comm.agree(!prepare_rank<T>(s, map, comm.rank()) || !queue_space)) return {status_no_memory, {}};
  split_levels(comm, map.tree_ranks, map.leaves, s.level_comms);

  // Built only after prepare_rank, which allocates the two panel buffers and the table of
  // communicators that the record points to.
  const rank_call<T, I> call{.comm = comm,
                             .map = map,
                             .level_comms = s.level_comms,
                             .factor = factor_of<T>(s, comm.rank(), comm.size(), 1),
                             .form = form_of(s),
                             .threshold = static_cast<real_of<T>>(s.fct_aux),
                             .targets = {s.upd_out_ptr, s.upd_out_col, s.upd_out_len},
                             .threads = std::min<int64_t>(thread_budget(), s.n),
                             .work = work_of<T>(s),
                             .super_done = s.snode_done,
                             .queue_space = queue_space.data(),
                             .l_buffer = static_cast<T*>(s.panel_lbuf),
                             .u_buffer = static_cast<T*>(s.panel_ubuf),
                             .print_percent = s.msglvl != 0};
  // For definite matrices the counts aren't summed, and each rank keeps its own.
  pds::factor_result result = factor_by_levels(call, !is_definite(s));
  // Every rank has to make this call, since a positive status is broadcast from rank 0, the only
  // one that reads the order.
  result.status = in_callers_rows(comm, result.status, s.local_aux_a);
  return result;
}

template <class T, class I>
int32_t orvo_cpds_fct_omp_driver(structure<I>& s) {
  const communicator comm(s.comm);
  // One rank with larger blocks stops all of them, before any table is changed.
  if (comm.agree(s.block_size > 1)) return status_no_memory;
  // The tables are shifted in place and must be shifted exactly once, before either path reads
  // them as counting from 1.
  count_from_one(s.domain_bounds, 2 * int64_t{s.num_domains});
  // The table has a row of num_levels pairs for each rank or each domain, whichever are more: 4
  // domains on 2 ranks with 3 levels make 12 pairs.
  count_from_one(s.panel_bounds, std::max<int64_t>(s.num_domains, comm.size()) * s.num_levels);
  const pds::factor_result result = comm.size() == 1 ? on_one_process<T>(s) : across_ranks<T>(s, comm);
  s.fct_counts[0] = static_cast<I>(result.counts.perturbed);
  s.fct_counts[1] = static_cast<I>(result.counts.positive);
  s.fct_counts[2] = static_cast<I>(result.counts.negative);
  // A column beyond 32 bits is reported as INT32_MAX, so it stays positive and still reads as a
  // failure.
  return static_cast<int32_t>(std::min<int64_t>(result.status, INT32_MAX));
}

}  // namespace

#define EXPORT(infix, R, C, I) ORVO_CPDS_EXPORT_FOR_VALUES(infix, fct_omp_driver, R, C, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)

}  // namespace orvo::cluster
