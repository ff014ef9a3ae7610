// The solver behind the C interface. Its functions throw `failure` or std::bad_alloc.
//
// From the top down a call goes through interface.cpp, solver.cpp, which joins the phases, and
//
//   analysis     analysis/analysis.cpp and the steps in steps.hpp there. The order is decided in order.cpp there, with
//                direct_solver/ordering/; then direct_solver/symbolic/
//   factor       matrix.cpp copies the values, and analysis/scaling.cpp finds their scales; then memory/factor.cpp and
//                direct_solver/factor/: entries.cpp, and queue.cpp or tree_levels.cpp. Each panel takes the steps of
//                panel_step.hpp there, with the kernels of core/direct_solver/kernels/
//   solve        memory/sweeps.cpp, then direct_solver/solve/
//   refinement   refinement/refine.cpp
//
// With the factor on disk, disk/ and direct_solver/ooc/ take the place of memory/ and what it calls. On the way back
// solver.cpp makes a `failure` of a bad outcome, and interface.cpp the user's status of that.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "direct_solver/sync.hpp"
#include "orvo/solver.h"

/// What any thread may ask for at any time, also while the solver is busy
class orvo_solver_last_statistics {
 public:
  void set(const orvo_solver_statistics& statistics) {
    const std::lock_guard guard(lock_);
    statistics_ = statistics;
  }
  orvo_solver_statistics get() const {
    const std::lock_guard guard(lock_);
    return statistics_;
  }

 private:
  mutable orvo::pds::word_lock lock_;
  orvo_solver_statistics statistics_ = {};
};

struct orvo_solver {
  virtual ~orvo_solver() = default;

  mutable std::atomic<bool> busy{false};           // with one of the calls below
  mutable orvo_solver_last_statistics statistics;  // as of the last one that ended

  virtual void factor(const void* values) = 0;
  virtual void solve(int64_t nrhs, const void* b, void* x, const orvo_solve_options& options) = 0;
  virtual void factor_and_solve(const void* values, const void* b, void* x, const orvo_solve_options& options) = 0;

  virtual void get_schur(void* complement) const = 0;
  virtual void get_diagonals(void* of_matrix, void* pivots) const = 0;
  virtual void get_order(int64_t* order) const = 0;
  virtual orvo_solver_statistics get_statistics() const = 0;
};

namespace orvo::solver {

/// Analyses `a`. Its description and the options have been checked, and options.threads is at least 1.
template <class T, class I>
std::unique_ptr<orvo_solver> make_solver(const orvo_solver_matrix& a, const orvo_solver_options& options);

}  // namespace orvo::solver
