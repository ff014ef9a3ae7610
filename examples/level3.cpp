// Matrix-matrix operations
#include <cmath>
#include <vector>

#include "orvo/blas.h"
#include "show.hpp"

using vector = std::vector<double>;

/// A x or A^T x for a column-major matrix of order n
static vector times(const vector& a, const vector& x, bool transposed = false) {
  // The order comes from the length of x, so `a` must hold the square of that many elements.
  const size_t n = x.size();
  vector y(n);
  // Both forms walk down the columns, in storage order: the plain one adds to all of y, the
  // transposed one gathers y[j].
  for (size_t j = 0; j < n; ++j)
    for (size_t i = 0; i < n; ++i) transposed ? y[j] += a[i + j * n] * x[i] : y[i] += a[i + j * n] * x[j];
  return y;
}

/// The largest difference, in proportion to the largest element
static double difference(const vector& x, const vector& y) {
  double error = 0, largest = 0;
  for (size_t i = 0; i < x.size(); ++i) {
    error = std::max(error, std::abs(x[i] - y[i]));
    largest = std::max(largest, std::abs(y[i]));
  }
  return error / largest;
}

// The large results are checked by applying both sides to a vector, which takes a few
// matrix-vector products instead of a second matrix product. The order of the parts matters: the
// last one overwrites `a`, which the others still need as it was filled.
void show_level3() {
  const int64_t n = 2000;
  const double one = 1, zero = 0;
  vector a(n * n), b(n * n), c(n * n), x(n);
  for (int64_t i = 0; i < n * n; ++i) {
    a[i] = std::sin(i);
    b[i] = std::cos(i);
  }
  for (int64_t i = 0; i < n; ++i) x[i] = std::sin(i * i);

  show(
      "matrix product, double", "2000 x 2000 x 2000",
      [&] { orvo_blas_dgemm("N", "N", &n, &n, &n, &one, a.data(), &n, b.data(), &n, &zero, c.data(), &n); },
      [&] { return difference(times(c, x), times(a, times(b, x))); });  // C x = A (B x)
  show(
      "rank-k update, double", "2000 x 2000",
      [&] { orvo_blas_dsyrk("L", "N", &n, &n, &one, a.data(), &n, &zero, c.data(), &n); },
      [&] {
        // The update writes only the lower triangle, so it is mirrored before c serves as a full
        // matrix.
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < j; ++i) c[i + j * n] = c[j + i * n];
        return difference(times(c, x), times(a, times(a, x, true)));
      });

  // 10000 matrices of 256 elements take 2,560,000 of the 4,000,000 in each large array, so the
  // batch borrows their storage.
  const int64_t small = 16, size = small * small, groups = 1, count = 10000;
  vector* const matrices[] = {&a, &b, &c};
  // These point into a, b and c, so the vectors must not be reallocated while the batch runs.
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
          // Splits a position into matrix, row and column: i = 300 gives first = 256, row = 12 and
          // column = 44 / 16 = 2, and 256 + 12 + 2 * 16 = 300.
          const int64_t first = i / size * size, row = i % small, column = i % size / small;
          double sum = 0;
          for (int64_t l = 0; l < small; ++l) sum += a[first + row + l * small] * b[first + l + column * small];
          error = std::max(error, std::abs(c[i] - sum));
        }
        return error;
      });

  // Makes `a` lower triangular. With 2 on the diagonal and the rest divided by n, the other
  // elements of a row sum to less than 1 in magnitude, which keeps the solve well conditioned.
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i) a[i + j * n] = i < j ? 0 : i == j ? 2 : a[i + j * n] / n;
  show(
      "triangular solve, double", "2000 x 2000",
      [&] {
        // The solve overwrites its right-hand side, so every round copies b afresh, and the copy
        // is part of the time.
        c = b;
        orvo_blas_dtrsm("L", "L", "N", "N", &n, &n, &one, a.data(), &n, c.data(), &n);
      },
      [&] { return difference(times(a, times(c, x)), times(b, x)); });
}
