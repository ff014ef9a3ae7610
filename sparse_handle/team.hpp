// The teams of analyses, conversions, sums and sparse products.
#pragma once

#include "core/sparse_handle/records.hpp"
#include "orvo/serv.h"
#include "services/split.hpp"
#include "services/team.hpp"

namespace orvo::handles {

/// Which setting limits a call is part of the interface, and programs rely on it: the analyses and the conversion of
/// coordinates go by the library's budget, the others by OpenMP's own setting.
inline int64_t library_team(double microseconds = long_work, int regions = 1) {
  return thread_budget(0, microseconds, regions);
}
inline int64_t openmp_team() { return omp_get_max_threads(); }
/// The same for a call that takes one thread so long, and costs a team so many regions: 1 where it isn't worth one
inline int64_t openmp_team(double microseconds, int regions) {
  const bool alone = library_team(microseconds, regions) == 1 && largest_budget() > 1;
  return alone ? 1 : openmp_team();
}

/// Calls body(some rows) once on each thread.
template <class Body>
void share_rows(int64_t threads, int64_t rows, Body&& body) {
  run_team(std::min(threads, rows), [&](int64_t t, int64_t team) { body(split_even(rows, team, t)); });
}

/// Calls body(t, team, marks) on each thread, with `columns` zeros of its own. False if a thread had no memory for
/// them.
template <class I, class Body>
bool run_with_marks(int64_t threads, int64_t columns, Body&& body) {
  std::atomic<bool> complete{true};
  run_team(threads, [&](int64_t t, int64_t team) {
    if (const auto marks = work_buffer<I>::zeroed(std::max<int64_t>(columns, 1)))
      body(t, team, marks.data());
    else
      complete = false;
  });
  return complete;
}

/// The same for body(some rows, marks)
template <class I, class Body>
bool share_rows_with_marks(int64_t threads, int64_t rows, int64_t columns, Body&& body) {
  return run_with_marks<I>(std::min(threads, rows), columns,
                           [&](int64_t t, int64_t team, I* marks) { body(split_even(rows, team, t), marks); });
}

}  // namespace orvo::handles
