// The solves along the last axis of a box:   -u(j - 1) + d u(j) - u(j + 1) = f(j)
//
// An end of given value is neither read nor written, and counts as 0. One of given slope has half of the equation:
// d/2 u(0) - u(1) = f(0). A periodic column has the unknowns 0..n-1, and position n repeats position 0.
#include <limits>

#include "poisson/columns.hpp"

namespace orvo::poisson {
namespace {

using block_type = orvo_pdepl_task_params;

/// The last unknown at an end of given slope. A singular system is accepted, with u(n) = 0: if `by_residual`, where it
/// is consistent, and otherwise where it was `announced`.
template <class R>
bool solve_slope_end(R d, R a, R b, R& u, bool announced, bool by_residual) {
  const double pivot = 0.5 * d - a;
  const R rest = u + b;
  if (pivot != 0) {
    u = static_cast<R>(rest / pivot);
    return true;
  }
  const bool accepted = by_residual ? rest == 0 : announced;
  u = accepted ? R(0) : d;
  return accepted;
}

template <class R>
bool solve_plain(const columns<R>& some, ends pair, int rank, R* a) {
  const bool slope_start = pair == ends::nd || pair == ends::nn, slope_end = pair == ends::dn || pair == ends::nn;
  const int64_t n = some.n;
  if (n < 1) return pair == ends::dd;

  zero_pivots<R> pivots;
  const R *a_before = zero_row<R>, *b_before = zero_row<R>;
  if (slope_start) {
    for (int64_t c = 0; c < some.width; ++c) {
      a[c] = pivots.quotient(c, 2, some.diagonal[c]);
      some.top[c] *= a[c];
    }
    a_before = a;
    b_before = some.top;
  }
  for (int64_t j = 1; j < n; ++j) {
    R *a_j = a + j * side_by_side, *b_j = some.next_row(j);
#pragma omp simd
    for (int64_t c = 0; c < some.width; ++c) {
      const R inverse = pivots.quotient(c, 1, some.diagonal[c] - a_before[c]);
      a_j[c] = inverse;
      b_j[c] = (b_before[c] + b_j[c]) * inverse;
    }
    a_before = a_j;
    b_before = b_j;
  }

  bool succeeded = pivots.none();
  const bool by_residual = pair == ends::dn || rank == 3;
  for (int64_t c = 0; slope_end && c < some.width; ++c) {
    const bool announced = c == 0 && some.first_may_be_singular;
    if (!solve_slope_end(some.diagonal[c], a_before[c], b_before[c], some.row(n)[c], announced, by_residual))
      succeeded = false;
  }
  some.substitute({slope_start ? 0 : 1, n}, a, slope_end ? some.row(n) : zero_row<R>);
  return succeeded;
}

/// The sweep carries the last unknown along: u(j) = a(j) u(j + 1) + b(j) + e(j) u(n - 1).
template <class R>
bool solve_periodic(const columns<R>& some, R* a, R* e) {
  const int64_t n = some.n;
  if (n < 2) return false;
  const auto at = [](R* workspace, int64_t j) { return workspace + j * side_by_side; };
  R ones[side_by_side];
  std::fill_n(ones, side_by_side, R(1));

  // The weights of the last unknown fall geometrically. They are cut off before they become subnormal, which is slow.
  constexpr R negligible = std::numeric_limits<R>::min() / std::numeric_limits<R>::epsilon();
  const auto cut = [](R weight) { return std::abs(weight) < negligible ? R(0) : weight; };

  zero_pivots<R> pivots;
  const R *a_before = zero_row<R>, *b_before = zero_row<R>, *e_before = ones;
  for (int64_t j = 0; j < n; ++j) {
    R *a_j = at(a, j), *e_j = at(e, j), *b_j = some.next_row(j);
#pragma omp simd
    for (int64_t c = 0; c < some.width; ++c) {
      const R inverse = pivots.quotient(c, 1, some.diagonal[c] - a_before[c]);
      a_j[c] = inverse;
      e_j[c] = cut(e_before[c] * inverse);
      b_j[c] = (b_before[c] + b_j[c]) * inverse;
    }
    a_before = a_j;
    b_before = b_j;
    e_before = e_j;
  }

  // Backwards this becomes u(j) = b(j) + e(j) u(n - 1) for j < n - 1.
  for (int64_t c = 0; c < some.width; ++c) at(e, n - 2)[c] += at(a, n - 2)[c];
  for (int64_t j = n - 3; j >= 0; --j) {
#pragma omp simd
    for (int64_t c = 0; c < some.width; ++c) at(e, j)[c] = cut(at(a, j)[c] * at(e, j + 1)[c] + at(e, j)[c]);
  }
  some.substitute({0, n - 2}, a, some.row(n - 2));

  // The last equation closes the ring. With d = 2 it is singular, and its pivot is only rounding noise.
  bool succeeded = pivots.none();
  R* last = some.row(n - 1);
  for (int64_t c = 0; c < some.width; ++c) {
    const R pivot = static_cast<R>((1.0 - e_before[c]) - e[c] * a_before[c]);
    const bool singular = pivot == 0 || some.diagonal[c] == 2;
    last[c] = singular ? R(0) : (a_before[c] * some.top[c] + last[c]) / pivot;
    if (singular && !(c == 0 && some.first_may_be_singular)) succeeded = false;
  }
  for (int64_t j = 0; j < n - 1; ++j) {
#pragma omp simd
    for (int64_t c = 0; c < some.width; ++c) some.row(j)[c] += at(e, j)[c] * last[c];
  }
  std::copy_n(some.top, some.width, some.row(n));
  return succeeded;
}

template <class R>
[[gnu::noinline]] bool solve_lines(ends pair, int rank, const block_type& block, range lines) {
  const auto workspace = [&](int m) { return static_cast<R*>(block.work[m].data); };
  return for_each_columns<R>(block, rank, lines, [&](const columns<R>& some) {
    if (pair == ends::pp) return solve_periodic(some, workspace(2), workspace(3));
    return solve_plain(some, pair, rank, workspace(0));
  });
}

template <class R, ends Pair, int Rank>
int64_t solve_step(block_type block) {
  const uint64_t bytes = sweep_bytes<R>(Rank == 2 ? block.ny : block.nz);
  block.line_count = (Rank == 2 ? block.nx : block.ny) + 1;
  block.work[Pair == ends::pp ? 2 : 0].bytes = bytes;
  if (Pair == ends::pp) block.work[3].bytes = bytes;
  const auto task = [](const block_type& own, range lines) { return solve_lines<R>(Pair, Rank, own, lines); };
  return orvo_pdepl_pl_parallel_for(task, block, step_time<R>(block, Rank));
}

}  // namespace
}  // namespace orvo::poisson

#define EXPORT(p, R, pair)                                                     \
  int64_t orvo_pdepl_##p##_lu_2d_##pair(const orvo_pdepl_task_params* block) { \
    return orvo::poisson::solve_step<R, orvo::poisson::ends::pair, 2>(*block); \
  }                                                                            \
  int64_t orvo_pdepl_##p##_lu_3d_##pair(const orvo_pdepl_task_params* block) { \
    return orvo::poisson::solve_step<R, orvo::poisson::ends::pair, 3>(*block); \
  }
ORVO_PDEPL_FOR_EACH_STEP(EXPORT)
