// The rows of a triangle in a few coarse steps, each cut into runs that don't need each other. Levels of a mesh hold
// some hundred rows; here a run takes its part of the rows that are ready, and goes on to all that only its own rows
// make ready. Three runs where each row needs the two above it:
//
//   a a a b b b c c c
//    a a . b b . c c       the next step begins in the gaps
//     a . . b . . c
//
// Rows are taken in chains: consecutive ones, each of which needs another one of its chain. So a run reads longer
// pieces of the matrix, and a plan is made in the time of a few solves.
#pragma once

#include "sparse_handle/solve/pattern.hpp"

namespace orvo::handles {

/// Stores a plan for a team of this size, with a single run where one thread is faster. It stores nothing where the
/// rows form no chains but wide levels, or without memory.
template <class I>
void plan_steps(const solve_pattern<I>& pattern, int64_t team, bool has_wide_levels, step_plan<I>*& slot);

}  // namespace orvo::handles
