// The one parallel loop of the Poisson steps.
#pragma once

#include "core/poisson/records.hpp"
#include "core/range.hpp"
#include "orvo/poisson_steps.h"

/// Works on some lines with a thread's own copy of the block; false when one of them failed. What a line is depends on
/// the step: a row, a column, or a plane.
using orvo_pdepl_line_task = bool(const orvo_pdepl_task_params& block, orvo::range lines);

/// Runs the task over block.line_count lines on a team, each thread with workspaces of the block's sizes, and returns
/// a step_status.
int64_t orvo_pdepl_pl_parallel_for(orvo_pdepl_line_task* task, const orvo_pdepl_task_params& block);
