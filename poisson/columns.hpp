// Neighbouring columns of the grid, solved side by side: one alone would wait for each of its divisions.
//
// Every solve is a sweep u(j) = a(j) u(j + 1) + b(j) and a back substitution. The a lie in a workspace, the b in the
// grid. After a zero pivot a is 1, and the work goes on.
#pragma once

#include "core/prefetch.hpp"
#include "poisson/line_loop.hpp"

namespace orvo::poisson {

inline constexpr int64_t side_by_side = 32;

/// Bytes of a workspace with one number for each position of so many columns
template <class R>
uint64_t sweep_bytes(int64_t intervals) {
  return sizeof(R) * side_by_side * (std::max<int64_t>(intervals, 0) + 1);
}

template <class R>
struct columns {
  R* top;
  int64_t stride, n;  // positions 0..n
  int64_t width;
  bool first_may_be_singular;  // it has x index 0, and the block allows it
  R diagonal[side_by_side];

  R* row(int64_t j) const { return top + j * stride; }
  /// The same in a sweep, whose next rows lie too far off for the processor to foresee them
  R* next_row(int64_t j) const {
    constexpr int64_t rows_ahead = 8, per_cache_line = 64 / sizeof(R);
    if (j + rows_ahead <= n) {
      for (int64_t c = 0; c < width; c += per_cache_line) prefetch(row(j + rows_ahead) + c);
      prefetch(row(j + rows_ahead) + width - 1);
    }
    return row(j);
  }

  /// u(j) = a(j) u(j + 1) + b(j) for the given positions, from the last; above them u is `beyond`.
  void substitute(range positions, const R* a, const R* beyond) const {
    for (int64_t j = positions.last - 1; j >= positions.first; --j) {
      R* u = row(j);
#pragma omp simd
      for (int64_t c = 0; c < width; ++c) u[c] += a[j * side_by_side + c] * beyond[c];
      beyond = u;
    }
  }
};

template <class R>
inline constexpr R zero_row[side_by_side] = {};

/// Whether a pivot was zero, kept as a number for each column so that a sweep has no branch
template <class R>
struct zero_pivots {
  R seen[side_by_side] = {};

  /// numerator / pivot, or 1
  R quotient(int64_t c, R numerator, R pivot) {
    seen[c] = pivot == 0 ? R(1) : seen[c];
    return (pivot == 0 ? R(1) : numerator) / (pivot == 0 ? R(1) : pivot);
  }
  bool none() const { return std::ranges::count(seen, R(0)) == side_by_side; }
};

/// Calls solve(columns) on those of the given lines, and tells whether all calls succeeded. In two dimensions a line
/// is a column; in three it is all columns of one y.
template <class R, class Solve>
bool for_each_columns(const orvo_pdepl_task_params& b, int rank, range lines, Solve&& solve) {
  const R* along_x = rank == 2 ? field_of<R>(b.diag_s, b.diag_d) : field_of<R>(b.diag_x_s, b.diag_x_d);
  const range xs = rank == 2 ? lines : range{0, b.nx + 1};
  const range ys = rank == 2 ? range{0, 1} : lines;
  bool succeeded = true;
  for (int64_t y = ys.first; y < ys.last; ++y) {
    const R along_y = rank == 2 ? R(0) : field_of<R>(b.diag_y_s, b.diag_y_d)[y];
    in_blocks(xs, side_by_side, [&](range x) {
      columns<R> some{.top = field_of<R>(b.grid_s, b.grid_d) + x.first + (b.nx + 1) * y,
                      .stride = rank == 2 ? b.nx + 1 : (b.nx + 1) * (b.ny + 1),
                      .n = rank == 2 ? b.ny : b.nz,
                      .width = x.size(),
                      .first_may_be_singular = x.first == 0 && b.singular_line0 == 1,
                      .diagonal = {}};
      for (int64_t c = 0; c < x.size(); ++c) some.diagonal[c] = along_x[x.first + c] + along_y;
      if (!solve(some)) succeeded = false;
    });
  }
  return succeeded;
}

}  // namespace orvo::poisson
