// Sparse systems for the direct solver's tests: a matrix entry by entry, the arrays that a caller would make of it, and
// an error that is measured without the library.
#pragma once

#include <map>
#include <memory>

#include "orvo/solver.h"
#include "tests/support/matrix.hpp"

namespace orvo::test {

inline constexpr orvo_solver_kind all_kinds[] = {ORVO_SOLVER_GENERAL, ORVO_SOLVER_SYMMETRIC_PATTERN,
                                                 ORVO_SOLVER_POSITIVE_DEFINITE, ORVO_SOLVER_HERMITIAN,
                                                 ORVO_SOLVER_SYMMETRIC};

/// Both triangles, whatever the kind
template <class T>
struct sparse_system {
  orvo_solver_kind kind;
  std::vector<std::map<int64_t, T>> rows;

  sparse_system(orvo_solver_kind k, int64_t n) : kind(k), rows(n) {}
  int64_t n() const { return std::ssize(rows); }
  bool one_triangle() const { return kind != ORVO_SOLVER_GENERAL && kind != ORVO_SOLVER_SYMMETRIC_PATTERN; }

  /// Of the symmetric kinds, sets the mirrored entry too.
  void set(int64_t i, int64_t j, T value) {
    const bool hermitian = one_triangle() && kind != ORVO_SOLVER_SYMMETRIC;
    rows[i][j] = hermitian && i == j ? T(std::real(value)) : value;
    if (one_triangle() && i != j) rows[j][i] = hermitian ? conjugate(value) : value;
  }
  /// Of each row the diagonal entry and the next one; the last row goes on in the first column.
  void set_ring(T diagonal, T beside) {
    for (int64_t i = 0; i < n(); ++i) {
      set(i, i, diagonal);
      set(i, (i + 1) % n(), beside);
    }
  }
  T at(int64_t i, int64_t j) const {
    const auto entry = rows[i].find(j);
    return entry == rows[i].end() ? T(0) : entry->second;
  }

  /// Every diagonal entry outweighs its row and its column; of the indefinite kinds every third one is negative.
  void make_dominant() {
    std::vector<real_of<T>> sum(n(), 1);
    for (int64_t i = 0; i < n(); ++i)
      for (const auto& [j, value] : rows[i]) {
        sum[i] += std::abs(value);
        sum[j] += std::abs(value);
      }
    for (int64_t i = 0; i < n(); ++i) set(i, i, kind != ORVO_SOLVER_POSITIVE_DEFINITE && i % 3 == 0 ? -sum[i] : sum[i]);
  }

  std::vector<T> times(const std::vector<T>& x) const {
    std::vector<T> y(x.size());
    for (int64_t first = 0; first < std::ssize(x); first += n())
      for (int64_t i = 0; i < n(); ++i)
        for (const auto& [j, value] : rows[i]) y[first + i] += value * x[first + j];
    return y;
  }

  sparse_system with_operation(orvo_solver_operation operation) const {
    if (operation == ORVO_SOLVER_PLAIN) return *this;
    sparse_system other(kind, n());
    for (int64_t i = 0; i < n(); ++i)
      for (const auto& [j, value] : rows[i])
        other.rows[j][i] = operation == ORVO_SOLVER_TRANSPOSED ? value : conjugate(value);
    return other;
  }

  /// The largest |b - A x| / (|A| |x| + |b|) of a row of any column, in units of eps; infinite for a NaN
  double backward_error(const std::vector<T>& b, const std::vector<T>& x) const {
    using wide = std::complex<long double>;
    double worst = 0;
    for (int64_t first = 0; first < std::ssize(x); first += n())
      for (int64_t i = 0; i < n(); ++i) {
        wide residual = b[first + i];
        long double size = std::abs(b[first + i]);
        for (const auto& [j, value] : rows[i]) {
          residual -= wide(value) * wide(x[first + j]);
          size += static_cast<long double>(std::abs(value)) * std::abs(x[first + j]);
        }
        if (residual == wide(0)) continue;
        const double error = std::abs(residual) / size / epsilon<T>;
        worst = std::isnan(error) ? INFINITY : std::max(worst, error);
      }
    return worst;
  }
};

template <class T>
std::vector<T> random_values(int64_t count, unsigned seed = 5) {
  std::vector<T> values(count);
  std::generate(values.begin(), values.end(), random_numbers<T>(seed));
  return values;
}

/// Random entries on a cube of nodes with seven-point couplings. Node k has unknowns[k mod its size] unknowns. A
/// definite matrix is dominant; a general one lacks a fifth of the couplings in one direction.
template <class T>
sparse_system<T> random_grid(orvo_solver_kind kind, int64_t side, const std::vector<int64_t>& unknowns = {1}) {
  const int64_t nodes = side * side * side;
  std::vector<int64_t> first{0};
  for (int64_t k = 0; k < nodes; ++k) first.push_back(first.back() + unknowns[k % unknowns.size()]);
  sparse_system<T> a(kind, first.back());
  random_numbers<T> next;
  const auto couple = [&](int64_t p, int64_t q) {
    for (int64_t i = first[p]; i < first[p + 1]; ++i)
      for (int64_t j = first[q]; j < first[q + 1]; ++j) a.set(i, j, next());
  };
  for (int64_t p = 0; p < nodes; ++p) {
    couple(p, p);
    for (const int64_t step : {int64_t{1}, side, side * side}) {
      if (p / step % side == side - 1) continue;
      couple(p, p + step);
      if (kind != ORVO_SOLVER_GENERAL || p % 5 != 0) couple(p + step, p);
    }
  }
  if (kind == ORVO_SOLVER_POSITIVE_DEFINITE) a.make_dominant();
  return a;
}

template <class T>
sparse_system<T> dominant_grid(orvo_solver_kind kind, int64_t side, const std::vector<int64_t>& unknowns = {1}) {
  sparse_system<T> a = random_grid<T>(kind, side, unknowns);
  a.make_dominant();
  return a;
}

/// Central differences of  -u'' + w u'  on a square of side^2 points, where the wind w blows across the grid or around
/// its centre. Beyond a Peclet number of 2 the neighbours outweigh the diagonal.
inline sparse_system<double> convection_diffusion(int64_t side, double peclet, bool rotating) {
  sparse_system<double> a(ORVO_SOLVER_GENERAL, side * side);
  const auto from_centre = [=](int64_t place) { return (2.0 * place - side + 1) / side; };
  for (int64_t i = 0; i < a.n(); ++i) {
    const int64_t x = i % side, y = i / side;
    const auto couple = [&](int64_t place, int64_t step, double wind) {
      if (place > 0) a.set(i, i - step, -1 - peclet / 2 * wind);
      if (place + 1 < side) a.set(i, i + step, -1 + peclet / 2 * wind);
    };
    a.set(i, i, 4);
    couple(x, 1, rotating ? from_centre(y) : 1);
    couple(y, side, rotating ? -from_centre(x) : 1);
  }
  return a;
}

/// [H B^H; B 0] with a definite grid H and constraints that tie three unknowns each; the zeros are not stored.
template <class T>
sparse_system<T> saddle_point(int64_t side, int64_t constraints, real_of<T> strength = 1) {
  sparse_system<T> a = random_grid<T>(ORVO_SOLVER_POSITIVE_DEFINITE, side);
  const int64_t n = a.n();
  a.kind = ORVO_SOLVER_HERMITIAN;
  a.rows.resize(n + constraints);
  random_numbers<T> next(3);
  for (int64_t k = 0; k < constraints; ++k) {
    a.set(n + k, (7 * k + 3) % n, strength * next() / T(4));
    a.set(n + k, (31 * k + 11) % n, strength * next() / T(4));
    a.set(n + k, 2 * k, strength);
  }
  return a;
}

/// E I of a cantilever
constexpr double bending_stiffness(int64_t beam) { return 1 + beam % 7; }

/// Beams of elements of length 1, each held at one end. Every other node has a deflection and a slope.
template <class T>
sparse_system<T> cantilevers(orvo_solver_kind kind, int64_t beams, int64_t elements) {
  constexpr double element[4][4] = {{12, 6, -12, 6}, {6, 4, -6, 2}, {-12, -6, 12, -6}, {6, 2, -6, 4}};
  sparse_system<T> a(kind, 2 * beams * elements);
  for (int64_t e = 0; e < beams * elements; ++e) {
    const int64_t held = e % elements == 0 ? 2 : 0;  // of the element's unknowns
    for (int64_t i = held; i < 4; ++i)
      for (int64_t j = held; j < 4; ++j) {
        T& entry = a.rows[2 * e - 2 + i][2 * e - 2 + j];
        entry += T(bending_stiffness(e / elements) * element[i][j]);
      }
  }
  return a;
}

struct row_format {
  int block_size = 1;
  bool blocks_by_rows = false;
  int base = 0;
};

/// A system's matrix in compressed rows
template <class T, class I = int32_t>
struct caller_matrix {
  orvo_solver_kind kind;
  row_format format;
  std::vector<I> start, columns;
  std::vector<T> values;

  caller_matrix(const sparse_system<T>& a, row_format f = {}) : kind(a.kind), format(f), start{I(f.base)} {
    const int64_t size = f.block_size;
    for (int64_t row = 0; row < a.n() / size; ++row) {
      std::map<int64_t, std::vector<T>> blocks;
      for (int64_t i = 0; i < size; ++i)
        for (const auto& [j, value] : a.rows[row * size + i]) {
          if (a.one_triangle() && j / size < row) continue;
          std::vector<T>& block = blocks.try_emplace(j / size, size * size).first->second;
          block[f.blocks_by_rows ? i * size + j % size : i + j % size * size] = value;
        }
      for (const auto& [column, block] : blocks) {
        columns.push_back(I(column + f.base));
        values.insert(values.end(), block.begin(), block.end());
      }
      start.push_back(I(columns.size() + f.base));
    }
  }

  orvo_solver_matrix description() const {
    constexpr bool single = sizeof(real_of<T>) == sizeof(float);
    constexpr orvo_solver_values real = single ? ORVO_SOLVER_FLOAT : ORVO_SOLVER_DOUBLE;
    constexpr orvo_solver_values complex = single ? ORVO_SOLVER_COMPLEX8 : ORVO_SOLVER_COMPLEX16;
    return {kind,
            is_complex<T> ? complex : real,
            sizeof(I) == 4 ? ORVO_SOLVER_INT32 : ORVO_SOLVER_INT64,
            std::ssize(start) - 1,
            start.data(),
            columns.data(),
            values.data(),
            format.base,
            format.block_size,
            format.blocks_by_rows};
  }
};

/// Owns a solver. `status` is that of the analysis.
class solver_handle {
 public:
  explicit solver_handle(const orvo_solver_matrix& a, const orvo_solver_options& options = {})
      : status(orvo_solver_analyse(&a, &options, &solver_)) {}
  ~solver_handle() { orvo_solver_release(solver_); }
  solver_handle(const solver_handle&) = delete;

  orvo_solver* get() const { return solver_; }
  orvo_solver_statistics statistics() const { return orvo_solver_get_statistics(solver_); }

  template <class T>
  orvo_solver_status factor(const std::vector<T>& values) const {
    return orvo_solver_factor(solver_, values.data());
  }
  template <class T>
  orvo_solver_status solve(const std::vector<T>& b, std::vector<T>& x, int64_t nrhs = 1,
                           const orvo_solve_options& options = {}) const {
    x.resize(b.size(), nan_value<T>());
    return orvo_solver_solve(solver_, nrhs, b.data(), x.data(), &options);
  }

 private:
  orvo_solver* solver_ = nullptr;

 public:
  const orvo_solver_status status;
};

}  // namespace orvo::test
