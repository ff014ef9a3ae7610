// A thread that calls on a machine where the times of a team and of one thread are known
#include "core/serv/team_or_alone.hpp"

#include <gtest/gtest.h>

#include <vector>

using namespace orvo;

namespace {

constexpr double us = 1e-6, ms = 1e-3;

struct call {
  double stated, alone, team;
  double own_work = 0;  // what the program's own work takes longer beside a team
};

/// The time of the rounds that begin within so many seconds, in parts of what it would be if each call knew what is
/// quicker. The program makes these calls in turns.
double time_to_best(team_or_alone& decision, const std::vector<call>& calls, double seconds) {
  double time = 0, best = 0;
  while (time < seconds)
    for (const call& c : calls) {
      constexpr double between_calls = 2 * us;
      const bool alone = decision.alone(c.stated);
      const double with_team = c.team + c.own_work, whole = between_calls + (alone ? c.alone : with_team);
      decision.learn({.expected = c.stated, .had_team = !alone, .in_region = alone ? 0 : c.team, .whole = whole});
      time += whole;
      best += between_calls + std::min(c.alone, with_team);
    }
  return time / best;
}

constexpr call quick = {50 * us, 50 * us, 10 * us}, waits_for_cores = {50 * us, 50 * us, 200 * us};

}  // namespace

TEST(team_or_alone, is_as_quick_as_the_better_one) {
  constexpr call from_memory = {0.2 * ms, 9 * ms, 1 * ms};  // it takes far longer than it states
  constexpr call small = {20 * us, 20 * us, 10 * us}, large = {1, 1, 0.2};
  std::vector<call> seldom_held_up(1000, quick);
  seldom_held_up[500].team = 1 * ms;
  const struct {
    const char* name;
    std::vector<call> calls;
  } rows[] = {
      {"a quick team", {quick}},
      {"a quick team, held up now and then", seldom_held_up},
      {"a team that waits for cores", {waits_for_cores}},
      {"a team that is hardly slower", {{50 * us, 50 * us, 55 * us}}},
      {"a call that states too little", {from_memory}},
      {"... and is short beside a trial", {{0.1 * ms, 1 * ms, 0.25 * ms}}},
      {"... and others beside it", {from_memory, small, small, small}},
      {"a team that slows down the program's own work, too", {{50 * us, 50 * us, 200 * us, 1 * ms}}},
      {"large calls among small ones that wait", {waits_for_cores, waits_for_cores, large}},
  };
  for (const auto& row : rows) {
    team_or_alone decision;
    EXPECT_LE(time_to_best(decision, row.calls, 10), 1.2) << row.name;
  }
}

TEST(team_or_alone, follows_a_machine_that_changes) {
  team_or_alone decision;
  time_to_best(decision, {quick}, 1);
  time_to_best(decision, {waits_for_cores}, 0.05);
  EXPECT_LE(time_to_best(decision, {waits_for_cores}, 10), 1.1);
  time_to_best(decision, {quick}, 0.6);
  EXPECT_EQ(time_to_best(decision, {quick}, 10), 1);
}
