// Fourier transforms, a Poisson equation and a Jacobian
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numbers>
#include <vector>

#include "orvo/fft.h"
#include "orvo/jacobian.h"
#include "orvo/poisson.h"
#include "show.hpp"

// Times three kinds of solver on problems with known answers and measures how far each result is
// from its answer. The transforms get a wave with a single frequency, the Poisson solver a
// quadratic function, and the Jacobian routine a function that acts on each element alone. Each
// prepared handle is used by the timed call and freed after its line is printed.
constexpr double pi = std::numbers::pi;

/// A plane wave has one frequency.
static void show_transform(const char* size, int64_t nx, int64_t ny) {
  orvo_fft_problem problem{};
  problem.kind = ORVO_FFT_COMPLEX;
  problem.rank = ny > 1 ? 2 : 1;
  problem.length[0] = nx;
  problem.length[1] = ny;
  problem.count = 1;
  // The unnormalized sum over a matching unit wave is nx * ny, so this scale brings its
  // coefficient to 1.
  problem.scale = 1.0 / (nx * ny);
  orvo_fft* fft;
  if (orvo_fft_prepare(&problem, &fft) != ORVO_FFT_OK) {
    puts("the Fourier transform could not be prepared");
    return;
  }

  constexpr int64_t frequency = 3;
  std::vector<std::complex<double>> wave(nx * ny), spectrum(nx * ny);
  // The remainder keeps the angle below one turn, so that large i cost no precision. It depends
  // only on i % nx, so in two dimensions all ny lines hold the same wave and the one coefficient
  // stays at index 3.
  for (int64_t i = 0; i < nx * ny; ++i) wave[i] = std::polar(1.0, 2 * pi * (frequency * i % nx) / nx);
  show(
      "Fourier transform, double complex", size, [&] { orvo_fft_run(fft, wave.data(), spectrum.data()); },
      [&] {
        // Takes away the expected coefficient; the norm of what is left is the error.
        spectrum[frequency] -= 1;
        double error = 0;
        for (const std::complex<double> value : spectrum) error += std::norm(value);
        return std::sqrt(error);
      });
  orvo_fft_free(fft);
}

/// -Laplace(u) = -6 with u = x^2 + y^2 + z^2 on the faces of a cube; second differences of that are exact.
static void show_poisson() {
  constexpr int64_t n = 128;
  // An axis of n intervals has n + 1 points, which is why the loops below run up to and including
  // n.
  const orvo_poisson_axis axis{n, 0, 1, ORVO_END_VALUE, ORVO_END_VALUE};
  const orvo_poisson_problem problem{.single = false, .sphere = false, .rank = 3, .axis = {axis, axis, axis}, .q = 0};
  orvo_poisson* solver;
  if (orvo_poisson_prepare(&problem, &solver) != ORVO_POISSON_OK) {
    puts("the Poisson solver could not be prepared");
    return;
  }

  std::vector<double> exact, given;
  for (int64_t k = 0; k <= n; ++k) {
    for (int64_t j = 0; j <= n; ++j) {
      for (int64_t i = 0; i <= n; ++i) {
        exact.push_back(static_cast<double>(i * i + j * j + k * k) / (n * n));
        // A remainder of 0 marks index 0 or n, a point on a face, which carries the known
        // solution. The points inside carry the right-hand side -6.
        given.push_back(i % n == 0 || j % n == 0 || k % n == 0 ? exact.back() : -6);
      }
    }
  }
  std::vector<double> grid = given;
  // Repeated timed calls start from the previous output, so the check below can't use the grid
  // they leave and solves afresh.
  const auto solve = [&] { orvo_poisson_solve(solver, grid.data(), nullptr); };
  show("Poisson equation, double", "128 x 128 x 128", solve, [&] {
    grid = given;  // each solve overwrites its right-hand side
    solve();
    double error = 0;
    for (size_t i = 0; i < grid.size(); ++i) error = std::max(error, std::abs(grid[i] - exact[i]));
    return error;
  });
  orvo_poisson_free(solver);
}

static void show_jacobian() {
  const int64_t n = 1000;
  const double step = 1e-5;
  const std::vector<double> x(n, 1.0);
  std::vector<double> jacobian(n * n);
  // Each f[i] depends on at[i] alone, so the exact Jacobian is diagonal with cos(x[i]) on it.
  const auto sines = [](int64_t* m, int64_t*, double* at, double* f) {
    for (int64_t i = 0; i < *m; ++i) f[i] = std::sin(at[i]);
  };
  show(
      "Jacobian, double", "1000 x 1000", [&] { orvo_trs_djacobi(sines, &n, &n, jacobian.data(), x.data(), &step); },
      [&] {
        for (int64_t i = 0; i < n; ++i) jacobian[i + n * i] -= std::cos(x[i]);
        // The projection only steers the comparison: max returns the element itself, which may be
        // negative, so the outer abs is needed.
        return std::abs(std::ranges::max(jacobian, {}, [](double value) { return std::abs(value); }));
      });
}

void show_fourier() {
  show_transform("4 million", 1 << 22, 1);
  show_transform("2048 x 2048", 2048, 2048);
  show_poisson();
  show_jacobian();
}
