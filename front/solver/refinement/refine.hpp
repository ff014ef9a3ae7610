// Iterative refinement, and the verdict on a solution. It knows the matrix and its factor only as functions.
#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>

#include "core/types.hpp"
#include "front/array.hpp"

namespace orvo::solver {

/// Of one column's residual r = b - A x
struct residual_size {
  /// The largest |r| / (|A| |x| + |b|) of a row. Infinite if x is not finite, or if products overflow.
  double backward_error = 0;
  double relative = 0;  // max|r| / max|b|

  bool exceeds(double target) const { return std::isfinite(backward_error) && backward_error > target; }
};

/// Each function works on nrhs columns of n values, one after the other, and is called by the caller's thread.
template <class T>
struct linear_system {
  int64_t n = 0;
  int64_t threads = 1;
  real_of<T> least_entry = 1;                                    // of A: about the smallest modulus above 0
  std::function<void(int64_t nrhs, const T* x, T* y)> multiply;  // y = A x
  std::function<void(int64_t nrhs, const real_of<T>* x, real_of<T>* y)> multiply_moduli;  // y = |A| x
  std::function<void(int64_t nrhs, const T* b, T* x)> solve;  // with the factor; b and x may be one array
  /// r = b - A x of one column, summed in a wider type. May be empty.
  std::function<void(const T* b, const T* x, T* r)> subtract_wide;
  /// Does the work of measure_residuals for several columns; r only has to be set where it exceeds the target of the
  /// refinement. May be empty.
  std::function<void(int64_t nrhs, const T* const* b, const T* x, T* r, residual_size* sizes)> measure_together;
};

/// r = b - A x, and the size of each column; b[k] is column k of b. `work` grows to 2 n nrhs values.
template <class T>
void measure_residuals(const linear_system<T>& system, int64_t nrhs, const T* const* b, const T* x, T* r,
                       residual_size* sizes, array<real_of<T>>& work);

struct refinement_rules {
  double target = 0;      // a column with a smaller backward error is left as it is
  double stalled = 0;     // with a larger one after the corrections, it is iterated
  double acceptable = 0;  // with a larger one at the end, it is inaccurate
  /// With the factor of other values, an acceptable x may still be far from the solution. It is then iterated down to
  /// this error.
  double target_if_far = std::numeric_limits<double>::infinity();
  int64_t max_corrections = 10;
  int64_t max_iterations = 100;  // with the corrections
  bool print = false;            // the iterations
  bool may_be_singular = false;  // to working precision
  int64_t most_columns = 64;     // at a time; each takes 2 n values and 2 n reals of work space
};

/// Of the worst column
struct verdict {
  bool accurate = true;
  int64_t iterations = 0;
  double backward_error = 0;  // infinite if x is not finite
  bool singular = false;      // that is why x isn't accurate, so no other factor makes it so

  void include(const verdict& other) {
    accurate = accurate && other.accurate;
    iterations = std::max(iterations, other.iterations);
    backward_error = std::max(backward_error, other.backward_error);
    singular = singular || other.singular;
  }
};

/// Improves x, which the factor has given for b, and keeps the best: by corrections with the factor while they halve
/// the backward error, then by an iteration if x is still inaccurate. b and x are different arrays.
template <class T>
verdict refine(const linear_system<T>& system, int64_t nrhs, const T* b, T* x, const refinement_rules& rules);

/// The threads for a loop over n rows, which are too few for most teams
constexpr int64_t row_threads(int64_t n, int64_t threads) {
  constexpr int64_t rows_per_thread = 4096;
  return std::clamp<int64_t>(n / rows_per_thread, 1, threads);
}

/// The largest modulus; infinite if a value is not finite
template <class T>
real_of<T> largest_modulus(int64_t n, const T* x, int64_t threads);

}  // namespace orvo::solver
