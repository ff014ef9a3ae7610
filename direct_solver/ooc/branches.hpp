// The team's walk through a factor on disk. It knows neither values nor kinds.
//
// The panels are divided into parts, runs of consecutive ones, that stand on the levels of a binary tree. A stage is a
// range of levels, and a branch is the path through them above one position. The branch stays in memory while its
// earlier sources stream past it in windows; a last pass factors those of its parts that no later branch shares.
//
//   level 3            7                stage of levels 2 and 3:   branch (5, 7): windows over 1 2, factor 5
//   level 2        5       6                                       branch (6, 7): windows over 3 4, factor 6 and 7
//   level 1      1   2   3   4
//
// The front's schedule has one stage of one level: its parts are slabs, and their sources all that may update them.
#pragma once

#include "core/direct_solver/ooc/store.hpp"
#include "direct_solver/factor/panel_step.hpp"

namespace orvo::pds {

/// All count from 1.
template <class I>
struct branch_schedule {
  int64_t tree_levels = 0, nstages = 0;
  const I* part_panels = nullptr;     // for each part its first and its last panel
  const I* stage_level = nullptr;     // nstages + 1: the first level of each stage
  const I* level_part = nullptr;      // tree_levels x positions
  const I* level_owner = nullptr;     // the same; 1: the part is factored from this position
  const I* src_first_part = nullptr;  // for the bottom part of a branch: the first leaf below it, or 0
  const I* src_depth = nullptr;       // d: there are 2^(d - 1) leaves, and two fewer inner parts just before it

  range panels_of(int64_t first_part, int64_t last_part) const {
    return {part_panels[2 * first_part - 2], part_panels[2 * last_part - 1] + int64_t{1}};
  }
  int64_t at(int64_t level, int64_t position) const { return (position - 1) * tree_levels + level - 1; }

  /// The two runs of panels outside a branch that may update it
  std::array<range, 2> sources_below(int64_t part) const {
    const range none = {1, 1};
    const int64_t first_leaf = src_first_part[part - 1];
    if (first_leaf <= 0) return {none, none};
    const int64_t leaves = int64_t{1} << (src_depth[part - 1] - 1), inner = leaves - 2;
    return {panels_of(first_leaf, first_leaf + leaves - 1), inner > 0 ? panels_of(part - inner, part - 1) : none};
  }
};

/// One visit of the team to the panels of a part
struct panel_pass {
  range window;
  std::span<const range> branch;
  bool factor_now;

  bool has_in_memory(int64_t s) const {
    return window.holds(s) || std::ranges::any_of(branch, [s](range part) { return part.holds(s); });
  }
};

/// What the threads of a walk share
struct walk_cell {
  panel_counter next_panel;
  bool going_on = true;
};

/// One thread's walk. Of the worker it needs
///   read_window(panels)   this thread's share of it
///   visit(panel, pass)    returns the panel's height
///   fail(code)            for an ooc_failure
template <class I, class Worker>
class branch_walk {
 public:
  branch_walk(const branch_schedule<I>& schedule, panel_store& store, bool with_u, const factor_status& status,
              walk_cell& cell, Worker& worker, int64_t thread, int64_t team)
      : schedule_(schedule),
        store_(store),
        streams_(panel_streams(with_u)),
        status_(status),
        cell_(cell),
        worker_(worker),
        thread_(thread),
        team_(team) {}

  void run() {
    for (int64_t stage = 0; stage < schedule_.nstages; ++stage) {
      levels_ = {schedule_.stage_level[stage], schedule_.stage_level[stage + 1]};
      if (levels_.empty()) continue;
      const int64_t step = int64_t{1} << (levels_.first - 1), positions = int64_t{1} << (schedule_.tree_levels - 1);
      for (position_ = step; position_ <= positions; position_ += step)
        if (!take_branch()) return;
    }
  }

 private:
  /// One thread does the step while the others wait, and all go by its note of the status: a thread that looked for
  /// itself might see a failure that a faster one has had since, and miss the next barrier.
  template <class Step>
  bool agree(Step&& step) const {
    team_barrier(team_);
    if (thread_ == 0) {
      step();
      cell_.going_on = !status_.failed();
    }
    team_barrier(team_);
    return cell_.going_on;
  }

  std::span<const range> branch() const { return {parts_.data(), static_cast<size_t>(levels_.size())}; }

  bool take_branch() {
    const I* const numbers = schedule_.level_part + schedule_.at(levels_.first, position_);
    for (int64_t k = 0; k < levels_.size(); ++k) parts_[k] = schedule_.panels_of(numbers[k], numbers[k]);
    const bool placed = agree([&] {
      for (const stream_code code : streams_)
        if (!orvo_pds_ooc_set_branch(store_, code, branch()))
          return worker_.fail(code == row_stream ? target_rows_missing : target_l_missing);
    });
    if (!placed) return false;

    for (range sources : schedule_.sources_below(numbers[0])) {
      while (!sources.empty()) {
        const range window = load_window(sources);
        if (window.empty() || !pass_over_levels(window)) return false;
        sources.first = window.last;
      }
    }
    return pass_over_levels({1, 1});
  }

  /// Every thread comes to the same window.
  range load_window(range sources) const {
    for (const stream_code code : streams_) sources = orvo_pds_ooc_look_set_pnls(store_, code, sources);
    team_barrier(team_);  // the last window is no longer in use
    if (sources.empty())
      worker_.fail(window_empty);
    else
      worker_.read_window(sources);
    return sources;
  }

  /// The panels are handed out in ascending order, so the lowest one that waits has only sources that are under way.
  bool pass_over_levels(range window) const {
    for (int64_t k = 0; k < levels_.size(); ++k) {
      if (!agree([&] { cell_.next_panel.next = 0; })) return false;
      const bool owned = schedule_.level_owner[schedule_.at(levels_.first + k, position_)] == 1;
      const panel_pass pass = {window, branch(), owned && window.empty()};
      queue_reader queue(cell_.next_panel, parts_[k]);
      for (int64_t s = queue.next(); s != 0 && !status_.failed(); s = queue.next()) queue.met(worker_.visit(s, pass));
    }
    return true;
  }

  const branch_schedule<I>& schedule_;
  panel_store& store_;
  std::span<const stream_code> streams_;
  const factor_status& status_;
  walk_cell& cell_;
  Worker& worker_;
  int64_t thread_, team_;

  range levels_ = {1, 1};
  int64_t position_ = 0;
  std::array<range, most_branch_levels> parts_;  // from the bottom up
};

}  // namespace orvo::pds
