// The solve after the central analysis, on its way through the layer's border: from the front's solve_call to the
// arguments of the exported routines and back. The arguments go by their names in the lists of orvo/cpds_solve.h.
#pragma once

#include "core/cluster/rank_store.hpp"
#include "direct_solver/solve/arguments.hpp"
#include "orvo/cpds_solve.h"

namespace orvo::cluster {

/// A factor as one rank holds it, and what to solve with it
template <class T, class I>
struct solve_call : pds::solve_call<T, I> {
  const orvo_pds_share_info* share_info = nullptr;  // this and the map aren't read on rank 0
  int64_t leaves = 1;
  const I* tree = nullptr;
  const I *panel_bounds = nullptr, *tree_ranks = nullptr;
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
  const I leaves = static_cast<I>(call.leaves);
  pds::solve_scalars<I> scalars(call);
  auto a = pds::arguments_of<solve_arguments<T, I>>(call, scalars);
  a.block_size = &scalars.block_size;
  a.nrhs = &scalars.nrhs;
  a.n_leaves = &leaves;
  a.tree = call.tree;
  a.panel_bounds = call.panel_bounds;
  a.tree_ranks = call.tree_ranks;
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
  return scalars.status;
}

#undef ORVO_CPDS_MEMBER
#undef ORVO_CPDS_NEXT_MEMBER

}  // namespace orvo::cluster
