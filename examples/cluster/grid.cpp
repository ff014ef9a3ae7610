// A sparse system whose rows are spread over MPI ranks, solved directly:
//   ORVO_NUM_THREADS=4 mpirun -n 2 --bind-to none build/bin/orvo_cluster_example [points along a side]
#include <mpi.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "orvo/cluster.h"

/// All ranks get the same status, so all leave together.
static void check(orvo_solver_status status) {
  if (status == ORVO_SOLVER_OK) return;
  fprintf(stderr, "cluster solver: %s\n", orvo_solver_status_text(status));
  MPI_Finalize();
  exit(1);
}

int main(int argc, char** argv) {
  int provided, rank, ranks;
  MPI_Init_thread(&argc, &argv, MPI_THREAD_FUNNELED, &provided);
  MPI_Comm_rank(MPI_COMM_WORLD, &rank);
  MPI_Comm_size(MPI_COMM_WORLD, &ranks);

  // This rank's rows of the upper triangle of a Laplacian on a cube, and of the b whose solution is all ones
  const int64_t side = argc > 1 ? std::max(1, atoi(argv[1])) : 32, n = side * side * side;
  const int64_t first = n * rank / ranks, last = n * (rank + 1) / ranks;
  std::vector<int64_t> start{0}, column;
  std::vector<double> value, b, x(last - first);
  for (int64_t i = first; i < last; ++i) {
    double row_sum = 6;
    column.push_back(i);
    value.push_back(6);
    for (const int64_t step : {int64_t{1}, side, side * side}) {
      const int64_t coordinate = i / step % side;
      if (coordinate > 0) row_sum -= 1;
      if (coordinate == side - 1) continue;
      row_sum -= 1;
      column.push_back(i + step);
      value.push_back(-1);
    }
    start.push_back(static_cast<int64_t>(column.size()));
    b.push_back(row_sum);
  }

  orvo_solver_matrix a = {};
  a.kind = ORVO_SOLVER_POSITIVE_DEFINITE;
  a.value_type = ORVO_SOLVER_DOUBLE;
  a.index_type = ORVO_SOLVER_INT64;
  a.n = n;
  a.row_start = start.data();
  a.columns = column.data();
  a.values = value.data();
  const orvo_cluster_rows rows = {first, last - first};

  orvo_cluster* solver;
  const double begun = MPI_Wtime();
  check(orvo_cluster_analyse(MPI_Comm_c2f(MPI_COMM_WORLD), &a, &rows, nullptr, &solver));
  const double analysed = MPI_Wtime();
  check(orvo_cluster_factor(solver, value.data()));
  const double factored = MPI_Wtime();
  check(orvo_cluster_solve(solver, 1, b.data(), x.data(), nullptr));
  const double solved = MPI_Wtime();
  orvo_cluster_release(solver);

  double error = 0;
  for (const double entry : x) error = std::max(error, std::abs(entry - 1));
  MPI_Allreduce(MPI_IN_PLACE, &error, 1, MPI_DOUBLE, MPI_MAX, MPI_COMM_WORLD);
  if (rank == 0)
    printf(
        "sparse Cholesky on %d MPI ranks, %lld rows: analysis %.0f ms, factorization %.0f ms, solve %.1f ms, error "
        "%.0e\n",
        ranks, static_cast<long long>(n), 1e3 * (analysed - begun), 1e3 * (factored - analysed),
        1e3 * (solved - factored), error);
  MPI_Finalize();
  return error < 1e-9 ? 0 : 1;
}
