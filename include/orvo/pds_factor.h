/* The direct solver's factorization in memory: left-looking, by panels (supernodes), in a structure that is fixed
 * beforehand. Copies and conventions are those of orvo/pds.h. The caller owns and sizes every array; nothing is
 * checked.
 *
 * Structure. Panel j has the columns super_first_col(j) to super_first_col(j + 1) - 1 and the ascending rows that start
 * at super_rows(super_rows_start(j)), its own columns first. Its values lie column by column from l_col_start, in
 * blocks of block_size squared; with `unsymmetric` 1, the transposed rows of U beyond the diagonal block from
 * u_col_start. Unless super_has_updates(j) is 0, the panels update_super from update_start(j) (which counts from 0)
 * update it with their last update_len rows.
 *
 * Values. Column c has the entries from entry_col_start(c): a_values(entry_value_pos) goes to position |entry_target|
 * of L. A negative target marks a mirrored entry: a block is transposed, and of a Hermitian matrix (hermitian_sign -1)
 * conjugated. The entries of U follow in u_entry_col_start and u_entry_target, and behind those of L in entry_value_pos
 * and entry_scale_row. With entry_col_start null the factor's arrays hold the values already. If factor_kind is 2 and
 * scaling_on above 0, an entry is multiplied by scale(entry_scale_row), with U from the second n, and by
 * scale(entry_scale_col(its position)), or for a mirrored one by scale(col_global_index(c)).
 *
 * Method. LU with complete pivoting inside a panel's diagonal block if `unsymmetric` is 1; else Cholesky if factor_kind
 * is 0; else L D L^T with Bunch-Kaufman pivots (kernel_param2 0) or single ones (1). The interchanges go to
 * col_factor_data and col_fct_data, one for each scalar row. Pivots below |fct_param1| are counted in fct_count1_out, and
 * raised to it; with fct_param1 below 0 only the least of them are, to 64 sqrt(eps) |fct_param1|. fct_count3_out and
 * fct_count2_out get the numbers of positive and negative ones.
 *
 * Work space, for each thread: n entries of thread_row_map and of thread_rel_rows, and thread_work_blocks blocks of
 * thread_work, which must hold H W + 2 W^2 scalars for the greatest height H and width W of a panel. super_done has a
 * flag for each panel; on entry its first one is 1 if the blocks of a_values lie row by row. total_work is the sum of
 * scalar width times length of the row list, from which the progress is reported, and printed if print_percent is not
 * 0.
 *
 * error_out: 0; col_global_index of the column where Cholesky failed; -1 after a pivot that is zero or not finite, or
 * when the progress function has asked to stop; -2 without memory. */
#ifndef ORVO_PDS_FACTOR_H
#define ORVO_PDS_FACTOR_H

#include "orvo/pds_copies.h"

// All arguments of the two schemes but the first, which is reserved, as X(type, name). T: values, R: their real type,
// I: indices
// clang-format off
#define ORVO_PDS_QUEUE_ARGUMENTS(X, T, R, I)                                                                          \
  X(const I*, entry_scale_col) X(const T*, a_values) X(const I*, num_threads) X(const I*, n)                          \
  X(const I*, num_supernodes) X(const int64_t*, total_work) X(const int64_t*, super_rows_start)                       \
  X(const I*, super_rows) X(const int64_t*, l_col_start) X(T*, l_values) X(int64_t*, thread_row_map)                  \
  X(int64_t*, thread_rel_rows) X(const I*, thread_work_blocks) X(T*, thread_work) X(const I*, super_has_updates)      \
  X(const int64_t*, update_start) X(const I*, col_super) X(const I*, super_first_col) X(I*, col_factor_data)          \
  X(const I*, entry_col_start) X(const int64_t*, entry_target) X(const I*, entry_value_pos)                           \
  X(const I*, col_global_index) X(const void*, reserved25) X(const I*, print_percent) X(I*, error_out)                \
  X(const void*, reserved28) X(const int64_t*, u_col_start) X(T*, u_values) X(const I*, u_entry_col_start)            \
  X(const int64_t*, u_entry_target) X(I*, col_fct_data) X(I*, fct_count1_out) X(const R*, fct_param1)                 \
  X(const R*, scale) X(const I*, kernel_param2) X(const I*, scaling_on) X(I*, fct_count3_out) X(I*, fct_count2_out)   \
  X(const I*, entry_scale_row) X(I*, super_done) X(const I*, update_super) X(const I*, update_len)                    \
  X(const I*, unsymmetric) X(const I*, factor_kind) X(const I*, hermitian_sign) X(const I*, schur_mode)               \
  X(const I*, schur_size) X(T*, schur_out) X(T*, diag_out) X(T*, factor_diag_out) X(const I*, collect_diag)           \
  X(const I*, block_size) X(const I*, super_order)

#define ORVO_PDS_TREE_ARGUMENTS(X, T, R, I)                                                                           \
  X(const I*, entry_scale_col) X(const T*, a_values) X(const void*, reserved4) X(const I*, n)                         \
  X(const I*, num_supernodes) X(const int64_t*, total_work) X(const void*, reserved8)                                 \
  X(const int64_t*, super_rows_start) X(const I*, super_rows) X(const int64_t*, l_col_start) X(T*, l_values)          \
  X(int64_t*, thread_row_map) X(int64_t*, thread_rel_rows) X(const I*, thread_work_blocks) X(T*, thread_work)         \
  X(const I*, super_has_updates) X(const int64_t*, update_start) X(const I*, col_super)                               \
  X(const I*, super_first_col) X(I*, col_factor_data) X(const I*, entry_col_start) X(const int64_t*, entry_target)    \
  X(const I*, entry_value_pos) X(const I*, col_global_index) X(const void*, reserved26) X(const I*, subtree_bounds)   \
  X(const I*, num_subtrees) X(const I*, print_percent) X(I*, error_out) X(const void*, reserved31)                    \
  X(const int64_t*, u_col_start) X(T*, u_values) X(const I*, u_entry_col_start) X(const int64_t*, u_entry_target)     \
  X(I*, col_fct_data) X(I*, fct_count1_out) X(const R*, fct_param1) X(const R*, scale) X(const I*, kernel_param2)     \
  X(const I*, scaling_on) X(I*, fct_count3_out) X(I*, fct_count2_out) X(const I*, entry_scale_row)                    \
  X(I*, super_done) X(const void*, reserved46) X(const void*, reserved47) X(const I*, update_super)                   \
  X(const I*, update_len) X(const I*, unsymmetric) X(const I*, factor_kind) X(const I*, hermitian_sign)               \
  X(I*, ready_queue) X(const I*, super_parent) X(const I*, block_size)
// clang-format on

#define ORVO_PDS_QUEUE_PARAMETERS(T, R, I) const void* reserved1 ORVO_PDS_QUEUE_ARGUMENTS(ORVO_PDS_PARAMETER, T, R, I)
#define ORVO_PDS_TREE_PARAMETERS(T, R, I) const void* reserved1 ORVO_PDS_TREE_ARGUMENTS(ORVO_PDS_PARAMETER, T, R, I)

#define ORVO_PDS_VBSR_PARAMETERS                                                                \
  const int64_t *col_value_start, const int64_t *row_offset, const int64_t *input_block_offset, \
      const int64_t *col_scalar_start

#define ORVO_PDS_DECLARE_SCHEME(name, PARAMETERS, R, C, I)                       \
  ORVO_API void name##_real(PARAMETERS(R, R, I));                                \
  ORVO_API void name##_cmplx(PARAMETERS(C, R, I));                               \
  ORVO_API void name##_vbsr_real(PARAMETERS(R, R, I), ORVO_PDS_VBSR_PARAMETERS); \
  ORVO_API void name##_vbsr_cmplx(PARAMETERS(C, R, I), ORVO_PDS_VBSR_PARAMETERS);

ORVO_BEGIN_DECLS

/* The queue: num_threads threads take the panels in the order |super_order|, children first (one thread: as numbered).
 * schur_mode 1 or 2: the last schur_size columns, which begin a panel and end the order, come back as a dense Schur
 * complement in schur_out, row by row; 2 factors them as well. collect_diag 1: diag_out gets the diagonal of the input,
 * factor_diag_out the pivots. With blocks above 1 x 1 either request gives -1.
 *
 * The vbsr forms have blocks of varying size: block column c starts at scalar column col_scalar_start(c) and at
 * l_values(col_value_start(c)); row_offset, beside super_rows, is a block row's first scalar row in its panel, from 0.
 * With block_size 2 and no U the entries are blocks, which start input_block_offset values into a_values; with
 * block_size 1 they are scalars, and so are their targets and u_col_start. */
#define ORVO_PDS_DECLARE_QUEUE(copy, R, C, I) \
  ORVO_PDS_DECLARE_SCHEME(orvo_pds_##copy##blkl_ll, ORVO_PDS_QUEUE_PARAMETERS, R, C, I)
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_QUEUE)

/* The tree levels: the thread budget forms two groups for the two halves of the num_subtrees subtrees, then one for the
 * panels above them. subtree_bounds holds (first, last) of each subtree, then of all the panels above; for two subtrees
 * that pair twice. From a budget of 80 on, 2 or 4 threads share each panel and its work space. super_parent is 0 for a
 * root; ready_queue is work space, an entry a panel. The vbsr forms are as above. */
#define ORVO_PDS_DECLARE_TREE(copy, R, C, I) \
  ORVO_PDS_DECLARE_SCHEME(orvo_pds_##copy##blkl_omp_zep, ORVO_PDS_TREE_PARAMETERS, R, C, I)
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_TREE)

ORVO_END_DECLS

#endif
