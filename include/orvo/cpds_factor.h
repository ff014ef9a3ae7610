/* The direct solver's factorization on several MPI ranks, each with its threads. Programs use orvo/cluster.h. Copies
 * and conventions are those of orvo/cpds.h; all ranks call these routines together, and get the same status. Each rank
 * holds one piece of consecutive panels on each level of the tree, level after level in its storage.
 *
 * Of an L D L^T rank 0 gets all pivots. The counts of perturbed, positive and negative pivots are those of all ranks
 * on rank 0, and 0 on the others; of Cholesky each rank gets its own. On several ranks a pivot that is zero or not
 * finite counts as a perturbed one. Only rank 0 reports progress, and only of its own work. */
#ifndef ORVO_CPDS_FACTOR_H
#define ORVO_CPDS_FACTOR_H

#include "orvo/pds_factor.h"

// T: values, R: their real type, I: indices
#define ORVO_PDS_RANKS_PARAMETERS(T, R, I)                                                                             \
  void *store, const I *a_row_start, const I *entry_scale_col, const T *a_values, const void *reserved5, const I *n,   \
      const I *num_supernodes, const int64_t *l_size, const void *reserved9, const int64_t *super_rows_start,          \
      const I *super_rows, const int64_t *l_col_start, T *l_values, int64_t *thread_row_map, int64_t *thread_rel_rows, \
      const I *thread_work_blocks, T *thread_work, const I *super_has_updates, const int64_t *update_start,            \
      const I *col_super, const I *super_first_col, I *col_factor_data, const I *entry_col_start,                      \
      const int64_t *entry_target, const I *entry_value_pos, const I *col_global_index, const void *reserved27,        \
      const I *tree, const I *num_leaves, const I *print_percent, I *status, const int64_t *u_size,                    \
      const int64_t *u_col_start, T *u_values, const I *u_entry_col_start, const int64_t *u_entry_target,              \
      I *col_fct_data, I *perturbed, const R *fct_param1, const R *scale, const I *kernel_param2, const I *scaling_on, \
      I *positive, I *negative, const I *entry_scale_row, const int64_t *update_count, I *super_done,                  \
      const int64_t *target_start, const I *target_row, const I *target_len, const I *update_super,                    \
      const I *update_len, const I *unsymmetric, const I *factor_kind, const I *hermitian_sign, const I *factor_index, \
      const I *block_size, const int32_t *comm_number

#define ORVO_PDS_RANKS_VBSR_PARAMETERS ORVO_PDS_VBSR_PARAMETERS, const int64_t* a_value_count

ORVO_BEGIN_DECLS

/* After the distributed analysis, with the values in the factor's storage. `structure` is the solver's record. Its
 * tree table and its map count from 0 before, and from 1 afterwards. It has work space for every thread of the budget,
 * and gets the counts and the communicators of the levels, which the solve uses. One process factors as the single
 * machine does.
 *
 * Returns 0; the caller's row, from 1, where Cholesky failed; -1 after an unusable pivot or a stop; -2 without memory,
 * if the map doesn't hold every panel once, if the storage is too small for this rank's pieces, or if the record's
 * block_size is above 1: this analysis knows no blocks. */
#define ORVO_CPDS_DECLARE_FACTOR(infix, R, C, I)                            \
  ORVO_API int32_t orvo_cpds_##infix##fct_omp_driver_real(void* structure); \
  ORVO_API int32_t orvo_cpds_##infix##fct_omp_driver_cmplx(void* structure);
ORVO_PDS_FOR_EACH_COPY(ORVO_CPDS_DECLARE_FACTOR)

/* After an analysis on rank 0. The arguments that orvo/pds_factor.h has too mean the same. The scalars are alike on
 * all ranks, but l_size, u_size, update_count and a_value_count are read on rank 0 only, and so are all arrays. The
 * other ranks keep what they get, and their pieces of factor number factor_index (from 1), in `store`
 * (core/cluster/rank_store.hpp). A later call with the same analysis sends only values and scale factors; each rank
 * then uses its own fct_param1, and otherwise that of rank 0.
 *
 *   a_row_start       n + 1: where the (block) rows of the matrix start, from 1
 *   l_size, u_size    the blocks in l_values and u_values, which must hold rank 0's pieces; the rest is cleared
 *   tree              the tree table, of num_leaves leaves, a power of two
 *   update_count      the length of update_super and update_len
 *   target_start      from 1: where each panel's list starts in target_row and target_len. For each panel that it
 *                     updates, ascending, they hold one of that one's columns, and how many last rows reach it.
 *   super_done        at least two entries
 *   kernel_param2     the pivot mode: 0 Bunch-Kaufman, 1 single pivots
 *   fct_param1        the threshold: smaller pivots are raised to it, and counted in `perturbed`
 *   comm_number       MPI_Comm_c2f of the communicator
 *
 * status: 0; col_global_index of the column where Cholesky failed; -2 for all else: an unusable pivot, a stop, no
 * memory, too little room, or a tree table that doesn't hold every panel once.
 *
 * In the vbsr forms l_size counts values, and a_value_count is the length of a_values. Without U their entries are
 * always blocks, so block_size must be above 1. */
#define ORVO_PDS_DECLARE_ON_RANKS(copy, R, C, I)                                              \
  ORVO_API void orvo_pds_##copy##blkl_czovuvod_real(ORVO_PDS_RANKS_PARAMETERS(R, R, I));      \
  ORVO_API void orvo_pds_##copy##blkl_czovuvod_cmplx(ORVO_PDS_RANKS_PARAMETERS(C, R, I));     \
  ORVO_API void orvo_pds_##copy##blkl_czovuvod_vbsr_real(ORVO_PDS_RANKS_PARAMETERS(R, R, I),  \
                                                         ORVO_PDS_RANKS_VBSR_PARAMETERS);     \
  ORVO_API void orvo_pds_##copy##blkl_czovuvod_vbsr_cmplx(ORVO_PDS_RANKS_PARAMETERS(C, R, I), \
                                                          ORVO_PDS_RANKS_VBSR_PARAMETERS);
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_ON_RANKS)

ORVO_END_DECLS

#endif
