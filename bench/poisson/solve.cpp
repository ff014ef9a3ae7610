// Poisson solves with given values beside what one would write over the threaded FFTW: its sine transform along all
// axes, a division, and the transform again. Run it with bound threads (OMP_PROC_BIND=true).
//
//   bench.poisson.solve [seconds for each measured plan]
#include <fftw3.h>

#include <cmath>
#include <cstdlib>
#include <numbers>

#include "bench/support/ratio.hpp"
#include "orvo/poisson.h"
#include "orvo/serv.h"

using namespace orvo::bench;

/// Zeros take as long as any data, and don't vanish into subnormal numbers when they are solved for again and again.
static void measure(int rank, int intervals) {
  const orvo_poisson_axis axis{intervals, 0, 1, ORVO_END_VALUE, ORVO_END_VALUE};
  const orvo_poisson_problem problem{false, false, rank, {axis, axis, axis}, 0};
  orvo_poisson* solver;
  if (orvo_poisson_prepare(&problem, &solver) != ORVO_POISSON_OK) exit(1);
  std::vector<double> grid(static_cast<size_t>(std::pow(intervals + 1, rank)));

  const int n = intervals - 1, sizes[] = {n, n, n};
  const int64_t rows = rank == 2 ? n : n * n;
  const fftw_r2r_kind sine[] = {FFTW_RODFT00, FFTW_RODFT00, FFTW_RODFT00};
  std::vector<double> inner(rows * n), eigenvalue(n);
  for (int k = 0; k < n; ++k)
    eigenvalue[k] = std::pow(2 * intervals * std::sin(std::numbers::pi * (k + 1) / (2 * intervals)), 2) *
                    std::pow(2 * intervals, rank);

  comparison result[2];
  for (const bool measured : {false, true}) {
    const fftw_plan plan =
        fftw_plan_r2r(rank, sizes, inner.data(), inner.data(), sine, measured ? FFTW_MEASURE : FFTW_ESTIMATE);
    const auto theirs = [&] {
      fftw_execute(plan);
#pragma omp parallel for num_threads(orvo_serv_get_max_threads())
      for (int64_t row = 0; row < rows; ++row) {
        const double others = eigenvalue[row % n] + (rank == 3 ? eigenvalue[row / n] : 0);
        for (int i = 0; i < n; ++i) inner[row * n + i] /= eigenvalue[i] + others;
      }
      fftw_execute(plan);
    };
    result[measured] = compare([&] { orvo_poisson_solve(solver, grid.data(), nullptr); }, theirs, 0.3);
    fftw_destroy_plan(plan);
  }
  fftw_forget_wisdom();
  printf("Poisson %4d^%d %9.3f ms   ratio to estimated %5.2f   to measured %5.2f\n", intervals, rank,
         result[0].ours * 1e3, result[0].ratio, result[1].ratio);
  fflush(stdout);
  orvo_poisson_free(solver);
}

int main(int argc, char** argv) {
  fftw_init_threads();
  fftw_plan_with_nthreads(orvo_serv_get_max_threads());
  fftw_set_timelimit(argc > 1 ? atof(argv[1]) : 10);
  for (const int intervals : {1024, 4096}) measure(2, intervals);
  for (const int intervals : {128, 256}) measure(3, intervals);
}
