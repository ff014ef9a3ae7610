/*
 * Drives the graph with simulated workers that finish in random order, and counts the steps done
 * on each square of a lower triangle. A task may only start once the squares it reads are
 * finished. A second test fixes the order in which ready tasks are handed out.
 */
#include "core/lapack/schedule/tile_graph.hpp"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <vector>

using namespace orvo;

TEST(TileGraph, EveryStepComesOnceAndAfterWhatItReads) {
  std::mt19937 random(1);
  for (const int64_t side : {1, 2, 3, 9})
    for (const size_t workers : {1, 3, 40}) {
      tile_graph graph(side);
      // The first diagonal square starts with its one step done, as the graph expects. A square in
      // column c is finished after c updates and one last step, c + 1 in all.
      std::map<std::pair<int64_t, int64_t>, int64_t> steps{{{0, 0}, 1}};
      const auto finished = [&](int64_t row, int64_t column) { return steps[{row, column}] == column + 1; };
      std::vector<tile_task> running;
      for (;;) {
        while (running.size() < workers) {
          const std::optional<tile_task> task = graph.try_take();
          if (!task) break;
          const auto [row, column, step] = *task;
          for (const tile_task& other : running) ASSERT_FALSE(other.row == row && other.column == column);
          ASSERT_EQ(step, (steps[{row, column}]));
          // A step below the column is an update from that earlier column and reads two of its
          // squares. The last step of a square off the diagonal reads the diagonal square of its
          // own column.
          if (step < column) {
            ASSERT_TRUE(finished(row, step) && finished(column, step));
          } else {
            ASSERT_TRUE(row == column || finished(column, column));
          }
          running.push_back(*task);
        }
        // Nothing runs and nothing can be taken: the graph is done or stuck, and the check after
        // the loop tells which.
        if (running.empty()) break;
        std::swap(running[random() % running.size()], running.back());
        ++steps[{running.back().row, running.back().column}];
        graph.commit(running.back());
        running.pop_back();
      }
      for (int64_t column = 0; column < side; ++column)
        for (int64_t row = column; row < side; ++row) EXPECT_TRUE(finished(row, column));
      EXPECT_FALSE(graph.take());
    }
}

TEST(TileGraph, TheNextDiagonalSquareGoesBeforeOlderUpdates) {
  tile_graph graph(4);
  // These three finish column 0 below the diagonal, which makes updates all over the triangle
  // ready at once.
  for (int solves = 0; solves < 3; ++solves) graph.commit(*graph.take());
  for (const int64_t step : {0, 1}) {
    const tile_task task = *graph.take();
    EXPECT_EQ(std::tuple(task.row, task.column, task.step), std::tuple(1, 1, step));
    graph.commit(task);
  }
  graph.stop();
  EXPECT_FALSE(graph.take());
}
