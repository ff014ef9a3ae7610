// The order of the tasks of a tiled Cholesky factorization, told for the lower triangle.
//
// The triangle is cut into squares. Square (row, column) goes through the steps 0 to `column`: step k < column
// subtracts the product of the finished squares (row, k) and (column, k); the last step factors it, if it lies on the
// diagonal, or solves it with the finished diagonal square of its column. Every square takes its steps in order, so the
// result does not depend on who takes them, or when.
#pragma once

#include <atomic>
#include <optional>

#include "core/serv/work_buffer.hpp"

namespace orvo {

struct tile_task {
  int64_t row, column, step;
};

/// All members may be called by any number of threads at once.
class ORVO_CORE_API tile_graph {
 public:
  /// A triangle of `side` by `side` squares, the first of them factored already; false when there is no memory for it
  explicit tile_graph(int64_t side);
  explicit operator bool() const { return static_cast<bool>(squares_); }

  /// The first task that is ready, going by columns and from the diagonal down: what the next column waits for comes
  /// before the updates of later ones.
  std::optional<tile_task> try_take();
  /// Waits for a task; gives none once all have been handed out, or after stop().
  std::optional<tile_task> take();
  void commit(const tile_task& task);
  void stop();

 private:
  struct square {
    int32_t steps;  // committed
    bool busy;
  };
  square& at(int64_t row, int64_t column) const { return squares_[row + column * side_]; }
  bool finished(int64_t row, int64_t column) const { return at(row, column).steps > column; }
  bool ready(int64_t row, int64_t column) const;
  std::optional<tile_task> first_ready();

  const int64_t side_;
  const work_buffer<square> squares_;
  int32_t lock_ = 0;
  int64_t open_column_ = 0;            // all squares on its left are finished
  std::atomic<int64_t> tasks_left_;    // to hand out
  std::atomic<uint64_t> changes_ = 0;  // grows whenever a waiting thread should look again
};

}  // namespace orvo
