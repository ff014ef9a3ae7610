// The kernels that the optimize steps of solves store. Each row is computed by one thread from final values, so every
// team gives the same bits. They allocate nothing and copy nothing.
#pragma once

#include "core/sparse_handle/solve_rows.hpp"
#include "sparse_handle/solve/description.hpp"
#include "sparse_handle/solve/shared_levels.hpp"
#include "sparse_handle/team.hpp"

namespace orvo::handles {

/// The conjugate transpose is prepared only for a diagonal, which needs no transposed copy.
template <class I>
working_pair<I> solve_pair(const handle<I>& a, uint32_t op) {
  return {a, op == ORVO_SPARSE_TRANSPOSED ? op : uint32_t{ORVO_SPARSE_PLAIN}};
}

template <class T, class I>
analysed_rows<T, I> system_of(const call<T, I>& c) {
  const working_pair<I> work = solve_pair(*c.a, c.op);
  spblas::description kind = solve_description(c.a->format, c.descr);
  kind.tri = work.side(kind.tri);
  const spblas::transposition left_to_do = work.transposed ? spblas::transposition::n : transposition_of(c.op);
  block_rows<T, I> a = work.template view<T>();
  a.whole_diagonal_blocks = has_whole_blocks(c.a->format, c.descr.type);
  return {spblas::decode<T>(left_to_do, kind).code, a, work.prepared->diagonal_positions, work.prepared->factors};
}

/// A triangle: one region, in which the levels follow each other, each cut into one run of rows a thread
template <class T, class I>
int solve_by_levels(const hint<I>& h, const call<T, I>& c) {
  const level_analysis<I>* analysis = solve_pair(*c.a, c.op).prepared->levels(h.descr.fill);
  if (!analysis) return ORVO_SPARSE_INTERNAL_ERROR;
  const analysed_rows<T, I> system = system_of(c);
  shared_levels shared;
  run_team(std::min(openmp_team(), shared_levels::largest_team), [&](int64_t t, int64_t team) {
    shared.work_off(analysis->levels, t, team, [&](int64_t level, int64_t run) {
      const int64_t first = analysis->level_start[level];
      const range places = split_remainder_first(analysis->level_start[level + 1] - first, team, run);
      solve_rows<T, I>(system, {analysis->level_rows + first, places}, c.alpha, c.x(), c.y(), c.n);
    });
  });
  return ORVO_SPARSE_OK;
}

/// A triangle in the steps of its plan. A team of less than half the runs would lose more by their jumps through the
/// matrix than it gains.
template <class T, class I>
int solve_by_steps(const hint<I>& h, const call<T, I>& c) {
  const step_plan<I>& plan = *solve_pair(*c.a, c.op).prepared->steps(h.descr.fill);
  const analysed_rows<T, I> system = system_of(c);
  const auto solve = [&](range rows) { solve_rows<T, I>(system, {nullptr, rows}, c.alpha, c.x(), c.y(), c.n); };
  const int64_t threads = plan.runs == 1 ? 1 : std::min<int64_t>(thread_budget(0, plan.microseconds), plan.runs);
  if (2 * threads < plan.runs || threads == 1) {
    solve({0, system.a.rows});
    return ORVO_SPARSE_OK;
  }
  shared_levels shared;
  run_team(threads, [&](int64_t t, int64_t) {
    shared.work_off(plan.steps, t, plan.runs, [&](int64_t step, int64_t run) {
      const I* start = plan.start + step * plan.runs + run;
      for (int64_t p = start[0]; p < start[1]; ++p) solve({plan.pieces[2 * p], plan.pieces[2 * p + 1]});
    });
  });
  return ORVO_SPARSE_OK;
}

/// A diagonal of elements or of blocks, whose rows don't need each other
template <class T, class I>
int solve_by_rows(const hint<I>&, const call<T, I>& c) {
  const analysed_rows<T, I> system = system_of(c);
  share_rows(openmp_team(), system.a.rows, [&](range rows) {
    solve_rows<T, I>(system, {nullptr, rows}, c.alpha, c.x(), c.y(), c.n);
  });
  return ORVO_SPARSE_OK;
}

}  // namespace orvo::handles
