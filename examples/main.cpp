// What the library does on this machine, in a few lines.
#include <algorithm>
#include <chrono>
#include <cstdio>

#include "orvo/serv.h"
#include "show.hpp"

// Runs all the examples in turn and prints a table with a line for each operation. Every line
// comes from `show`, which takes the shortest of several runs, first with one thread and then with
// the whole team.
static double best_time(const std::function<void()>& call) {
  double best = 1e300, spent = 0;
  // At least 3 rounds, then more until 0.1 s are spent or 100 rounds are done: a call of 10 ms
  // gets about 10.
  for (int round = 0; round < 3 || (spent < 0.1 && round < 100); ++round) {
    const auto start = std::chrono::steady_clock::now();
    call();
    const double s = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    best = std::min(best, s);
    spent += s;
  }
  return best;
}

void show(const char* operation, const char* size, const std::function<void()>& call,
          const std::function<double()>& error) {
  orvo_serv_set_num_threads_local(1);
  const double one = best_time(call);
  // Zero lifts the limit of one thread set above for this thread.
  orvo_serv_set_num_threads_local(0);
  const double all = best_time(call);
  // error() runs after both timings, so it judges the last result of the whole team and its own
  // cost isn't timed.
  printf("%-34s %-22s %9.3f ms %9.3f ms %7.1f x %10.1e\n", operation, size, one * 1e3, all * 1e3, one / all, error());
  fflush(stdout);
}

void show_threads() {
  printf("%d cores on %d processor(s), %d logical; %d threads a call, dynamic mode %s\n\n",
         orvo_serv_get_ncpus() * orvo_serv_get_ncorespercpu(), orvo_serv_get_ncpus(), orvo_serv_get_nlogicalcores(),
         orvo_serv_get_max_threads(), orvo_serv_get_dynamic() ? "on" : "off");
  // The widths match the rows of `show`: 12 here is 9 digits plus " ms" there.
  printf("%-34s %-22s %12s %12s %9s %10s\n", "operation", "size", "one thread", "whole team", "speed-up", "error");
}

int main() {
  show_threads();
  show_level1();
  show_level2();
  show_level3();
  show_lapack();
  show_sparse();
  show_sparse_handle();
  show_solver();
  show_fourier();
}
