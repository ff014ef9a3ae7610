// The exported routines of both schemes: their arguments are gathered into records here.
#include "direct_solver/factor/schemes.hpp"
#include "orvo/pds_factor.h"

#pragma GCC diagnostic ignored "-Wunused-parameter"  // the reserved positions

// The arguments that the two lists have in common, under the same names, as a factor_call
#define COMMON_ARGUMENTS                                                                                     \
  {                                                                                                          \
    .job = {.structure = {.n = *n,                                                                           \
                          .num_supernodes = *num_supernodes,                                                 \
                          .block_size = *block_size,                                                         \
                          .col_global_index = col_global_index,                                              \
                          .super_first_col = super_first_col,                                                \
                          .col_super = col_super,                                                            \
                          .super_rows_start = super_rows_start,                                              \
                          .super_rows = super_rows,                                                          \
                          .l_col_start = l_col_start,                                                        \
                          .u_col_start = u_col_start,                                                        \
                          .super_has_updates = super_has_updates,                                            \
                          .update_start = update_start,                                                      \
                          .update_super = update_super,                                                      \
                          .update_len = update_len,                                                          \
                          .col_value_start = col_value_start,                                                \
                          .row_offset = row_offset,                                                          \
                          .col_scalar_start = col_scalar_start},                                             \
            .form = factor_form::from_switches(*unsymmetric, *factor_kind, *kernel_param2, *hermitian_sign), \
            .threshold = *fct_param1,                                                                        \
            .entries = {.a_values = a_values,                                                                \
                        .entry_col_start = entry_col_start,                                                  \
                        .entry_target = entry_target,                                                        \
                        .entry_value_pos = entry_value_pos,                                                  \
                        .u_entry_col_start = u_entry_col_start,                                              \
                        .u_entry_target = u_entry_target,                                                    \
                        .scale = *factor_kind == 2 && *scaling_on > 0 ? scale : nullptr,                     \
                        .entry_scale_row = entry_scale_row,                                                  \
                        .entry_scale_col = entry_scale_col,                                                  \
                        .blocks_by_rows = super_done[0] != 0,                                                \
                        .input_block_offset = input_block_offset},                                           \
            .super_done = super_done},                                                                       \
    .values = {l_values, *unsymmetric != 0 ? u_values : nullptr, col_factor_data, col_fct_data},             \
    .work = {thread_row_map, thread_rel_rows, *n, thread_work,                                               \
             int64_t{*thread_work_blocks} * *block_size * *block_size},                                      \
    .total_work = *total_work, .print_percent = *print_percent != 0                                          \
  }

namespace orvo::pds {
namespace {

template <class I>
void hand_back(const factor_result& result, I* status, I* perturbed, I* positive, I* negative) {
  *status = static_cast<I>(result.status);
  if (result.status == status_no_memory) return;
  *perturbed = static_cast<I>(result.counts.perturbed);
  *positive = static_cast<I>(result.counts.positive);
  *negative = static_cast<I>(result.counts.negative);
}

template <class T, class I>
void by_queue(ORVO_PDS_QUEUE_PARAMETERS(T, real_of<T>, I), ORVO_PDS_VBSR_PARAMETERS) {
  const factor_call<T, I> call = COMMON_ARGUMENTS;
  queue_options<T, I> options;
  options.threads = *num_threads;
  options.super_order = super_order;
  if (*schur_mode != 0) {
    options.schur_mode = *schur_mode == 2 ? schur_use::complement_and_factor : schur_use::complement_only;
    options.schur = {schur_out, *schur_size, int64_t{*n} - *schur_size + 1};
  }
  if (*collect_diag == 1) {
    options.diag_out = diag_out;
    options.factor_diag_out = factor_diag_out;
  }
  hand_back(factor_by_queue(call, options), error_out, fct_count1_out, fct_count3_out, fct_count2_out);
}

template <class T, class I>
void by_tree(ORVO_PDS_TREE_PARAMETERS(T, real_of<T>, I), ORVO_PDS_VBSR_PARAMETERS) {
  const factor_call<T, I> call = COMMON_ARGUMENTS;
  const tree_options<I> options{subtree_bounds, *num_subtrees, super_parent, ready_queue};
  hand_back(factor_by_tree(call, options), error_out, fct_count1_out, fct_count3_out, fct_count2_out);
}

}  // namespace
}  // namespace orvo::pds

#define QUEUE_ARGUMENTS                                                                                                \
  reserved1, entry_scale_col, a_values, num_threads, n, num_supernodes, total_work, super_rows_start, super_rows,      \
      l_col_start, l_values, thread_row_map, thread_rel_rows, thread_work_blocks, thread_work, super_has_updates,      \
      update_start, col_super, super_first_col, col_factor_data, entry_col_start, entry_target, entry_value_pos,       \
      col_global_index, reserved25, print_percent, error_out, reserved28, u_col_start, u_values, u_entry_col_start,    \
      u_entry_target, col_fct_data, fct_count1_out, fct_param1, scale, kernel_param2, scaling_on, fct_count3_out,      \
      fct_count2_out, entry_scale_row, super_done, update_super, update_len, unsymmetric, factor_kind, hermitian_sign, \
      schur_mode, schur_size, schur_out, diag_out, factor_diag_out, collect_diag, block_size, super_order
#define TREE_ARGUMENTS                                                                                                \
  reserved1, entry_scale_col, a_values, reserved4, n, num_supernodes, total_work, reserved8, super_rows_start,        \
      super_rows, l_col_start, l_values, thread_row_map, thread_rel_rows, thread_work_blocks, thread_work,            \
      super_has_updates, update_start, col_super, super_first_col, col_factor_data, entry_col_start, entry_target,    \
      entry_value_pos, col_global_index, reserved26, subtree_bounds, num_subtrees, print_percent, error_out,          \
      reserved31, u_col_start, u_values, u_entry_col_start, u_entry_target, col_fct_data, fct_count1_out, fct_param1, \
      scale, kernel_param2, scaling_on, fct_count3_out, fct_count2_out, entry_scale_row, super_done, reserved46,      \
      reserved47, update_super, update_len, unsymmetric, factor_kind, hermitian_sign, ready_queue, super_parent,      \
      block_size

#define EXPORT_STORAGES(name, kind, entry, LIST, T, R, I)                                                  \
  extern "C" void name##_##kind(ORVO_PDS_##LIST##_PARAMETERS(T, R, I)) {                                   \
    orvo::pds::entry(LIST##_ARGUMENTS, nullptr, nullptr, nullptr, nullptr);                                \
  }                                                                                                        \
  extern "C" void name##_vbsr_##kind(ORVO_PDS_##LIST##_PARAMETERS(T, R, I), ORVO_PDS_VBSR_PARAMETERS) {    \
    orvo::pds::entry(LIST##_ARGUMENTS, col_value_start, row_offset, input_block_offset, col_scalar_start); \
  }
#define EXPORT(copy, R, C, I)                                                  \
  EXPORT_STORAGES(orvo_pds_##copy##blkl_ll, real, by_queue, QUEUE, R, R, I)    \
  EXPORT_STORAGES(orvo_pds_##copy##blkl_ll, cmplx, by_queue, QUEUE, C, R, I)   \
  EXPORT_STORAGES(orvo_pds_##copy##blkl_omp_zep, real, by_tree, TREE, R, R, I) \
  EXPORT_STORAGES(orvo_pds_##copy##blkl_omp_zep, cmplx, by_tree, TREE, C, R, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)
