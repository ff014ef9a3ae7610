// The cluster solver's factorization on 8 cores or fewer, as ranks x threads, beside our own single process on as many
// cores and beside MUMPS on the same ranks and threads, in our order. The best of some later calls counts. An argument
// selects the cases that contain it; a second one is the number of ranks.
#include <omp.h>
#include <unistd.h>

#include "bench/support/direct_solvers.hpp"
#include "bench/support/ranks.hpp"
#include "orvo/cluster.h"

namespace orvo::bench {
namespace {

constexpr int repeats = 2;

template <class Step>
double best_on_ranks(Step&& step) {
  double best = INFINITY;
  for (int k = 0; k < repeats; ++k) best = std::min(best, seconds_on_ranks(step));
  return best;
}

/// On rank 0, while the others sleep: at a barrier they would take its cores.
double single_process(const grid_matrix<double>& a, int threads, int rank) {
  double best = INFINITY;
  if (rank == 0) {
    orvo_solver_options options = {};
    options.threads = threads;
    own_solver<double> alone(a, options);
    alone.analyse();
    for (int k = 0; k <= repeats; ++k) {
      const double start = MPI_Wtime();
      alone.factor();
      best = std::min(best, MPI_Wtime() - start);
    }
  }
  MPI_Request request;
  MPI_Ibarrier(MPI_COMM_WORLD, &request);
  for (int done = 0; !done; usleep(1000)) MPI_Test(&request, &done, MPI_STATUS_IGNORE);
  return best;
}

struct our_times {
  double first, later;
  std::vector<int32_t> order;
};

our_times on_road(const grid_matrix<double>& a, orvo_cluster_analysis how, int threads) {
  const orvo_solver_matrix description = a.description();
  orvo_cluster_options options = {how, {}};
  options.solver.threads = threads;
  orvo_cluster* solver;
  insist(orvo_cluster_analyse(MPI_Comm_c2f(MPI_COMM_WORLD), &description, nullptr, &options, &solver) == ORVO_SOLVER_OK,
         "our analysis");
  const auto factor = [&] {
    insist(orvo_cluster_factor(solver, a.values.data()) == ORVO_SOLVER_OK, "our factorization");
  };
  const double first = seconds_on_ranks(factor), later = best_on_ranks(factor);
  std::vector<int64_t> order(a.n);
  orvo_cluster_get_order(solver, order.data());
  orvo_cluster_release(solver);
  return {first, later, {order.begin(), order.end()}};
}

void compare(const char* name, test::grid shape, int rank, int ranks) {
  const int threads = std::max(std::min(8, omp_get_num_procs()) / ranks, 1);
  const grid_matrix<double> a(ORVO_SOLVER_POSITIVE_DEFINITE, shape);
  const double alone = single_process(a, ranks * threads, rank);
  const our_times central = on_road(a, ORVO_CLUSTER_CENTRAL, threads);
  const our_times distributed = on_road(a, ORVO_CLUSTER_DISTRIBUTED, threads);

  omp_set_num_threads(threads);
  set_peer_blas_threads(threads);
  mumps_solver<double> mumps(a, central.order);
  mumps.control(14) = 100;  // percent of spare work space; its default runs out on 8 ranks
  mumps.analyse();
  mumps.factor();
  const double theirs = best_on_ranks([&] { mumps.factor(); });

  for (const our_times* ours : {&central, &distributed})
    if (rank == 0)
      printf("%-14s %d x %d  %-11s %6.3f s (first call %6.3f s), %4.2f of one process's speed, %4.2f of MUMPS's\n",
             name, ranks, threads, ours == &central ? "central" : "distributed", ours->later, ours->first,
             alone / ours->later, theirs / ours->later);
}

}  // namespace
}  // namespace orvo::bench

int main(int argc, char** argv) {
  using namespace orvo::bench;
  // Else MUMPS spends half of its time on fresh pages. The ranks inherit these.
  setenv("MALLOC_MMAP_MAX_", "0", 0);
  setenv("MALLOC_TRIM_THRESHOLD_", "17179869184", 0);
  const auto body = [&](int rank, int ranks) {
    const auto run = [&](const char* name, orvo::test::grid shape) {
      if (argc < 2 || std::string_view(name).find(argv[1]) != std::string_view::npos) compare(name, shape, rank, ranks);
    };
    run("7-point 56^3", {56, 56, 56});
    run("5-point 700^2", {700, 700});
  };
  if (argc > 2) return main_on_ranks(argc, argv, {atoi(argv[2])}, body);
  return main_on_ranks(argc, argv, {2, 3, 4, 8}, body);
}
