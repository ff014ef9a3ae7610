// The columns of B are independent of each other and the factors are only read, so each thread solves for a slice of
// them with the sequential routine. A driver is a check, a rule for its threads and that routine.
#pragma once

#include "core/lapack/solves.hpp"
#include "lapack/frame.hpp"

namespace orvo {

/// The budget from crossover() right-hand sides on, else one thread
template <class Crossover>
int64_t threads_for(int64_t nrhs, Crossover&& crossover) {
  return nrhs < 2 || nrhs < crossover() ? 1 : lapack_budget();
}

/// Runs solve(count, first column) on the slices of B.
template <class T, class Solve>
void in_column_slices(int64_t threads, int64_t nrhs, T* b, int64_t ldb, Solve&& solve) {
  lapack_region(threads, [&](int64_t thread, int64_t team) {
    const range slice = split_remainder_first(nrhs, team, thread);
    if (!slice.empty()) solve(slice.size(), b + slice.first * ldb);
  });
}

}  // namespace orvo
