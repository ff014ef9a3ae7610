// Operations with sparse matrices
#include <algorithm>
#include <cmath>
#include <vector>

#include "orvo/spblas.h"
#include "show.hpp"

// Builds a seven-point matrix in compressed rows with zero-based offsets, multiplies it by a known
// eigenvector and reports the largest deviation from eigenvalue times x. Each row holds its
// diagonal first, so its columns aren't in ascending order.
void show_sparse() {
  // A Laplacian on a cube of grid points: 6 at each point, -1 for each of its neighbours
  const int64_t side = 100, n = side * side * side;
  std::vector<int64_t> start{0}, column;
  std::vector<double> value, x(n), y(n);
  for (int64_t i = 0; i < n; ++i) {
    column.push_back(i);
    value.push_back(6);
    for (const int64_t step : {side * side, side, int64_t{1}}) {
      // The coordinate of i along this axis: i = 10203 gives 1, 2 and 3. At 0 or 99 that neighbour
      // is left out.
      const int64_t place = i / step % side;
      if (place > 0) {
        column.push_back(i - step);
        value.push_back(-1);
      }
      if (place < side - 1) {
        column.push_back(i + step);
        value.push_back(-1);
      }
    }
    start.push_back(column.size());
  }

  // Sines are its eigenvectors.
  const auto wave = [&](int64_t place, int waves) { return std::sin(waves * M_PI * (place + 1) / (side + 1)); };
  double eigenvalue = 6;
  for (const int waves : {1, 2, 3}) eigenvalue -= 2 * std::cos(waves * M_PI / (side + 1));
  for (int64_t i = 0; i < n; ++i) x[i] = wave(i / side / side, 1) * wave(i / side % side, 2) * wave(i % side, 3);

  show(
      "sparse matrix times vector, double", "1000000 rows, 7 points",
      [&] {
        orvo_spblas_orvo_cspblas_dcsrgemv("N", &n, value.data(), start.data(), column.data(), x.data(), y.data());
      },
      [&] {
        double error = 0;
        for (int64_t i = 0; i < n; ++i) error = std::max(error, std::abs(y[i] - eigenvalue * x[i]));
        return error;
      });
}
