// One thread's part in the work of its rank: how it meets the others, draws supernodes and takes the steps of the
// single machine on them.
#pragma once

#include "cluster_solver/factor/levels.hpp"

namespace orvo::cluster {

/// What the threads of a rank share and change
template <class T, class I>
struct rank_state {
  pds::factor_job<T, I> job;
  pds::progress_report progress;
  pds::factor_status status = {};
  pds::panel_counter draws[quarters] = {};  // all but the first for a team in quarters
  bool verdict = false;                     // of thread 0, between two barriers
  pds::pivot_counts counts = {};
};

template <class T, class I>
class rank_worker {
 public:
  rank_worker(const rank_call<T, I>& of_rank, rank_state<T, I>& shared, int64_t number, int64_t team_size)
      : call(of_rank), state(shared), thread(number), team(team_size), step(shared.job, of_rank.work[number]) {}

  /// The whole team calls it. Thread 0 runs decide() while the others wait, and all get its result; the draws then
  /// start again. Threads branch on this alone: the status could change while a slow one reads it.
  template <class Decide>
  bool lead(Decide&& decide) const {
    team_barrier(team);
    if (thread == 0) {
      state.verdict = decide();
      for (pds::panel_counter& counter : state.draws) counter.next.store(0, std::memory_order_relaxed);
    }
    team_barrier(team);
    return state.verdict;
  }

  /// Runs body(k) for the k that this thread draws, one at a time. At most once between two calls of lead().
  template <class Body>
  void draw(range all, Body&& body) const {
    const auto next = [&] { return all.first + pds::orvo_pds_get_jpanel(state.draws[0]); };
    for (int64_t k = next(); k < all.last; k = next()) body(k);
  }

  /// Clears one of the rank's own supernodes and copies the matrix's entries in, unless they are there already.
  void load(const pds::panel_view<T, I>& panel) const {
    if (call.entries.entry_col_start)
      pds::scatter(call.factor.structure, call.form, call.entries, panel, panel.columns);
  }

  /// Factors a supernode that has all its updates. Rank 0 reports its progress, and may be told to stop.
  void factor(const pds::panel_view<T, I>& panel) {
    pds::factor_status outcome;
    step.factor(panel, outcome);
    if (outcome.failed()) state.status.fail(outcome.get());
    if (outcome.get() < 0) ++unusable_pivots_;
    if (call.comm.rank() != 0) return;
    state.progress.add(panel, pending_work_);
    if (thread == 0 && state.progress.tell(pending_work_)) state.status.fail(pds::status_failed);
  }

  pds::pivot_counts counts() const {
    pds::pivot_counts mine = step.counts();
    mine.perturbed += unusable_pivots_;
    return mine;
  }

  const rank_call<T, I>& call;
  rank_state<T, I>& state;
  const int64_t thread, team;
  pds::panel_step<T, I> step;

 private:
  int64_t pending_work_ = 0;
  int64_t unusable_pivots_ = 0;
};

}  // namespace orvo::cluster
