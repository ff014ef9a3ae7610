// The frame of every solve: forward sweep, interchanges and D, backward sweep. A scheme brings the two sweeps.
#pragma once

#include <atomic>

#include "core/direct_solver/solve/sweeps.hpp"
#include "core/serv/work_buffer.hpp"
#include "services/split.hpp"
#include "services/team.hpp"

namespace orvo::pds {

/// One thread's memory
template <class T>
struct solve_worker {
  work_buffer<T> work;       // for the updates of one panel
  work_buffer<T> updates;    // only in a team that shares one column: what this thread has subtracted from later rows
  bool has_updates = false;  // `updates` is no longer all zero

  /// For `columns` of its own; false without memory
  template <class I>
  bool allocate(const solve_factor<T, I>& factor, int64_t columns) {
    work = work_buffer<T>(factor.work_rows * columns);
    return static_cast<bool>(work);
  }
  /// For one column that `workers` threads share
  template <class I>
  bool allocate_shared(const solve_factor<T, I>& factor, int64_t workers) {
    if (workers > 1) updates = work_buffer<T>::zeroed(factor.scalar_rows());
    return allocate(factor, 1) && (workers == 1 || updates);
  }
};

/// The threads of a region agree that all have their memory, before any of them touches x or waits for another.
class memory_agreement {
 public:
  bool agree(bool have_mine, int64_t team) {
    if (!have_mine) lacking_ = true;
    team_barrier(team);
    return reached();
  }
  bool reached() const { return !lacking_; }

 private:
  std::atomic<bool> lacking_{false};
};

/// Run by all threads of a team that shares x; forward(panels) and backward(panels) are its sweeps.
template <class T, class I, class Forward, class Backward>
void run_phases(const solve_factor<T, I>& factor, const solve_steps& steps, rhs_block<T> x, int64_t thread,
                int64_t team, Forward&& forward, Backward&& backward) {
  const bool conjugated = is_complex<T> && factor.form.conjugate;
  const range rows = split_even(factor.scalar_rows(), team, thread);
  if (conjugated) {
    conjugate_rows(factor.form, rows, x);
    team_barrier(team);
  }
  if (steps.forward) {
    forward(steps.forward_panels);
    team_barrier(team);
  }
  if (factor.form.has_d()) {
    const range share = split_even(factor.panels().size(), team, thread);
    solve_between_sweeps(factor, steps, {share.first + 1, share.last + 1}, x);
    team_barrier(team);
  }
  if (steps.backward) backward(steps.backward_panels);
  if (conjugated) {
    team_barrier(team);
    conjugate_rows(factor.form, rows, x);
  }
}

/// All phases on one thread; `work` holds work_rows x nrhs values.
template <class T, class I>
void solve_alone(const solve_factor<T, I>& factor, const solve_steps& steps, rhs_block<T> x, T* work) {
  if (x.nrhs < 1) return;
  run_phases(
      factor, steps, x, 0, 1, [&](range panels) { orvo_pds_ll_fwd(factor, panels, x, work); },
      [&](range panels) { orvo_pds_ll_bwd(factor, panels, x, work); });
}

}  // namespace orvo::pds
