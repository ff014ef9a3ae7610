// What a factorization tells the outside: its status, its progress, and its counts of pivots.
#pragma once

#include <mutex>
#include <string_view>
#include <utility>

#include "core/direct_solver/kernels/kernels.hpp"
#include "core/direct_solver/status.hpp"
#include "core/direct_solver/vectors.hpp"
#include "core/serv/progress.hpp"
#include "direct_solver/sync.hpp"
#include "services/team_status.hpp"

namespace orvo::pds {

using factor_status = team_status<int64_t>;

/// The (block) column of the factor, from 1, that holds a panel's scalar column `column`, from 1
template <class T, class I>
int64_t column_holding(const panel_view<T, I>& panel, int64_t column) {
  int64_t position = 0;
  while (panel.list.offset(position + 1) < column) ++position;
  return panel.columns.first + position;
}

/// The status for what orvo_pds_fct_block has returned. Without `col_global_index` it names the factor's own column.
template <class T, class I>
int64_t status_of_panel(int64_t info, const panel_view<T, I>& panel, const I* col_global_index) {
  if (info <= 0) return info == 0 ? 0 : status_failed;
  const int64_t column = column_holding(panel, info);
  return col_global_index ? col_global_index[column - 1] : column;
}

/// Adds one thread's counts to those of its team.
inline void merge_counts(const pivot_counts& mine, pivot_counts& all) {
  const std::lock_guard guard(orvo_pds_factor_count_lock);
  all.perturbed += mine.perturbed;
  all.positive += mine.positive;
  all.negative += mine.negative;
}

/// The share of the work that is done. Every thread adds to it; one thread, the caller's, does all the rest.
class progress_report {
 public:
  /// `stage` must end with a zero, which is reported as part of it.
  progress_report(int64_t total_work, bool print, std::string_view stage = "Zovuvod: factorization phase")
      : total_work_(total_work), print_(print), stage_(stage) {}

  /// `pending` is the thread's own, 0 at first. Small panels gather there, so that they don't fight for the counter.
  template <class T, class I>
  void add(const panel_view<T, I>& panel, int64_t& pending) {
    constexpr int64_t finest_share = 4096;
    pending += panel.width * panel.list.length;
    if (pending >= total_work_ / finest_share)
      work_done_.fetch_add(std::exchange(pending, 0), std::memory_order_relaxed);
  }

  void open() const {
    if (print_) orvo_pds_prints_per_cent(percent_line::open, 0);
  }

  /// Returns whether the progress function asks to stop.
  bool tell(int64_t pending) {
    const int64_t done = work_done_.load(std::memory_order_relaxed) + pending;
    const auto percent = static_cast<int32_t>(total_work_ > 0 ? done * 100 / total_work_ : 100);
    const int32_t thread = 0;
    const int answer = orvo_serv_progress(&thread, &percent, stage_.data(), std::ssize(stage_) + 1);
    show(percent);
    return answer != 0;
  }

  void close() { show(100); }

 private:
  void show(int32_t percent) {
    if (percent <= shown_) return;
    if (print_) orvo_pds_prints_per_cent(percent_line::step, percent);
    shown_ = percent;
  }

  int64_t total_work_;
  bool print_;
  std::string_view stage_;
  int32_t shown_ = 0;
  alignas(64) std::atomic<int64_t> work_done_{0};
};

}  // namespace orvo::pds
