// What a rank other than 0 keeps from one factorization to the next when rank 0 has done the analysis: copies of the
// small index arrays, its share of the large ones, and its pieces of the factor. The solve reads them too.
//
// The caller makes the store, all null but for its two tables of factors, and lets release_store empty it. Everything
// else in it comes from orvo_serv_malloc. The names are those of orvo/pds_factor.h.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <utility>

#include "core/serv/services.hpp"

namespace orvo::cluster {

/// All that the lengths of a store's arrays depend on. A store serves another call only if this is the same.
struct store_shape {
  int64_t ranks, rank, leaves;
  int64_t n, scalar_rows, num_supernodes, block_size;
  int64_t stored_blocks, stored_values;  // of the matrix
  int64_t sources, targets;              // in all incoming and all outgoing lists of updates
  int64_t has_u, has_pivots, scaled, variable_blocks;

  bool operator==(const store_shape&) const = default;
};

}  // namespace orvo::cluster

/// The store's block of parameters. Positions count from 1, in the units of l_col_start (with variable blocks, of
/// col_value_start), u_col_start and super_rows_start.
struct orvo_pds_share_info {
  int64_t unused_0;
  int64_t level0_l_values;
  int64_t leaf_row_count;  // the store's row lists: so many entries of its leaves, then those of all separators
  int64_t unused_3;
  int64_t l_origin;        // where its piece of level 0 starts in the whole L
  int64_t leaf_row_start;  // where the lists of its leaves start in the whole array of lists
  int64_t unused_6[15];
  int64_t single_pivots;
  int64_t level0_u_values;
  int64_t u_origin;

  // The factorization's own
  orvo::cluster::store_shape shape;
  int64_t work_scalars;  // the room in thread_work
  int64_t factors;       // the entries of the two tables that may be in use
  int64_t unused_41[59];
};
static_assert(sizeof(orvo_pds_share_info) == 100 * sizeof(int64_t));
static_assert(offsetof(orvo_pds_share_info, u_origin) == 23 * sizeof(int64_t));

/// The four further arrays of variable blocks
struct orvo_pds_vbsr_record {
  int64_t* col_value_start;
  int64_t* col_scalar_start;
  int64_t* input_block_offset;
  int64_t* row_offset;  // a share, beside super_rows
  int64_t unused;
};

/// Arrays are whole unless they are said to be a share.
template <class T, class I>
struct orvo_pds_rank_store {
  I* tree;  // the tree table
  void* unused_1[2];
  I *update_super, *super_has_updates, *col_super;
  I* target_row;
  I* update_len;
  I* target_len;
  I* super_first_col;
  I* entry_col_start;  // into this rank's share: the columns of other ranks are empty
  int64_t* l_col_start;
  int64_t* super_rows_start;  // not null: the store is filled
  void* unused_13;
  int64_t *target_start, *update_start;
  T* thread_work;
  T* a_values;
  I* panel_bounds;        // the map of the last call
  I* entry_value_pos;     // a share: of L level after level, then of U
  int64_t* entry_target;  // a share
  T** l_factors;          // the caller's table: entry k holds this rank's pieces of factor k + 1, or null
  I* super_rows;          // a share
  orvo_pds_share_info* share_info;
  orvo::real_of<T>* scale;
  I* entry_scale_row;  // a share, beside entry_value_pos
  I* col_global_index;
  I* entry_scale_col;
  I* col_factor_data;  // null for Cholesky; only the entries of this rank's pieces mean anything
  I* tree_ranks;       // of the last call
  I* col_fct_data;     // null without U
  I* u_entry_col_start;
  int64_t* u_entry_target;  // a share
  T** u_factors;            // as l_factors; not read without U
  int64_t* u_col_start;
  I* a_row_start;
  void* unused_36[19];
  orvo_pds_vbsr_record* vbsr;
};

#define ORVO_STORE_OFFSET(field, offset) \
  static_assert(offsetof(decltype(orvo_pds_rank_store<float, int32_t>{}), field) == offset)
ORVO_STORE_OFFSET(update_super, 0x18);
ORVO_STORE_OFFSET(super_rows_start, 0x60);
ORVO_STORE_OFFSET(panel_bounds, 0x90);
ORVO_STORE_OFFSET(l_factors, 0xa8);
ORVO_STORE_OFFSET(share_info, 0xb8);
ORVO_STORE_OFFSET(tree_ranks, 0xe8);
ORVO_STORE_OFFSET(u_factors, 0x108);
ORVO_STORE_OFFSET(a_row_start, 0x118);
ORVO_STORE_OFFSET(vbsr, 0x1b8);
#undef ORVO_STORE_OFFSET

namespace orvo::cluster {

template <class T, class I>
using rank_store = orvo_pds_rank_store<T, I>;

/// Releases all that the store holds, the factors too. Only the caller's two tables stay.
template <class T, class I>
void release_store(rank_store<T, I>& store) {
  rank_store<T, I> empty = {};
  std::swap(empty.l_factors, store.l_factors);
  std::swap(empty.u_factors, store.u_factors);
  for (int64_t k = 0; store.share_info && k < store.share_info->factors; ++k) {
    orvo_serv_free(std::exchange(empty.l_factors[k], nullptr));
    if (store.share_info->shape.has_u) orvo_serv_free(std::exchange(empty.u_factors[k], nullptr));
  }
  const auto release_slots = []<class Record>(const Record& record) {
    for (void* slot : std::bit_cast<std::array<void*, sizeof(Record) / sizeof(void*)>>(record)) orvo_serv_free(slot);
  };
  if (store.vbsr) release_slots(*store.vbsr);
  release_slots(store);
  store = empty;
}

}  // namespace orvo::cluster
