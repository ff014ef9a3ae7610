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
// With a single stage the positions may also hold any other sequence of branches that keep their upper parts from one
// to the next; the front's schedule is one.
#pragma once

#include "core/direct_solver/ooc/store.hpp"
#include "direct_solver/ooc/status.hpp"
#include "direct_solver/ooc/step_gate.hpp"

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

/// The walk, which all threads share. A step of it is the read of a window or a pass over one part. Of each thread's
/// worker it needs
///   read_window(panels, share, shares)
///   has_sources(panel), has_all_sources(panel)   whether any, or all, have announced themselves
///   visit(panel, pass)
template <class I>
class branch_walk {
 public:
  /// `visits` has a zero for each panel.
  branch_walk(const branch_schedule<I>& schedule, panel_store& store, bool with_u, factor_status& status,
              uint32_t* visits)
      : schedule_(schedule), store_(store), streams_(panel_streams(with_u)), status_(status), visits_(visits) {
    begin_branch();
  }

  template <class Worker>
  void run(Worker& worker, int64_t team) {
    gate_.take_steps(
        [&] {
          if (step_ == step::read) read_shares(worker, team);
          if (step_ == step::pass) pass_over_part(worker, team);
          return step_ != step::end;
        },
        [&] { prepare_step(); });
  }

 private:
  enum class step { read, pass, end };

  // --- Within a step: all threads that have come

  template <class Worker>
  void read_shares(Worker& worker, int64_t team) {
    for (int64_t share = draw(); share < team; share = draw()) worker.read_window(window_, share, team);
  }

  /// Each thread goes up through the panels and visits those that nobody has taken. So the lowest one that waits has
  /// only sources that are under way.
  template <class Worker>
  void pass_over_part(Worker& worker, int64_t team) {
    const bool owned = schedule_.level_owner[schedule_.at(levels_.first + level_, position_)] == 1;
    const panel_pass pass = {window_, branch(), owned && window_.empty()};
    if (pass.factor_now) factor_subtrees(worker, pass, team);
    for (int64_t s = parts_[level_].first; s < parts_[level_].last; ++s)
      if ((pass.factor_now || worker.has_sources(s)) && take(s)) worker.visit(s, pass);
  }

  /// In a postorder most panels wait for the one before them. So the threads first take long runs, far from each other,
  /// and factor there what needs no waiting: the subtrees within the run. That leaves the separators above them.
  template <class Worker>
  void factor_subtrees(Worker& worker, const panel_pass& pass, int64_t team) {
    constexpr int64_t runs_per_thread = 4;
    const range part = parts_[level_];
    const int64_t runs = runs_per_thread * team;
    for (int64_t k = draw(); k < runs; k = draw()) {
      const range run = split_remainder_first(part.size(), runs, k);
      for (int64_t s = part.first + run.first; s < part.first + run.last; ++s)
        if (worker.has_all_sources(s) && take(s)) worker.visit(s, pass);
    }
  }

  int64_t draw() { return orvo_pds_get_jpanel(drawn_); }

  /// True for one thread in a step, and for none after a failure
  bool take(int64_t s) const {
    const std::atomic_ref visit(visits_[s - 1]);
    return visit.load(std::memory_order_relaxed) != step_number_ && !status_.failed() &&
           visit.exchange(step_number_, std::memory_order_relaxed) != step_number_;
  }

  std::span<const range> branch() const { return {parts_.data(), static_cast<size_t>(levels_.size())}; }

  // --- Between the steps: one thread

  void prepare_step() {
    ++step_number_;
    drawn_.next = 0;
    if (status_.failed())
      step_ = step::end;
    else if (step_ == step::read)
      step_ = step::pass;
    else if (level_ + 1 < levels_.size())
      ++level_;
    else if (!window_.empty())
      begin_window();
    else
      begin_branch();
  }

  /// False after the last position of the last stage
  bool next_position() {
    const int64_t stride = int64_t{1} << (levels_.first - 1);
    position_ += stride;
    if (!levels_.empty() && position_ <= int64_t{1} << (schedule_.tree_levels - 1)) return true;
    do {
      if (stages_begun_ >= schedule_.nstages) return false;
      levels_ = {schedule_.stage_level[stages_begun_], schedule_.stage_level[stages_begun_ + 1]};
      ++stages_begun_;
    } while (levels_.empty());
    position_ = int64_t{1} << (levels_.first - 1);
    return true;
  }

  void begin_branch() {
    step_ = step::end;
    if (status_.failed() || !next_position()) return;
    const I* const numbers = schedule_.level_part + schedule_.at(levels_.first, position_);
    for (int64_t k = 0; k < levels_.size(); ++k) parts_[k] = schedule_.panels_of(numbers[k], numbers[k]);
    for (const stream_code code : streams_)
      if (!orvo_pds_ooc_set_branch(store_, code, branch()))
        return fail(code == row_stream ? target_rows_missing : target_l_missing);
    sources_ = schedule_.sources_below(numbers[0]);
    begin_window();
  }

  /// When no sources are left the window is empty, and the branch has its last passes.
  void begin_window() {
    range& left = sources_[0].empty() ? sources_[1] : sources_[0];
    level_ = 0;
    window_ = left;
    step_ = step::pass;
    if (left.empty()) return;
    for (const stream_code code : streams_) window_ = orvo_pds_ooc_look_set_pnls(store_, code, window_);
    if (window_.empty()) return fail(window_empty);
    left.first = window_.last;
    step_ = step::read;
  }

  void fail(ooc_failure code) {
    fail_for_store(status_, code);
    step_ = step::end;
  }

  branch_schedule<I> schedule_;
  panel_store& store_;
  std::span<const stream_code> streams_;
  factor_status& status_;
  uint32_t* visits_;  // for each panel the last step in which it was taken

  step step_ = step::end;
  uint32_t step_number_ = 1;
  int64_t stages_begun_ = 0, position_ = 0;
  range levels_ = {1, 1};
  std::array<range, most_branch_levels> parts_;  // from the bottom up
  int64_t level_ = 0;                            // which of them
  std::array<range, 2> sources_;                 // that are still to be read
  range window_ = {1, 1};

  step_gate gate_;
  panel_counter drawn_;
};

}  // namespace orvo::pds
