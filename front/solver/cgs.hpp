// Solving with a matrix whose values have changed since it was factored.
#pragma once

#include "front/solver/matrix.hpp"
#include "front/solver/refine.hpp"

namespace orvo::solver {

struct iteration_rules {
  int64_t transpose_mode = 0;  // as the system's functions have it
  int64_t max_iterations = 100;
  double tolerance = 0;
  bool print = false;
};

/// Solves by the conjugate gradient squared iteration, column by column, with the system's factor as preconditioner.
/// `changed` is the system's matrix, in scalar storage. b and x are different arrays.
template <class T, class I>
verdict iterate(const linear_system<T>& system, checked_matrix<T, I>& changed, int64_t nrhs, const T* b, T* x,
                const iteration_rules& rules);

}  // namespace orvo::solver
