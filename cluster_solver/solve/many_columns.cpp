// Several columns: each thread keeps its own through every level, and meets the others only around messages.
#include "cluster_solver/solve/levels.hpp"

namespace orvo::cluster {
namespace {

/// After a single step a vector stays in its pivoted order, and the next step takes it so.
template <class T, class I>
void solve_own_columns(const solve_context<T, I>& context, const level_worker<T>& worker) {
  const pds::solve_steps steps = context.steps();
  const int64_t levels = context.factor.levels;
  zero_rows_of_others(context, worker.mine);
  conjugate_own_rows(context, worker.mine);
  if (steps.forward)
    for (int64_t level = 0; level < levels; ++level) forward_level(context, level, worker);
  if (steps.diagonal)
    for (int64_t level = 0; level < levels; ++level)
      pds::orvo_pds_ll_diag(context.factor_at(level), context.factor.pieces[level], worker.mine);
  if (steps.backward)
    for (int64_t level = levels - 1; level >= 0; --level) backward_level(context, level, worker);
  conjugate_own_rows(context, worker.mine);
}

}  // namespace

template <class T, class I>
int32_t solve_many_columns(const solve_context<T, I>& context, int64_t threads) {
  const pds::rhs_block<T> x = context.x;
  const work_lengths lengths = work_lengths_of(context);
  solve_opening opening;
  run_team(std::min(threads, x.nrhs), [&](int64_t thread, int64_t team) {
    const pds::rhs_block<T> mine = x.columns(split_remainder_first(x.nrhs, team, thread));
    const work_buffer<T> work(lengths.of_thread(thread, mine.nrhs));
    if (opening.pass(context.comm, x, static_cast<bool>(work), thread, team))
      solve_own_columns(context, level_worker<T>{thread, team, x, mine, work.data()});
  });
  if (!opening.passed()) return status_no_memory;
  collect_solution(context, x);
  return 0;
}

#define INSTANTIATE(T, I) template int32_t solve_many_columns(const solve_context<T, I>&, int64_t);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::cluster
