// The solve of one column by levels of the elimination tree, whose workers all meet between the levels.
#include "direct_solver/solve/arguments.hpp"
#include "direct_solver/solve/group_tree.hpp"
#include "orvo/pds_solve.h"
#include "services/budget.hpp"

namespace orvo::pds {

template <class T, class I>
bool solve_by_levels(const solve_factor<T, I>& factor, int64_t phase, const solve_tree<I>& tree, I* marks, T* x) {
  const int64_t budget = thread_budget(), leaves_per_worker = plan_leaves_per_worker(tree.leaves, budget);
  const levels_team team = leaves_per_worker > 1 ? levels_team{} : plan_levels(tree.leaves, budget);
  group_tree groups(tree, team.workers_per_leaf, leaves_per_worker);
  return solve_on_tree(
      factor, phase, groups, team.threads_per_worker, marks, x,
      [&](int64_t worker, solve_worker<T>& memory) { climb_levels(factor, groups, worker, marks, memory, x); },
      [&](int64_t worker, solve_worker<T>& memory) { descend_levels(factor, groups, worker, memory, x); });
}

#define INSTANTIATE(T, I) \
  template bool solve_by_levels(const solve_factor<T, I>&, int64_t, const solve_tree<I>&, I*, T*);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

namespace {

template <class T, class I>
int levels_entry(const solve_factor<T, I>& factor, int64_t phase, solve_tree<I> tree, I* marks, T* x) {
  constexpr I own_map = 777;  // in the first mark: the caller brings the map, which otherwise stands in the table
  const I first_mark = marks[0];
  if (first_mark != own_map) tree.panel_bounds = tree.table + panel_bounds_offset;
  const bool solved = solve_by_levels(factor, phase, tree, marks, x);
  if (!solved) marks[0] = first_mark;  // the call may be repeated
  return scheme_status(solved);
}

}  // namespace

}  // namespace orvo::pds

using namespace orvo::pds;

#define SOLVE(T, I, blocks)                                                                             \
  const solve_factor<T, I> factor = factor_from_arguments<T, I>(                                        \
      form_from_arguments(*unsym, *factor_kind, *pivot_kind, *sym_kind, *transposed),                   \
      {*n_block_rows, *n_supernodes, *block_size, *max_sn_rows},                                        \
      {sn_start, sn_row_ptr, row_index, col_ptr, l_values, u_col_ptr, u_values, ipiv, ipiv_t}, blocks); \
  *status = levels_entry(factor, *solve_part, {*n_tree_threads, ddist, panel_bounds}, sn_flags, rhs)
#define EXPORT_OF(copy, values, T, I)                                                                                \
  extern "C" void orvo_pds_##copy##blkslv_omp_zep_##values(ORVO_PDS_BY_LEVELS_PARAMETERS(T, I)) { SOLVE(T, I, {}); } \
  extern "C" void orvo_pds_##copy##blkslv_omp_zep_vbsr_##values(ORVO_PDS_BY_LEVELS_PARAMETERS(T, I),                 \
                                                                ORVO_PDS_VARIABLE_BLOCK_PARAMETERS) {                \
    const variable_block_arrays blocks = {blk_val_ptr, blk_row_off, blk_start};                                      \
    SOLVE(T, I, blocks);                                                                                             \
  }
#define EXPORT(copy, R, C, I) EXPORT_OF(copy, real, R, I) EXPORT_OF(copy, cmplx, C, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)
