// The task graph of the factorizations that work on column panels: LU, QR and packed fronts.
//
// Panels count from 0. The first `sources` of them are factored, panel 0 before the graph starts, and each is applied
// to every panel on its right. A task applies one source to a run of targets; the task that brings a source its last
// update also factors it. Every panel receives its sources in order, so only the width of a run depends on timing.
//
//   panel     0   1   2   3   4   5   6   7       Panel 2 is the next to be factored. It and its neighbour go first and
//   factored  x   x                               alone, so that the chain of factorizations runs ahead of the updates.
//   applied   -   1   1   1   0   0   0   0       Other workers take runs of those that lag most: 4 and 5, 6 and 7.
//
// Sources may form groups, which the panels behind them take whole, once their last source is factored and all are
// packed.
#pragma once

#include <atomic>

#include "core/range.hpp"
#include "core/serv/work_buffer.hpp"

namespace orvo {

enum class task_kind : int64_t {
  finished = -1,  // nothing is left to hand out, or the graph was stopped
  none = 0,       // nothing is ready now
  update = 1,
  factor = 2,  // update one panel, then factor it
  pack = 3,    // one source, for those who will take its group; without targets
};

struct panel_task {
  task_kind kind = task_kind::none;
  range sources = {0, 0};
  range targets = {0, 0};

  bool is_work() const { return kind != task_kind::finished && kind != task_kind::none; }
};

/// The sources from `first` to `last` form groups of `size`; any other is a group of its own. A panel takes the groups
/// before it whole, and the sources of its own group one by one:
///
///   0 | 1 2 3 4 | 5 6 7 8 | 9 | 10      first 1, last 9, size 4: panel 7 takes 0, then 1 to 4, then 5, then 6
struct source_groups {
  int64_t first = 0, last = 0, size = 0;

  constexpr range of(int64_t source) const {
    if (source < first || source >= last) return {source, source + 1};
    const int64_t begin = first + (source - first) / size * size;
    return {begin, begin + size};
  }
  /// No more than two groups are packed at a time. They take turns.
  constexpr int64_t slot_of(range group) const { return (group.first - first) / size % 2; }
};

/// All members may be called from any thread. What a worker wrote before it committed a task is seen by those who get
/// the tasks that follow from it.
class ORVO_CORE_API panel_graph {
 public:
  /// `look_ahead`: how many of the panels to be factored next go first
  panel_graph(int64_t panels, int64_t sources, int64_t workers, int64_t widest_run, int64_t look_ahead = 2,
              const source_groups& groups = {});
  /// False without memory
  explicit operator bool() const { return static_cast<bool>(panels_); }

  /// Marks a task as done, if it is work, and hands out the next one. Never waits.
  panel_task commit_assign(const panel_task& done);
  /// The same, but waits while nothing is ready: the answer is work, or `finished`.
  panel_task next(const panel_task& done);
  /// Every worker's next answer is `finished`.
  void stop();
  bool stopped() const { return stopped_.load(std::memory_order_acquire); }

  /// The number of leading sources that are factored and whose every update is committed: no task touches them again.
  int64_t finished_sources() const { return finished_sources_.load(std::memory_order_acquire); }
  /// For workers with other things to do: read changes(), ask for a task, and with nothing to do wait for a change.
  uint64_t changes() const { return changes_.load(std::memory_order_acquire); }
  void wait_for_change(uint64_t seen) const;

 private:
  struct panel {
    int64_t applied;  // sources committed
    int64_t handed;   // and handed out
    // as a source:
    int64_t first_waiting;  // every target before this one has been handed it
    int64_t open_updates;   // targets that have not committed it
    bool packed;
  };

  void commit(const panel_task& task);
  panel_task choose(bool others_first);
  int64_t end_of_urgent() const { return std::min(factored_ + look_ahead_, sources_); }
  panel_task urgent_task() const;
  panel_task packing_task();
  panel_task oldest_task();
  range ready_sources(int64_t target) const;

  work_buffer<panel> panels_;
  const int64_t count_, sources_, workers_, widest_run_, look_ahead_;
  const source_groups groups_;

  alignas(64) int32_t lock_ = 0;
  int64_t factored_ = 1;
  int64_t oldest_source_ = 0;  // those before it have been handed to all their targets
  int64_t next_to_pack_;

  alignas(64) std::atomic<uint64_t> changes_{0};
  std::atomic<int64_t> finished_sources_{0};
  std::atomic<bool> stopped_{false};
};

}  // namespace orvo

// The graphs of the drivers. In a reproducibility mode every run is one panel, so that no product depends on timing.

/// LU: `workers` teams share the panels, of which the first `sources` are factored.
ORVO_CORE_API orvo::panel_graph orvo_lapack_dag1d_init(int64_t workers, int64_t panels, int64_t sources,
                                                       int64_t look_ahead, int64_t widest_run,
                                                       const orvo::source_groups& groups = {});
/// QR: `last` is the last panel that holds reflectors.
ORVO_CORE_API orvo::panel_graph orvo_lapack_cdag1d_team_init(int64_t panels, int64_t last, int64_t teams,
                                                             int64_t widest_run);
/// Packed fronts: every task has one target.
ORVO_CORE_API orvo::panel_graph orvo_lapack_dag1s_init(int64_t panels, int64_t sources, int64_t workers);
