// Routines that overwrite their input, beside the threaded OpenBLAS. A neighbour on one core holds up a whole task
// graph, so the best times are compared, not the medians.
#pragma once

#include <cstring>
#include <random>
#include <string>

#include "bench/support/ratio.hpp"
#include "bench/support/rival.hpp"
#include "core/types.hpp"
#include "orvo/blas.h"

namespace orvo::bench {

/// Numbers in [-scale, scale]
template <class T>
std::vector<T> random_array(int64_t count, double scale = 1) {
  std::minstd_rand random(1);
  std::vector<T> array(count);
  for (T& x : array) x = T(real_of<T>(scale * (random() % 2001 / 1000.0 - 1)));
  return array;
}

/// The real operations of an LU factorization; QR has twice as many.
template <class T>
double lu_flops(double m, double n) {
  const double k = std::min(m, n);
  return (is_complex<T> ? 4 : 1) * (m * n * k - k * k * k / 3);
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

/// Measures what has one of the program's arguments in its name, or everything.
class selection {
 public:
  selection(int argc, char** argv) : parts_(argv + 1, argv + argc) {}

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
  /// The ratio is the share of the rate of a product of order 3000.
  template <class Call>
  void beside_dgemm(const char* name, double flops, const std::vector<double>& input, Call&& call) const {
    if (!holds(name)) return;
    const int64_t n = 3000;
    const std::vector<double> a = random_array<double>(n * n);
    std::vector<double> c = a;
    const double one = 1;
    comparison times = compare_in_place(
        input, call,
        [&](double*) { orvo_blas_dgemm("N", "T", &n, &n, &n, &one, a.data(), &n, a.data(), &n, &one, c.data(), &n); },
        1);
    times.ratio *= flops / (2.0 * n * n * n);
    report(name, 1e-9 * flops, "GF/s", times);
  }

  bool holds(const std::string& name) const {
    return parts_.empty() ||
           std::ranges::any_of(parts_, [&](const std::string& part) { return name.find(part) != name.npos; });
  }

 private:
  std::vector<std::string> parts_;
};

}  // namespace orvo::bench
