/*
 * Gives the arrays of a rank's record their memory and takes it back. A step first stores the
 * lengths in the record, then names a phase; the phase picks the arrays, and each goes through
 * `renew`, which frees the old one before it allocates. The first failure ends the phase, leaving
 * that array null and the later ones as they were.
 */
#include "core/cluster/structure.hpp"

#include <algorithm>

#include "core/cluster/communicator.hpp"

namespace orvo::cluster {
namespace {

// Each pointer becomes null as it is freed, so a second release finds nothing to free twice.
template <class... Arrays>
void release(Arrays*&... arrays) {
  (orvo_serv_free(std::exchange(arrays, nullptr)), ...);
}

/// Fresh pages cost more than loading the values does, so storage of the right size is kept.
bool renew_if_resized(void*& values, int64_t& room, int64_t count, int64_t value_bytes) {
  // Sizes compare in bytes: 100 values of 8 bytes keep the room of 200 values of 4.
  if (values && room == count * value_bytes) return true;
  // If `renew` then fails, this size is stale but harmless, since the test above wants a non-null
  // pointer too.
  room = count * value_bytes;
  return renew(values, count, value_bytes);
}

template <class I>
bool allocate(structure<I>& s, allocation phase, int64_t value_bytes) {
  switch (phase) {
    // With n = 9, index_buf gets 10 entries for 4 local neighbours, and 24 for 24.
    case allocation::adjacency:
      return renew(s.offd_col_local, s.offd_len_local) &&
             renew(s.index_buf, std::max<int64_t>(int64_t{s.n} + 1, s.offd_len_local));
    case allocation::row_lists: return renew(s.lindx, s.lindx_size);
    case allocation::update_lists:
      return renew(s.upd_out_col, s.upd_out_size) && renew(s.upd_out_len, s.upd_out_size) &&
             renew(s.upd_in_src, s.upd_in_size) && renew(s.upd_in_len, s.upd_in_size);
    case allocation::factor:
      return renew_if_resized(s.l_values, s.l_bytes, s.l_size, value_bytes) &&
             renew_if_resized(s.u_values, s.u_bytes, s.u_size, value_bytes);
    // Without full_rows panel_ubuf still gets one value, as null would count as failure.
    case allocation::panel_buffers:
      return renew(s.panel_lbuf, s.panel_buf_len, value_bytes) &&
             renew(s.panel_ubuf, s.full_rows ? s.panel_buf_len : 1, value_bytes);
  }
  // A phase outside the enumeration ends here and is reported as status_no_memory.
  return false;
}

}  // namespace

template <class I>
int32_t orvo_cpds_f_alloc_data(structure<I>& s, allocation phase, int64_t value_bytes) {
  return allocate(s, phase, value_bytes) ? 0 : status_no_memory;
}

template <class I>
void release_arrays(structure<I>& s) {
  // Must precede the release of level_comms, which holds the handles. If entry 0 is comm itself,
  // it is left open.
  if (s.level_comms && s.level_comms[0] != s.comm) free_levels(s.level_comms, s.num_levels);
  release(s.level_comms, s.ia, s.ja, s.a);
  release(s.offd_ptr_local, s.offd_ptr, s.full_ptr, s.offd_col_local, s.vtxdist);
  release(s.perm_offd_ptr, s.perm_offd_col, s.perm_ptr, s.perm_col);
  release(s.domain_bounds, s.panel_bounds, s.tree_rank_ranges, s.perm, s.iperm, s.parent, s.colcnt);
  release(s.xsuper, s.snode, s.xlnz, s.xunz, s.xlindx, s.lindx, s.nmod);
  release(s.upd_out_ptr, s.upd_out_col, s.upd_out_len, s.upd_in_ptr, s.upd_in_src, s.upd_in_len);
  release(s.l_map_dst, s.u_map_dst, s.l_map_src, s.u_map_src, s.l_map_ptr, s.u_map_ptr);
  release(s.t_colptr, s.t_row, s.ranges, s.srccount);
  release(s.l_values, s.u_values, s.owner, s.l_level_offsets, s.u_level_offsets, s.pivots2, s.pivots, s.snode_done);
  release(s.counters, s.count_buf, s.index_buf, s.symb_work, s.t_values, s.recv_values, s.full_values, s.g_values);
  release(s.local_aux_a, s.local_aux_b, s.work, s.index_map, s.rel_index, s.panel_lbuf, s.panel_ubuf);
}

template int32_t orvo_cpds_f_alloc_data(structure<int32_t>&, allocation, int64_t);
template int32_t orvo_cpds_f_alloc_data(structure<int64_t>&, allocation, int64_t);
template void release_arrays(structure<int32_t>&);
template void release_arrays(structure<int64_t>&);

}  // namespace orvo::cluster
