// The left-looking step for one panel, which every scheme of the factorization runs:
//
//   load      clear the panel and copy the matrix's entries in
//   update    for each source in the order of its list: wait until it is factored, subtract its product
//   factor    the diagonal block, then the rows below
//   finish    publish the panel
//
// Waiting for one source at a time lets the panels of a separator run as a pipeline, and the fixed order makes the
// factor the same to the bit for any number of workers. Nothing is allocated or locked here.
#pragma once

#include "direct_solver/factor/report.hpp"
#include "direct_solver/factor/scatter.hpp"

namespace orvo::pds {

/// What all threads of a factorization share
template <class T, class I>
struct factor_job {
  factor_structure<I> structure;
  factor_form form;
  real_of<T> threshold = 0;  // for small pivots, as in core/direct_solver/kernels/pivots.hpp
  matrix_entries<T, I> entries;
  I* super_done = nullptr;  // a flag for each panel, 0 before
};

/// The callers' work space: one slice for each worker
template <class T>
struct work_slices {
  int64_t* row_map = nullptr;
  int64_t* rel_rows = nullptr;
  int64_t rows = 0;  // length of a slice of these two
  T* values = nullptr;
  int64_t scalars = 0;

  panel_work<T> operator[](int64_t worker) const {
    return {row_map + worker * rows, rel_rows + worker * rows, values + worker * scalars};
  }
};

/// What the lanes of one worker share
struct lane_cell {
  barrier_cell barrier;
  alignas(64) int64_t word = 0;
};

/// A worker is one thread, or a few, its lanes, that work on the same panel; each of them has its own of these.
class lanes : public kernel_team {
 public:
  lanes() = default;
  lanes(lane_cell& shared, int64_t count, int64_t lane)
      : kernel_team{&shared.barrier, count, lane}, word_(&shared.word) {}

  /// The first lane calls decide(), and all get its result: lanes that decided apart might never meet again.
  template <class Decide>
  int64_t agree(Decide&& decide) const {
    if (size == 1) return decide();
    if (leads()) *word_ = decide();
    meet();
    const int64_t result = *word_;
    meet();
    return result;
  }

 private:
  int64_t* word_ = nullptr;
};

/// One worker's draws from a queue. A low panel takes less time than a draw that the workers fight over, and shares its
/// cache lines with its neighbours; so after one, the next few positions are drawn at once. The large panels stand at
/// the end, often behind many low ones, so the draws get smaller towards it. Every worker still goes through its
/// positions in ascending order, which is all that keeps the waits finite.
class queue_reader {
 public:
  queue_reader(panel_counter& counter, range positions, int64_t workers)
      : counter_(counter), positions_(positions), workers_(workers) {}

  /// The next position, or 0 at the end
  int64_t next() {
    if (drawn_.empty()) {
      const int64_t left = positions_.size() - counter_.next.load(std::memory_order_relaxed);
      const int64_t count = std::clamp<int64_t>(left / (4 * workers_), 1, count_);
      const int64_t first = positions_.first + orvo_pds_get_jpanel(counter_, count);
      drawn_ = overlap({first, first + count}, positions_);
    }
    return drawn_.empty() ? 0 : drawn_.first++;
  }

  /// Tells the height of the panel at the last position.
  void met(int64_t height) { count_ = height <= low_panel ? std::min(count_ + 1, most_at_once) : 1; }

 private:
  static constexpr int64_t low_panel = 64;
  static constexpr int64_t most_at_once = 32;
  panel_counter& counter_;
  range positions_;
  int64_t workers_;
  range drawn_ = {0, 0};
  int64_t count_ = 1;
};

/// What a panel does about one of its sources
enum class source_rule { skip, take, await };

/// One thread's part in the steps of its worker. All lanes make the same calls.
template <class T, class I>
class panel_step {
 public:
  panel_step(const factor_job<T, I>& job, const panel_work<T>& work, lanes team = {})
      : job_(job), work_(work), team_(team) {}

  void load(const panel_view<T, I>& panel) const {
    if (!job_.entries.entry_col_start) return;
    const range mine = team_.share(panel.columns.size());
    scatter(job_.structure, job_.form, job_.entries, panel, mine.moved_by(panel.columns.first));
  }

  /// Applies the sources of panel s as rule_for(source) says; view_of(source) finds them. False if the team has failed
  /// meanwhile: a source may then be published without having been factored.
  template <class ViewOf, class Rule>
  bool update(int64_t s, const panel_view<T, I>& panel, ViewOf&& view_of, Rule&& rule_for,
              const factor_status& status) const {
    const factor_structure<I>& f = job_.structure;
    if (f.super_has_updates[s - 1] == 0) return true;
    map_rows(panel);
    for (int64_t q = f.update_start[s - 1]; q < f.update_start[s]; ++q) {
      const int64_t source = f.update_super[q];
      const source_rule rule = rule_for(source);
      if (rule == source_rule::skip) continue;
      if (rule == source_rule::await && !await(source, status)) return false;
      subtract(last_rows_of(view_of(source), f.update_len[q]), panel);
    }
    return true;
  }

  /// The two halves of an update, for those who pair sources and targets themselves
  void map_rows(const panel_view<T, I>& target) const {
    if (team_.leads()) orvo_pds_ldindx_zovuvod_zep(target.list, work_.row_map);
  }
  void subtract(const update_source<T, I>& source, const panel_view<T, I>& target) const {
    orvo_pds_upd_block(team_, job_.form, source, target, work_);
  }

  void factor(const panel_view<T, I>& panel, factor_status& status) {
    const int64_t info = orvo_pds_fct_block(team_, job_.form, panel, job_.threshold, work_.values, counts_);
    if (info != 0) status.fail(status_of_panel(info, panel, job_.structure.col_global_index));
  }

  /// Also for a panel that failed or was skipped, so that nobody waits for it in vain; the status is set by then.
  void finish(int64_t s) const {
    if (team_.leads()) publish(job_.super_done[s - 1]);
  }

  const lanes& team() const { return team_; }
  const pivot_counts& counts() const { return counts_; }

 private:
  bool await(int64_t source, const factor_status& status) const {
    const int64_t code = team_.agree([&] {
      wait_for(job_.super_done[source - 1]);
      return status.get();
    });
    return code == 0;
  }

  const factor_job<T, I>& job_;
  panel_work<T> work_;
  lanes team_;
  pivot_counts counts_;
};

}  // namespace orvo::pds
