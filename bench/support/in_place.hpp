// Routines that overwrite their input, beside the threaded OpenBLAS. A neighbour on one core holds up a whole task
// graph, so the best times are compared, not the medians.
#pragma once

#include <cstring>
#include <random>
#include <string>

#include "bench/support/ratio.hpp"
#include "bench/support/rival.hpp"
#include "core/types.hpp"

namespace orvo::bench {

/// Numbers in [-scale, scale]
template <class T>
std::vector<T> random_array(int64_t count, double scale = 1) {
  std::minstd_rand random(1);
  std::vector<T> array(count);
  for (T& x : array) x = T(real_of<T>(scale * (random() % 2001 / 1000.0 - 1)));
  return array;
}

/// Times ours(copy) and theirs(copy) in turns, each on a fresh copy of the input.
template <class T, class Ours, class Theirs>
comparison compare_in_place(const std::vector<T>& input, Ours&& ours, Theirs&& theirs, double budget = 0.3) {
  std::vector<T> copy;
  const auto time = [&](auto&& call) {
    copy = input;
    return seconds([&] { call(copy.data()); });
  };
  comparison best{time(ours), time(theirs), 0};
  for (double spent = 0; spent < budget;) {
    const double our_time = time(ours);
    const double their_time = time(theirs);
    best.ours = std::min(best.ours, our_time);
    best.theirs = std::min(best.theirs, their_time);
    spent += our_time + their_time;
  }
  best.ratio = best.theirs / best.ours;
  return best;
}

/// Measures what has the program's first argument in its name, or everything.
class selection {
 public:
  selection(int argc, char** argv) : only_(argc > 1 ? argv[1] : "") {}

  /// call(routine, copy) runs ours or the rival's routine that the name begins with; `flops` counts real operations.
  template <class T, class Routine, class Call>
  void beside_rival(const std::string& name, double flops, const std::vector<T>& input, Routine* ours,
                    Call&& call) const {
    if (!holds(name)) return;
    // The lengths of the letters, which a Fortran routine is owed, are never read.
    Routine* theirs = rival<Routine>((name.substr(0, name.find(' ')) + "_").c_str());
    report(name.c_str(), 1e-9 * flops, "GF/s",
           compare_in_place(
               input, [&](T* copy) { call(ours, copy); }, [&](T* copy) { call(theirs, copy); }));
  }
  bool holds(const std::string& name) const { return name.find(only_) != std::string::npos; }

 private:
  std::string only_;
};

}  // namespace orvo::bench
