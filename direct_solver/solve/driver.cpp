// The solve driver: plan, gather, one scheme, scatter. It opens no region of its own.
#include "direct_solver/solve/arguments.hpp"
#include "direct_solver/solve/driver_plan.hpp"
#include "direct_solver/solve/phases.hpp"
#include "direct_solver/solve/transfer.hpp"

namespace orvo::pds {
namespace {

/// The caller's scalar row of each scalar row of a factor in blocks:   3 rows a block, (2, 1) -> (4, 5, 6, 1, 2, 3)
template <class I>
void expand_block_rows(const factor_structure<I>& f, const I* vbsr_row_start, I* row_list) {
  // Gives the first scalar row of a block, both counted from 1. The loop below also asks for block
  // + 1, so vbsr_row_start needs an entry past the last block: with (1, 3, 4), block 1 covers rows
  // 1 and 2.
  const auto start = [&](int64_t block) {
    return f.variable_blocks() ? vbsr_row_start[block - 1] : (block - 1) * f.block_size + 1;
  };
  for (int64_t i = 0; i < f.n; ++i) {
    const int64_t block = f.col_global_index[i];
    for (int64_t row = start(block); row < start(block + 1); ++row) *row_list++ = static_cast<I>(row);
  }
}

// Joins the caller's arrays with the sizes from the solver's record, which driver_call_from leaves
// unset.
template <class T, class I>
solve_factor<T, I> factor_of(const driver_call<T, I>& call, factor_form form) {
  const orvo_pds_solver_struct& solver = *call.solver;
  solve_factor<T, I> factor;
  factor.form = solve_form_of(form, solver.transpose_mode);
  factor_structure<I>& structure = factor.layout.structure;
  structure = call.structure;
  structure.n = solver.n;
  structure.num_supernodes = solver.nsuper;
  // Unless is_vbsr is exactly 1, these two block arrays are dropped whatever the caller passed,
  // and the fixed block size holds.
  if (solver.is_vbsr != 1) {
    structure.block_size = solver.bs;
    structure.col_value_start = nullptr;
    structure.col_scalar_start = nullptr;
  }
  factor.layout.values = call.values;
  if (!form.has_u()) factor.layout.values.u_values = nullptr;
  // With variable blocks plan_solve accepts a bs below 1; the maximum then keeps the work length
  // from being multiplied down to zero.
  factor.work_rows = solver.work_len * std::max<int64_t>(solver.bs, 1);
  factor.mixed_lists = true;
  return factor;
}

/// One real column goes through the tree where it can; all else is solved on one thread. False without memory.
template <class T, class I>
bool substitute(const solve_factor<T, I>& factor, const driver_plan& plan, int64_t leaves, const I* tree, I* marks,
                rhs_block<T> x) {
  if constexpr (!is_complex<T>) {
    // The panel bounds lie in the same table as the tree, panel_bounds_offset entries further on.
    if (plan.tree_usable && x.nrhs == 1)
      return solve_with_look_ahead(factor, plan.phase, {leaves, tree, tree + panel_bounds_offset}, marks, x.x);
  }
  solve_worker<T> memory;
  if (!memory.allocate(factor, std::max<int64_t>(x.nrhs, 0))) return false;
  const solve_steps steps =
      solve_steps_of(plan.phase, plan.forward_with_diagonal, plan.partial, plan.panels, factor.panels());
  solve_alone(factor, steps, x, memory.work.data());
  // Panels count from 1 and the range is half open: {1, 4} clears marks[0] to marks[2], which
  // overwrites the two request words that solve put there.
  if (steps.forward)
    for (int64_t s = steps.forward_panels.first; s < steps.forward_panels.last; ++s) marks[s - 1] = 0;  // solved
  return true;
}

// Gathers b into x in the factor's order, solves there in place and scatters the result. False
// means that memory ran short.
template <class T, class I>
bool solve(const driver_call<T, I>& call, const driver_plan& plan) {
  const orvo_pds_solver_struct& solver = *call.solver;
  const solve_factor<T, I> factor = factor_of(call, plan.form);
  const factor_structure<I>& structure = factor.layout.structure;
  const I* row_list = structure.col_global_index;
  work_buffer<I> block_row_list;
  if (structure.variable_blocks() || structure.block_size > 1) {
    block_row_list = work_buffer<I>(plan.scalar_rows);
    // Neither x, b nor the marks have been written at this point.
    if (!block_row_list) return false;
    expand_block_rows(structure, call.vbsr_row_start, block_row_list.data());
    row_list = block_row_list.data();
  }
  const auto transfer = [&](const transfer_plan& side) {
    return transfer_arguments<real_of<T>, I>{plan.scalar_rows,  solver.mtype,   row_list,
                                             call.perm_q,       call.scale,     side.scale_on,
                                             side.scale_divide, side.first_row, solver.transpose_mode};
  };
  call.marks[0] = plan.one_thread_request ? 1 : 0;
  call.marks[1] = static_cast<I>(plan.partial);

  // A single column can be shared among threads only by its rows; otherwise the threads split the
  // columns.
  const transfer_split split = call.nrhs == 1 ? transfer_split::by_rows : transfer_split::by_columns;
  orvo_pds_psol_fwgath(transfer(plan.gather), split, plan.threads, call.nrhs, call.b, call.x);
  clear_ungathered_rows(plan, call.nrhs, call.x);
  const bool solved =
      substitute<T>(factor, plan, solver.dist_threads, call.tree, call.marks, {call.x, plan.scalar_rows, call.nrhs});
  // When the result does not go to b, the scatter still runs, and the return value reports the
  // failure afterwards.
  if (!solved && solver.result_in_b == 1) return false;  // b stays as it was
  // For complex values the caller lends only one column of work.
  orvo_pds_psol_bwscat(transfer(plan.scatter), is_complex<T> ? transfer_split::by_rows : split, plan.threads, call.nrhs,
                       solver.result_in_b, call.x, call.b, call.work);
  return solved;
}

/// False without memory, or if the record asks for the impossible
template <class T, class I>
bool plan_and_solve(const driver_call<T, I>& call) {
  const std::optional<driver_plan> plan = plan_solve(*call.solver, call.iparm, call.nrhs, call.structure.col_super,
                                                     call.tree, call.structure.col_scalar_start);
  // An impossible record and a lack of memory give the same false, which the caller turns into
  // error -1.
  return plan && solve(call, *plan);
}

template <class R, class I>
void orvo_pds_sssslv_thr(const driver_arguments<R, I>& a, int64_t nrhs) {
  orvo_pds_solver_struct& solver = *a.pt;
  const bool solved = solver.reals_per_value == 1 ? plan_and_solve(driver_call_from<R>(a, nrhs))
                                                  : plan_and_solve(driver_call_from<std::complex<R>>(a, nrhs));
  // The status is set on both outcomes, but error only on failure, so a value left there earlier
  // outlasts a successful solve.
  solver.solve_status = solved ? 0 : 1;
  if (!solved) solver.error = -1;
}

}  // namespace

}  // namespace orvo::pds

using namespace orvo::pds;

// Keeps just the name of each (type, name) pair, so the list that declares the record's members
// also fills them, in the same order.
#define NAME(type, name) name,
#define EXPORT(copy, R, C, I)                                                                     \
  extern "C" void orvo_pds_##copy##sssslv_thr_zovuvod(ORVO_PDS_DRIVER_PARAMETERS(R, I)) {         \
    orvo_pds_sssslv_thr(driver_arguments<R, I>{ORVO_PDS_DRIVER_ARGUMENTS(NAME, R, R, I)}, *nrhs); \
  }
ORVO_PDS_FOR_EACH_COPY(EXPORT)
