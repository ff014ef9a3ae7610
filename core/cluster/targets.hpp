// The supernodes that one supernode updates: those that its rows below its own columns belong to.
#pragma once

#include "core/direct_solver/factor.hpp"

namespace orvo::cluster {

/// Calls visit(target, length) for each, ascending. `length` counts the source's rows from the target's first one to
/// the end of its list. Supernodes count from 1.
template <class I, class Visit>
void for_each_target(const pds::factor_structure<I>& f, int64_t source, Visit&& visit) {
  const int64_t end = f.super_rows_start[source] - 1;
  int64_t target = source;
  for (int64_t p = f.super_rows_start[source - 1] - 1 + pds::columns_of(f, source).size(); p < end; ++p) {
    if (f.super_rows[p] < f.super_first_col[target]) continue;
    target = f.col_super[f.super_rows[p] - 1];
    visit(static_cast<I>(target), static_cast<I>(end - p));
  }
}

}  // namespace orvo::cluster
