// Analysis and repeated factorization beside CHOLMOD, MUMPS and UMFPACK.   factor [WORD]   only the cases that hold it
//
// Each peer runs in a process of its own, without OpenMP threads (they only get in the way of its BLAS's), on 1 and on
// all BLAS threads; its better time counts. MUMPS and UMFPACK are given our order.
#include <sys/resource.h>

#include <functional>
#include <string>

#include "bench/support/direct_solvers.hpp"
#include "bench/support/ratio.hpp"
#include "orvo/serv.h"

using namespace orvo;
using namespace orvo::bench;

namespace {

using matrix = grid_matrix<double>;

/// [H B^T; B 0]: H is a cube of even side, and each constraint ties the unknowns 2 k and 2 k + 1.
matrix saddle_point(int32_t side) {
  const matrix h = definite(laplacian(side, 7));
  matrix a(ORVO_SOLVER_SYMMETRIC, {0, 0});
  a.n = h.n + h.n / 2;
  for (int32_t i = 0; i < a.n; ++i) {
    if (i < h.n) {
      a.columns.insert(a.columns.end(), h.columns.begin() + h.row_start[i], h.columns.begin() + h.row_start[i + 1]);
      a.values.insert(a.values.end(), h.values.begin() + h.row_start[i], h.values.begin() + h.row_start[i + 1]);
      a.columns.push_back(static_cast<int32_t>(h.n + i / 2));
      a.values.push_back(i % 2 == 0 ? 1 : -1);
    }
    a.row_start.push_back(static_cast<int32_t>(a.columns.size()));
  }
  return a;
}

const struct {
  const char* name;
  std::function<matrix()> make;
  std::vector<std::string> peers;
} cases[] = {
    {"Cholesky 50^3",
     [] {
       return matrix(ORVO_SOLVER_POSITIVE_DEFINITE, {50, 50, 50});
     },
     {"CHOLMOD"}},
    {"Cholesky 700^2",
     [] {
       return matrix(ORVO_SOLVER_POSITIVE_DEFINITE, {700, 700});
     },
     {"CHOLMOD"}},
    {"Cholesky 3 x 22^3, 27 points", [] { return definite(laplacian(22, 27).blown_up(3)); }, {"CHOLMOD"}},
    {"Cholesky 40^3",
     [] {
       return matrix(ORVO_SOLVER_POSITIVE_DEFINITE, {40, 40, 40});
     },
     {}},
    {"Cholesky hubs", [] { return definite(hubs(10'000, 8'000)); }, {"CHOLMOD"}},
    {"LDL 40^3",
     [] {
       return matrix(ORVO_SOLVER_SYMMETRIC, {40, 40, 40});
     },
     {"MUMPS"}},
    {"LDL saddle point 30^3", [] { return saddle_point(30); }, {"MUMPS"}},
    {"LU 40^3",
     [] {
       return matrix(ORVO_SOLVER_GENERAL, {40, 40, 40});
     },
     {"MUMPS", "UMFPACK"}},
};

double best_of(int rounds, const std::function<void()>& call) {
  double best = INFINITY;
  for (int round = 0; round < rounds; ++round) best = std::min(best, seconds(call));
  return best;
}

struct times {
  double analysis, factorization;
};

times time_ours(const matrix& a, int threads, orvo_solver_scheme scheme, int rounds, orvo_solver_statistics& figures) {
  orvo_solver_options options = {};
  options.threads = threads;
  options.scheme = scheme;
  own_solver<double> solver(a, options);
  const double analysis = best_of(threads > 1 && scheme == ORVO_SOLVER_QUEUE ? 2 : 1, [&] { solver.analyse(); });
  figures = solver.statistics();
  return {analysis, best_of(rounds, [&] { solver.factor(); })};
}

template <class Peer>
times time_peer(Peer&& peer, int threads) {
  times best{seconds([&] { peer.analyse(); }), INFINITY};
  for (const int blas_threads : {threads, 1, threads}) {
    set_peer_blas_threads(blas_threads);
    best.factorization = std::min(best.factorization, seconds([&] { peer.factor(); }));
  }
  return best;
}

/// What a process of its own does: prints a peer's two times, or for "memory" our peak and our factor in bytes.
void serve(const matrix& a, const std::string& who, int threads) {
  orvo_solver_options options = {};
  options.threads = threads;
  own_solver<double> ours(a, options);
  if (who != "CHOLMOD") ours.analyse();
  if (who == "memory") {
    ours.factor();
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    printf("%g %g\n", 1024.0 * usage.ru_maxrss, 8.0 * ours.statistics().factor_entries);
    return;
  }
  times best;
  if (who == "CHOLMOD") {
    best = time_peer(cholmod_solver(a), threads);
  } else if (who == "UMFPACK") {
    best = time_peer(umfpack_solver(a, ours.order()), threads);
  } else {
    mumps_solver<double> mumps(a, ours.order());
    mumps.control(14) = 100;  // per cent of room for delayed pivots
    best = time_peer(mumps, threads);
  }
  printf("%g %g\n", best.analysis, best.factorization);
}

std::pair<double, double> ask_process(size_t number, const std::string& who, int threads) {
  return ask_own_copy(who != "memory", std::to_string(number) + " " + who + " " + std::to_string(threads));
}

}  // namespace

int main(int count, char** arguments) {
  if (count == 4) {
    serve(cases[std::stoul(arguments[1])].make(), arguments[2], std::stoi(arguments[3]));
    return 0;
  }
  const int threads = orvo_serv_get_max_threads();
  print_peer_blas();
  for (size_t number = 0; number < std::size(cases); ++number) {
    const auto& c = cases[number];
    if (count > 1 && std::string(c.name).find(arguments[1]) == std::string::npos) continue;
    // First of all: a child's peak starts from its parent's size.
    const auto [peak, factor] = number == 0 ? ask_process(number, "memory", threads) : std::pair(0.0, 0.0);
    const matrix a = c.make();
    orvo_solver_statistics figures;
    const times alone = time_ours(a, 1, ORVO_SOLVER_QUEUE, 2, figures);
    const times levels = time_ours(a, threads, ORVO_SOLVER_TREE_LEVELS, 5, figures);
    const times ours = time_ours(a, threads, ORVO_SOLVER_QUEUE, 5, figures);
    printf(
        "%s: analysis %.3f s, factorization %.3f s (%.0f GF/s), %.1f times one thread; tree levels %.2f times as "
        "long\n",
        c.name, ours.analysis, ours.factorization, 1e-9 * figures.factor_flops / ours.factorization,
        alone.factorization / ours.factorization, levels.factorization / ours.factorization);
    if (peak > 0) printf("    peak memory %.2f times the factor's %.0f MB\n", peak / factor, 1e-6 * factor);
    for (const std::string& peer : c.peers) {
      const auto [analysis, factorization] = ask_process(number, peer, threads);
      printf("    %-8s factorization %.3f s, ratio %.2f", peer.c_str(), factorization,
             factorization / ours.factorization);
      if (peer == "CHOLMOD") printf("; analysis %.3f s, ratio %.2f", analysis, analysis / ours.analysis);
      printf("\n");
    }
    fflush(stdout);
  }
}
