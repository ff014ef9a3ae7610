// The panel graph, without matrices: simulated workers finish their tasks in random order.
#include "core/lapack/schedule/panel_graph.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <thread>
#include <vector>

#include "core/lapack/schedule/panel_widths.hpp"
#include "core/lapack/schedule/team_context.hpp"
#include "tests/support/settings.hpp"

using namespace orvo;

namespace {

struct shape {
  int64_t panels, sources, workers, widest_run;
  source_groups groups = {};
};

// Plays the workers in one thread and keeps its own record beside the graph: `applied` counts the
// sources each panel has taken, `busy` marks panels in a running task, and `packed` the sources
// made ready for whole groups. Each new task is checked against this record.
void simulate(const shape& s, unsigned seed) {
  panel_graph graph(s.panels, s.sources, s.workers, s.widest_run, 2, s.groups);
  std::vector<panel_task> tasks(s.workers);
  std::vector<int64_t> applied(s.panels);
  std::vector<bool> busy(s.panels), packed(s.panels);
  // Panel 0 counts as factored before the graph starts, so no task for it is expected.
  int64_t factored = 1, working = s.workers;
  std::mt19937 random(seed);
  // A panel beyond a group of several sources takes them all in one task; one inside takes them
  // singly. With the group {1, 5}, panel 7 takes 1 to 4 at once, while panel 3 takes 1 and then 2.
  const auto takes_whole = [&](int64_t panel, range group) { return group.size() > 1 && !group.holds(panel); };

  for (int64_t turn = 0; working > 0; ++turn) {
    // A worker without work just asks again, so a graph that stalls would loop forever without
    // this bound.
    ASSERT_LT(turn, 100000) << "the graph doesn't end";
    panel_task& task = tasks[random() % s.workers];
    if (task.kind == task_kind::finished) continue;
    for (int64_t p = task.targets.first; p < task.targets.last; ++p) {
      busy[p] = false;
      applied[p] = task.sources.last;
    }
    if (task.kind == task_kind::factor) ++factored;
    if (task.kind == task_kind::pack) packed[task.sources.first] = true;
    // Who has just factored a panel may leave the next one to others.
    const bool next_is_ready = task.kind != task_kind::factor && factored < s.sources && !busy[factored] &&
                               !takes_whole(factored, s.groups.of(applied[factored]));

    task = graph.commit_assign(task);
    if (task.kind == task_kind::finished) --working;
    if (next_is_ready) {
      ASSERT_EQ(task.targets, (range{factored, factored + 1}));
    }
    ASSERT_LE(task.targets.size(), s.widest_run);
    const range group = s.groups.of(task.sources.first);
    if (task.kind == task_kind::pack) {
      ASSERT_LE(group.last, factored);
      // Whoever needed the group that had this slot has taken it.
      for (int64_t p = 0; p < s.panels; ++p) ASSERT_GE(applied[p], std::min(p, group.first - s.groups.size));
    }
    for (int64_t p = task.targets.first; p < task.targets.last; ++p) {
      ASSERT_FALSE(busy[p]);
      ASSERT_EQ(applied[p], task.sources.first);
      ASSERT_LE(task.sources.last, std::min(factored, p));
      // Factoring is no task of its own: the update that brings a panel its last source also
      // factors it.
      ASSERT_EQ(task.kind == task_kind::factor, p < s.sources && task.sources.last == p);
      ASSERT_EQ(task.sources.size(), takes_whole(p, group) ? group.size() : 1);
      for (int64_t k = group.first; k < group.last; ++k) ASSERT_TRUE(!takes_whole(p, group) || packed[k]);
      busy[p] = true;
    }
    // Whatever the graph calls finished must have reached all later panels, even between tasks.
    for (int64_t p = 0; p < s.panels; ++p) ASSERT_GE(applied[p], std::min(p, graph.finished_sources()));
  }
  for (int64_t p = 0; p < s.panels; ++p) EXPECT_EQ(applied[p], std::min(p, s.sources));
  EXPECT_EQ(graph.finished_sources(), s.sources);
}

}  // namespace

TEST(panel_graph, every_update_comes_once_and_in_order) {
  // Among them are a lone panel with nothing to do, more workers than panels, and 40 panels with 5
  // sources, where the last 35 are only updated. A failed assertion leaves just simulate, so the
  // macro is needed to end these loops.
  for (const shape& s : {shape{1, 1, 2, 1},
                         {2, 1, 3, 4},
                         {12, 12, 1, 4},
                         {30, 29, 4, 4},
                         {40, 5, 3, 3},
                         {9, 9, 16, 1},
                         {30, 29, 4, 4, {1, 29, 4}},
                         {30, 20, 7, 2, {2, 17, 3}},
                         {9, 8, 1, 1, {0, 8, 4}}})
    for (unsigned seed = 0; seed < 20; ++seed) ASSERT_NO_FATAL_FAILURE(simulate(s, seed)) << s.panels << " " << seed;
}

TEST(panel_graph, a_slow_worker_gives_the_chain_away) {
  constexpr int64_t sources = 59, workers = 4;
  panel_graph graph(sources + 1, sources, workers, 1);
  panel_task tasks[workers];
  int64_t free_at[workers] = {}, by_slow_one = 0;
  for (bool finished = false; !finished;) {
    const int64_t next = std::min_element(free_at, free_at + workers) - free_at;  // at first the slow one, worker 0
    tasks[next] = graph.commit_assign(tasks[next]);
    // Simulated time: a task costs the slow worker 100 and the others 10. Waiting must cost
    // something too, or an idle worker would remain the earliest and the clock would stand still.
    free_at[next] += !tasks[next].is_work() ? 1 : next == 0 ? 100 : 10;
    by_slow_one += next == 0 && tasks[next].kind == task_kind::factor;
    finished = graph.finished_sources() == sources;
  }
  // 59 / 4 = 14, so the slow worker may factor at most 13 panels.
  EXPECT_LT(by_slow_one, sources / 4);
}

TEST(panel_graph, a_stop_wakes_who_waits) {
  panel_graph graph(3, 3, 3, 1);
  ASSERT_TRUE(graph.next({}).is_work());
  ASSERT_TRUE(graph.next({}).is_work());
  // With panel 0 done, panels 1 and 2 give the two tasks taken above, and a third caller has to
  // wait. The stop may come before or after it starts waiting; both must end it.
  std::thread waiting([&] { EXPECT_EQ(graph.next({}).kind, task_kind::finished); });
  graph.stop();
  waiting.join();
}

TEST(panel_graph, runs_are_single_panels_in_a_reproducibility_mode) {
  EXPECT_EQ(orvo_lapack_dag1d_init(2, 20, 1, 2, 4).next({}).targets.size(), 4);
  test::with_core core;
  core->cbwr = 10;
  EXPECT_EQ(orvo_lapack_dag1d_init(2, 20, 1, 2, 4).next({}).targets.size(), 1);
}

// Workers left over join the last team: ten in teams of four make one of 4 and one of 6.
static_assert(place_in_teams(3, 10, 4) == team_place{0, 3, 4});
static_assert(place_in_teams(9, 10, 4) == team_place{1, 5, 6});
static_assert(place_in_teams(2, 3, 4) == team_place{0, 2, 3});
// The first panel has 4 columns and the others up to 8: 30 = 4 + 8 + 8 + 8 + 2.
static_assert(orvo_lapack_nb_dist{30, 4, 8}.count() == 5 &&
              orvo_lapack_nb_dist{30, 4, 8}.columns_of(4) == range{28, 30});
// Sources outside 1 to 8 form groups of their own.
static_assert(source_groups{1, 9, 4}.of(0) == range{0, 1} && source_groups{1, 9, 4}.of(8) == range{5, 9} &&
              source_groups{1, 9, 4}.of(9) == range{9, 10});
