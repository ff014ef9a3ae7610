// The orders that the schedule promises, under random speeds of the groups.
#include "blas/level3/other_cores/lookahead_schedule.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <vector>

using orvo::lookahead_schedule;
using orvo::lookahead_work;

struct product {
  int64_t row_blocks, steps, columns, groups;
};

/// Lets random groups ask for work and finish it, and checks at every task what must be complete by then.
void run(const product& p, std::mt19937& random) {
  // Panels are numbered through the steps of one row block before the next block begins. With 3
  // steps, panels 0 to 2 belong to the first block and panel 3 opens the second.
  const int64_t panels = p.row_blocks * p.steps;
  std::vector<lookahead_schedule::group> groups(p.groups);
  lookahead_schedule schedule(panels, p.columns, groups.data(), p.groups);

  enum { idle, busy, gone };
  std::vector<int> state(p.groups, idle);
  std::vector<std::vector<int>> pieces(panels, std::vector<int>(schedule.pieces())), tasks(panels);
  for (auto& t : tasks) t.resize(p.columns);
  // Panel 0 counts as packed from the start. If the schedule handed out one of its pieces as well,
  // that count would reach 2 and fail the check at the end.
  pieces[0].assign(schedule.pieces(), 1);
  const auto all = [](const std::vector<int>& done) {
    return std::all_of(done.begin(), done.end(), [](int d) { return d == 1; });
  };

  std::vector<int64_t> order(p.groups);
  std::iota(order.begin(), order.end(), 0);
  for (int64_t left = p.groups; left > 0;) {
    // Stays true when no group is busy and none that asks gets work. Nothing could change after
    // such a round, so it is a deadlock.
    bool stuck = true;
    std::shuffle(order.begin(), order.end(), random);
    for (const int64_t g : order) {
      const lookahead_work& work = schedule.work(g);
      if (state[g] == busy) {
        stuck = false;
        if (random() % 4) continue;  // takes its time
        state[g] = idle;
        ++(work.kind == lookahead_work::pack ? pieces : tasks)[work.panel][work.index];
        schedule.finish(g);
      } else if (state[g] == idle && schedule.next(g)) {
        stuck = false;
        state[g] = work.kind == lookahead_work::finished ? gone : busy;
        if (work.kind == lookahead_work::finished) {
          --left;
        } else if (work.kind == lookahead_work::pack) {
          // The panel before the last was in the same buffer.
          ASSERT_TRUE(work.panel < 2 || all(tasks[work.panel - 2]));
        } else {
          ASSERT_TRUE(all(pieces[work.panel]));
          // Within a row block the steps add to the same part of C, so a column must have finished
          // the step before. The first step of a block has no such predecessor.
          ASSERT_TRUE(work.panel % p.steps == 0 || tasks[work.panel - 1][work.index] == 1);
        }
      }
    }
    ASSERT_FALSE(stuck);
  }
  for (int64_t panel = 0; panel < panels; ++panel) {
    EXPECT_TRUE(all(pieces[panel])) << panel;  // once each
    EXPECT_TRUE(all(tasks[panel])) << panel;
  }
}

TEST(lookahead_schedule, keeps_its_orders) {
  std::mt19937 random(1);
  // An ASSERT in run leaves only run, so the loop has to look for the failure itself.
  for (int64_t round = 0; round < 3000 && !HasFatalFailure(); ++round) {
    const auto up_to = [&](int64_t n) { return int64_t(1 + random() % n); };
    // Braces evaluate from left to right, which keeps the rounds reproducible with the fixed seed.
    // Every fourth round allows up to 12 groups, more than the 6 columns there can be.
    const product p{up_to(3), up_to(4), up_to(6), up_to(round % 4 ? 4 : 12)};
    SCOPED_TRACE(testing::Message() << p.row_blocks << " " << p.steps << " " << p.columns << " " << p.groups);
    run(p, random);
  }
}
