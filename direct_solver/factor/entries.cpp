// The exported routines of both schemes, from their long lists of arguments to the records that travel inside.
#include "direct_solver/factor/arguments.hpp"
#include "direct_solver/factor/schemes.hpp"

namespace orvo::pds {
namespace {

/// The arrays that follow for blocks of varying size
struct vbsr_arrays {
  const int64_t *col_value_start, *row_offset, *input_block_offset, *col_scalar_start;
};

/// What the two lists have in common, under the same names
template <class T, class I, class Arguments>
factor_call<T, I> call_from(const Arguments& a, const vbsr_arrays& blocks) {
  factor_call<T, I> call;
  call.job = {.structure = {.n = *a.n,
                            .num_supernodes = *a.num_supernodes,
                            .block_size = *a.block_size,
                            .col_global_index = a.col_global_index,
                            .super_first_col = a.super_first_col,
                            .col_super = a.col_super,
                            .super_rows_start = a.super_rows_start,
                            .super_rows = a.super_rows,
                            .l_col_start = a.l_col_start,
                            .u_col_start = a.u_col_start,
                            .super_has_updates = a.super_has_updates,
                            .update_start = a.update_start,
                            .update_super = a.update_super,
                            .update_len = a.update_len,
                            .col_value_start = blocks.col_value_start,
                            .row_offset = blocks.row_offset,
                            .col_scalar_start = blocks.col_scalar_start},
              .form = factor_form::from_switches(*a.unsymmetric, *a.factor_kind, *a.kernel_param2, *a.hermitian_sign),
              .threshold = *a.fct_param1,
              .entries = {.a_values = a.a_values,
                          .entry_col_start = a.entry_col_start,
                          .entry_target = a.entry_target,
                          .entry_value_pos = a.entry_value_pos,
                          .u_entry_col_start = a.u_entry_col_start,
                          .u_entry_target = a.u_entry_target,
                          .scale = *a.factor_kind == 2 && *a.scaling_on > 0 ? a.scale : nullptr,
                          .entry_scale_row = a.entry_scale_row,
                          .entry_scale_col = a.entry_scale_col,
                          .blocks_by_rows = a.super_done[0] != 0,
                          .input_block_offset = blocks.input_block_offset},
              .super_done = a.super_done};
  call.values = {a.l_values, *a.unsymmetric != 0 ? a.u_values : nullptr, a.col_factor_data, a.col_fct_data};
  call.work = {a.thread_row_map, a.thread_rel_rows, *a.n, a.thread_work,
               int64_t{*a.thread_work_blocks} * *a.block_size * *a.block_size};
  call.total_work = *a.total_work;
  call.print_percent = *a.print_percent != 0;
  return call;
}

template <class Arguments>
void hand_back(const factor_result& result, const Arguments& a) {
  *a.error_out = result.status;
  if (result.status == status_no_memory) return;
  *a.fct_count1_out = result.counts.perturbed;
  *a.fct_count3_out = result.counts.positive;
  *a.fct_count2_out = result.counts.negative;
}

template <class T, class I>
void by_queue(const queue_arguments<T, I>& a, const vbsr_arrays& blocks) {
  queue_options<T, I> options;
  options.threads = *a.num_threads;
  options.super_order = a.super_order;
  if (*a.schur_mode != 0) {
    options.schur_mode = *a.schur_mode == 2 ? schur_use::complement_and_factor : schur_use::complement_only;
    options.schur = {a.schur_out, *a.schur_size, int64_t{*a.n} - *a.schur_size + 1};
  }
  if (*a.collect_diag == 1) {
    options.diag_out = a.diag_out;
    options.factor_diag_out = a.factor_diag_out;
  }
  hand_back(factor_by_queue(call_from<T, I>(a, blocks), options), a);
}

template <class T, class I>
void by_tree(const tree_arguments<T, I>& a, const vbsr_arrays& blocks) {
  const tree_options<I> options{a.subtree_bounds, *a.num_subtrees, a.super_parent, a.ready_queue};
  hand_back(factor_by_tree(call_from<T, I>(a, blocks), options), a);
}

}  // namespace
}  // namespace orvo::pds

using namespace orvo::pds;

#pragma GCC diagnostic ignored "-Wunused-parameter"  // the first one, which is reserved

#define NAME(type, name) name,
#define EXPORT_STORAGES(name, kind, entry, LIST, record, T, R, I)                                       \
  extern "C" void name##_##kind(ORVO_PDS_##LIST##_PARAMETERS(T, R, I)) {                                \
    entry(record<T, I>{ORVO_PDS_##LIST##_ARGUMENTS(NAME, T, R, I)}, {});                                \
  }                                                                                                     \
  extern "C" void name##_vbsr_##kind(ORVO_PDS_##LIST##_PARAMETERS(T, R, I), ORVO_PDS_VBSR_PARAMETERS) { \
    entry(record<T, I>{ORVO_PDS_##LIST##_ARGUMENTS(NAME, T, R, I)},                                     \
          {col_value_start, row_offset, input_block_offset, col_scalar_start});                         \
  }
#define EXPORT(copy, R, C, I)                                                                  \
  EXPORT_STORAGES(orvo_pds_##copy##blkl_ll, real, by_queue, QUEUE, queue_arguments, R, R, I)   \
  EXPORT_STORAGES(orvo_pds_##copy##blkl_ll, cmplx, by_queue, QUEUE, queue_arguments, C, R, I)  \
  EXPORT_STORAGES(orvo_pds_##copy##blkl_omp_zep, real, by_tree, TREE, tree_arguments, R, R, I) \
  EXPORT_STORAGES(orvo_pds_##copy##blkl_omp_zep, cmplx, by_tree, TREE, tree_arguments, C, R, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)
