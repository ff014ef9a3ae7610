// A solve on its way through the layer's border. On both sides the call is a record:
//
//   the front       solve_call   ->  arguments_of   ->  the routine's list of arguments
//   the routine     the list     ->  factor_from    ->  the solve_factor that the schemes take
//
// and for the solve driver driver_call on both sides. The lists stand in orvo/pds_solve.h.
#pragma once

#include "core/direct_solver/panel_map.hpp"
#include "core/direct_solver/solve/sweeps.hpp"
#include "direct_solver/argument_record.hpp"
#include "direct_solver/solve/schemes.hpp"
#include "orvo/pds_solve.h"

namespace orvo::pds {

ORVO_PDS_ARGUMENT_RECORD(columns_arguments, ORVO_PDS_BY_COLUMNS_ARGUMENTS)
ORVO_PDS_ARGUMENT_RECORD(levels_arguments, ORVO_PDS_BY_LEVELS_ARGUMENTS)
ORVO_PDS_ARGUMENT_RECORD(driver_arguments, ORVO_PDS_DRIVER_ARGUMENTS)

/// What these schemes leave in `status`
constexpr int scheme_status(bool had_memory) { return had_memory ? 0 : 2; }

/// The three arrays that follow `status` for variable blocks
struct variable_block_arrays {
  const int64_t* blk_val_ptr = nullptr;
  const int64_t* blk_row_off = nullptr;
  const int64_t* blk_start = nullptr;
};

/// A factor, and what to solve with it
template <class T, class I>
struct solve_call {
  factor_structure<I> structure;
  factor_values<T, I> values;
  factor_form form;
  int64_t tallest = 0;  // the most (block) rows of a panel
  int64_t phase = whole_solve, transpose_mode = not_transposed;
  int64_t nrhs = 1;
  T* x = nullptr;      // in the factor's order; solved in place
  I* marks = nullptr;  // work: a word for each panel, and at least two
};

/// The scalars of a call in the width of its indices, and what comes back. The arguments point here.
template <class I>
struct solve_scalars : form_switches<I> {
  I n, num_supernodes, block_size, tallest, nrhs, phase, transpose_mode;
  I status = 0;

  template <class T>
  explicit solve_scalars(const solve_call<T, I>& call)
      : form_switches<I>(call.form),
        n(static_cast<I>(call.structure.n)),
        num_supernodes(static_cast<I>(call.structure.num_supernodes)),
        block_size(static_cast<I>(call.structure.block_size)),
        tallest(static_cast<I>(call.tallest)),
        nrhs(static_cast<I>(call.nrhs)),
        phase(static_cast<I>(call.phase)),
        transpose_mode(static_cast<I>(call.transpose_mode)) {}
};

/// The arguments that all lists have, also those of a solve over ranks
template <class Arguments, class T, class I>
Arguments arguments_of(const solve_call<T, I>& call, solve_scalars<I>& scalars) {
  const factor_structure<I>& f = call.structure;
  Arguments a;
  a.n_block_rows = &scalars.n;
  a.n_supernodes = &scalars.num_supernodes;
  a.sn_start = f.super_first_col;
  a.sn_row_ptr = f.super_rows_start;
  a.row_index = f.super_rows;
  a.col_ptr = f.l_col_start;
  a.l_values = call.values.l_values;
  a.u_col_ptr = f.u_col_start;
  a.u_values = call.values.u_values;
  a.ipiv = call.values.col_factor_data;
  a.ipiv_t = call.values.col_fct_data;
  a.unsym = &scalars.unsymmetric;
  a.factor_kind = &scalars.factor_kind;
  a.pivot_kind = &scalars.pivot_mode;
  a.sym_kind = &scalars.hermitian_sign;
  a.solve_part = &scalars.phase;
  a.transposed = &scalars.transpose_mode;
  a.rhs = call.x;
  a.sn_flags = call.marks;
  a.status = &scalars.status;
  return a;
}

/// Back again. Here every `factor_kind` but 2 is Cholesky, and every `sym_kind` but 1 Hermitian.
template <class T, class I, class Arguments>
solve_factor<T, I> factor_from(const Arguments& a, int64_t block_size, const variable_block_arrays& blocks) {
  const factor_form factor =
      factor_form::from_switches(*a.unsym, *a.factor_kind == 2 ? 2 : 0, *a.pivot_kind, *a.sym_kind == 1 ? 1 : -1);
  solve_form form = solve_form_of(factor, *a.transposed);
  form.unit_backward = form.shape == solve_shape::cholesky && *a.factor_kind != 0 && *a.transposed == not_transposed;
  const factor_structure<I> structure = {.n = *a.n_block_rows,
                                         .num_supernodes = *a.n_supernodes,
                                         .block_size = block_size,
                                         .super_first_col = a.sn_start,
                                         .super_rows_start = a.sn_row_ptr,
                                         .super_rows = a.row_index,
                                         .l_col_start = a.col_ptr,
                                         .u_col_start = a.u_col_ptr,
                                         .col_value_start = blocks.blk_val_ptr,
                                         .row_offset = blocks.blk_row_off,
                                         .col_scalar_start = blocks.blk_start};
  return {form, {structure, {a.l_values, form.has_u() ? a.u_values : nullptr, a.ipiv, a.ipiv_t}}};
}

/// Calls one of the two routines, by the storage, and returns its status.
template <class Arguments, class T, class I, class Fixed, class Variable>
int64_t call_scheme(const Arguments& a, const solve_call<T, I>& call, const solve_scalars<I>& scalars, Fixed* fixed,
                    Variable* variable) {
  const factor_structure<I>& f = call.structure;
  if (f.variable_blocks())
    a.call(variable, &scalars.block_size, f.col_value_start, f.row_offset, f.col_scalar_start);
  else
    a.call(fixed, &scalars.block_size);
  return scalars.status;
}

// ---- By columns

struct columns_options {
  int64_t threads = 1;
  range panels = {1, 1};
  bool forward_with_diagonal = false;
  int64_t partial = all_rows;
};

template <class T, class I, class Fixed, class Variable>
int64_t call_by_columns(Fixed* fixed, Variable* variable, const solve_call<T, I>& call,
                        const columns_options& options) {
  solve_scalars<I> scalars(call);
  const I threads = static_cast<I>(options.threads);
  const I first = static_cast<I>(options.panels.first), last = static_cast<I>(options.panels.last - 1);
  const I with_diagonal = options.forward_with_diagonal ? 1 : 0;
  auto a = arguments_of<columns_arguments<T, I>>(call, scalars);
  a.n_threads = &threads;
  a.nrhs = &scalars.nrhs;
  a.max_sn_rows = &scalars.tallest;
  a.first_sn = &first;
  a.last_sn = &last;
  a.fwd_with_diag = &with_diagonal;
  call.marks[0] = 0;  // all threads, also for a single column
  call.marks[1] = static_cast<I>(options.partial);
  return call_scheme(a, call, scalars, fixed, variable);
}

/// Back again. The first two marks bring the request for one thread and the partial mode.
template <class T, class I>
columns_options options_from(const columns_arguments<T, I>& a) {
  const bool one_thread = *a.nrhs == 1 && a.sn_flags[0] == 1;
  return {.threads = one_thread ? 1 : *a.n_threads,
          .panels = {*a.first_sn, int64_t{*a.last_sn} + 1},
          .forward_with_diagonal = *a.fwd_with_diag != 0,
          .partial = a.sn_flags[1]};
}

// ---- By levels

/// In the first mark: the caller brings the map of the leaves, which otherwise stands in the tree table.
inline constexpr int own_map = 777;

template <class T, class I, class Fixed, class Variable>
int64_t call_by_levels(Fixed* fixed, Variable* variable, const solve_call<T, I>& call, const solve_tree<I>& tree) {
  solve_scalars<I> scalars(call);
  const I leaves = static_cast<I>(tree.leaves);
  auto a = arguments_of<levels_arguments<T, I>>(call, scalars);
  a.max_sn_rows = &scalars.tallest;
  a.n_tree_threads = &leaves;
  a.ddist = tree.table;
  a.panel_bounds = tree.panel_bounds;
  call.marks[0] = own_map;
  return call_scheme(a, call, scalars, fixed, variable);
}

template <class T, class I>
solve_tree<I> tree_from(const levels_arguments<T, I>& a) {
  const bool own = a.sn_flags[0] == own_map;
  return {*a.n_tree_threads, a.ddist, own ? a.panel_bounds : a.ddist + panel_bounds_offset};
}

// ---- The driver

/// A whole solve in the caller's order
template <class T, class I>
struct driver_call {
  orvo_pds_solver_struct* solver = nullptr;  // has the sizes and the switches
  const int64_t* iparm = nullptr;
  factor_structure<I> structure;  // with blocks, the lists name scalar rows below the diagonal block
  factor_values<const T, I> values;
  const I* tree = nullptr;
  const I* vbsr_row_start = nullptr;  // of merged rows, in the caller's order
  const I* perm_q = nullptr;
  const real_of<T>* scale = nullptr;

  int64_t nrhs = 1;
  T *x = nullptr, *b = nullptr, *work = nullptr;
  I* marks = nullptr;
};

template <class T, class I, class Routine>
void call_driver(Routine* routine, const driver_call<T, I>& call) {
  const factor_structure<I>& f = call.structure;
  const I nrhs = static_cast<I>(call.nrhs);
  driver_arguments<real_of<T>, I> a;
  a.x = call.x;
  a.b = call.b;
  a.work = call.work;
  a.perm = f.col_global_index;
  a.snode_start = f.super_first_col;
  a.snode_rowptr = f.super_rows_start;
  a.row_index = f.super_rows;
  a.l_colptr = f.l_col_start;
  a.l_values = call.values.l_values;
  a.u_colptr = f.u_col_start;
  a.u_values = call.values.u_values;
  a.row_snode = f.col_super;
  a.pivots = call.values.col_factor_data;
  a.pivots_u = call.values.col_fct_data;
  a.pt = call.solver;
  a.iparm = call.iparm;
  a.perm_q = call.perm_q;
  a.scale = call.scale;
  a.snode_range = call.tree;
  a.solve_ctl = call.marks;
  a.vbsr_a = f.col_value_start;
  a.vbsr_b = f.row_offset;
  a.vbsr_c = f.col_scalar_start;
  a.vbsr_row_start = call.vbsr_row_start;
  a.call(routine, &nrhs);
}

/// Back again; whether the values are real or complex stands in the solver's record.
template <class T, class I>
driver_call<T, I> driver_call_from(const driver_arguments<real_of<T>, I>& a, int64_t nrhs) {
  return {.solver = a.pt,
          .iparm = a.iparm,
          .structure = {.col_global_index = a.perm,
                        .super_first_col = a.snode_start,
                        .col_super = a.row_snode,
                        .super_rows_start = a.snode_rowptr,
                        .super_rows = a.row_index,
                        .l_col_start = a.l_colptr,
                        .u_col_start = a.u_colptr,
                        .col_value_start = a.vbsr_a,
                        .col_scalar_start = a.vbsr_c},
          .values = {static_cast<const T*>(a.l_values), static_cast<const T*>(a.u_values), a.pivots, a.pivots_u},
          .tree = a.snode_range,
          .vbsr_row_start = a.vbsr_row_start,
          .perm_q = a.perm_q,
          .scale = a.scale,
          .nrhs = nrhs,
          .x = static_cast<T*>(a.x),
          .b = static_cast<T*>(a.b),
          .work = static_cast<T*>(a.work),
          .marks = a.solve_ctl};
}

}  // namespace orvo::pds
