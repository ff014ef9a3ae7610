// Work divided in ways that several storage formats share: products whose threads add into each other's elements, and
// solves. All other products divide the rows or columns of their result: a call of run_team in which each thread asks a
// split for its part.
#pragma once

#include <algorithm>

#include "core/serv/work_buffer.hpp"
#include "core/spblas/dense_block.hpp"
#include "services/split.hpp"
#include "services/team.hpp"
#include "sparse_blas/team.hpp"

namespace orvo::spblas {

/// y = beta y + what `things` rows, block rows or entries of a matrix add to it; y has `length` rows and n columns.
///
///   share(parts, t)        the things of thread t
///   touched(some things)   the rows of y between which they add
///   add_to(out, some)      adds them to out, which is y or has the shape of y
///
/// Each thread owns the part of y that lies along its things and adds to it directly. What goes elsewhere, it adds to a
/// copy of its own, of which only the touched part is ever cleared or read: for a banded matrix that is a little beside
/// each boundary, for a scattered one everything. The owners collect these parts in the order of the threads, so that
/// the result depends on the size of the team alone. Without memory one thread does everything.
template <class T, class Share, class Touched, class AddTo>
void add_with_private_outputs(int64_t threads, int64_t things, int64_t chunk, dense<T> y, int64_t length, int64_t n,
                              T beta, Share&& share, Touched&& touched, AddTo&& add_to) {
  work_buffer<T> copies;
  work_buffer<range> windows;  // the rows in use of each copy
  int64_t size;
  if (threads > 1 && !__builtin_mul_overflow(length, n, &size) && !__builtin_mul_overflow(size, threads, &size)) {
    copies = work_buffer<T>(size);
    windows = work_buffer<range>(threads);
  }
  if (!copies || !windows) {
    scale(beta, y, {0, length}, n);
    add_to(y, range{0, things});
    return;
  }
  const auto copy = [&](int64_t t) {
    T* data = copies.data() + t * length * n;
    return y.by_rows() ? dense<T>{data, n, 1} : dense<T>{data, 1, length};
  };

  run_team(threads, [&](int64_t t, int64_t team) {
    const range mine = share(team, t);
    const auto along = [&](int64_t thing) { return split_even(length, things, thing).first; };
    const range own{along(mine.first), along(mine.last)};
    scale(beta, y, own, n);

    range& window = windows[t] = {0, 0};
    for (int64_t first = mine.first; first < mine.last; first += chunk) {
      const range some{first, std::min(first + chunk, mine.last)}, rows = touched(some);
      if (rows.empty()) continue;
      if (own.first <= rows.first && rows.last <= own.last) {
        add_to(y, some);
        continue;
      }
      const range wider = hull(window, rows);
      if (window.empty()) window = {wider.first, wider.first};
      scale(T(0), copy(t), {wider.first, window.first}, n);
      scale(T(0), copy(t), {window.last, wider.last}, n);
      window = wider;
      add_to(copy(t), some);
    }
    team_barrier(team);

    for (int64_t other = 0; other < team; ++other) add<T>(copy(other), y, overlap(own, windows[other]), n);
  });
}

/// C = alpha op(A)^-1 B for n columns, of which each thread copies, scales and solves its own. solve(some columns of C,
/// their number) works in place. C may be B.
template <class T, class Solve>
void solve_by_columns(T alpha, dense<const T> b, dense<T> c, int64_t rows, int64_t n, Solve&& solve) {
  run_team(solve_team(thread_budget::now(), n), [&](int64_t t, int64_t team) {
    const range mine = split_tail(n, team, t);
    if (mine.empty()) return;
    const dense<T> some{c.at(0, mine.first), c.row_step, c.column_step};
    copy_scaled<T>(alpha, {b.at(0, mine.first), b.row_step, b.column_step}, some, {0, rows}, mine.size());
    solve(some, mine.size());
  });
}

}  // namespace orvo::spblas
