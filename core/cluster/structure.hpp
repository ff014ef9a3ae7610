// The cluster solver's record of one matrix on one rank. The front fills it, and every step of the distributed
// analysis, the factorization and the solve reads what the steps before have left in it.
//
// Rows, the order, the elimination tree and the value maps count from 0, the supernodes' arrays from 1. A *position* is
// a place in the order of elimination. All arrays come from orvo_serv_malloc and belong to the record, unless said
// otherwise.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/cluster/mpi_table.hpp"
#include "core/direct_solver/status.hpp"
#include "core/serv/work_buffer.hpp"

template <class I>
struct orvo_cpds_solver_struct {
  // ---- the problem
  int64_t unused_0[5];
  orvo_pds_comm comm;  // a handle; -1 without MPI
  int32_t unused_1;
  I unused_2;
  I num_threads;
  I nrhs;
  I msglvl;
  I full_rows;  // 0: rows from their diagonal on, and a factor L; 1: whole rows, L and U
  I complex_values;
  I unused_3;
  I block_size;  // 1
  I pivot_kind;  // 0: Bunch-Kaufman, 1: single pivots
  I solve_part;  // 0 all, 1 forward, 2 diagonal, 3 backward
  I transpose_mode;
  int64_t* level_comms;  // num_levels handles, 0 for none; on one rank entry 0 is comm itself
  I mtype;
  I num_domains;  // leaves of the tree
  I num_levels;
  I unused_4;
  void* unused_5;

  // ---- this rank's block of rows, first .. last; each has its diagonal entry, and ascending columns
  I *ia, *ja;
  void* a;
  void *perm_rhs, *rhs, *solution;  // borrowed: the vectors in the order of elimination, b and x
  void* unused_6;
  I n, unused_7;
  I nloc, unused_8;
  I first, last;

  // ---- the graph of A + A^T without the diagonal, and the patterns in the order of elimination
  I* offd_ptr_local;  // starts of the block's rows in offd_col_local
  I* offd_ptr;        // starts of all n rows of the graph, as if they lay on one rank
  I* full_ptr;        // the same for the whole rows of A, with their diagonal
  I* offd_col_local;
  I *perm_offd_ptr, *perm_offd_col;  // the graph's rows by position; columns ascending, in the caller's numbers
  I *perm_ptr, *perm_col;            // the same for the rows of A, with full_rows
  I offd_len_local;
  I offd_dom_top, offd_top;            // off-diagonal values in the rows of this rank's leaves and the top; the top's
  I offd_dom_top_full, offd_top_full;  // the same with full_rows
  I* vtxdist;                          // the first row of every rank, and n

  // ---- the order and the tree
  I* domain_bounds;  // room for 2 num_domains pairs (first, last); of columns, then of supernodes
  int64_t symb_clear;
  I* panel_bounds;      // the supernodes (first, last) of rank r on level l, at pair r num_levels + l
  I* tree_rank_ranges;  // the ranks (first, last) of each node, as a heap
  I* perm;              // the row at each position; only between ordering and final order, the position of each row
  I* iperm;             // the position of each row
  I* parent;            // of each position; -1 for a root
  I* colcnt;            // entries in each column of L, with the diagonal

  // ---- the supernodes
  int64_t l_end, u_end;    // xlnz[n]; xunz[n] or 1
  int64_t l_size, u_size;  // values on this rank; without U, 1
  I work_len;              // values in each thread's part of `work`
  I unused_9;
  I* xsuper;  // first column of each
  I* snode;   // of each column
  I nsuper;
  I unused_10[3];
  int64_t *xlnz, *xunz;  // start of each column in the whole factor's L and U
  int64_t* xlindx;       // start of each row list
  I* lindx;              // the lists: ascending, own columns first
  int64_t lindx_size;    // xlindx[nsuper]
  I symb_flag_a;         // where this rank's row lists of level 0 start in the whole, from 1, for the solve;
  I symb_flag_b;         // and those above. Both 1 with the lists, as every rank has all
  I* nmod;               // how many supernodes update each

  // ---- who updates whom; a length counts the source's rows from the target's first one on
  int64_t* upd_out_ptr;  // from 1
  I *upd_out_col, *upd_out_len;
  int64_t* upd_in_ptr;  // from 0
  I *upd_in_src, *upd_in_len;
  int64_t upd_out_size, upd_in_size;

  // ---- by columns: value |src| of g_values goes to place dst of the whole factor; a negative src conjugates
  int64_t *l_map_dst, *u_map_dst;
  I *l_map_src, *u_map_src;
  I *l_map_ptr, *u_map_ptr;

  // ---- the block transposed, and what the ranks send each other of that
  I *t_colptr, *t_row;
  I* ranges;    // (first, last) of every rank
  I* srccount;  // [s nloc + i]: the entries that rank s has in the column of the block's row i

  // ---- the factor: this rank's pieces, level after level
  void *l_values, *u_values;
  I* owner;                  // the rank whose block holds the row at each position
  int64_t l_level0;          // values on level 0
  int64_t* l_level_offsets;  // [t]: values on levels 1 to t
  int64_t u_level0;
  I max_first_colcnt;  // the tallest supernode
  int64_t* u_level_offsets;
  I *pivots2, *pivots;  // interchanges of columns and of rows
  double fct_aux;       // the threshold for small pivots; set before each factorization
  I* snode_done;

  // ---- work
  I *counters, *count_buf;  // n + 1 each
  I* index_buf;             // n + 1, and at least offd_len_local
  I* symb_work;             // n + 1
  void* t_values;           // the block's values in the order of t_row
  void* recv_values;        // as many as index_buf
  void* full_values;        // the block's rows with both triangles
  void* g_values;           // the rows that this rank's pieces need, by position

  I* local_aux_a;  // made with the supernodes: perm counted from 1, by which a failed row is named
  I* local_aux_b;  // made with them too: the parent of each supernode, from 1; 0 for a root
  void* work;
  int64_t *index_map, *rel_index;  // n a thread
  int64_t panel_buf_len;
  void *panel_lbuf, *panel_ubuf;
  I fct_counts[3];           // perturbed, positive and negative pivots
  int64_t l_bytes, u_bytes;  // the room in l_values and u_values
};

#define ORVO_CPDS_OFFSETS(field, wide, narrow)                               \
  static_assert(offsetof(orvo_cpds_solver_struct<int64_t>, field) == wide && \
                offsetof(orvo_cpds_solver_struct<int32_t>, field) == narrow)
ORVO_CPDS_OFFSETS(comm, 0x28, 0x28);
ORVO_CPDS_OFFSETS(num_threads, 0x38, 0x34);
ORVO_CPDS_OFFSETS(full_rows, 0x50, 0x40);
ORVO_CPDS_OFFSETS(block_size, 0x68, 0x4c);
ORVO_CPDS_OFFSETS(mtype, 0x90, 0x68);
ORVO_CPDS_OFFSETS(ia, 0xb8, 0x80);
ORVO_CPDS_OFFSETS(n, 0xf0, 0xb8);
ORVO_CPDS_OFFSETS(nloc, 0x100, 0xc0);
ORVO_CPDS_OFFSETS(first, 0x110, 0xc8);
ORVO_CPDS_OFFSETS(offd_len_local, 0x160, 0x110);
ORVO_CPDS_OFFSETS(vtxdist, 0x188, 0x128);
ORVO_CPDS_OFFSETS(perm, 0x1b0, 0x150);
ORVO_CPDS_OFFSETS(xsuper, 0x200, 0x198);
ORVO_CPDS_OFFSETS(xlnz, 0x230, 0x1b8);
ORVO_CPDS_OFFSETS(nmod, 0x268, 0x1e8);
ORVO_CPDS_OFFSETS(l_map_dst, 0x2b0, 0x230);
ORVO_CPDS_OFFSETS(l_values, 0x300, 0x280);
ORVO_CPDS_OFFSETS(u_level_offsets, 0x338, 0x2b8);
ORVO_CPDS_OFFSETS(counters, 0x360, 0x2e0);
ORVO_CPDS_OFFSETS(g_values, 0x398, 0x318);
#undef ORVO_CPDS_OFFSETS

namespace orvo::cluster {

template <class I>
using structure = orvo_cpds_solver_struct<I>;

using pds::status_no_memory;

/// The arrays that a step asks the core for, once it has stored their sizes
enum class allocation : int32_t {
  adjacency = -1002,     // offd_len_local: offd_col_local and index_buf
  row_lists = -1011,     // lindx_size: lindx
  update_lists = -1014,  // upd_out_size, upd_in_size: the four lists
  factor = -1017,        // l_size, u_size: l_values and u_values, which stay if they have that size already
  panel_buffers = -1019  // panel_buf_len: panel_lbuf, and with full_rows panel_ubuf
};

/// Releases what it replaces. Returns 0 or status_no_memory.
template <class I>
ORVO_CORE_API int32_t orvo_cpds_f_alloc_data(structure<I>& s, allocation phase, int64_t value_bytes = 0);

/// Releases every array that the record owns, and its level communicators: all ranks call it together.
template <class I>
ORVO_CORE_API void release_arrays(structure<I>& s);

/// Replaces one of the record's arrays by `count` uninitialised elements; without memory by null, and then it is false.
template <class T>
bool renew(T*& array, int64_t count) {
  orvo_serv_free(array);
  array = work_buffer<T>(count).release();
  return array != nullptr;
}
inline bool renew(void*& array, int64_t count, int64_t value_bytes) {
  orvo_serv_free(array);
  int64_t bytes;
  array = __builtin_mul_overflow(count, value_bytes, &bytes) ? nullptr : work_buffer<char>(bytes).release();
  return array != nullptr;
}

}  // namespace orvo::cluster
