// The threads that work on one graph of a dissection. Their leader runs the algorithm, and alone calls MPI. The others
// wait at the group's barrier until it hands out a loop, or divides them between the two sides of a
// separator.
#pragma once

#include "services/team.hpp"

namespace orvo::pds {

class thread_group {
 public:
  /// A group of T threads and all that it divides into use 2 T - 1 consecutive cells.
  struct cell {
    barrier_cell barrier;
    void (*run)(const void* task, int64_t member) = nullptr;  // null: the leader is done
    const void* task = nullptr;
  };

  /// All members call this together, and the leader, member 0, runs lead(group).
  template <class Lead>
  static void form(cell* cells, int64_t member, int64_t size, Lead&& lead) {
    const thread_group group(cells, size);
    if (member != 0) return group.follow(member);
    lead(group);
    if (size == 1) return;
    cells->run = nullptr;
    group.meet(0);
  }

  /// Runs lead(group) on a group of the calling thread alone.
  template <class Lead>
  static void alone(Lead&& lead) {
    lead(thread_group(nullptr, 1));
  }

  int64_t size() const { return size_; }

  /// Every member runs task(member).
  template <class Task>
  void each(const Task& task) const {
    if (size_ == 1) return task(int64_t{0});
    cells_->task = &task;
    cells_->run = [](const void* given, int64_t member) { (*static_cast<const Task*>(given))(member); };
    meet(0);
    task(int64_t{0});
    meet(0);
  }

  /// The lower half of the members forms a group that runs lead(0, half), the upper one lead(1, half). A lone thread
  /// runs both in turn.
  template <class Lead>
  void halves(const Lead& lead) const {
    if (size_ == 1) {
      lead(0, *this);
      lead(1, *this);
      return;
    }
    const int64_t lower = (size_ + 1) / 2;
    each([&](int64_t member) {
      if (member < lower)
        form(cells_ + 1, member, lower, [&](const thread_group& half) { lead(0, half); });
      else
        form(cells_ + 2 * lower, member - lower, size_ - lower, [&](const thread_group& half) { lead(1, half); });
    });
  }

 private:
  thread_group(cell* cells, int64_t size) : cells_(cells), size_(size) {}
  void meet(int64_t member) const { group_barrier(cells_->barrier, member, size_); }

  void follow(int64_t member) const {
    for (meet(member); cells_->run; meet(member)) {
      cells_->run(cells_->task, member);
      meet(member);
    }
  }

  cell* cells_;
  int64_t size_;
};

}  // namespace orvo::pds
