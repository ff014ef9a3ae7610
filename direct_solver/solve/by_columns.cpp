// The solve by columns: each thread takes a block of right-hand sides through all phases, with products of matrices
// and without ever waiting. A single column is shared instead: forward by the panel queue, backward by thread 0.
#include "core/serv/reproducibility.hpp"
#include "direct_solver/solve/panel_queue.hpp"
#include "direct_solver/solve/schemes.hpp"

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

}  // namespace orvo::pds
