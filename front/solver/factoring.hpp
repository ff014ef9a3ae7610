// What the fronts of the single machine and of the cluster both do around a factorization.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "core/serv/progress.hpp"
#include "core/serv/work_buffer.hpp"
#include "direct_solver/factor/schemes.hpp"
#include "front/solver/analysis/analysis.hpp"

namespace orvo::solver {

/// Hands the solver's reports of progress, and no others, to the caller's function. The layer reports every panel; the
/// caller hears a number once.
struct progress_listener {
  const orvo_solver_options& options;
  int heard_percent = -1;
  bool stopped = false;

  static int hear(void* context, int, int percent, std::string_view stage) {
    progress_listener& self = *static_cast<progress_listener*>(context);
    if (!self.options.progress || !stage.starts_with("Zovuvod")) return 0;
    if (!self.stopped && std::exchange(self.heard_percent, percent) != percent)
      self.stopped = self.options.progress(self.options.context, percent) != 0;
    return self.stopped ? 1 : 0;
  }
};

/// A factor may have small pivots that a new arrangement, for the present values, avoids. Finding one takes about as
/// long as correcting so many columns of x. So it waits until that many have been corrected: values that go to and fro,
/// as those of switches do, would otherwise get one in each step.
constexpr int64_t corrections_per_arrangement = 100;

/// Pivots below this are small, relative to the matrix's largest modulus.
template <class R>
inline const R small_pivot = std::sqrt(std::numeric_limits<R>::epsilon());

/// The layer's threshold for small pivots, relative to the matrix's largest modulus. A regular matrix may have small
/// pivots, as that of a thin plate has, and x suffers where they are raised. So by default only the least are, which
/// rounding may have made: the threshold is then below 0. `all_small` is for an x that has proved inaccurate.
template <class R>
R relative_threshold(const orvo_solver_options& options, bool all_small) {
  const double asked = options.small_pivot;
  if (asked != 0) return static_cast<R>(std::max(asked, 0.0));
  return all_small ? small_pivot<R> : -small_pivot<R>;
}

/// Allocates a buffer that has no memory yet, or throws.
template <class E>
void reserve(work_buffer<E>& buffer, int64_t count) {
  if (!buffer) buffer = work_buffer<E>(std::max<int64_t>(count, 1));
  require(static_cast<bool>(buffer), ORVO_SOLVER_NO_MEMORY);
}

/// The schemes' block_size. With variable blocks it only tells entries that are blocks (2) from scalar ones (1).
template <class I>
int64_t scheme_block_size(const analysis<I>& plan) {
  if (plan.variable_blocks) return plan.unsymmetric ? 1 : 2;
  return plan.block_size;
}

/// One thread's dense work area, in blocks of that size
template <class I>
int64_t work_blocks(const analysis<I>& plan) {
  const int64_t size = scheme_block_size(plan);
  return ceil_div(pds::work_area_size(plan.tallest_panel, plan.widest_panel), size * size);
}

/// The analysed matrix, with its present values and scales, as the layer takes it
template <class T, class I>
pds::factor_job<T, I> job_of(const checked_matrix<T, I>& matrix, const analysis<I>& plan, const scaling<T>& scales,
                             pds::factor_form form, real_of<T> threshold) {
  pds::factor_job<T, I> job{.structure = plan.structure(),
                            .form = form,
                            .threshold = threshold,
                            .entries = {.a_values = matrix.factor_input(),
                                        .entry_col_start = plan.entry_col_start.data(),
                                        .entry_target = plan.entry_target.data(),
                                        .entry_value_pos = plan.entry_value_pos.data(),
                                        .u_entry_col_start = plan.u_entry_col_start.data(),
                                        .u_entry_target = plan.u_entry_target.data(),
                                        .scale = scales.scale.empty() ? nullptr : scales.scale.data(),
                                        .entry_scale_row = plan.entry_scale_row.data(),
                                        .entry_scale_col = matrix.rows.index.data(),
                                        .blocks_by_rows = matrix.blocks_by_rows,
                                        .input_block_offset = plan.input_block_offset.data()}};
  job.structure.block_size = scheme_block_size(plan);
  return job;
}

}  // namespace orvo::solver
