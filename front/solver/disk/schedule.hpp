// Which panels a team keeps in memory while it factors others, and what it reads again: arithmetic on the analysis.
//
// In a postorder a tree of panels is a run, and so is its top, the separator. That stays in memory while the trees
// below it are factored in turn, and gets their updates at once. Where a top doesn't fit beside those above it, what
// lies below is factored before all of these, with the whole memory, and is read again to update them.
//
//   panels     1 2 3     4 5 6    7 8        1 2 3 | 7 8         factor 1 to 3
//   tree       (trees below)     (top)       4 5 6 | 7 8         factor 4 to 6, then 7 and 8
#pragma once

#include "core/direct_solver/ooc/plan.hpp"
#include "front/solver/analysis/analysis.hpp"

namespace orvo::solver {

/// The tables that direct_solver/ooc/branches.hpp walks
template <class I>
struct disk_schedule {
  int64_t tree_levels = 0;
  array<I> part_panels, stage_level, level_part, level_owner, src_first_part, src_depth;

  int64_t bytes() const {
    const size_t entries = part_panels.size() + level_part.size() + level_owner.size() + 2 * src_depth.size();
    return static_cast<int64_t>(entries * sizeof(I));
  }
};

/// What fits a team's plan and reads least
template <class I>
disk_schedule<I> schedule_branches(const analysis<I>& plan, const pds::memory_plan& memory);

}  // namespace orvo::solver
