// Matrix-matrix operations
#include <cmath>
#include <vector>

#include "orvo/blas.h"
#include "show.hpp"

using vector = std::vector<double>;

/// A x for a column-major matrix of order n
static vector times(const vector& a, const vector& x) {
  const size_t n = x.size();
  vector y(n);
  for (size_t j = 0; j < n; ++j)
    for (size_t i = 0; i < n; ++i) y[i] += a[i + j * n] * x[j];
  return y;
}

void show_level3() {
  const int64_t n = 2000;
  const double one = 1, zero = 0;
  vector a(n * n), b(n * n), c(n * n), x(n);
  for (int64_t i = 0; i < n * n; ++i) a[i] = std::sin(i), b[i] = std::cos(i);
  for (int64_t i = 0; i < n; ++i) x[i] = std::sin(i * i);

  show(
      "matrix product, double", "2000 x 2000 x 2000",
      [&] { orvo_blas_dgemm("N", "N", &n, &n, &n, &one, a.data(), &n, b.data(), &n, &zero, c.data(), &n); },
      [&] {  // C x = A (B x)
        const vector direct = times(c, x), twice = times(a, times(b, x));
        double error = 0, largest = 0;
        for (int64_t i = 0; i < n; ++i) {
          error = std::max(error, std::abs(direct[i] - twice[i]));
          largest = std::max(largest, std::abs(twice[i]));
        }
        return error / largest;
      });

  const int64_t small = 16, size = small * small, groups = 1, count = 10000;
  vector* const matrices[] = {&a, &b, &c};
  std::vector<double*> each[3];
  for (int m = 0; m < 3; ++m)
    for (int64_t i = 0; i < count; ++i) each[m].push_back(&(*matrices[m])[i * size]);
  show(
      "batch of small products, double", "10000 of 16 x 16 x 16",
      [&] {
        orvo_blas_dgemm_batch("N", "N", &small, &small, &small, &one, each[0].data(), &small, each[1].data(), &small,
                              &zero, each[2].data(), &small, &groups, &count, 0);
      },
      [&] {
        double error = 0;
        for (int64_t i = 0; i < count * size; ++i) {
          const int64_t first = i / size * size, row = i % small, column = i % size / small;
          double sum = 0;
          for (int64_t l = 0; l < small; ++l) sum += a[first + row + l * small] * b[first + l + column * small];
          error = std::max(error, std::abs(c[i] - sum));
        }
        return error;
      });
}
