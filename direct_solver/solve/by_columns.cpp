// The solve by columns: each thread takes a block of right-hand sides through all phases, with products of matrices
// and without ever waiting. A single column is shared instead: forward by the panel queue, backward by thread 0.
#include "core/serv/reproducibility.hpp"
#include "direct_solver/solve/arguments.hpp"
#include "direct_solver/solve/panel_queue.hpp"
#include "direct_solver/solve/schemes.hpp"
#include "orvo/pds_solve.h"

namespace orvo::pds {
namespace {

template <class T, class I>
bool solve_own_columns(const solve_factor<T, I>& factor, const solve_steps& steps, int64_t threads, rhs_block<T> x) {
  memory_agreement agreement;
  run_team(threads, [&](int64_t thread, int64_t team) {
    const rhs_block<T> mine = x.columns(split_remainder_first(x.nrhs, team, thread));
    solve_worker<T> memory;
    if (agreement.agree(memory.allocate(factor, mine.nrhs), team)) solve_alone(factor, steps, mine, memory.work.data());
  });
  return agreement.reached();
}

template <class T, class I>
bool solve_shared_column(const solve_factor<T, I>& factor, const solve_steps& steps, int64_t threads, I* marks,
                         rhs_block<T> x) {
  memory_agreement agreement;
  panel_group group;
  run_team(threads, [&](int64_t thread, int64_t team) {
    solve_worker<T> memory;
    if (!agreement.agree(memory.allocate_shared(factor, team), team)) return;
    const auto forward = [&](range panels) {
      orvo_pds_ll_fwd_queue(factor, panels, group, {thread, team, queue_window(team, 0)}, marks, memory, x.x);
      orvo_pds_copy_rhs_omp_to_rhs(factor, {panels.last, factor.panels().last}, group.merge_lock, memory, x.x);
    };
    const auto backward = [&](range panels) {
      if (thread == 0) orvo_pds_ll_bwd(factor, panels, x, memory.work.data());
    };
    run_phases(factor, steps, x, thread, team, forward, backward);
  });
  return agreement.reached();
}

}  // namespace

template <class T, class I>
bool solve_by_columns(const solve_factor<T, I>& factor, const solve_steps& steps, int64_t threads, I* marks,
                      rhs_block<T> x) {
  std::fill_n(marks, factor.panels().size(), I{unsolved_mark});
  if (x.nrhs < 1) return true;
  // A shared column adds up the threads' updates in the order of their arrival.
  const int64_t team = x.nrhs == 1 && must_reproduce() ? 1 : columns_team(threads, x.nrhs);
  if (x.nrhs == 1) return solve_shared_column(factor, steps, team, marks, x);
  return solve_own_columns(factor, steps, team, x);
}

#define INSTANTIATE(T, I) \
  template bool solve_by_columns(const solve_factor<T, I>&, const solve_steps&, int64_t, I*, rhs_block<T>);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

namespace {

/// The first two marks bring the request for one thread and the partial mode.
template <class T, class I>
int columns_entry(const solve_factor<T, I>& factor, int64_t threads, int64_t nrhs, range panels, int64_t phase,
                  bool forward_with_diagonal, I* marks, T* x) {
  const I one_thread = marks[0], partial = marks[1];
  if (nrhs == 1 && one_thread == 1) threads = 1;
  const solve_steps steps = solve_steps_of(phase, forward_with_diagonal, partial, panels, factor.panels());
  const bool solved = solve_by_columns(factor, steps, threads, marks, {x, factor.scalar_rows(), nrhs});
  if (!solved) {  // the call may be repeated
    marks[0] = one_thread;
    marks[1] = partial;
  }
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
  *status = columns_entry(factor, *n_threads, *nrhs, {*first_sn, int64_t{*last_sn} + 1}, *solve_part,   \
                          *fwd_with_diag != 0, sn_flags, rhs)
#define EXPORT_OF(copy, values, T, I)                                                                            \
  extern "C" void orvo_pds_##copy##blkslv_ll_##values(ORVO_PDS_BY_COLUMNS_PARAMETERS(T, I)) { SOLVE(T, I, {}); } \
  extern "C" void orvo_pds_##copy##blkslv_ll_vbsr_##values(ORVO_PDS_BY_COLUMNS_PARAMETERS(T, I),                 \
                                                           ORVO_PDS_VARIABLE_BLOCK_PARAMETERS) {                 \
    const variable_block_arrays blocks = {blk_val_ptr, blk_row_off, blk_start};                                  \
    SOLVE(T, I, blocks);                                                                                         \
  }
#define EXPORT(copy, R, C, I) EXPORT_OF(copy, real, R, I) EXPORT_OF(copy, cmplx, C, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)
