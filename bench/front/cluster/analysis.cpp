// The cluster solver's two analyses beside that of MUMPS on the same ranks, of one thread each, with the matrix on rank
// 0. The order is judged by the operations that it costs, beside METIS's. An argument selects the cases that contain
// it.
#include <numeric>
#include <random>

#include "bench/support/direct_solvers.hpp"
#include "bench/support/ranks.hpp"
#include "orvo/cluster.h"

namespace orvo::bench {
namespace {

// Compares the time and the quality of our two analyses with MUMPS's on grid Laplacians. Each rank
// builds the same matrix; compare times MUMPS once, then each of our analyses, and fetches the
// order that ours found. On rank 0 CHOLMOD's analysis counts the operations that this order costs,
// relative to those of the order it finds itself. The timed calls involve all the ranks, so these
// must go through the same cases in the same sequence.
struct problem {
  const char* name;
  // With nz = 1 the neighbours above and below fall outside the grid, which turns the 7-point
  // stencil into the 5-point one.
  int nx, ny, nz;
  bool corners, shuffled;  // 27 points instead of 7; the rows in a random order
};

/// The upper triangle of a Laplacian
grid_matrix<double> matrix_of(const problem& p) {
  const int n = p.nx * p.ny * p.nz;
  std::vector<int32_t> row_of(n);
  std::iota(row_of.begin(), row_of.end(), 0);
  // The generator has its default seed, so all ranks shuffle alike.
  if (p.shuffled) std::shuffle(row_of.begin(), row_of.end(), std::mt19937());
  std::vector<std::vector<int32_t>> rows(n);
  for (int node = 0; node < n; ++node) {
    for (int k = 0; k < 27; ++k) {
      // k runs through the 3 x 3 x 3 box around the node: 13 is the node itself, 14 its neighbour
      // at x + 1.
      const int dx = k % 3 - 1, dy = k / 3 % 3 - 1, dz = k / 9 - 1;
      const int x = node % p.nx + dx, y = node / p.nx % p.ny + dy, z = node / (p.nx * p.ny) + dz;
      // Without this a neighbour beyond the edge would wrap into the next line of the grid.
      if (x < 0 || x >= p.nx || y < 0 || y >= p.ny || z < 0 || z >= p.nz) continue;
      const int32_t column = row_of[x + p.nx * (y + p.ny * z)];
      // Compares row numbers, not nodes, so that the triangle stays the upper one after shuffling.
      // The sum of squares is at most 1 for the node and its neighbours across a face.
      if (column >= row_of[node] && (p.corners || dx * dx + dy * dy + dz * dz <= 1))
        rows[row_of[node]].push_back(column);
    }
  }
  grid_matrix<double> a(ORVO_SOLVER_POSITIVE_DEFINITE, {0, 0});
  a.n = n;
  for (std::vector<int32_t>& row : rows) {
    std::ranges::sort(row);
    a.columns.insert(a.columns.end(), row.begin(), row.end());
    // The diagonal comes first in its sorted row, as no smaller column was kept. A row of four
    // entries becomes 27, -1, -1, -1; with at most 26 neighbours the diagonal dominates, which
    // makes the matrix positive definite.
    a.values.push_back(27);
    a.values.resize(a.columns.size(), -1);
    a.row_start.push_back(static_cast<int32_t>(a.columns.size()));
  }
  return a;
}

// An empty order leaves the choice to CHOLMOD. Nothing is factored; the analysis suffices for the
// count.
double operations(const grid_matrix<double>& a, std::vector<int32_t> order = {}) {
  cholmod_solver counter(a, std::move(order));
  counter.analyse();
  return counter.operations();
}

void compare(const problem& p, int rank, int ranks) {
  const grid_matrix<double> a = matrix_of(p);
  const orvo_solver_matrix description = a.description();
  mumps_solver<double> mumps(a);
  const double theirs = seconds_on_ranks([&] { mumps.analyse(); });
  const double least = rank == 0 ? operations(a) : 0;

  for (const orvo_cluster_analysis how : {ORVO_CLUSTER_CENTRAL, ORVO_CLUSTER_DISTRIBUTED}) {
    orvo_cluster_options options = {how, {}};
    options.solver.threads = 1;
    orvo_cluster* solver;
    const double ours = seconds_on_ranks([&] {
      insist(orvo_cluster_analyse(MPI_Comm_c2f(MPI_COMM_WORLD), &description, nullptr, &options, &solver) ==
                 ORVO_SOLVER_OK,
             "our analysis");
    });
    std::vector<int64_t> order(a.n);
    orvo_cluster_get_order(solver, order.data());
    const orvo_cluster_statistics statistics = orvo_cluster_get_statistics(solver);
    orvo_cluster_release(solver);
    double share = static_cast<double>(statistics.own_factor_entries) / statistics.whole.factor_entries;
    // All ranks have to join in, so this stands before the others skip the printing. A perfectly
    // even split over 4 ranks would give 0.25.
    MPI_Allreduce(MPI_IN_PLACE, &share, 1, MPI_DOUBLE, MPI_MAX, MPI_COMM_WORLD);
    if (rank != 0) continue;
    printf(
        "%-26s %d ranks  %-11s %5.2f s, %5.2f times as fast as MUMPS; %4.2f of METIS's operations; largest share "
        "%4.2f\n",
        p.name, ranks, how == ORVO_CLUSTER_CENTRAL ? "central" : "distributed", ours, theirs / ours,
        operations(a, {order.begin(), order.end()}) / least, share);
  }
}

}  // namespace
}  // namespace orvo::bench

int main(int argc, char** argv) {
  using namespace orvo::bench;
  const problem problems[] = {
      {"7-point 50^3", 50, 50, 50, false, false},   {"7-point 50^3, shuffled", 50, 50, 50, false, true},
      {"5-point 500^2", 500, 500, 1, false, false}, {"5-point 500^2, shuffled", 500, 500, 1, false, true},
      {"27-point 40^3", 40, 40, 40, true, false},   {"27-point 40^3, shuffled", 40, 40, 40, true, true}};
  return main_on_ranks(argc, argv, {2, 4}, [&](int rank, int ranks) {
    set_peer_blas_threads(1);
    for (const problem& p : problems)
      if (argc < 2 || std::string_view(p.name).find(argv[1]) != std::string_view::npos) compare(p, rank, ranks);
  });
}
