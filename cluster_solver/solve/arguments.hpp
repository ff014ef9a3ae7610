// The solve after the central analysis, on its way through the layer's border: from the front's solve_call to the
// arguments of the exported routines and back. The arguments go by their names in the lists of orvo/cpds_solve.h.
#pragma once

#include "core/cluster/rank_store.hpp"
#include "direct_solver/solve/arguments.hpp"
#include "orvo/cpds_solve.h"

namespace orvo::cluster {

/// A factor as one rank holds it, and what to solve with it
template <class T, class I>
struct solve_call {
  const orvo_pds_share_info* share_info = nullptr;  // this and the map aren't read on rank 0
  pds::factor_structure<I> structure;
  pds::factor_values<T, I> values;
  pds::factor_form form;
  int64_t leaves = 1;
  const I* tree = nullptr;
  const I *panel_bounds = nullptr, *tree_ranks = nullptr;
  int64_t phase = pds::whole_solve, transpose_mode = pds::not_transposed;
  int64_t nrhs = 1;
  T* x = nullptr;
  I* marks = nullptr;  // a word for each supernode, for one column
  int32_t comm_number = -1;
};

#define ORVO_CPDS_MEMBER(type, name) type name = nullptr;
#define ORVO_CPDS_NEXT_MEMBER(type, name) , a.name

template <class T, class I>
struct solve_arguments {
  ORVO_CPDS_ONE_COLUMN_ARGUMENTS(ORVO_CPDS_MEMBER, T, I)
};

/// Calls the routine of `Routines` that suits the storage and the number of columns; returns its status.
template <class Routines, class T, class I>
I call_solve(const solve_call<T, I>& call) {
  const pds::factor_structure<I>& f = call.structure;
  const pds::form_switches<I> switches(call.form);
  const I n = static_cast<I>(f.n), num_supernodes = static_cast<I>(f.num_supernodes);
  const I block_size = static_cast<I>(f.block_size), leaves = static_cast<I>(call.leaves);
  const I nrhs = static_cast<I>(call.nrhs), phase = static_cast<I>(call.phase);
  const I transpose_mode = static_cast<I>(call.transpose_mode);
  I status = 0;

  solve_arguments<T, I> a;
  a.n_block_rows = &n;
  a.n_supernodes = &num_supernodes;
  a.block_size = &block_size;
  a.sn_start = f.super_first_col;
  a.sn_row_ptr = f.super_rows_start;
  a.row_index = f.super_rows;
  a.col_ptr = f.l_col_start;
  a.l_values = call.values.l_values;
  a.u_col_ptr = f.u_col_start;
  a.u_values = call.values.u_values;
  a.ipiv = call.values.col_factor_data;
  a.ipiv_t = call.values.col_fct_data;
  a.unsym = &switches.unsymmetric;
  a.factor_kind = &switches.factor_kind;
  a.pivot_kind = &switches.pivot_mode;
  a.sym_kind = &switches.hermitian_sign;
  a.n_leaves = &leaves;
  a.tree = call.tree;
  a.panel_bounds = call.panel_bounds;
  a.tree_ranks = call.tree_ranks;
  a.solve_part = &phase;
  a.transposed = &transpose_mode;
  a.nrhs = &nrhs;
  a.rhs = call.x;
  a.sn_flags = call.marks;
  a.status = &status;
  a.comm = &call.comm_number;

  const auto run = [&](auto fixed, auto variable, auto&& pass_to) {
    if (f.variable_blocks())
      pass_to(variable, f.col_value_start, f.row_offset, f.col_scalar_start);
    else
      pass_to(fixed);
  };
  if (call.nrhs == 1)
    run(Routines::one, Routines::one_vbsr, [&](auto routine, auto... blocks) {
      routine(call.share_info ORVO_CPDS_ONE_COLUMN_ARGUMENTS(ORVO_CPDS_NEXT_MEMBER, T, I), blocks...);
    });
  else
    run(Routines::many, Routines::many_vbsr, [&](auto routine, auto... blocks) {
      routine(call.share_info ORVO_CPDS_MANY_COLUMNS_ARGUMENTS(ORVO_CPDS_NEXT_MEMBER, T, I), blocks...);
    });
  return status;
}

/// Back again: the rank's factor, whose row lists don't know their origins yet
template <class T, class I>
pds::solve_factor<T, I> factor_from(const solve_arguments<T, I>& a, const pds::variable_block_arrays& blocks) {
  const pds::solve_form form =
      pds::form_from_arguments(*a.unsym, *a.factor_kind, *a.pivot_kind, *a.sym_kind, *a.transposed);
  const pds::factor_arrays<T, I> arrays{.sn_start = a.sn_start,
                                        .sn_row_ptr = a.sn_row_ptr,
                                        .row_index = a.row_index,
                                        .col_ptr = a.col_ptr,
                                        .l_values = a.l_values,
                                        .u_col_ptr = a.u_col_ptr,
                                        .u_values = a.u_values,
                                        .ipiv = a.ipiv,
                                        .ipiv_t = a.ipiv_t};
  return pds::factor_from_arguments<T, I>(form, {*a.n_block_rows, *a.n_supernodes, *a.block_size}, arrays, blocks);
}

#undef ORVO_CPDS_MEMBER
#undef ORVO_CPDS_NEXT_MEMBER

}  // namespace orvo::cluster
