// What an analysis becomes on disk: the file with the lists of all panels, and the order in which a team takes them.
#pragma once

#include "core/direct_solver/ooc/plan.hpp"
#include "core/direct_solver/ooc/store.hpp"
#include "front/solver/analysis/analysis.hpp"

namespace orvo::solver {

/// A store, and its tables of where each panel starts in a stream
struct factor_file {
  array<int64_t> l_start, u_start, l_entry_start, u_entry_start, target_start;
  pds::panel_store store;

  /// Describes the streams of a factor; there is no file yet.
  template <class I>
  void describe(const analysis<I>& plan, int64_t value_bytes, const pds::memory_plan& memory);

  /// Makes the file and writes all streams but the values. False if the store has failed.
  template <class I>
  bool create(const analysis<I>& plan, const char* directory);
};

/// The tables that direct_solver/ooc/branches.hpp walks
template <class I>
struct disk_schedule {
  int64_t tree_levels = 0;
  array<I> part_panels, stage_level, level_part, level_owner, src_first_part, src_depth;
};

/// Cuts the panels into consecutive slabs that fit the plan, each a branch of its own. Its sources are all panels from
/// the first one that updates it on; in a postorder few of them are read in vain.
template <class I>
disk_schedule<I> schedule_slabs(const analysis<I>& plan, const pds::memory_plan& memory);

}  // namespace orvo::solver
