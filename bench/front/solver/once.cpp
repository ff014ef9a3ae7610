// x = A \ b, once: from a matrix to a solution, beside CHOLMOD and MUMPS with their own defaults.   once [WORD]   only
// the cases that hold it
//
// Whoever solves once pays for a first call, so every solve has a process of its own; the best of several counts. The
// peers' BLAS has all threads or one in turn. Ours checks and refines x, as a user gets it, and the peers don't.
#include <cmath>
#include <functional>
#include <string>

#include "bench/support/direct_solvers.hpp"
#include "bench/support/ratio.hpp"
#include "orvo/serv.h"

using namespace orvo;
using namespace orvo::bench;

namespace {

using matrix = grid_matrix<double>;

matrix grid(test::grid size) { return {ORVO_SOLVER_POSITIVE_DEFINITE, size}; }

const struct {
  const char* name;
  std::function<matrix()> make;
} cases[] = {{"700^2",
              [] {
                return grid({700, 700});
              }},
             {"1000^2",
              [] {
                return grid({1000, 1000});
              }},
             {"50^3",
              [] {
                return grid({50, 50, 50});
              }},
             {"band, 20 to each side", [] { return definite(band(100'000, 20)); }},
             {"band, 2 to each side", [] { return definite(band(500'000, 2)); }},
             {"random tree", [] { return definite(random_tree(300'000)); }},
             {"2,000 small systems", [] { return definite(side_by_side(laplacian(5, 7), 2'000)); }}};

double time_ours(const matrix& a, const std::vector<double>& b) {
  std::vector<double> x(a.n);
  return seconds([&] {
    const orvo_solver_matrix description = a.description();
    orvo_solver* solver;
    insist(orvo_solver_analyse(&description, nullptr, &solver) == ORVO_SOLVER_OK, "our analysis");
    insist(orvo_solver_factor(solver, a.values.data()) == ORVO_SOLVER_OK, "our factorization");
    insist(orvo_solver_solve(solver, 1, b.data(), x.data(), nullptr) == ORVO_SOLVER_OK, "our solve");
    orvo_solver_release(solver);
  });
}

template <class Peer>
double time_peer(Peer&& peer, const std::vector<double>& b) {
  return seconds([&] {
    peer.analyse();
    peer.factor();
    peer.solve(1, b.data());
  });
}

/// What a process of its own does
void serve(size_t number, const std::string& who, int blas_threads) {
  const matrix a = cases[number].make();
  const std::vector<double> b = a.right_hand_sides(1);
  set_peer_blas_threads(blas_threads);
  double time;
  if (who == "ours")
    time = time_ours(a, b);
  else if (who == "CHOLMOD")
    time = time_peer(cholmod_solver(a, {}, true), b);
  else
    time = time_peer(mumps_solver<double>(a), b);
  printf("%g 0\n", time);
}

double best_of_processes(size_t number, const std::string& who) {
  constexpr int rounds = 2;
  double best = INFINITY;
  for (int round = 0; round < rounds; ++round)
    for (const int blas_threads : {orvo_serv_get_max_threads(), 1}) {
      const std::string call = std::to_string(number) + " " + who + " " + std::to_string(blas_threads);
      best = std::min(best, ask_own_copy(who != "ours", call).first);
    }
  return best;
}

}  // namespace

int main(int count, char** arguments) {
  if (count == 4) {
    serve(std::stoul(arguments[1]), arguments[2], std::stoi(arguments[3]));
    return 0;
  }
  print_peer_blas();
  fflush(stdout);
  for (size_t number = 0; number < std::size(cases); ++number) {
    if (count > 1 && std::string(cases[number].name).find(arguments[1]) == std::string::npos) continue;
    const double ours = best_of_processes(number, "ours");
    printf("x = A \\ b, once, %s: %.3f s", cases[number].name, ours);
    for (const std::string peer : {"CHOLMOD", "MUMPS"}) {
      const double theirs = best_of_processes(number, peer);
      printf(";  %s %.3f s, ratio %.2f", peer.c_str(), theirs, theirs / ours);
    }
    printf("\n");
    fflush(stdout);
  }
}
