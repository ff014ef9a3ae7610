// Work divided in ways that several storage formats share: products whose threads add into each other's elements, and
// solves. All other products divide the rows or columns of their result: a call of run_team in which each thread asks a
// split for its part.
#pragma once

#include <algorithm>
#include <atomic>
#include <utility>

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
/// Each thread owns the pages of y that lie along its things and adds to them directly, chunk by chunk. A chunk that
/// reaches beyond them goes to a copy of its own, whose pages the owners collect in the order of the threads: the
/// result depends on the size of the team alone. Some chunks tell beforehand how far the copies must reach, which for a
/// banded matrix is a little beside each boundary and for a scattered one everywhere; the few that reach further still
/// are added at the end, one thread after another. Without memory one thread does everything.
template <class T, class Share, class Touched, class AddTo>
void add_with_private_outputs(int64_t threads, int64_t things, int64_t chunk, dense<T> y, int64_t length, int64_t n,
                              T beta, Share&& share, Touched&& touched, AddTo&& add_to) {
  const int64_t page = std::clamp<int64_t>(length / (16 * threads), 16, 1024);  // rows
  const int64_t pages = ceil_div(length, page);
  const auto pages_of = [=](range rows) { return range{rows.first / page, ceil_div(rows.last, page)}; };
  const auto rows_of = [=](int64_t p) { return range{p * page, std::min((p + 1) * page, length)}; };
  const auto along = [=](range some) {
    return range{split_even(pages, things, some.first).first, split_even(pages, things, some.last).first};
  };

  // Pages by which the copies reach beyond what their threads own. The samples lie where the work is, so that little of
  // it is left for the end.
  int64_t before = 0, after = 0;
  for (int64_t sample = 0; threads > 1 && sample < 32 && before + after < pages; ++sample) {
    const int64_t middle = share(32, sample).last;
    const range some{std::max<int64_t>(middle - chunk / 2, 0), std::min(middle + chunk / 2, things)};
    const range own = along(some), there = pages_of(touched(some));
    if (there.empty()) continue;
    before = std::max(before, own.first - there.first + 1);
    after = std::max(after, there.last - own.last + 1);
  }
  const int64_t step = std::min(before + after, pages);  // from a page in one copy to the same page in the next one

  work_buffer<T> copies;
  work_buffer<uint8_t> marks;  // open pages of each copy, scaled pages of y, chunks left for the end
  int64_t size;
  if (threads > 1 && !__builtin_mul_overflow((pages + before + threads * step) * page, n, &size)) {
    copies = work_buffer<T>(size);
    marks = work_buffer<uint8_t>((threads + 1) * pages + things / chunk + threads);
  }
  if (!copies || !marks) {
    scale(beta, y, {0, length}, n);
    add_to(y, range{0, things});
    return;
  }
  const auto copy = [&](int64_t t) {
    const int64_t shift = (before + t * step) * page;
    return y.by_rows() ? dense<T>{copies.data() + shift * n, n, 1} : dense<T>{copies.data() + shift, 1, size / n};
  };
  std::atomic<bool> any_late{false};

  run_team(threads, [&](int64_t t, int64_t team) {
    const range mine = share(team, t), own = along(mine);
    const range reach = step == pages ? range{0, pages} : range{own.first - before, own.last + after};
    uint8_t *copied = &marks[t * pages], *scaled = &marks[threads * pages];
    uint8_t* late = &marks[(threads + 1) * pages + mine.first / chunk + t];
    std::fill_n(copied, pages, 0);
    std::fill_n(scaled + own.first, own.size(), 0);
    // A page is cleared or scaled just before the first thing adds to it: then it is in the cache already.
    const auto open = [&](uint8_t* opened, range some, T factor, dense<T> out) {
      for (int64_t p = some.first; p < some.last; ++p)
        if (!std::exchange(opened[p], 1)) scale(factor, out, rows_of(p), n);
    };
    const auto for_each_chunk = [&](auto&& run) {
      for (int64_t first = mine.first, i = 0; first < mine.last; first += chunk, ++i)
        run(range{first, std::min(first + chunk, mine.last)}, late[i]);
    };

    for_each_chunk([&](range some, uint8_t& is_late) {
      const range there = pages_of(touched(some));
      is_late = false;
      if (there.empty()) return;
      if (own.first <= there.first && there.last <= own.last) {
        open(scaled, there, beta, y);
        add_to(y, some);
      } else if (reach.first <= there.first && there.last <= reach.last) {
        open(copied, there, T(0), copy(t));
        add_to(copy(t), some);
      } else {
        is_late = any_late = true;
      }
    });
    open(scaled, own, beta, y);
    team_barrier(team);

    for (int64_t p = own.first; p < own.last; ++p)
      for (int64_t other = 0; other < team; ++other)
        if (marks[other * pages + p]) add<T>(copy(other), y, rows_of(p), n);
    for (int64_t turn = 0; any_late && turn < team; ++turn) {
      team_barrier(team);
      if (turn == t) for_each_chunk([&](range some, uint8_t is_late) { is_late ? add_to(y, some) : void(); });
    }
  });
}

/// C = alpha op(A)^-1 B for n columns, of which each thread copies, scales and solves its own. solve(some columns of C,
/// their number) works in place. C may be B.
template <class T, class Solve>
void solve_by_columns(T alpha, dense<const T> b, dense<T> c, int64_t rows, int64_t n, Solve&& solve) {
  run_team(solve_team(thread_budget::now(), n), [&](int64_t t, int64_t team) {
    const range mine = split_tail(n, team, t);
    if (mine.empty()) return;
    const dense<T> some = c.from_column(mine.first);
    copy_scaled<T>(alpha, b.from_column(mine.first), some, {0, rows}, mine.size());
    solve(some, mine.size());
  });
}

}  // namespace orvo::spblas
