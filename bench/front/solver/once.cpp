// x = A \ b, once: from a matrix to a solution, beside CHOLMOD and MUMPS with their own defaults.   once [WORD]   only
// the cases that hold it
//
// Ours refines x, as a user gets it, and the peers don't. Each peer runs in a process of its own, with its BLAS on 1 and
// on all threads; its better time counts.
#include <cmath>
#include <memory>
#include <string>

#include "bench/support/direct_solvers.hpp"
#include "bench/support/ratio.hpp"
#include "orvo/serv.h"

using namespace orvo;
using namespace orvo::bench;

namespace {

const struct {
  const char* name;
  test::grid size;
} cases[] = {{"700^2", {700, 700}}, {"1000^2", {1000, 1000}}, {"50^3", {50, 50, 50}}};

grid_matrix<double> matrix_of(size_t number) { return {ORVO_SOLVER_POSITIVE_DEFINITE, cases[number].size}; }

/// The best of several times that a new solver takes from the matrix to x
template <class Make>
double time_once(int rounds, const std::vector<double>& b, Make&& make) {
  double best = INFINITY;
  for (int round = 0; round < rounds; ++round)
    best = std::min(best, seconds([&] {
                      const auto solver = make();
                      solver->analyse();
                      solver->factor();
                      solver->solve(b);
                    }));
  return best;
}

struct our_solver : own_solver<double> {
  explicit our_solver(const grid_matrix<double>& a) : own_solver(a, {}), x(a.n) {}
  void solve(const std::vector<double>& b) { own_solver::solve(1, b.data(), x.data()); }
  std::vector<double> x;
};

template <class Solver>
struct peer_solver : Solver {
  using Solver::Solver;
  void solve(const std::vector<double>& b) { Solver::solve(1, b.data()); }
};

/// What a process of its own does
void serve(size_t number, const std::string& who, int threads) {
  const grid_matrix<double> a = matrix_of(number);
  const std::vector<double> b = a.right_hand_sides(1);
  const auto cholmod = [&] { return std::make_unique<peer_solver<cholmod_solver>>(a, std::vector<int32_t>(), true); };
  const auto mumps = [&] { return std::make_unique<peer_solver<mumps_solver<double>>>(a); };
  double best = INFINITY;
  for (const int blas_threads : {threads, 1}) {
    set_peer_blas_threads(blas_threads);
    best = std::min(best, who == "CHOLMOD" ? time_once(1, b, cholmod) : time_once(1, b, mumps));
  }
  printf("%g 0\n", best);
}

}  // namespace

int main(int count, char** arguments) {
  if (count == 4) {
    serve(std::stoul(arguments[1]), arguments[2], std::stoi(arguments[3]));
    return 0;
  }
  print_peer_blas();
  for (size_t number = 0; number < std::size(cases); ++number) {
    if (count > 1 && std::string(cases[number].name).find(arguments[1]) == std::string::npos) continue;
    const grid_matrix<double> a = matrix_of(number);
    const double ours = time_once(5, a.right_hand_sides(1), [&] { return std::make_unique<our_solver>(a); });
    printf("x = A \\ b, once, %s: %.3f s", cases[number].name, ours);
    for (const std::string peer : {"CHOLMOD", "MUMPS"}) {
      const std::string call = std::to_string(number) + " " + peer + " " + std::to_string(orvo_serv_get_max_threads());
      const double theirs = ask_own_copy(true, call).first;
      printf(";  %s %.3f s, ratio %.2f", peer.c_str(), theirs, theirs / ours);
    }
    printf("\n");
    fflush(stdout);
  }
}
