// The plan of a solve, from the solver's record: threads, panels, the rows that come and go, and how they are scaled.
#pragma once

#include <algorithm>
#include <optional>

#include "core/direct_solver/solve/form.hpp"

namespace orvo::pds {

/// Below either size a solve stays on one thread.
inline constexpr int64_t threaded_solve_rows = 10000, threaded_solve_entries = 250000;

/// The switches of the gather, or of the scatter
struct transfer_plan {
  int64_t first_row = 1;  // scalar, from 1
  int64_t scale_on = 0;
  int64_t scale_divide = 0;
  constexpr bool operator==(const transfer_plan&) const = default;
};

struct driver_plan {
  factor_form form;
  int64_t threads = 1;
  int64_t scalar_rows = 0;
  int64_t phase = whole_solve;
  bool forward_with_diagonal = false;
  int64_t partial = all_rows;
  range panels = {1, 1};
  transfer_plan gather, scatter;  // the rows above the gather's first are set to zero
  bool one_thread_request = false;
  bool tree_usable = false;  // for one column at a time
};

namespace driver_rules {

/// Between the phases, the caller of an indefinite solve holds the vector in his own scale; other kinds hand it over
/// unscaled. `opening` is the phase that reads b, for the gather, or that makes x, for the scatter.
constexpr transfer_plan scaling(const orvo_pds_solver_struct& solver, factor_form form, int64_t opening) {
  const int64_t phase = solver.solve_phase;
  const int64_t closing = opening == forward_phase ? backward_phase : forward_phase;
  const bool intermediate = phase == closing || phase == diagonal_phase;
  transfer_plan plan;
  plan.scale_on = intermediate && !form.has_d() ? 0 : solver.scale_on;
  plan.scale_divide = phase == closing ? 1 : 0;
  return plan;
}

/// The table of a factor that was not cut into subtrees
template <class I>
constexpr bool is_trivial_tree(const I* tree, int64_t nsuper) {
  return tree[0] == 1 && tree[1] == nsuper - 1 && tree[2] == nsuper && tree[3] == nsuper;
}

}  // namespace driver_rules

/// Nothing if the record asks for the impossible. `scalar_start` is read only with variable blocks, and `tree` only if
/// there are threads for it.
template <class I>
constexpr std::optional<driver_plan> plan_solve(const orvo_pds_solver_struct& solver, const int64_t* iparm,
                                                int64_t nrhs, const I* row_snode, const I* tree,
                                                const int64_t* scalar_start) {
  const std::optional<factor_form> form = factor_form_of(solver);
  const int64_t n = solver.n, partial = iparm[iparm_partial_mode], last_rows = iparm[iparm_partial_rows];
  const bool variable_blocks = solver.is_vbsr == 1, trailing = solver.trailing_mode != 0;
  if (!form || n < 1 || (solver.bs < 1 && !variable_blocks)) return std::nullopt;
  if (partial > 0 && last_rows > n) return std::nullopt;
  if (trailing && (solver.trailing_rows < 1 || solver.trailing_rows > n)) return std::nullopt;
  const auto scalar_rows_before = [&](int64_t row) {
    return variable_blocks ? scalar_start[row] - 1 : row * solver.bs;
  };

  driver_plan plan;
  plan.form = *form;
  plan.scalar_rows = scalar_rows_before(n);
  const bool small = n < threaded_solve_rows || solver.solve_size < threaded_solve_entries;
  plan.threads = small || (solver.serial_flag != 0 && nrhs == 1) ? 1 : solver.solve_threads;
  plan.one_thread_request = solver.serial_flag == 1 || solver.ctl_request == 1;
  plan.phase = solver.solve_phase;
  plan.forward_with_diagonal = trailing;
  plan.partial = std::max<int64_t>(partial, all_rows);
  plan.panels = {1, solver.nsuper + 1};
  plan.gather = driver_rules::scaling(solver, *form, forward_phase);
  plan.scatter = driver_rules::scaling(solver, *form, backward_phase);

  if (partial > 0 && last_rows > 0) {
    plan.panels.first = row_snode[n - last_rows];
    // Between the phases, the vector has all rows of the panel that holds the first of them.
    const int64_t first_row = scalar_rows_before(n - last_rows) + 1;
    const int64_t panel_row =
        scalar_rows_before(std::lower_bound(row_snode, row_snode + n, plan.panels.first) - row_snode) + 1;
    const bool reads_b = plan.phase == whole_solve || plan.phase == forward_phase;
    const bool makes_x = plan.phase == whole_solve || plan.phase == backward_phase;
    if (partial == b_and_x_in_last_rows || (partial == b_in_last_rows && plan.phase != backward_phase))
      plan.gather.first_row = reads_b ? first_row : panel_row;
    if (partial == b_and_x_in_last_rows || partial == x_in_last_rows)
      plan.scatter.first_row = makes_x ? first_row : panel_row;
  }

  // Around a Schur complement the sweeps stop before it, and the middle step is a whole solve with it.
  if (trailing && plan.phase != whole_solve) {
    const int64_t first_trailing = row_snode[n - solver.trailing_rows];
    plan.partial = all_rows;  // no sweep may be widened across that border
    if (plan.phase == diagonal_phase) {
      plan.panels.first = first_trailing;
      plan.phase = whole_solve;
    } else {
      plan.panels = {1, first_trailing};
    }
  }

  const bool restricted = trailing || partial != 0 || last_rows != 0;
  const bool serial = plan.threads <= 1 || solver.serial_flag != 0 || plan.one_thread_request;
  plan.tree_usable = !restricted && !serial && solver.dist_threads >= 1 && solver.dist_threads <= plan.threads &&
                     !driver_rules::is_trivial_tree(tree, solver.nsuper);
  return plan;
}

/// Sets the rows that the gather has left out to zero.
template <class T>
void clear_ungathered_rows(const driver_plan& plan, int64_t nrhs, T* x) {
  for (int64_t j = 0; j < nrhs; ++j) std::fill_n(x + j * plan.scalar_rows, plan.gather.first_row - 1, T(0));
}

}  // namespace orvo::pds
