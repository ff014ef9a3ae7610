/*
 * Hands out the tasks of a tiled factorization to threads that call take() and commit() in turn. A
 * square is marked busy from the moment its task is taken until commit() raises its step count, so
 * that no two threads hold the same square. Waiting threads watch two atomics outside the lock.
 */
#include "core/lapack/schedule/tile_graph.hpp"

#include "core/serv/barrier.hpp"

namespace orvo {

// The total counts column + 1 steps for every square, less the one already done: side 3 has 3 * 1
// + 2 * 2 + 1 * 3 = 10, so 9 are left.
tile_graph::tile_graph(int64_t side)
    : side_(side),
      squares_(work_buffer<square>::zeroed(side * side)),
      tasks_left_(side * (side + 1) * (side + 2) / 6 - 1) {
  if (squares_) at(0, 0).steps = 1;
}

bool tile_graph::ready(int64_t row, int64_t column) const {
  const square& target = at(row, column);
  if (target.busy || finished(row, column)) return false;
  if (target.steps < column) return finished(row, target.steps) && finished(column, target.steps);
  return row == column || finished(column, column);
}

std::optional<tile_task> tile_graph::first_ready() {
  for (int64_t column = open_column_; column < side_; ++column) {
    bool all_finished = true;
    for (int64_t row = column; row < side_; ++row) {
      if (ready(row, column)) return tile_task{row, column, at(row, column).steps};
      all_finished = all_finished && finished(row, column);
    }
    if (all_finished && column == open_column_) ++open_column_;
  }
  return std::nullopt;
}

std::optional<tile_task> tile_graph::try_take() {
  orvo_serv_lock(&lock_);
  const std::optional<tile_task> task = tasks_left_ > 0 ? first_ready() : std::nullopt;
  if (task) {
    at(task->row, task->column).busy = true;
    --tasks_left_;
  }
  orvo_serv_unlock(&lock_);
  return task;
}

std::optional<tile_task> tile_graph::take() {
  while (tasks_left_ > 0) {
    // Read before the search, so that a commit that lands after a failed search still ends the
    // wait.
    const uint64_t seen = changes_;
    if (const std::optional<tile_task> task = try_take()) return task;
    spin_wait([&] { return changes_ != seen || tasks_left_ == 0; });
  }
  return std::nullopt;
}

void tile_graph::commit(const tile_task& task) {
  orvo_serv_lock(&lock_);
  at(task.row, task.column) = {static_cast<int32_t>(task.step + 1), false};
  orvo_serv_unlock(&lock_);
  ++changes_;
}

void tile_graph::stop() {
  orvo_serv_lock(&lock_);
  tasks_left_ = 0;
  orvo_serv_unlock(&lock_);
}

}  // namespace orvo
