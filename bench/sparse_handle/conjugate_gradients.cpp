// Conjugate gradients with an incomplete factorization as preconditioner, ILU(0), beside Eigen: an iteration of both,
// and the two triangular solves that it spends most of its time in.
#include <cmath>
#include <utility>

#include "bench/sparse_handle/support.hpp"
#include "orvo/blas.h"
#include "orvo/spblas.h"

#if __has_include(<eigen3/Eigen/Sparse>)
#include <eigen3/Eigen/Sparse>

using namespace orvo::bench;

namespace {

// Runs the same conjugate gradients through two wrappers with the same methods, one over the
// handles and one over Eigen. For each matrix, measure sets the values, factors a copy in place,
// and builds both wrappers from the pair. It checks that the two solutions agree before it times
// anything. One array holds both factors: the lower solve takes its diagonal as ones, and the
// upper solve reads the stored diagonal.
constexpr orvo_sparse_use general{ORVO_SPARSE_PLAIN, {ORVO_SPARSE_GENERAL, 0, 0}, ORVO_SPARSE_VECTOR};
constexpr orvo_sparse_use lower{
    ORVO_SPARSE_PLAIN, {ORVO_SPARSE_TRIANGULAR, ORVO_SPARSE_LOWER, ORVO_SPARSE_UNIT}, ORVO_SPARSE_VECTOR};
constexpr orvo_sparse_use upper{
    ORVO_SPARSE_PLAIN, {ORVO_SPARSE_TRIANGULAR, ORVO_SPARSE_UPPER, ORVO_SPARSE_NON_UNIT}, ORVO_SPARSE_VECTOR};

// --- matrices

sparse grid(int32_t side) {
  // Lines need their ends tested, or with side 1000 point 999 would be joined to 1000 on the next
  // line. Indices outside the grid are dropped by with_diagonal.
  return with_diagonal(side * side, [=](int32_t i, auto add) {
    add(i - side);
    add(i + side);
    if (i % side > 0) add(i - 1);
    if (i % side < side - 1) add(i + 1);
  });
}

/// Triangles on a square: each cell of a grid is cut along one of its diagonals. The points are numbered breadth first,
/// which keeps the band narrow.
sparse mesh(int32_t side) {
  std::mt19937 random(1);
  std::vector<std::vector<int32_t>> neighbours(side * side);
  // Recorded at both ends, which keeps the pattern symmetric.
  const auto connect = [&](int32_t i, int32_t j) {
    neighbours[i].push_back(j);
    neighbours[j].push_back(i);
  };
  for (int32_t i = 0; i < side * side; ++i) {
    const bool right = i % side < side - 1, below = i / side < side - 1;
    if (right) connect(i, i + 1);
    if (below) connect(i, i + side);
    // Point i is the corner of a cell only if it has neighbours both to the right and below.
    if (!right || !below) continue;
    if (random() % 2)
      connect(i, i + side + 1);
    else
      connect(i + 1, i + side);
  }
  // order[k] is the old point with the new number k; number is the inverse, with -1 for points not
  // yet reached.
  std::vector<int32_t> order{0}, number(side * side, -1);
  number[0] = 0;
  // The list grows while it is walked, so the size is read again each time. The lines of the grid
  // connect all points to point 0, so order ends up complete, as the lookup of order[i] below
  // needs.
  for (size_t k = 0; k < order.size(); ++k)
    for (const int32_t j : neighbours[order[k]])
      if (number[j] < 0) {
        number[j] = static_cast<int32_t>(order.size());
        order.push_back(j);
      }
  return with_diagonal(side * side, [&](int32_t i, auto add) {
    for (const int32_t j : neighbours[order[i]]) add(number[j]);
  });
}

/// The values of a diffusion: each row adds up to a little more than 0.
void diffuse(sparse& a) {
  // A row of 5 entries gets 5 - 0.99 = 4.01 on the diagonal and four times -1, which adds up to
  // 0.01. The diagonal outweighs the rest of its row.
  for (int32_t i = 0; i < a.rows; ++i)
    for (int32_t p = a.start[i] - 1; p < a.start[i + 1] - 1; ++p)
      a.value[p] = a.column[p] == i + 1 ? a.start[i + 1] - a.start[i] - 0.99 : -1;
}

/// L and U in the place of A, for the entries that A has
void factor(sparse& a) {
  // place gives the position of a column within the current row, or -1 where the row has no such
  // entry. Each row must have a stored diagonal and ascending columns.
  std::vector<int32_t> place(a.rows, -1), diagonal(a.rows);
  for (int32_t i = 0; i < a.rows; ++i) {
    const int32_t first = a.start[i] - 1, last = a.start[i + 1] - 1;
    for (int32_t p = first; p < last; ++p) place[a.column[p] - 1] = p;
    diagonal[i] = place[i];
    // Goes through the entries left of the diagonal in ascending order, so an entry has had its
    // updates from earlier rows before it is divided. Row k is finished, as k < i.
    for (int32_t p = first; p < diagonal[i]; ++p) {
      const int32_t k = a.column[p] - 1;
      a.value[p] /= a.value[diagonal[k]];
      // Subtracts the multiple of row k right of its diagonal, and drops what would fall where row
      // i has no entry. For two joined points with diagonals 1.01, the multiplier is -1 / 1.01 =
      // -0.990 and the second diagonal becomes 1.01 - 0.990 = 0.020.
      for (int32_t q = diagonal[k] + 1; q < a.start[k + 1] - 1; ++q)
        if (const int32_t to = place[a.column[q] - 1]; to >= 0) a.value[to] -= a.value[p] * a.value[q];
    }
    // Clears only what this row has set, so the cost follows the entries and not the order of the
    // matrix.
    for (int32_t p = first; p < last; ++p) place[a.column[p] - 1] = -1;
  }
}

// --- the method

using vector = Eigen::VectorXd;

/// The library as its user would call it
struct with_handles {
  handle a, factors;
  int64_t n;

  with_handles(sparse& matrix, sparse& lu, bool prepared)
      : a(wrap(arrays_of(matrix))), factors(wrap(arrays_of(lu))), n(matrix.rows) {
    // Without preparation the handles get no hints at all, which makes the plain side of the
    // comparisons.
    if (!prepared) return;
    check(orvo_sparse_expect_product(a.get(), general));
    check(orvo_sparse_expect_solve(factors.get(), lower));
    check(orvo_sparse_expect_solve(factors.get(), upper));
    check(orvo_sparse_prepare(a.get()));
    check(orvo_sparse_prepare(factors.get()));
  }
  void multiply(vector& x, vector& y) const {
    const double one = 1, zero = 0;
    check(orvo_sparse_multiply(a.get(), general, &one, {x.data(), 1, 0}, &zero, {y.data(), 1, 0}));
  }
  void solve(orvo_sparse_use use, vector& x, vector& y) const {
    const double one = 1;
    check(orvo_sparse_solve(factors.get(), use, &one, {x.data(), 1, 0}, {y.data(), 1, 0}));
  }
  // Applies the inverse of L, then that of U. The second solve works in place, with z as both
  // right-hand side and result.
  void precondition(vector& r, vector& z) const {
    solve(lower, r, z);
    solve(upper, z, z);
  }
  double dot(const vector& x, const vector& y) const {
    const int64_t one = 1;
    return orvo_blas_ddot(&n, x.data(), &one, y.data(), &one);
  }
  /// y = alpha x + beta y
  void update(double alpha, const vector& x, double beta, vector& y) const {
    const int64_t one = 1;
    orvo_blas_daxpby(&n, &alpha, x.data(), &one, &beta, y.data(), &one);
  }
};

struct with_eigen {
  using matrix = Eigen::SparseMatrix<double, Eigen::RowMajor>;
  matrix a, factors;

  // Eigen counts from 0, so the indices are shifted in local copies. The map only views them;
  // converting it to the returned matrix copies the data before they go.
  static matrix copy(const sparse& m) {
    std::vector<int32_t> start = m.start, column = m.column;
    for (int32_t& p : start) --p;
    for (int32_t& j : column) --j;
    return Eigen::Map<const matrix>(m.rows, m.rows, column.size(), start.data(), column.data(), m.value.data());
  }
  void multiply(const vector& x, vector& y) const { y.noalias() = a * x; }
  void precondition(const vector& r, vector& z) const {
    z = factors.triangularView<Eigen::UnitLower>().solve(r);
    factors.triangularView<Eigen::Upper>().solveInPlace(z);
  }
  double dot(const vector& x, const vector& y) const { return x.dot(y); }
  void update(double alpha, const vector& x, double beta, vector& y) const { y = alpha * x + beta * y; }
};

constexpr int iterations = 10;

/// x after some iterations for the right-hand side b
template <class Library>
void conjugate_gradients(const Library& by, const vector& b, vector& x) {
  // x starts at 0, so the first residual is b itself.
  vector r = b, z(b.size()), q(b.size());
  x.setZero();
  by.precondition(r, z);
  vector p = z;
  double rz = by.dot(r, z);
  for (int k = 0; k < iterations; ++k) {
    by.multiply(p, q);
    const double alpha = rz / by.dot(p, q);
    by.update(alpha, p, 1, x);
    by.update(-alpha, q, 1, r);
    by.precondition(r, z);
    // Keeps the old product of r and z while storing the new one. Their quotient then scales the
    // old direction: p = z + (rz / before) p.
    const double before = std::exchange(rz, by.dot(r, z));
    by.update(1, z, rz / before, p);
  }
}

void measure(const char* name, sparse a) {
  diffuse(a);
  // Factored before the handles are made, so that preparing sees the final values.
  sparse lu = a;
  factor(lu);
  const with_handles prepared(a, lu, true), plain(a, lu, false);
  const with_eigen peer{with_eigen::copy(a), with_eigen::copy(lu)};
  const double entries = 1e-6 * a.column.size();
  printf("%s: %d rows, %.1f million entries\n", name, a.rows, entries);

  vector b = vector::LinSpaced(a.rows, 0, 1), x = b, y = b;
  conjugate_gradients(prepared, b, x);
  conjugate_gradients(peer, b, y);
  // Written as a negation so that a NaN in either solution fails too.
  if (!((x - y).norm() <= 1e-6 * y.norm())) {
    printf("the two differ by %g\n", (x - y).norm() / y.norm());
    exit(1);
  }

  const auto run = [&](const auto& by, vector& to) { return [&] { conjugate_gradients(by, b, to); }; };
  const auto solves = [&](const auto& by, vector& to) { return [&] { by.precondition(b, to); }; };
  const auto line = [&](const char* what, double work, const comparison& c) {
    printf("  %-32s %8.3f ms, theirs %8.3f", what, 1e3 * c.ours / work, 1e3 * c.theirs / work);
    printf("   ratio %5.2f\n", c.ratio);
    fflush(stdout);
  };
  constexpr double budget = 0.4;
  // A run of 10 iterations preconditions 11 times, once before the loop, and is therefore divided
  // by 11.
  line("an iteration : Eigen", iterations + 1, compare(run(prepared, x), run(peer, y), budget));
  line("solves : Eigen", 1, compare(solves(prepared, x), solves(peer, y), budget));
  line("solves, unprepared : Eigen", 1, compare(solves(plain, x), solves(peer, y), budget));
  const comparison gain = compare(solves(prepared, x), solves(plain, y), budget);
  line("solves : unprepared", 1, gain);
  // Only the time of the prepared side is used. It covers wrapping, preparing and releasing both
  // handles.
  const double preparing =
      compare([&] { with_handles(a, lu, true); }, [&] { with_handles(a, lu, false); }, budget).ours;
  printf("  preparing takes %.1f ms", 1e3 * preparing);
  // An iteration needs one pair of solves. If preparing takes 30 ms and the solves drop from 5 ms
  // to 2, it pays after 10 iterations.
  if (gain.ours < gain.theirs)
    printf(": it pays after %.0f iterations\n", preparing / (gain.theirs - gain.ours));
  else
    printf(" and doesn't pay\n");
}

}  // namespace

int main(int argc, char** argv) {
  const std::string only = argc > 1 ? argv[1] : "";
  // Without an argument all the matrices run, otherwise the one whose short name matches exactly.
  const auto wanted = [&](const char* name) { return only.empty() || only == name; };
  if (wanted("grid")) measure("grid 1000 x 1000", grid(1000));
  if (wanted("small")) measure("grid 200 x 200", grid(200));
  if (wanted("cube")) measure("grid 100 x 100 x 100", laplacian(100, 7));
  if (wanted("27")) measure("grid 50 x 50 x 50 with 27 points", laplacian(50, 27));
  if (wanted("mesh")) measure("mesh of 500 x 500 points", mesh(500));
  if (wanted("stiffness")) measure("stiffness, 24 x 24 x 24 nodes", laplacian(24, 27).blown_up(3));
}
#else
int main() { puts("Eigen isn't installed: bench/run installs it."); }
#endif
