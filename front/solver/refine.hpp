// Iterative refinement, and the verdict on a solution. It knows the matrix and its factor only as functions.
#pragma once

#include <functional>
#include <limits>

#include "core/types.hpp"

namespace orvo::solver {

/// Each function works on nrhs columns of n values, one after the other, and is called by the caller's thread.
template <class T>
struct linear_system {
  int64_t n = 0;
  int64_t threads = 1;
  std::function<void(int64_t nrhs, const T* x, T* y)> multiply;                           // y = A x
  std::function<void(int64_t nrhs, const real_of<T>* x, real_of<T>* y)> multiply_moduli;  // y = |A| x
  std::function<void(int64_t nrhs, const T* b, T* x)> solve;  // with the factor; b and x are one array
};

/// eps^(3/4): a solution with a larger backward error is inaccurate.
template <class T>
double acceptable_error() {
  return std::pow(double{std::numeric_limits<real_of<T>>::epsilon()}, 0.75);
}

struct refinement_rules {
  int64_t max_iterations = 10;
  bool definite = false;      // Cholesky is stable, so an acceptable error is left as it is
  int64_t most_columns = 64;  // at a time; each takes 2 n values and 2 n reals of work space
};

/// Of the worst column
struct verdict {
  bool accurate = true;
  int64_t iterations = 0;
  double backward_error = 0;  // infinite if x is not finite

  void include(const verdict& other) {
    accurate = accurate && other.accurate;
    iterations = std::max(iterations, other.iterations);
    backward_error = std::max(backward_error, other.backward_error);
  }
};

/// Improves x, which the factor has given for b, until its backward error is that of rounding or no longer halves, and
/// keeps the best. b and x are different arrays.
template <class T>
verdict refine(const linear_system<T>& system, int64_t nrhs, const T* b, T* x, const refinement_rules& rules);

struct residual_size {
  double backward_error;  // the largest |r| / (|A| |x| + |b|) of a row
  double relative;        // max|r| / max|b|
};

/// Of one column; both are infinite if x is not finite.
template <class T>
residual_size measure_residual(const linear_system<T>& system, const T* b, const T* x);

/// The largest modulus; infinite if a value is not finite
template <class T>
real_of<T> largest_modulus(int64_t n, const T* x, int64_t threads);

}  // namespace orvo::solver
