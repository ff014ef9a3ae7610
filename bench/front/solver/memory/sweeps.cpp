// Solves with a factor in memory, beside CHOLMOD, UMFPACK and MUMPS in the same order of elimination and without
// refinement. Each peer runs on the faster of one and all BLAS threads.   sweeps [cholesky | others]
#include <string>

#include "bench/support/direct_solvers.hpp"
#include "bench/support/ratio.hpp"
#include "orvo/serv.h"

using namespace orvo::bench;
using orvo::test::grid;

namespace {

/// What no solve can beat: reading as many bytes as it does, on these threads. At first the peer's threads still spin.
double reading_time(int64_t bytes, int passes, int threads) {
  const std::vector<uint64_t> words(bytes / sizeof(uint64_t), 1);
  double best = INFINITY;
  for (double spent = 0; spent < 0.2;) {
    uint64_t sum = 0;
    const double once = seconds([&] {
#pragma omp parallel for num_threads(threads) reduction(+ : sum)
      for (size_t i = 0; i < words.size(); ++i) sum += words[i];
    });
    best = std::min(best, once);
    spent += once;
    insist(sum == words.size(), "reading");
  }
  return passes * best;
}

/// max|b - A x| / max|b|, where no kind is complex Hermitian
template <class T>
double error_of(const grid_matrix<T>& a, const std::vector<T>& b, const std::vector<T>& x) {
  std::vector<T> r = b;
  for (int64_t i = 0; i < a.n; ++i)
    for (int32_t p = a.row_start[i]; p < a.row_start[i + 1]; ++p) {
      const int32_t j = a.columns[p];
      r[i] -= a.values[p] * x[j];
      if (a.one_triangle() && i != j) r[j] -= a.values[p] * x[i];
    }
  const auto largest = [](const std::vector<T>& v) {
    double size = 0;
    for (const T value : v) size = std::max<double>(size, std::abs(value));
    return size;
  };
  return largest(r) / largest(b);
}

template <class T, class Peer>
void compare_solves(const std::string& what, const grid_matrix<T>& a, own_solver<T>& ours, int threads, Peer& peer,
                    const char* peers_name, int64_t nrhs) {
  std::vector<T> b = a.right_hand_sides(nrhs), x(b.size());
  const auto theirs = [&] { peer.solve(nrhs, b.data()); };
  const auto time_on = [&](int blas_threads) {
    set_peer_blas_threads(blas_threads);
    return std::min(seconds(theirs), seconds(theirs));
  };
  const bool gains_by_threads = threads > 1 && time_on(threads) < time_on(1);
  set_peer_blas_threads(gains_by_threads ? threads : 1);
  // The threads of the peer's BLAS spin for a tenth of a second after its last call, on cores that our team needs.
  const double settle = gains_by_threads ? 0.2 : 0.02;
  const comparison c = compare([&] { ours.solve(nrhs, b.data(), x.data()); }, theirs, 0.5, settle);

  // L serves both sweeps of a symmetric matrix.
  const double floor = reading_time(ours.statistics().factor_entries * sizeof(T), a.one_triangle() ? 2 : 1, threads);
  b.resize(a.n);
  x.resize(a.n);
  printf("%-26s %2d threads %3ld columns %7.1f ms (reading %5.1f)  error %.0e   %-7s %7.1f ms   ratio %5.2f\n",
         what.c_str(), threads, nrhs, 1e3 * c.ours, 1e3 * floor, error_of(a, b, x), peers_name, 1e3 * c.theirs,
         c.ratio);
  fflush(stdout);
}

template <class Solver>
void prepare(Solver& solver) {
  solver.analyse();
  solver.factor();
}

orvo_solver_options on(int threads) {
  orvo_solver_options options = {};
  options.threads = threads;
  return options;
}

void cholesky(const std::string& name, const grid_matrix<double>& a, int all_threads) {
  own_solver ours(a, on(all_threads)), alone(a, on(1));
  prepare(ours);
  prepare(alone);
  set_peer_blas_threads(1);
  cholmod_solver peer(a, alone.order());
  prepare(peer);
  compare_solves("Cholesky " + name, a, alone, 1, peer, "CHOLMOD", 1);
  for (const int64_t nrhs : {1, 64}) compare_solves("Cholesky " + name, a, ours, all_threads, peer, "CHOLMOD", nrhs);
}

template <class T, class Peer>
void other_kind(const std::string& what, orvo_solver_kind kind, grid g, int threads, const char* peers_name) {
  const grid_matrix<T> a(kind, g);
  own_solver ours(a, on(threads));
  prepare(ours);
  set_peer_blas_threads(1);
  Peer peer(a, ours.order());
  prepare(peer);
  compare_solves(what, a, ours, threads, peer, peers_name, 1);
}

void other_kinds(const std::string& name, grid g, int threads) {
  using complex = orvo_complex16;
  other_kind<double, umfpack_solver>("LU " + name, ORVO_SOLVER_GENERAL, g, threads, "UMFPACK");
  other_kind<double, mumps_solver<double>>("indefinite " + name, ORVO_SOLVER_SYMMETRIC, g, threads, "MUMPS");
  other_kind<complex, mumps_solver<complex>>("complex symmetric " + name, ORVO_SOLVER_SYMMETRIC, g, threads, "MUMPS");
}

}  // namespace

int main(int argc, char** argv) {
  const std::string only = argc > 1 ? argv[1] : "";
  const int threads = orvo_serv_get_max_threads();
  print_peer_blas();
  if (only != "others") {
    cholesky("50^3", {ORVO_SOLVER_POSITIVE_DEFINITE, {50, 50, 50}}, threads);
    cholesky("700^2", {ORVO_SOLVER_POSITIVE_DEFINITE, {700, 700}}, threads);
    cholesky("hubs", definite(hubs(50'000, 20'000)), threads);
  }
  if (only != "cholesky") {
    other_kinds("40^3", {40, 40, 40}, threads);
    other_kinds("500^2", {500, 500}, threads);
  }
}
