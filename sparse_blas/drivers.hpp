// Work divided in ways that several storage formats share: products whose threads share pieces of the result, those
// whose threads add into each other's elements, and solves.
#pragma once

#include <algorithm>
#include <atomic>
#include <utility>

#include "core/serv/work_buffer.hpp"
#include "core/spblas/dense_block.hpp"
#include "services/shared_pieces.hpp"
#include "services/split.hpp"
#include "services/team.hpp"
#include "sparse_blas/team.hpp"

namespace orvo::spblas {

/// Whether C = ... + beta C isn't read, and is too large to be found in a cache afterwards
template <class T>
bool outgrows_caches(T beta, int64_t rows, int64_t n) {
  return beta == T(0) && static_cast<double>(rows) * static_cast<double>(n) * sizeof(T) >= (32 << 20);
}

/// Calls run(piece, pieces) for each piece of a product whose threads never meet; `work` counts multiplications.
template <class Run>
void run_in_pieces(int64_t threads, double work, Run&& run) {
  shared_pieces shared;
  run_team(threads, [&](int64_t t, int64_t team) {
    const int64_t pieces = product_pieces(team, work);
    shared.work_off(pieces, t, team, [&](int64_t piece) { run(piece, pieces); });
  });
}

/// How threads that add into each other's rows of y keep apart. y is cut into pages of rows. A thread adds directly to
/// the pages that lie along its share of the matrix (its "things": rows, block rows or entries), and to a private copy
/// for the pages around them.
struct copy_plan {
  int64_t threads, things, length;
  int64_t page = std::clamp<int64_t>(length / (16 * threads), 16, 1024);  // rows
  int64_t pages = ceil_div(length, page);
  int64_t before = 0, after = 0;  // pages by which copies reach beyond what their threads own

  /// Of a triangle, the matrix may have more rows than y.
  range pages_of(range rows) const { return {rows.first / page, std::min(ceil_div(rows.last, page), pages)}; }
  range rows_of(int64_t p) const { return nth_block(length, page, p); }
  range along(range some) const {
    return {split_even(pages, things, some.first).first, split_even(pages, things, some.last).first};
  }
  /// Makes copies reach as far as these things do.
  void reach(range some, range touched) {
    const range own = along(some), there = pages_of(touched);
    if (there.empty()) return;
    before = std::max(before, own.first - there.first + 1);
    after = std::max(after, there.last - own.last + 1);
  }
  /// From a page in one copy to the same page in the next one
  int64_t step() const { return std::min(before + after, pages); }
  int64_t copied_rows() const { return (pages + before + threads * step()) * page; }
};

/// y = beta y + what `things` rows, block rows or entries of a matrix add to it; y has `length` rows and n columns.
///
///   share(parts, t)        the things of thread t
///   touched(some things)   the rows of y between which they add
///   add_to(out, some)      adds them to out, which is y or has the shape of y
///
/// Each thread adds to its own pages of y directly, chunk by chunk. A chunk that reaches beyond them goes to a copy of
/// its own, whose pages the owners collect in the order of the threads: the result depends on the size of the team
/// alone. The few chunks that reach further than the plan expects are added at the end, one thread after another.
/// Without memory one thread does everything.
template <class T, class Share, class Touched, class AddTo>
void add_with_copies(const copy_plan& plan, int64_t chunk, dense<T> y, int64_t n, T beta, Share&& share,
                     Touched&& touched, AddTo&& add_to) {
  const int64_t threads = plan.threads, pages = plan.pages, step = plan.step();
  work_buffer<T> copies;
  work_buffer<uint8_t> cleared;  // which pages of each copy are
  work_buffer<uint8_t> scaled;   // which pages of y are
  work_buffer<uint8_t> left;     // which chunks are, for the end
  int64_t size;
  if (threads > 1 && !__builtin_mul_overflow(plan.copied_rows(), n, &size)) {
    copies = work_buffer<T>(size);
    cleared = work_buffer<uint8_t>(threads * pages);
    scaled = work_buffer<uint8_t>(pages);
    left = work_buffer<uint8_t>(plan.things / chunk + threads);
  }
  if (!copies || !cleared || !scaled || !left) {
    scale(beta, y, {0, plan.length}, n);
    add_to(y, range{0, plan.things});
    return;
  }
  const auto copy = [&](int64_t t) {
    const int64_t shift = (plan.before + t * step) * plan.page;
    return y.column_step == 1 ? dense<T>{copies.data() + shift * n, n, 1}
                              : dense<T>{copies.data() + shift, 1, size / n};
  };
  std::atomic<bool> any_left{false};

  run_team(threads, [&](int64_t t, int64_t team) {
    const range mine = share(team, t), own = plan.along(mine);
    const range reach = step == pages ? range{0, pages} : range{own.first - plan.before, own.last + plan.after};
    uint8_t* my_cleared = &cleared[t * pages];
    uint8_t* my_left = &left[mine.first / chunk + t];  // every thread before may have had a short chunk more
    std::fill_n(my_cleared, pages, 0);
    std::fill_n(scaled.data() + own.first, own.size(), 0);
    // A page is cleared or scaled just before the first thing adds to it: then it is in the cache already.
    const auto open = [&](uint8_t* opened, range some, T factor, dense<T> out) {
      for (int64_t p = some.first; p < some.last; ++p)
        if (!std::exchange(opened[p], 1)) scale(factor, out, plan.rows_of(p), n);
    };
    const auto for_each_chunk = [&](auto&& run) {
      for (int64_t first = mine.first, i = 0; first < mine.last; first += chunk, ++i)
        run(range{first, std::min(first + chunk, mine.last)}, my_left[i]);
    };

    for_each_chunk([&](range some, uint8_t& is_left) {
      const range there = plan.pages_of(touched(some));
      is_left = false;
      if (there.empty()) return;
      if (own.holds(there)) {
        open(scaled.data(), there, beta, y);
        add_to(y, some);
      } else if (reach.holds(there)) {
        open(my_cleared, there, T(0), copy(t));
        add_to(copy(t), some);
      } else {
        is_left = true;
        any_left = true;
      }
    });
    open(scaled.data(), own, beta, y);
    team_barrier(team);

    for (int64_t p = own.first; p < own.last; ++p)
      for (int64_t other = 0; other < team; ++other)
        if (cleared[other * pages + p]) add<T>(copy(other), y, plan.rows_of(p), n);
    for (int64_t turn = 0; any_left && turn < team; ++turn) {
      team_barrier(team);
      if (turn == t)
        for_each_chunk([&](range some, uint8_t is_left) {
          if (is_left) add_to(y, some);
        });
    }
  });
}

/// So many columns of y are divided only together, or threads would meet on cache lines.
template <class T>
int64_t column_granule(dense<T> y) {
  return y.by_rows() ? 64 / sizeof(T) : 1;
}

/// Whether threads own columns of y in place of rows: then they never meet, but each reads the whole matrix. `work`
/// counts multiplications for one column.
template <class T>
bool divides_columns(call_budget budget, double work, dense<T> y, int64_t n) {
  constexpr double small_matrix = 32768;
  return n > 1 && (n >= budget.threads * column_granule(y) || work <= small_matrix);
}

/// The same on a plan of its own. add_to(out, some things, some columns) adds to out, which is those columns of y or of
/// a copy.
///
/// Unless the columns are divided, some chunks tell how far the copies must reach, which for a banded matrix is a
/// little beside each boundary and for a scattered one everywhere. They lie where the work is, so that little of it is
/// left for the end. Where copies would have to reach everywhere, without_copies() comes first: it may do the whole
/// product in another way, and says whether it did.
template <class T, class Share, class Touched, class AddTo, class WithoutCopies>
void add_to_shared_rows(call_budget budget, private_output_rule rule, double work, int64_t things, dense<T> y,
                        int64_t length, int64_t n, T beta, Share&& share, Touched&& touched, AddTo&& add_to,
                        WithoutCopies&& without_copies) {
  if (length < 1) return;
  if (divides_columns(budget, work, y, n)) {
    const int64_t unit = column_granule(y);
    // Threads without a column cost less than a team of another size than the one before.
    run_team(product_team(budget, work * n, budget.threads), [&](int64_t t, int64_t team) {
      const range mine = split_granules(n, unit, team, t);
      if (mine.empty()) return;
      const dense<T> out = y.from_column(mine.first);
      scale(beta, out, {0, length}, mine.size());
      add_to(out, range{0, things}, mine);
    });
    return;
  }

  constexpr int64_t samples = 32;
  copy_plan plan{private_output_team(budget, things, rule), things, length};
  for (int64_t i = 0; plan.threads > 1 && i < samples && plan.step() < plan.pages; ++i) {
    const int64_t middle = share(samples, i).last;
    const range some{std::max<int64_t>(middle - rule.chunk / 2, 0), std::min(middle + rule.chunk / 2, things)};
    plan.reach(some, touched(some));
  }
  if (plan.threads > 1 && plan.step() == plan.pages && without_copies()) return;
  // Rather read the matrix a few times than take much more memory than y has.
  const int64_t columns = plan.threads > 1 ? ceil_div(4 * length * n, plan.copied_rows()) : n;
  in_blocks({0, n}, columns, [&](range some) {
    add_with_copies(plan, rule.chunk, y.from_column(some.first), some.size(), beta, share, touched,
                    [&](dense<T> out, range things_) { add_to(out, things_, some); });
  });
}

template <class T, class Share, class Touched, class AddTo>
void add_to_shared_rows(call_budget budget, private_output_rule rule, double work, int64_t things, dense<T> y,
                        int64_t length, int64_t n, T beta, Share&& share, Touched&& touched, AddTo&& add_to) {
  add_to_shared_rows(budget, rule, work, things, y, length, n, beta, share, touched, add_to, [] { return false; });
}

/// C = alpha op(A)^-1 B for n columns, of which each thread copies, scales and solves its own. solve(some columns of C,
/// their number) works in place. C may be B.
template <class T, class Solve>
void solve_by_columns(T alpha, dense<const T> b, dense<T> c, int64_t rows, int64_t n, Solve&& solve) {
  constexpr double an_element = 4e-3;  // microseconds, with few entries a row
  const double microseconds = an_element * static_cast<double>(rows) * static_cast<double>(n);
  run_team(n > solve_columns_a_thread ? solve_team(call_budget::now(microseconds), n) : 1,
           [&](int64_t t, int64_t team) {
             const range mine = split_tail(n, team, t);
             if (mine.empty()) return;
             const dense<T> some = c.from_column(mine.first);
             copy_scaled<T>(alpha, b.from_column(mine.first), some, {0, rows}, mine.size());
             solve(some, mine.size());
           });
}

}  // namespace orvo::spblas
