// Sparse systems on grids, for the direct solver's tests and benchmarks: each node is coupled to its 4 or 6 neighbours,
// with random values under a dominant block of its own.
#pragma once

#include <algorithm>
#include <vector>

#include "core/types.hpp"
#include "orvo/solver.h"

namespace orvo::test {

struct grid {
  int64_t nx, ny, nz = 1;
  /// A node's unknowns. With several, and unless the matrix is definite, its large entries lie off the diagonal, so
  /// that the factorization must pivot.
  int64_t unknowns = 1;
  bool in_blocks = false;  // a node is a block row
  bool in_layers = false;  // of equal z, without couplings between them
};

template <class T, class I = int32_t>
class grid_matrix {
 public:
  grid_matrix(orvo_solver_kind of_kind, grid g) : kind(of_kind), n(g.nx * g.ny * g.nz * g.unknowns), grid_(g) {
    const int64_t b = block_size();
    for (int64_t row = 0; row < n; row += b) {
      for (const int64_t node : neighbours(row / g.unknowns))
        for (int64_t column = node * g.unknowns; column < (node + 1) * g.unknowns; column += b) {
          if (one_triangle() && column < row) continue;
          columns.push_back(static_cast<I>(column / b));
          for (int64_t j = 0; j < b; ++j)
            for (int64_t i = 0; i < b; ++i) values.push_back(entry(row + i, column + j));
        }
      row_start.push_back(static_cast<I>(columns.size()));
    }
  }

  orvo_solver_kind kind;
  int64_t n;                                // scalar rows
  std::vector<I> row_start = {0}, columns;  // from 0; of the symmetric kinds the upper triangle
  std::vector<T> values;

  bool one_triangle() const { return kind != ORVO_SOLVER_GENERAL && kind != ORVO_SOLVER_SYMMETRIC_PATTERN; }
  int64_t block_size() const { return grid_.in_blocks ? grid_.unknowns : 1; }

  orvo_solver_matrix description() const {
    constexpr bool single = sizeof(real_of<T>) == sizeof(float);
    constexpr orvo_solver_values as_real = single ? ORVO_SOLVER_FLOAT : ORVO_SOLVER_DOUBLE;
    constexpr orvo_solver_values as_complex = single ? ORVO_SOLVER_COMPLEX8 : ORVO_SOLVER_COMPLEX16;
    orvo_solver_matrix a = {};
    a.kind = kind;
    a.value_type = is_complex<T> ? as_complex : as_real;
    a.index_type = sizeof(I) == sizeof(int32_t) ? ORVO_SOLVER_INT32 : ORVO_SOLVER_INT64;
    a.n = n / block_size();
    a.row_start = row_start.data();
    a.columns = columns.data();
    a.values = values.data();
    a.block_size = static_cast<int>(block_size());
    return a;
  }

  std::vector<T> right_hand_sides(int64_t nrhs) const {
    std::vector<T> b(n * nrhs);
    for (int64_t i = 0; i < n * nrhs; ++i) b[i] = random_entry(n, i);
    return b;
  }

  /// The largest |b - op(A) x| / (|A| max|x| + |b|) of a row, over all columns; infinite if x holds a NaN
  double backward_error(const std::vector<T>& b, const std::vector<T>& x,
                        orvo_solver_operation operation = ORVO_SOLVER_PLAIN) const {
    using wide = std::complex<long double>;
    double largest_x = 0, error = 0;
    for (const T value : x) largest_x = std::max<double>(largest_x, magnitude(value));
    for (int64_t at = 0; at < std::ssize(b); ++at) {
      const int64_t i = at % n;
      wide residual = b[at];
      double bound = magnitude(b[at]);
      for (const int64_t node : neighbours(i / grid_.unknowns))
        for (int64_t j = node * grid_.unknowns; j < (node + 1) * grid_.unknowns; ++j) {
          const T a = operation == ORVO_SOLVER_PLAIN ? entry(i, j) : entry(j, i);
          residual -= wide(operation == ORVO_SOLVER_CONJUGATE_TRANSPOSED ? conjugate(a) : a) * wide(x[at - i + j]);
          bound += magnitude(a) * largest_x;
        }
      const double of_row = static_cast<double>(std::abs(residual)) / bound;
      error = std::isnan(of_row) ? INFINITY : std::max(error, of_row);
    }
    return error;
  }

 private:
  /// Ascending, itself included
  std::vector<int64_t> neighbours(int64_t node) const {
    std::vector<int64_t> nodes = {node};
    int64_t stride = 1;
    for (const int64_t side : {grid_.nx, grid_.ny, grid_.in_layers ? 1 : grid_.nz}) {
      const int64_t place = node / stride % side;
      if (place > 0) nodes.insert(nodes.begin(), node - stride);
      if (place + 1 < side) nodes.push_back(node + stride);
      stride *= side;
    }
    return nodes;
  }

  /// Of modulus below 1, and a function of its place alone
  static T random_entry(int64_t i, int64_t j) {
    uint64_t bits = (i * 0x9e3779b97f4a7c15 + j + 1) * 0xbf58476d1ce4e5b9;
    bits = (bits ^ (bits >> 29)) * 0x94d049bb133111eb;
    const auto part = [](uint64_t half) { return static_cast<real_of<T>>(static_cast<int32_t>(half) * 0x1.6p-32); };
    if constexpr (is_complex<T>)
      return {part(bits >> 32), part(bits)};
    else
      return part(bits >> 32);
  }

  T entry(int64_t i, int64_t j) const {
    const bool hermitian = kind == ORVO_SOLVER_POSITIVE_DEFINITE || kind == ORVO_SOLVER_HERMITIAN;
    if (one_triangle() && j < i) return hermitian ? conjugate(entry(j, i)) : entry(j, i);
    const T value = hermitian && i == j ? T(std::real(random_entry(i, j))) : random_entry(i, j);
    const int64_t k = grid_.unknowns, node = i / k;
    const auto large = static_cast<real_of<T>>(7 * k);
    if (kind == ORVO_SOLVER_POSITIVE_DEFINITE) return i == j ? value + large : value;
    // The unknowns of a node pair up, first with last.
    if (j != node * k + (k - 1 - i % k)) return value;
    return node % 3 == 0 ? value - large : value + large;
  }

  grid grid_;
};

}  // namespace orvo::test
