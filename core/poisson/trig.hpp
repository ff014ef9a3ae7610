// The sine and cosine transforms that diagonalise a second difference, through real Fourier transforms.
//
//   ends     forward / backward           on           position k has the angle
//   dd       DST-I                        1..n-1       pi k / n
//   nn       DCT-I                        0..n         pi k / n
//   nd, dn   DCT-III / DCT-II             0..n-1       pi (k + 1/2) / n
//   pp       DCT-I of the even half and DST-I of the odd one, each of n / 2 intervals     2 pi k / n
//
// Forward is not normalised; backward is its inverse, times a factor of the caller's choice.
#pragma once

#include "core/fft/line_plan.hpp"
#include "core/poisson/records.hpp"
#include "core/serv/work_buffer.hpp"

/// Transforms a line in place. Any number of threads may do so at once, each with its own scratch; without scratch or
/// handle *status becomes -1, and otherwise it is left alone.
template <class R>
ORVO_CORE_API void orvo_pdett_trig_transform(orvo::fft::direction way, R* line, const void* const* handle,
                                             const int64_t* integers, const R* reals, int64_t* status, void* scratch);

namespace orvo::poisson {

/// What a handle points to
struct ORVO_CORE_API trig_plans {
  fft::line_plan from_real, to_real;
};

/// Owns the transforms' handles and parameters for a block.
template <class R>
class trig_tables {
 public:
  struct axis {
    ends pair;
    int64_t intervals;
    double backward_factor;
  };
  /// For x and, in three dimensions, y. Enters them into the block, with the size of their scratch.
  ORVO_CORE_API fft::status build(const axis* axes, int count, orvo_pdepl_task_params& block);

 private:
  int64_t integers_[120] = {};
  work_buffer<R> reals_;
  trig_plans plans_[2];
};

}  // namespace orvo::poisson
