// What an analysis becomes on disk: the file with the lists of all panels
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

}  // namespace orvo::solver
