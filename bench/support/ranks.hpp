// Benchmarks on MPI ranks. Started by itself, such a program starts mpirun on itself.
#pragma once

#include <mpi.h>

#include <cstdlib>
#include <initializer_list>
#include <string>

namespace orvo::bench {

/// The main of a benchmark: runs body(rank, ranks) on each of the numbers of ranks, or on those that mpirun has
/// started.
template <class Body>
int main_on_ranks(int argc, char** argv, std::initializer_list<int> counts, Body&& body) {
  if (getenv("OMPI_COMM_WORLD_SIZE")) {
    int provided, rank, ranks;
    MPI_Init_thread(&argc, &argv, MPI_THREAD_FUNNELED, &provided);
    MPI_Comm_rank(MPI_COMM_WORLD, &rank);
    MPI_Comm_size(MPI_COMM_WORLD, &ranks);
    body(rank, ranks);
    return MPI_Finalize();
  }
  for (const int ranks : counts) {
    std::string command = "mpirun --allow-run-as-root --oversubscribe --bind-to none -n " + std::to_string(ranks);
    for (int k = 0; k < argc; ++k) command.append(" '").append(argv[k]).append("'");
    if (system(command.c_str()) != 0) return 1;
  }
  return 0;
}

/// Until the last rank is done
template <class Step>
double seconds_on_ranks(Step&& step) {
  MPI_Barrier(MPI_COMM_WORLD);
  const double start = MPI_Wtime();
  step();
  MPI_Barrier(MPI_COMM_WORLD);
  return MPI_Wtime() - start;
}

}  // namespace orvo::bench
