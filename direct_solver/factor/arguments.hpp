// A factorization on its way through the layer's border. The exported routines take some fifty arguments, all by
// address; on both sides the call is a record:
//
//   the front       factor_call  ->  arguments_of   ->  the routine's list of arguments
//   the routine     the list     ->  call_from      ->  the same factor_call
//
// The lists stand in orvo/pds_factor.h.
#pragma once

#include "direct_solver/argument_record.hpp"
#include "direct_solver/factor/schemes.hpp"
#include "orvo/pds_factor.h"

namespace orvo::pds {

ORVO_PDS_ARGUMENT_RECORD(queue_arguments, ORVO_PDS_QUEUE_ARGUMENTS)
ORVO_PDS_ARGUMENT_RECORD(tree_arguments, ORVO_PDS_TREE_ARGUMENTS)

/// The further arguments of the vbsr forms
struct vbsr_arrays {
  const int64_t *col_value_start, *row_offset, *input_block_offset, *col_scalar_start;
};

/// The scalars of a call in the width of its indices, and what comes back. The arguments point here.
template <class I>
struct passed_scalars : form_switches<I> {
  I n, num_supernodes, block_size, thread_work_blocks, print_percent, scaling_on;
  I status = 0, perturbed = 0, positive = 0, negative = 0;

  template <class T>
  explicit passed_scalars(const factor_call<T, I>& call)
      : form_switches<I>(call.job.form),
        n(static_cast<I>(call.job.structure.n)),
        num_supernodes(static_cast<I>(call.job.structure.num_supernodes)),
        block_size(static_cast<I>(call.job.structure.block_size)),
        thread_work_blocks(static_cast<I>(call.work.scalars / (call.job.structure.block_size * block_size))),
        print_percent(call.print_percent ? 1 : 0),
        scaling_on(call.job.entries.scale ? 1 : 0) {}

  factor_result result() const { return {status, {perturbed, positive, negative}}; }
};

/// The arguments that all lists have
template <class Arguments, class T, class I>
Arguments arguments_of(const factor_call<T, I>& call, passed_scalars<I>& scalars) {
  const factor_structure<I>& structure = call.job.structure;
  const matrix_entries<T, I>& entries = call.job.entries;
  Arguments a;
  a.n = &scalars.n;
  a.num_supernodes = &scalars.num_supernodes;
  a.block_size = &scalars.block_size;
  a.col_global_index = structure.col_global_index;
  a.super_first_col = structure.super_first_col;
  a.col_super = structure.col_super;
  a.super_rows_start = structure.super_rows_start;
  a.super_rows = structure.super_rows;
  a.l_col_start = structure.l_col_start;
  a.u_col_start = structure.u_col_start;
  a.super_has_updates = structure.super_has_updates;
  a.update_start = structure.update_start;
  a.update_super = structure.update_super;
  a.update_len = structure.update_len;

  a.unsymmetric = &scalars.unsymmetric;
  a.factor_kind = &scalars.factor_kind;
  a.kernel_param2 = &scalars.pivot_mode;
  a.hermitian_sign = &scalars.hermitian_sign;
  a.fct_param1 = &call.job.threshold;

  a.a_values = entries.a_values;
  a.entry_col_start = entries.entry_col_start;
  a.entry_target = entries.entry_target;
  a.entry_value_pos = entries.entry_value_pos;
  a.u_entry_col_start = entries.u_entry_col_start;
  a.u_entry_target = entries.u_entry_target;
  a.scaling_on = &scalars.scaling_on;
  a.scale = entries.scale;
  a.entry_scale_row = entries.entry_scale_row;
  a.entry_scale_col = entries.entry_scale_col;

  a.l_values = call.values.l_values;
  a.u_values = call.values.u_values;
  a.col_factor_data = call.values.col_factor_data;
  a.col_fct_data = call.values.col_fct_data;

  a.thread_row_map = call.work.row_map;
  a.thread_rel_rows = call.work.rel_rows;
  a.thread_work_blocks = &scalars.thread_work_blocks;
  a.thread_work = call.work.values;
  a.super_done = call.job.super_done;
  if (a.super_done) a.super_done[0] = entries.blocks_by_rows ? 1 : 0;  // read before the flags are cleared

  a.print_percent = &scalars.print_percent;
  a.error_out = &scalars.status;
  a.fct_count1_out = &scalars.perturbed;
  a.fct_count3_out = &scalars.positive;
  a.fct_count2_out = &scalars.negative;
  return a;
}

/// Back again, all but blocks_by_rows: only where super_done may be read does its first flag tell that.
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
                          .input_block_offset = blocks.input_block_offset},
              .super_done = a.super_done};
  call.values = {a.l_values, *a.unsymmetric != 0 ? a.u_values : nullptr, a.col_factor_data, a.col_fct_data};
  call.work = {a.thread_row_map, a.thread_rel_rows, *a.n, a.thread_work,
               int64_t{*a.thread_work_blocks} * *a.block_size * *a.block_size};
  call.print_percent = *a.print_percent != 0;
  return call;
}

/// Calls one of the two routines, by the storage.
template <class Arguments, class T, class I, class Fixed, class Variable>
void call_scheme(const Arguments& a, const factor_call<T, I>& call, Fixed* fixed, Variable* variable) {
  const factor_structure<I>& f = call.job.structure;
  if (!f.variable_blocks()) return a.call(fixed, nullptr);
  a.call(variable, nullptr, f.col_value_start, f.row_offset, call.job.entries.input_block_offset, f.col_scalar_start);
}

// ---- The queue

template <class T, class I, class Fixed, class Variable>
factor_result call_queue(Fixed* fixed, Variable* variable, const factor_call<T, I>& call,
                         const queue_options<T, I>& options) {
  passed_scalars<I> scalars(call);
  const I threads = static_cast<I>(options.threads), schur_size = static_cast<I>(options.schur.size);
  const I schur_mode = static_cast<I>(options.schur_mode), collect_diag = options.diag_out ? 1 : 0;
  auto a = arguments_of<queue_arguments<T, I>>(call, scalars);
  a.total_work = &call.total_work;
  a.num_threads = &threads;
  a.super_order = options.super_order;
  a.schur_mode = &schur_mode;
  a.schur_size = &schur_size;
  a.schur_out = options.schur.values;
  a.collect_diag = &collect_diag;
  a.diag_out = options.diag_out;
  a.factor_diag_out = options.factor_diag_out;
  call_scheme(a, call, fixed, variable);
  return scalars.result();
}

template <class T, class I>
queue_options<T, I> options_from(const queue_arguments<T, I>& a) {
  queue_options<T, I> options;
  options.threads = *a.num_threads;
  options.super_order = a.super_order;
  if (*a.schur_mode != 0) {
    options.schur_mode = static_cast<schur_use>(*a.schur_mode);
    options.schur = {a.schur_out, *a.schur_size, int64_t{*a.n} - *a.schur_size + 1};
  }
  if (*a.collect_diag == 1) {
    options.diag_out = a.diag_out;
    options.factor_diag_out = a.factor_diag_out;
  }
  return options;
}

// ---- The tree levels

template <class T, class I, class Fixed, class Variable>
factor_result call_tree(Fixed* fixed, Variable* variable, const factor_call<T, I>& call,
                        const tree_options<I>& options) {
  passed_scalars<I> scalars(call);
  const I num_subtrees = static_cast<I>(options.num_subtrees);
  auto a = arguments_of<tree_arguments<T, I>>(call, scalars);
  a.total_work = &call.total_work;
  a.subtree_bounds = options.subtree_bounds;
  a.num_subtrees = &num_subtrees;
  a.super_parent = options.super_parent;
  a.ready_queue = options.ready_queue;
  call_scheme(a, call, fixed, variable);
  return scalars.result();
}

template <class T, class I>
tree_options<I> options_from(const tree_arguments<T, I>& a) {
  return {a.subtree_bounds, *a.num_subtrees, a.super_parent, a.ready_queue};
}

}  // namespace orvo::pds
