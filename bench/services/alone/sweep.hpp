// Calls on the whole team beside the same calls on one thread, in turns.
#pragma once

#include <functional>
#include <string>
#include <thread>

#include "bench/support/in_place.hpp"
#include "orvo/blas.h"
#include "orvo/serv.h"

namespace orvo::bench {

using timed_call = std::function<double()>;  // returns its seconds

template <class Call>
timed_call timed(Call&& call) {
  return [=]() mutable { return seconds(call); };
}

class sweep {
 public:
  /// A new team may share cores for some time, until the system has spread its threads.
  explicit sweep(const selection& chosen) : chosen_(chosen) {
    const int64_t n = 500;
    const double one = 1, zero = 0;
    const std::vector<double> a(n * n);
    std::vector<double> c(a);
    for (double spent = 0; spent < 0.5;)
      spent += seconds(
          [&] { orvo_blas_dgemm("N", "N", &n, &n, &n, &one, a.data(), &n, a.data(), &n, &zero, c.data(), &n); });
  }

  bool holds(const std::string& name) const { return chosen_.holds(name); }

  void look(const std::string& name, const timed_call& call) { compare(name, call, call); }

  /// For what remembers the thread budget of the moment when it was prepared: make() prepares it and returns the call.
  template <class Make>
  void look_at_prepared(const std::string& name, Make&& make) {
    if (!holds(name)) return;
    orvo_serv_set_num_threads_local(1);
    const timed_call alone = make();
    orvo_serv_set_num_threads_local(0);
    compare(name, alone, make());
  }

  void print_sum() const { printf("%d of %d calls are slower on the team than on one thread.\n", slower_, all_); }

 private:
  struct times {
    double alone, team;
    double speed() const { return alone / team; }
    /// The clock doesn't tell differences of few nanoseconds.
    bool slower(double enough) const { return speed() < enough && team - alone > 50e-9; }
    /// So long one thread of the team waits when the system has put it on another's core; once they have slept, they
    /// mostly wake on cores of their own.
    bool shared_core() const { return team - alone > 2e-3; }
  };

  /// The first call of a turn finds the caches as the other side has left them; it counts only where it is long.
  static double turn(int threads, const timed_call& call) {
    constexpr double length = 50e-6;
    orvo_serv_set_num_threads_local(threads);
    const double first = call();
    if (first > length) return first;
    double sum = 0;
    int calls = 0;
    for (; sum < length && calls < 200; ++calls) sum += call();
    return sum / calls;
  }

  /// After the preparations the runtime's threads may sleep; this wakes them.
  static void wake_team(const timed_call& team) {
    orvo_serv_set_num_threads_local(0);
    for (double spent = 0; spent < 0.4e-3;) spent += team();
  }

  /// Lower quartiles of up to 15 rounds, or of as many as fit into the time, but of `least`
  static times measure(double time, int least, const timed_call& alone, const timed_call& team) {
    std::vector<double> on_one, on_all;
    const auto start = std::chrono::steady_clock::now();
    const auto spent = [&] { return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(); };
    for (int rounds = 0; rounds < least || (rounds < 15 && spent() < time); ++rounds) {
      on_one.push_back(turn(1, alone));
      on_all.push_back(turn(0, team));
    }
    const auto quartile = [](std::vector<double>& v) {
      const auto place = v.begin() + v.size() / 4;
      std::ranges::nth_element(v, place);
      return *place;
    };
    return {quartile(on_one), quartile(on_all)};
  }

  /// A short look at each call, and a long one at those that it leaves in doubt
  void compare(const std::string& name, const timed_call& alone, const timed_call& team) {
    if (!holds(name)) return;
    constexpr double enough = 0.8, margin = 0.05;
    ++all_;
    wake_team(team);
    if (!measure(0.5e-3, 1, alone, team).slower(enough + margin)) return;
    times sure = measure(5e-3, 5, alone, team);
    for (int retry = 0; retry < 3 && sure.slower(enough) && sure.shared_core(); ++retry) {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      wake_team(team);
      sure = measure(5e-3, 5, alone, team);
    }
    if (!sure.slower(enough)) return;
    ++slower_;
    printf("%-46s %9.2f us alone %9.2f us on the team   %.2f\n", name.c_str(), 1e6 * sure.alone, 1e6 * sure.team,
           sure.speed());
    fflush(stdout);
  }

  const selection& chosen_;
  int all_ = 0, slower_ = 0;
};

}  // namespace orvo::bench
