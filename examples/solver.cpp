// A sparse system solved directly: analyse once, then factor and solve
#include "orvo/solver.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <vector>

#include "orvo/serv.h"
#include "show.hpp"

static void check(orvo_solver_status status) {
  if (status == ORVO_SOLVER_OK) return;
  fprintf(stderr, "direct solver: %s\n", orvo_solver_status_text(status));
  exit(1);
}

void show_solver() {
  // The upper triangle of a Laplacian on a cube of grid points, and the right-hand side whose solution is all ones
  const int32_t side = 32, n = side * side * side;
  std::vector<int32_t> start{0}, column;
  std::vector<double> value, b(n, 6), x(n);
  for (int32_t i = 0; i < n; ++i) {
    column.push_back(i);
    value.push_back(6);
    for (const int32_t step : {1, side, side * side}) {
      if (i / step % side == side - 1) continue;
      column.push_back(i + step);
      value.push_back(-1);
      b[i] -= 1;
      b[i + step] -= 1;
    }
    start.push_back(static_cast<int32_t>(column.size()));
  }

  orvo_solver_matrix a = {};
  a.kind = ORVO_SOLVER_POSITIVE_DEFINITE;
  a.value_type = ORVO_SOLVER_DOUBLE;
  a.index_type = ORVO_SOLVER_INT32;
  a.n = n;
  a.row_start = start.data();
  a.columns = column.data();
  a.values = value.data();

  // A solver keeps the thread budget of its analysis, so there is one for each budget that is timed.
  const auto show_with = [&](const char* operation, const char* size, const orvo_solver_options& options) {
    std::map<int, orvo_solver*> solvers;
    show(
        operation, size,
        [&] {
          orvo_solver*& solver = solvers[orvo_serv_get_max_threads()];
          if (!solver) check(orvo_solver_analyse(&a, &options, &solver));
          check(orvo_solver_factor_and_solve(solver, value.data(), b.data(), x.data(), nullptr));
        },
        [&] {
          double error = 0;
          for (const double entry : x) error = std::max(error, std::abs(entry - 1));
          return error;
        });
    const orvo_solver_statistics statistics = orvo_solver_get_statistics(solvers.rbegin()->second);
    for (const auto& [threads, solver] : solvers) orvo_solver_release(solver);
    return statistics;
  };
  const orvo_solver_statistics in_memory = show_with("sparse Cholesky and solve, double", "32768 rows, 7 points", {});

  // The same with the factor in a file, and an eighth of its size in memory
  const int64_t factor_bytes = in_memory.factor_entries * int64_t{sizeof(double)};
  orvo_solver_options options = {};
  options.directory = getenv("TMPDIR") ? getenv("TMPDIR") : "/tmp";
  options.memory_bytes = factor_bytes / 8;
  const orvo_solver_statistics on_disk = show_with("the same, factor on disk", "1/8 of it in memory", options);
  printf("      a factor of %.0f MB within %.1f MB: %.0f MB written, %.0f MB read\n", 1e-6 * factor_bytes,
         1e-6 * options.memory_bytes, 1e-6 * on_disk.bytes_written, 1e-6 * on_disk.bytes_read);
}
