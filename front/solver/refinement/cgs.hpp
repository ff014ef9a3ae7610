// The conjugate gradient squared iteration on M^-1 A x = M^-1 b, for a factor M of another matrix, or of one whose
// pivots were raised.
#pragma once

#include "front/solver/refinement/refine.hpp"

namespace orvo::solver {

/// x = A^-1 x, roughly. Returns the number of iterations; 0 if it can't begin.
template <class T>
int64_t iterate(const linear_system<T>& system, int64_t max_iterations, bool print, T* x);

}  // namespace orvo::solver
