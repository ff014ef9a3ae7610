// Matrix-vector operations
#include <cmath>
#include <vector>

#include "orvo/blas.h"
#include "show.hpp"

// Times a matrix-vector product whose result has a closed form, so the check needs no second
// product.
void show_level2() {
  const int64_t n = 4000, step = 1;
  const double one = 1, zero = 0;
  std::vector<double> a(n * n), x(n), y(n);
  double sum = 0, weighted = 0;  // of x(j), of j x(j)
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < n; ++i) a[i + j * n] = i + j;
    // No element is negative, so neither sum cancels and the division in the check stays well
    // defined, even for row 0.
    x[j] = 1 + std::sin(j);
    sum += x[j];
    weighted += j * x[j];
  }
  show(
      "matrix times vector, double", "4000 x 4000",
      [&] { orvo_blas_dgemv("N", &n, &n, &one, a.data(), &n, x.data(), &step, &zero, y.data(), &step); },
      [&] {
        double error = 0;
        // Row i holds i + j, so y(i) = i * sum + weighted.
        for (int64_t i = 0; i < n; ++i) error = std::max(error, std::abs(y[i] / (i * sum + weighted) - 1));
        return error;
      });
}
