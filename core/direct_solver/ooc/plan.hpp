// How a budget of memory is spent on a factor on disk. All of it is arithmetic on sizes.
//
//   always        pivots, the factor's diagonal, the store's tables and blocks
//   a team        the update lists, each thread's scratch, the schedule, and buffers for one branch and one window
//   one thread    the update lists, its scratch, and buffers for the target and one source
//   a solve       one run of each stream
#pragma once

#include <optional>

#include "core/direct_solver/ooc/control.hpp"
#include "core/types.hpp"

namespace orvo::pds {

struct ooc_sizes {
  int64_t value_bytes = 0, index_bytes = 0;
  bool has_u = false;
  int64_t values_per_column = 1;  // that stay in memory: D, and the diagonals that the caller wants
  int64_t n = 0, panels = 0;
  int64_t updates = 0;                           // pairs of a source and a target
  int64_t row_entries = 0, l_entries = 0;        // of all panels
  int64_t tallest = 0, widest = 0, largest = 0;  // rows, columns and values of an L panel
  int64_t most_matrix_entries = 0;               // in an L or a U panel

  /// Values of one thread's dense work area: a product is no larger than its target.
  int64_t work_values() const { return largest + 2 * widest * widest; }
};

struct memory_plan {
  ooc_scheme scheme = team_scheme;
  int64_t threads = 1;
  int64_t block_bytes = 0;                       // of the store
  int64_t row_capacity = 0, value_capacity = 0;  // elements of the buffers; U has one like L's
  int64_t branch_rows = 0, branch_values = 0;    // how much of them a branch with sources may fill
  int64_t schedule_bytes = 0;                    // that its tables may take
  int64_t bytes = 0;                             // the peak
};

inline constexpr int64_t default_memory_bytes = int64_t{1} << 30;

/// The analysis should cut its panels to no more values, so that a team has several to share.
constexpr int64_t panel_values_within(int64_t budget, int64_t value_bytes) { return budget / 64 / value_bytes; }

/// The largest team, out of `threads`, half of them and so on, that has room; else the one-thread loop; else nothing.
ORVO_CORE_API std::optional<memory_plan> plan_memory(const ooc_sizes& sizes, int64_t budget, int64_t threads);

/// After `refused` was too small: a budget that will do, also for a new analysis, which cuts wider panels for it.
ORVO_CORE_API int64_t least_budget(const ooc_sizes& sizes, int64_t refused);

}  // namespace orvo::pds
