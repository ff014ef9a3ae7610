// The one parallel loop of the Poisson steps.
#pragma once

#include "core/poisson/records.hpp"
#include "core/range.hpp"
#include "orvo/poisson_steps.h"

/// Works on some lines with a thread's own copy of the block; false when one of them failed. What a line is depends on
/// the step: a row, a column, or a plane.
using orvo_pdepl_line_task = bool(const orvo_pdepl_task_params& block, orvo::range lines);

/// Runs the task over block.line_count lines on a team, each thread with workspaces of the block's sizes, and returns
/// a step_status. One thread would take so long.
int64_t orvo_pdepl_pl_parallel_for(orvo_pdepl_line_task* task, const orvo_pdepl_task_params& block,
                                   double microseconds);

namespace orvo::poisson {

/// How long one thread takes for a step on a grid of two or three dimensions. It is half of what was measured: a team
/// takes much longer than its share, since its threads find the grid in the caches of those that had it in the last
/// step.
template <class R>
double step_time(const orvo_pdepl_task_params& block, int rank) {
  constexpr double a_point_2d = std::is_same_v<R, float> ? 0.5e-3 : 0.9e-3, a_point_3d = 1.6e-3;
  const auto points_along = [](int64_t intervals) { return static_cast<double>(intervals + 1); };
  const double plane = points_along(block.nx) * points_along(block.ny);
  return rank == 2 ? a_point_2d * plane : a_point_3d * plane * points_along(block.nz);
}

}  // namespace orvo::poisson
