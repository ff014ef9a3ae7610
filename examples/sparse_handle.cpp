// Conjugate gradients on a sparse handle, preconditioned by the two triangles of the matrix itself
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "orvo/sparse.h"
#include "show.hpp"

namespace {

using vector = std::vector<double>;

void check(int status) {
  if (status == ORVO_SPARSE_OK) return;
  fprintf(stderr, "sparse handle: status %d\n", status);
  exit(1);
}

double dot(const vector& x, const vector& y) {
  double sum = 0;
  for (size_t i = 0; i < x.size(); ++i) sum += x[i] * y[i];
  return sum;
}

orvo_sparse_dense as_operand(vector& x) { return {x.data(), 1, 0}; }

/// Solves A x = b for a matrix whose diagonal is constant; M = L U is then a symmetric Gauss-Seidel step.
vector conjugate_gradients(const orvo_sparse_arrays& arrays, const vector& b) {
  const auto use = [](uint32_t type, uint32_t fill) {
    return orvo_sparse_use{ORVO_SPARSE_PLAIN, {type, fill, ORVO_SPARSE_NON_UNIT}, ORVO_SPARSE_VECTOR};
  };
  const orvo_sparse_use whole = use(ORVO_SPARSE_GENERAL, ORVO_SPARSE_FULL);
  const orvo_sparse_use lower = use(ORVO_SPARSE_TRIANGULAR, ORVO_SPARSE_LOWER);
  const orvo_sparse_use upper = use(ORVO_SPARSE_TRIANGULAR, ORVO_SPARSE_UPPER);

  orvo_sparse* a;
  check(orvo_sparse_wrap(&arrays, &a));
  check(orvo_sparse_expect_product(a, whole));
  check(orvo_sparse_expect_solve(a, lower));
  check(orvo_sparse_expect_solve(a, upper));
  check(orvo_sparse_prepare(a));

  const size_t n = b.size();
  const double one = 1, zero = 0;
  vector x(n), r = b, z(n), p(n), q(n);
  double first = 0, last = 1;
  for (int step = 0; step < 100; ++step) {
    // z = U^-1 L^-1 r
    check(orvo_sparse_solve(a, lower, &one, as_operand(r), as_operand(z)));
    check(orvo_sparse_solve(a, upper, &one, as_operand(z), as_operand(z)));
    const double rho = dot(r, z), beta = rho / last;
    if (step == 0) first = rho;
    if (rho <= 1e-22 * first) break;
    last = rho;
    for (size_t i = 0; i < n; ++i) p[i] = z[i] + beta * p[i];
    // q = A p
    check(orvo_sparse_multiply(a, whole, &one, as_operand(p), &zero, as_operand(q)));
    const double alpha = rho / dot(p, q);
    for (size_t i = 0; i < n; ++i) {
      x[i] += alpha * p[i];
      r[i] -= alpha * q[i];
    }
  }
  orvo_sparse_release(a);
  return x;
}

}  // namespace

void show_sparse_handle() {
  // One implicit step of heat flow in a cube: 8 at each point, -1 for each of its neighbours. The solution is all ones.
  const int32_t side = 80, n = side * side * side;
  std::vector<int32_t> start{0}, column;
  vector value, b(n), x;
  for (int32_t i = 0; i < n; ++i) {
    const auto add = [&](int32_t j, double entry) {
      column.push_back(j);
      value.push_back(entry);
      b[i] += entry;
    };
    add(i, 8);
    for (const int32_t step : {side * side, side, 1}) {
      const int32_t place = i / step % side;
      if (place > 0) add(i - step, -1);
      if (place < side - 1) add(i + step, -1);
    }
    start.push_back(static_cast<int32_t>(column.size()));
  }

  orvo_sparse_arrays arrays{};
  arrays.value_type = ORVO_SPARSE_DOUBLE;
  arrays.format = ORVO_SPARSE_CSR;
  arrays.index_bytes = sizeof(int32_t);
  arrays.rows = arrays.cols = n;
  arrays.start = start.data();
  arrays.index = column.data();
  arrays.values = value.data();
  show(
      "conjugate gradients on a handle", "512000 rows, 7 points", [&] { x = conjugate_gradients(arrays, b); },
      [&] {
        double error = 0;
        for (const double element : x) error = std::max(error, std::abs(element - 1));
        return error;
      });
}
