// The block that describes one step of a Poisson solve. Its offsets are fixed.
#pragma once

#include "core/fft/records.hpp"

/// An axis of n intervals has the points 0..n, and x varies fastest. Fields that end in _d serve the steps in double
/// precision, those in _s the steps in single.
struct orvo_pdepl_task_params {
  struct workspace {
    void* data;
    uint64_t bytes;  // 0: not used
  };

  double* grid_d;
  float* grid_s;
  const double* real_params_d;  // of the transforms
  const float* real_params_s;
  const double* diag_d;  // two dimensions: the diagonal of column i
  const float* diag_s;
  const double* diag_x_d;  // three: that of column (i, j) is diag_x[i] + diag_y[j]
  const float* diag_x_s;
  const double* diag_y_d;
  const float* diag_y_s;
  const int64_t* int_params;    // of the transforms
  const double* sph_weights_d;  // the sphere: the weight of row j
  const float* sph_weights_s;
  double sph_q_d;
  float sph_q_s;
  int64_t nx, ny, nz;
  int64_t singular_line0;  // 1: a column of x index 0 may be singular, and its last unknown is then 0
  int64_t status;          // negative: the step does nothing
  const void *handle_2d, *handle_x, *handle_y;
  int64_t line_count;
  workspace work[7];  // of each thread
};
static_assert(sizeof(orvo_pdepl_task_params) == 304 && offsetof(orvo_pdepl_task_params, int_params) == 80 &&
              offsetof(orvo_pdepl_task_params, nx) == 120 && offsetof(orvo_pdepl_task_params, handle_2d) == 160 &&
              offsetof(orvo_pdepl_task_params, work) == 192);

namespace orvo::poisson {

using fft::field_of;

/// The conditions at the two ends of a line, position 0 first: a given value (Dirichlet), a given slope (Neumann), or
/// periodic
enum class ends { dd, dn, nd, nn, pp };

enum step_status : int64_t { done = 0, line_failed = -1, no_workspace = -2 };

/// Where a transform's parameters lie: its integers from int_params[integers] on, and its reals from the element that
/// int_params[reals] names, counted from 1
struct parameter_set {
  int integers, reals;
};

/// Those of the lines along one axis. A periodic line has two halves, and its odd one takes the plain set.
struct axis_sets {
  parameter_set plain, even_half;
};
inline constexpr axis_sets sets_along_x{{40, 17}, {80, 23}}, sets_along_y{{60, 19}, {100, 25}};

/// The workspace that the trigonometric transforms get; who builds the block sizes it.
inline constexpr int transform_scratch = 6;

}  // namespace orvo::poisson
