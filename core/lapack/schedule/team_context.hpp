// Teams inside a region: consecutive threads that take one task at a time from a panel graph and share its work.
#pragma once

#include <memory>

#include "core/lapack/schedule/panel_graph.hpp"
#include "core/serv/barrier.hpp"
#include "core/serv/split.hpp"

namespace orvo {

/// One thread's handle on its team. Without arguments, a team of one.
struct team_member {
  int64_t rank = 0, size = 1;
  barrier_cell* cell = nullptr;

  bool leads() const { return rank == 0; }
  void barrier() const {
    if (size > 1) group_barrier(*cell, rank, size);
  }
  /// This member's piece; the leader's is the first and the longest.
  range share(range whole) const {
    if (size == 1) return whole;
    return split_remainder_first(whole.size(), size, rank).moved_by(whole.first);
  }
};

struct team_place {
  int64_t team, rank, size;
  constexpr bool operator==(const team_place&) const = default;
};

/// Teams of `size` threads, the last one with those left over:  10 threads by 4 -> 0 0 0 0 1 1 1 1 1 1
constexpr team_place place_in_teams(int64_t thread, int64_t threads, int64_t size) {
  size = std::clamp<int64_t>(size, 1, threads);
  const int64_t last = threads / size - 1;
  const int64_t team = std::min(thread / size, last);
  return {team, thread - team * size, team == last ? threads - last * size : size};
}

/// What the members of a team share, on cache lines of its own
struct orvo_lapack_team_record {
  barrier_cell cell;  // of the whole team
  panel_task task;
};
static_assert(sizeof(orvo_lapack_team_record) == 192);

/// A thread of a region in its team
class team_worker : public team_member {
 public:
  team_worker(const team_place& place, orvo_lapack_team_record& record)
      : team_member{place.rank, place.size, &record.cell}, task_(record.task) {}

  /// Commits the team's last task, once all members are through with it, and waits for the next. Only the leader asks
  /// the graph, so that all members get the same answer, also when it is stopped meanwhile.
  panel_task next_task(panel_graph& graph) const {
    barrier();
    if (leads()) task_ = graph.next(task_);
    barrier();
    return task_;
  }

 private:
  panel_task& task_;
};

/// The records of the teams in a region of at most `threads` threads
class orvo_lapack_thread_team_ctxt {
 public:
  orvo_lapack_thread_team_ctxt(int64_t threads, int64_t team_size)
      : team_size_(std::clamp<int64_t>(team_size, 1, threads)), teams_(threads / team_size_), records_(teams_) {
    if (records_) std::uninitialized_value_construct_n(records_.data(), teams_);
  }
  /// False without memory
  explicit operator bool() const { return static_cast<bool>(records_); }
  int64_t teams() const { return teams_; }

  /// The teams are formed of the `threads` that the region really has.
  team_worker join(int64_t thread, int64_t threads) const {
    const team_place place = place_in_teams(thread, threads, team_size_);
    return {place, records_[place.team]};
  }

 private:
  int64_t team_size_, teams_;
  work_buffer<orvo_lapack_team_record> records_;
};

}  // namespace orvo
