// The rule that shares the cores, on a simulated machine: whoever wants to run gets an equal part of the processors'
// time.
#include "core/serv/machine_load.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

using namespace orvo;

namespace {

constexpr int64_t processors = 8;

/// From one tenth of a second to another it keeps so many threads busy. Those that call this library follow its answer.
struct program {
  int from, to;
  int64_t threads;
};
constexpr int64_t as_told = 0;

/// A program that calls this library, and looks at the machine whenever it works
struct caller {
  const program& what;
  load_estimate others = {};
  int64_t answer = processors;
  double worked = 0;
};

/// What the first program gets in each tenth of a second, as it calls
std::vector<int64_t> answers(const std::vector<program>& programs, int tenths) {
  std::vector<caller> callers;
  for (const program& p : programs)
    if (p.threads == as_told) callers.push_back({.what = p});
  std::vector<int64_t> seen;
  double busy = 1000;
  for (int now = 0; now < tenths; ++now) {
    const auto runs = [now](const program& p) { return p.from <= now && now < p.to; };
    for (caller& c : callers)
      if (runs(c.what)) {
        const double seconds = 50 + 0.1 * now;
        const int64_t held = c.others.update({seconds, busy, c.worked, processors});
        c.answer = cores_left(processors, processors, held);
      }
    seen.push_back(callers[0].answer);

    double wanted = 0;
    for (const program& p : programs)
      if (runs(p)) wanted += static_cast<double>(p.threads);
    for (const caller& c : callers)
      if (runs(c.what)) wanted += static_cast<double>(c.answer);
    const double speed = 0.1 * std::min(1.0, processors / wanted);
    for (caller& c : callers)
      if (runs(c.what)) c.worked += speed * static_cast<double>(c.answer);
    busy += speed * wanted;
  }
  return seen;
}

}  // namespace

TEST(machine_load, programs_find_their_share) {
  constexpr program caller = {0, 100, as_told};
  const struct {
    const char* name;
    std::vector<program> programs;
    int from;  // the answer must be right from then on, in tenths of a second
    int64_t least, most;
  } rows[] = {
      {"alone", {caller}, 0, 8, 8},
      {"beside one busy thread", {caller, {0, 100, 1}}, 1, 7, 7},
      {"beside 2", {caller, {0, 100, 2}}, 1, 6, 6},
      {"beside 4", {caller, {0, 100, 4}}, 5, 4, 4},
      {"beside 8, which leave no core free", {caller, {0, 100, 8}}, 6, 2, 3},
      {"beside another caller", {caller, caller}, 1, 4, 4},
      {"beside three others", {caller, caller, caller, caller}, 1, 2, 2},
      {"beside seven others", std::vector<program>(8, caller), 1, 1, 1},
      {"another one has called for long", {{50, 100, as_told}, caller}, 51, 4, 4},
      {"... and this one is there already", {caller, {50, 100, as_told}}, 56, 4, 4},
      {"after a pause in which others used all cores", {{30, 100, as_told}, {10, 30, 8}}, 30, 8, 8},
      {"others have ended", {caller, {0, 50, 4}}, 55, 8, 8},
  };
  for (const auto& row : rows) {
    const std::vector<int64_t> seen = answers(row.programs, 100);
    for (size_t now = row.from; now < seen.size(); ++now) {
      EXPECT_GE(seen[now], row.least) << row.name << ", " << now << " tenths of a second";
      EXPECT_LE(seen[now], row.most) << row.name << ", " << now << " tenths of a second";
    }
  }
}

TEST(machine_load, work_just_before_a_pause_does_not_hide_it) {
  load_estimate others;
  int64_t held = 0;
  for (int k = 0; k < 10; ++k) held = others.update({0.1 * k, 0.8 * k, 0.4 * k, processors});
  EXPECT_EQ(held, 4);
  // Four processors for 0.1 s more, then 0.6 s of rest in which the others took all
  EXPECT_EQ(others.update({0.9 + 0.7, 7.2 + 5.6, 3.6 + 0.4, processors}), 0);
}

// A program that calls now and then sees only what others used since its last call.
TEST(machine_load, after_a_pause_those_count_that_still_run) {
  const struct {
    const char* name;
    double used;      // by others, on average during the pause
    int64_t running;  // of them, now
    int64_t held;
  } rows[] = {
      {"steady company", 4, 4, 4},
      {"it has ended", 8, 0, 0},
      {"it has just begun, or may use other processors", 0, 4, 0},
      {"another caller makes room when it sees us", 8, 8, 0},
  };
  for (const auto& row : rows) {
    load_estimate others;
    others.update({10, 0, 0, processors});
    EXPECT_EQ(others.update({11, row.used, 0, processors, row.running}), row.held) << row.name;
  }
}

TEST(machine_load, a_core_with_two_threads_serves_while_one_is_idle) {
  EXPECT_EQ(cores_left(64, 128, 20), 44);
  EXPECT_EQ(cores_left(64, 128, 64), 64);
  EXPECT_EQ(cores_left(64, 128, 120), 8);
  EXPECT_EQ(cores_left(8, 8, 6), 2);
  EXPECT_EQ(cores_left(8, 8, 9), 1);
}
