// The solve driver: plan, gather, one scheme, scatter. It opens no region of its own.
#include "core/direct_solver/panel_map.hpp"
#include "direct_solver/solve/driver_plan.hpp"
#include "direct_solver/solve/phases.hpp"
#include "direct_solver/solve/schemes.hpp"
#include "direct_solver/solve/transfer.hpp"
#include "orvo/pds_solve.h"

namespace orvo::pds {
namespace {

/// What the driver is handed; the values are real or complex, as the solver's record says.
template <class R, class I>
struct driver_arguments {
  int64_t nrhs;
  void *x, *b, *work;
  const void *l_values, *u_values;
  const I *pivots, *pivots_u;
  factor_structure<I> structure;  // the sizes are still missing
  const I* perm_q;
  const R* scale;
  const I* tree;
  I* marks;
  const I* vbsr_row_start;
};

/// The caller's scalar row of each scalar row of a factor in blocks:   3 rows a block, (2, 1) -> (4, 5, 6, 1, 2, 3)
template <class I>
void expand_block_rows(const factor_structure<I>& f, const I* vbsr_row_start, I* row_list) {
  const auto start = [&](int64_t block) {
    return f.variable_blocks() ? vbsr_row_start[block - 1] : (block - 1) * f.block_size + 1;
  };
  for (int64_t i = 0; i < f.n; ++i) {
    const int64_t block = f.col_global_index[i];
    for (int64_t row = start(block); row < start(block + 1); ++row) *row_list++ = static_cast<I>(row);
  }
}

template <class T, class I>
solve_factor<T, I> factor_of(const driver_arguments<real_of<T>, I>& a, const orvo_pds_solver_struct& solver,
                             factor_form form) {
  solve_factor<T, I> factor;
  factor.form = solve_form_of(form, solver.transpose_mode);
  factor_structure<I>& structure = factor.layout.structure;
  structure = a.structure;
  structure.n = solver.n;
  structure.num_supernodes = solver.nsuper;
  if (solver.is_vbsr != 1) {
    structure.block_size = solver.bs;
    structure.col_value_start = nullptr;
    structure.col_scalar_start = nullptr;
  }
  const T* u_values = form.has_u() ? static_cast<const T*>(a.u_values) : nullptr;
  factor.layout.values = {static_cast<const T*>(a.l_values), u_values, a.pivots, a.pivots_u};
  factor.work_rows = solver.work_len * std::max<int64_t>(solver.bs, 1);
  factor.mixed_lists = true;
  return factor;
}

/// One real column goes through the tree where it can; all else is solved on one thread. False without memory.
template <class T, class I>
bool substitute(const solve_factor<T, I>& factor, const driver_plan& plan, int64_t leaves, const I* tree, I* marks,
                rhs_block<T> x) {
  if constexpr (!is_complex<T>) {
    if (plan.tree_usable && x.nrhs == 1)
      return solve_with_look_ahead(factor, plan.phase, {leaves, tree, tree + panel_bounds_offset}, marks, x.x);
  }
  solve_worker<T> memory;
  if (!memory.allocate(factor, std::max<int64_t>(x.nrhs, 0))) return false;
  const solve_steps steps =
      solve_steps_of(plan.phase, plan.forward_with_diagonal, plan.partial, plan.panels, factor.panels());
  solve_alone(factor, steps, x, memory.work.data());
  if (steps.forward)
    for (int64_t s = steps.forward_panels.first; s < steps.forward_panels.last; ++s) marks[s - 1] = 0;  // solved
  return true;
}

template <class T, class I>
bool solve(const driver_arguments<real_of<T>, I>& a, const orvo_pds_solver_struct& solver, const driver_plan& plan) {
  const solve_factor<T, I> factor = factor_of<T>(a, solver, plan.form);
  const factor_structure<I>& structure = factor.layout.structure;
  const I* row_list = structure.col_global_index;
  work_buffer<I> block_row_list;
  if (structure.variable_blocks() || structure.block_size > 1) {
    block_row_list = work_buffer<I>(plan.scalar_rows);
    if (!block_row_list) return false;
    expand_block_rows(structure, a.vbsr_row_start, block_row_list.data());
    row_list = block_row_list.data();
  }
  const auto transfer = [&](const transfer_plan& side) {
    return transfer_arguments<real_of<T>, I>{plan.scalar_rows,  solver.mtype,   row_list,
                                             a.perm_q,          a.scale,        side.scale_on,
                                             side.scale_divide, side.first_row, solver.transpose_mode};
  };
  T* x = static_cast<T*>(a.x);
  T* b = static_cast<T*>(a.b);
  a.marks[0] = plan.one_thread_request ? 1 : 0;
  a.marks[1] = static_cast<I>(plan.partial);

  const transfer_split split = a.nrhs == 1 ? transfer_split::by_rows : transfer_split::by_columns;
  orvo_pds_psol_fwgath(transfer(plan.gather), split, plan.threads, a.nrhs, b, x);
  clear_ungathered_rows(plan, a.nrhs, x);
  const bool solved = substitute<T>(factor, plan, solver.dist_threads, a.tree, a.marks, {x, plan.scalar_rows, a.nrhs});
  if (!solved && solver.result_in_b == 1) return false;  // b stays as it was
  // For complex values the caller lends only one column of work.
  orvo_pds_psol_bwscat(transfer(plan.scatter), is_complex<T> ? transfer_split::by_rows : split, plan.threads, a.nrhs,
                       solver.result_in_b, x, b, static_cast<T*>(a.work));
  return solved;
}

template <class R, class I>
void orvo_pds_sssslv_thr(const driver_arguments<R, I>& a, orvo_pds_solver_struct& solver, const int64_t* iparm) {
  const std::optional<driver_plan> plan =
      plan_solve(solver, iparm, a.nrhs, a.structure.col_super, a.tree, a.structure.col_scalar_start);
  const bool real = solver.reals_per_value == 1;
  const bool solved = plan && (real ? solve<R>(a, solver, *plan) : solve<std::complex<R>>(a, solver, *plan));
  solver.solve_status = solved ? 0 : 1;
  if (!solved) solver.error = -1;
}

}  // namespace

}  // namespace orvo::pds

using namespace orvo::pds;

#define EXPORT(copy, R, C, I)                                                                                     \
  extern "C" void orvo_pds_##copy##sssslv_thr_zovuvod(ORVO_PDS_DRIVER_PARAMETERS(R, I)) {                         \
    const factor_structure<I> structure = {.col_global_index = perm,                                              \
                                           .super_first_col = snode_start,                                        \
                                           .col_super = row_snode,                                                \
                                           .super_rows_start = snode_rowptr,                                      \
                                           .super_rows = row_index,                                               \
                                           .l_col_start = l_colptr,                                               \
                                           .u_col_start = u_colptr,                                               \
                                           .col_value_start = vbsr_a,                                             \
                                           .col_scalar_start = vbsr_c};                                           \
    orvo_pds_sssslv_thr<R, I>({*nrhs, x, b, work, l_values, u_values, pivots, pivots_u, structure, perm_q, scale, \
                               snode_range, solve_ctl, vbsr_row_start},                                           \
                              *pt, iparm);                                                                        \
  }
ORVO_PDS_FOR_EACH_COPY(EXPORT)
