// Two ways of doing one thing, timed in turns: on a machine with neighbours only their ratio means something.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <vector>

namespace orvo::bench {

template <class Call>
double seconds(Call&& call) {
  const auto start = std::chrono::steady_clock::now();
  call();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

struct comparison {
  double ours, theirs;  // median seconds of one call
  double ratio;         // theirs / ours, the median over the rounds: above 1 we are faster
};

/// Times both in turns until `budget` seconds have passed (at least 5 rounds); short calls are repeated within a round.
/// Each turn begins with `settle` seconds of calls that aren't timed: large caches take several calls to get rid of
/// what the other has left in them.
template <class Ours, class Theirs>
comparison compare(Ours&& ours, Theirs&& theirs, double budget = 0.5, double settle = 0) {
  ours();
  theirs();
  const double once = std::max(std::min(seconds(ours), seconds(theirs)), 1e-9);
  const int repeat = std::max(1, static_cast<int>(200e-6 / once));
  const auto time = [&](auto&& call) {
    for (double spent = 0; spent < settle;) spent += seconds(call);
    return seconds([&] {
             for (int i = 0; i < repeat; ++i) call();
           }) /
           repeat;
  };
  std::vector<double> a, b, r;
  for (double spent = 0; spent < budget || r.size() < 5;) {
    a.push_back(time(ours));
    b.push_back(time(theirs));
    r.push_back(b.back() / a.back());
    spent += (a.back() + b.back()) * repeat + 2 * settle;
  }
  const auto median = [](std::vector<double>& v) {
    std::nth_element(v.begin(), v.begin() + v.size() / 2, v.end());
    return v[v.size() / 2];
  };
  return {median(a), median(b), median(r)};
}

/// One line a case:   dgemm 1000 x 1000 x 1000    270.1 GF/s   ratio 1.21
inline void report(const char* what, double work, const char* unit, const comparison& c) {
  printf("%-44s %9.1f %s   ratio %5.2f\n", what, work / c.ours, unit, c.ratio);
  fflush(stdout);
}

}  // namespace orvo::bench
