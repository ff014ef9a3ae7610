// The cluster solver's substitutions beside those of MUMPS, on the same ranks of one thread each and in the same order,
// and beside our own single machine with as many threads. b is on rank 0, and nobody refines. An argument selects the
// cases that contain it.
#include <chrono>
#include <optional>
#include <thread>

#include "bench/support/direct_solvers.hpp"
#include "bench/support/ranks.hpp"
#include "orvo/cluster.h"

namespace orvo::bench {
namespace {

// Times the substitutions for each of these counts of columns on 2, 4 and 8 ranks. In compare,
// rank 0 first measures the single machine alone while the others sleep; then, for each of our
// analyses, all ranks factor, hand our order to MUMPS and time both solvers. The results of the
// single machine are stored in the sequence of this array, so alone[k] belongs to
// column_counts[k].
constexpr int64_t column_counts[] = {1, 32};

// One column is timed 11 times and 32 columns 4 times, counting the first call. The number depends
// on nrhs alone, never on the times measured, so all ranks make equally many collective calls.
template <class Timed>
double best_of(int64_t nrhs, Timed&& timed) {
  double best = timed();
  for (int run = nrhs == 1 ? 10 : 3; run > 0; --run) best = std::min(best, timed());
  return best;
}

/// A barrier of MPI would keep the cores busy.
void sleep_until_all_come() {
  MPI_Request request;
  // Completes only when each rank has entered it; until then a rank wakes every 20 ms to test.
  MPI_Ibarrier(MPI_COMM_WORLD, &request);
  for (int done = 0; !done; MPI_Test(&request, &done, MPI_STATUS_IGNORE))
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
}

/// Seconds for each count of columns
std::vector<double> time_single_machine(const grid_matrix<double>& a, int threads) {
  // Runs on rank 0 only, so nothing in here may wait for another rank.
  orvo_solver_options options = {};
  options.threads = threads;
  own_solver<double> solver(a, options);
  solver.analyse();
  solver.factor();
  std::vector<double> seconds;
  for (const int64_t nrhs : column_counts) {
    std::vector<double> b = a.right_hand_sides(nrhs), x = b;
    seconds.push_back(best_of(nrhs, [&] {
      const double start = MPI_Wtime();
      solver.solve(nrhs, b.data(), x.data());
      return MPI_Wtime() - start;
    }));
  }
  return seconds;
}

void compare(const char* name, test::grid shape, int rank, int ranks) {
  const grid_matrix<double> a(ORVO_SOLVER_POSITIVE_DEFINITE, shape);
  const orvo_solver_matrix description = a.description();
  std::vector<double> alone;
  // As many threads as there are ranks, so both sides use the same number of cores.
  if (rank == 0) alone = time_single_machine(a, ranks);
  sleep_until_all_come();

  for (const orvo_cluster_analysis how : {ORVO_CLUSTER_CENTRAL, ORVO_CLUSTER_DISTRIBUTED}) {
    orvo_cluster_options options = {how, {}};
    options.solver.threads = 1;
    orvo_cluster* solver;
    insist(
        orvo_cluster_analyse(MPI_Comm_c2f(MPI_COMM_WORLD), &description, nullptr, &options, &solver) == ORVO_SOLVER_OK,
        "our analysis");
    insist(orvo_cluster_factor(solver, a.values.data()) == ORVO_SOLVER_OK, "our factorization");
    std::vector<int64_t> order(a.n);
    orvo_cluster_get_order(solver, order.data());
    // With our order on both sides, the ratio compares the solves rather than the quality of two
    // orders.
    mumps_solver<double> mumps(a, {order.begin(), order.end()});
    mumps.analyse();
    mumps.factor();

    orvo_solve_options unrefined = {};
    // Turns refinement off, so that the time covers the substitutions alone.
    unrefined.max_iterations = -1;
    for (size_t k = 0; k < std::size(column_counts); ++k) {
      const int64_t nrhs = column_counts[k];
      // The other ranks hold no columns, yet pass the same nrhs to the solve.
      std::vector<double> b = a.right_hand_sides(rank == 0 ? nrhs : 0), x = b;
      const auto solve = [&] {
        insist(orvo_cluster_solve(solver, nrhs, b.data(), x.data(), &unrefined) == ORVO_SOLVER_OK, "our solve");
      };
      // The best is taken over whole runs, each timed across the ranks.
      const double ours = best_of(nrhs, [&] { return seconds_on_ranks(solve); });
      const double theirs =
          best_of(nrhs, [&] { return seconds_on_ranks([&] { mumps.solve(nrhs, rank == 0 ? b.data() : nullptr); }); });
      // Only after both timings, in which each rank has to take part.
      if (rank != 0) continue;
      // Checks the x of our last run against b, which therefore has to come through both solvers
      // unchanged.
      insist(a.backward_error(b, x) < 1e-13, "the check of our solution");
      printf("%-14s %d ranks  %-11s %2d columns %6.1f ms, %5.2f times as fast as MUMPS, %4.2f as our single machine\n",
             name, ranks, how == ORVO_CLUSTER_CENTRAL ? "central" : "distributed", static_cast<int>(nrhs), 1e3 * ours,
             theirs / ours, alone[k] / ours);
    }
    // One factor serves both counts of columns, so it is released after the loop.
    orvo_cluster_release(solver);
  }
}

}  // namespace
}  // namespace orvo::bench

int main(int argc, char** argv) {
  using namespace orvo::bench;
  const std::pair<const char*, orvo::test::grid> problems[] = {{"7-point 48^3", {48, 48, 48}},
                                                               {"5-point 500^2", {500, 500}}};
  return main_on_ranks(argc, argv, {2, 4, 8}, [&](int rank, int ranks) {
    // MUMPS gets one BLAS thread per rank, like the single thread set in our options.
    set_peer_blas_threads(1);
    if (rank == 0) print_peer_blas();
    for (const auto& [name, shape] : problems)
      if (argc < 2 || std::string_view(name).find(argv[1]) != std::string_view::npos) compare(name, shape, rank, ranks);
  });
}
