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

// All arguments but the first, the store, as X(type, name). T: values, R: their real type, I: indices
// clang-format off
#define ORVO_PDS_RANKS_ARGUMENTS(X, T, R, I)                                                                          \
  X(const I*, a_row_start) X(const I*, entry_scale_col) X(const T*, a_values) X(const void*, reserved5)               \
  X(const I*, n) X(const I*, num_supernodes) X(const int64_t*, l_size) X(const void*, reserved9)                      \
  X(const int64_t*, super_rows_start) X(const I*, super_rows) X(const int64_t*, l_col_start) X(T*, l_values)          \
  X(int64_t*, thread_row_map) X(int64_t*, thread_rel_rows) X(const I*, thread_work_blocks) X(T*, thread_work)         \
  X(const I*, super_has_updates) X(const int64_t*, update_start) X(const I*, col_super) X(const I*, super_first_col)  \
  X(I*, col_factor_data) X(const I*, entry_col_start) X(const int64_t*, entry_target) X(const I*, entry_value_pos)    \
  X(const I*, col_global_index) X(const void*, reserved27) X(const I*, tree) X(const I*, num_leaves)                  \
  X(const I*, print_percent) X(I*, error_out) X(const int64_t*, u_size) X(const int64_t*, u_col_start)                \
  X(T*, u_values) X(const I*, u_entry_col_start) X(const int64_t*, u_entry_target) X(I*, col_fct_data)                \
  X(I*, fct_count1_out) X(const R*, fct_param1) X(const R*, scale) X(const I*, kernel_param2) X(const I*, scaling_on) \
  X(I*, fct_count3_out) X(I*, fct_count2_out) X(const I*, entry_scale_row) X(const int64_t*, update_count)            \
  X(I*, super_done) X(const int64_t*, target_start) X(const I*, target_row) X(const I*, target_len)                   \
  X(const I*, update_super) X(const I*, update_len) X(const I*, unsymmetric) X(const I*, factor_kind)                 \
  X(const I*, hermitian_sign) X(const I*, factor_index) X(const I*, block_size) X(const int32_t*, comm_number)
// clang-format on

#define ORVO_PDS_RANKS_PARAMETERS(T, R, I) void* store ORVO_PDS_RANKS_ARGUMENTS(ORVO_PDS_PARAMETER, T, R, I)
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
 *   comm_number       MPI_Comm_c2f of the communicator
 *
 * error_out: 0; col_global_index of the column where Cholesky failed; -2 for all else: an unusable pivot, which counts
 * as a perturbed one, a stop, no memory, too little room, or a tree table that doesn't hold every panel once.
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
