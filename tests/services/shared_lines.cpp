/*
 * Lets threads work off lines that need several steps in order, and checks that no step is
 * skipped, repeated or done too early. The fixture counts the finished steps of each line, and
 * both tests pass their tasks through that count. One test has a single thread do everything, the
 * other slows each thread in turn.
 */
#include "services/shared_lines.hpp"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>
#include <vector>

using namespace orvo;

// Lines of `team` shares, each 100 long, that go through 5 steps
class shared_lines : public ::testing::Test {
 protected:
  static constexpr int64_t team = 4, length = 100;
  const line_plan plan{.steps = 5, .unit = 8, .length = 16};

  static range first_lines(int64_t t) { return {t * length, (t + 1) * length}; }
  /// What a line has behind it is the step that it needs next.
  void go_through(const line_task& task) {
    const range share = first_lines(task.origin);
    EXPECT_TRUE(share.holds(task.lines));
    EXPECT_EQ((task.lines.first - share.first) % plan.unit, 0) << "cuts through a unit";
    // The count before the increment has to equal the task's step, so a line must see 0, 1, 2, 3,
    // 4 in this order.
    for (int64_t i = task.lines.first; i < task.lines.last; ++i) EXPECT_EQ(steps_done[i]++, task.step);
  }
  void expect_all_done() const { EXPECT_EQ(steps_done, std::vector<int64_t>(team * length, plan.steps)); }

  std::vector<line_share> shares = std::vector<line_share>(team);
  std::vector<int64_t> steps_done = std::vector<int64_t>(team * length);
};

TEST_F(shared_lines, a_thread_leaves_nothing_to_late_ones) {
  work_off(shares, 2, plan, first_lines, [&](const line_task& task) { go_through(task); });
  expect_all_done();
  for (const int64_t late : {0, 1, 3}) work_off(shares, late, plan, first_lines, [](const line_task&) { FAIL(); });
}

TEST_F(shared_lines, each_goes_through_its_steps_whoever_is_slow) {
  for (int64_t slow = 0; slow < team; ++slow) {
    std::ranges::fill(steps_done, 0);
    shares = std::vector<line_share>(team);
    int64_t by_slow_thread = 0;
    std::vector<std::thread> threads;
    for (int64_t t = 0; t < team; ++t)
      threads.emplace_back([&, t] {
        work_off(shares, t, plan, first_lines, [&](const line_task& task) {
          std::this_thread::sleep_for(std::chrono::microseconds(t == slow ? 5000 : 100));
          go_through(task);
          if (t == slow) by_slow_thread += task.lines.size();
        });
      });
    for (std::thread& t : threads) t.join();
    expect_all_done();
    // A thread's own share is 100 * 5 = 500 line steps. The slow one must do fewer than 250, so
    // the others have taken over more than half.
    EXPECT_LT(by_slow_thread, length * plan.steps / 2);
  }
}
