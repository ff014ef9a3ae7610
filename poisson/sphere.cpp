// The solves along the colatitude. With the row weights s, their means m(j) = (s(j - 1) + s(j)) / 2, and the column's
// eigenvalue L along the longitude:
//
//   -m(j) u(j - 1) + (s(j) q + m(j) + m(j + 1) + L / s(j)) u(j) - m(j + 1) u(j + 1) = f(j)
//
// u is 0 at both ends, except for mode 0 between poles: (q + 4) u(0) - 4 u(1) = f(0), and likewise at n. The pivots
// cancel, and are formed in double precision.
#include "poisson/columns.hpp"

namespace orvo::poisson {
namespace {

using block_type = orvo_pdepl_task_params;

template <class R>
struct latitudes {
  const R* weight;
  R q;

  explicit latitudes(const block_type& b)
      : weight(field_of<R>(b.sph_weights_s, b.sph_weights_d)), q(field_of<R>(b.sph_q_s, b.sph_q_d)) {}
  R between(int64_t j) const { return (weight[j - 1] + weight[j]) * R(0.5); }
  /// Of row j without its eigenvalue, after the row before has left the factor a
  double pivot(int64_t j, R a) const { return (1.0 - a) * between(j) + (weight[j] * q + between(j + 1)); }
};

template <class R>
bool solve_between_zeros(const columns<R>& some, const latitudes<R>& rows, R* a) {
  zero_pivots<R> pivots;
  const R *a_before = zero_row<R>, *b_before = zero_row<R>;
  for (int64_t j = 1; j < some.n; ++j) {
    const R s = rows.weight[j], above = rows.between(j), below = rows.between(j + 1);
    R *a_j = a + j * side_by_side, *b_j = some.next_row(j);
#pragma omp simd
    for (int64_t c = 0; c < some.width; ++c) {
      const R inverse = pivots.quotient(c, s, static_cast<R>(rows.pivot(j, a_before[c]) * s + some.diagonal[c]));
      a_j[c] = below * inverse;
      b_j[c] = (b_before[c] * above + b_j[c]) * inverse;
    }
    a_before = a_j;
    b_before = b_j;
  }
  some.substitute({1, some.n}, a, zero_row<R>);
  return pivots.none();
}

/// Mode 0 from pole to pole. With q = 0 it is singular; where that is announced, u(n) = 0.
template <class R>
bool solve_between_poles(const block_type& block, int64_t x, const latitudes<R>& rows, R* a) {
  const int64_t n = block.ny;
  if (n < 1) return false;
  const auto u = [&](int64_t j) -> R& { return field_of<R>(block.grid_s, block.grid_d)[x + (block.nx + 1) * j]; };
  bool succeeded = true;
  const auto quotient = [&](double numerator, double pivot) {
    if (pivot == 0) succeeded = false;
    return static_cast<R>(pivot == 0 ? numerator : numerator / pivot);
  };

  const R first = quotient(1, rows.q + 4.0);
  a[0] = 4 * first;
  u(0) *= first;
  for (int64_t j = 1; j < n; ++j) {
    const R inverse = quotient(1, rows.pivot(j, a[j - 1]));
    a[j] = inverse * rows.between(j + 1);
    u(j) = (u(j - 1) * rows.between(j) + u(j)) * inverse;
  }
  if (block.singular_line0 == 1 && rows.q == 0)
    u(n) = 0;
  else  // with q = 0 the pivot would be rounding noise
    u(n) = quotient(0.25 * u(n) + u(n - 1), rows.q == 0 ? 0 : (0.25 * rows.q + 1.0) - a[n - 1]);
  for (int64_t j = n - 1; j >= 0; --j) u(j) += a[j] * u(j + 1);
  return succeeded;
}

/// Between poles line 0 is both column 0 and its periodic image.
template <class R, bool Poles>
bool solve_lines(const block_type& block, range lines) {
  const latitudes<R> rows(block);
  R* a = static_cast<R*>(block.work[0].data);
  bool succeeded = true;
  if (Poles && lines.first == 0) {
    for (const int64_t x : {int64_t{0}, block.nx})
      if (!solve_between_poles(block, x, rows, a)) succeeded = false;
    lines.first = 1;
  }
  const auto solve = [&](const columns<R>& some) { return solve_between_zeros(some, rows, a); };
  return for_each_columns<R>(block, 2, lines, solve) && succeeded;
}

template <class R, bool Poles>
int64_t solve_step(block_type block) {
  block.line_count = Poles ? block.nx : block.nx + 1;
  block.work[0].bytes = sweep_bytes<R>(block.ny);
  return orvo_pdepl_pl_parallel_for(solve_lines<R, Poles>, block, step_time<R>(block, 2));
}

}  // namespace
}  // namespace orvo::poisson

#define EXPORT(p, R)                                                           \
  int64_t orvo_pdepl_##p##_lu_sph_2d_dd(const orvo_pdepl_task_params* block) { \
    return orvo::poisson::solve_step<R, false>(*block);                        \
  }                                                                            \
  int64_t orvo_pdepl_##p##_lu_sph_2d_pp(const orvo_pdepl_task_params* block) { \
    return orvo::poisson::solve_step<R, true>(*block);                         \
  }
ORVO_FOR_EACH_REAL(EXPORT)
