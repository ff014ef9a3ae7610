// What a caller asks for, checked and put into effect. The cluster solver shares this with the single machine's.
#pragma once

#include <algorithm>
#include <cstring>

#include "orvo/serv.h"
#include "orvo/solver.h"

namespace orvo::solver {

/// Whether an enumerator from a C caller lies between 0 and `last`
template <class Enum>
bool known(const Enum& value, Enum last) {
  unsigned number;
  static_assert(sizeof number == sizeof value);
  std::memcpy(&number, &value, sizeof number);
  return number <= static_cast<unsigned>(last);
}

/// The given options or the defaults, with `threads` at least 1. Both throw `failure`.
orvo_solver_options checked_options(const orvo_solver_matrix& a, const orvo_solver_options* given);
orvo_solve_options checked_options(const orvo_solve_options* given);

/// Calls run(T, I) with a value and an index of the types that a checked description names.
template <class Run>
void with_types(const orvo_solver_matrix& a, Run&& run) {
  const auto with_index = [&](auto index) {
    switch (a.value_type) {
      case ORVO_SOLVER_DOUBLE: return run(double{}, index);
      case ORVO_SOLVER_FLOAT: return run(float{}, index);
      case ORVO_SOLVER_COMPLEX16: return run(orvo_complex16{}, index);
      default: return run(orvo_complex8{}, index);
    }
  };
  if (a.index_type == ORVO_SOLVER_INT32)
    with_index(int32_t{});
  else
    with_index(int64_t{});
}

/// As many of the threads as have `share` of the work each; all of them if the counts are fixed.
inline int64_t deserved_threads(int64_t threads, double work, double share) {
  if (!orvo_serv_get_dynamic()) return threads;
  return static_cast<int64_t>(std::clamp(work / share, 1.0, static_cast<double>(threads)));
}

/// A solve gives each thread at least so many entries of the factor, counted once for each column.
inline constexpr double solved_entries_a_thread = 100000;

/// The calling thread's budget for the span of one call: several routines of the layer size their teams by it.
class scoped_budget {
 public:
  explicit scoped_budget(int threads) : before_(orvo_serv_set_num_threads_local(threads)) {}
  ~scoped_budget() { orvo_serv_set_num_threads_local(before_); }
  scoped_budget(const scoped_budget&) = delete;

 private:
  int32_t before_;
};

}  // namespace orvo::solver
