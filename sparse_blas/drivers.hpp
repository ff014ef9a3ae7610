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

/// The steps of a sum whose threads keep apart by copies. `touched` and `add_to` are those of add_with_copies.
template <class T, class Touched, class AddTo>
class sum_with_copies {
 public:
  sum_with_copies(const copy_plan& plan, int64_t chunk, dense<T> y, int64_t n, T beta, Touched& touched, AddTo& add_to)
      : plan_(plan), chunk_(chunk), y_(y), n_(n), beta_(beta), touched_(touched), add_to_(add_to) {
    if (plan.threads == 1 || __builtin_mul_overflow(plan.copied_rows(), n, &size_)) return;
    copies_ = work_buffer<T>(size_);
    cleared_ = work_buffer<uint8_t>(plan.threads * plan.pages);
    scaled_ = work_buffer<uint8_t>(plan.pages);
    left_ = work_buffer<uint8_t>(plan.things / chunk + plan.threads);
  }
  /// False for one thread, and without memory
  explicit operator bool() const { return copies_ && cleared_ && scaled_ && left_; }

  /// What one thread adds and where
  struct share_of_thread {
    int64_t thread;
    range things;
    range own, reach;  // pages of y that are its own, and those that its copy has
    uint8_t* left;     // which of its chunks are, for the end
  };
  share_of_thread begin(int64_t t, range things) {
    const range own = plan_.along(things);
    std::fill_n(&cleared_[t * plan_.pages], plan_.pages, 0);
    std::fill_n(scaled_.data() + own.first, own.size(), 0);
    const bool all = plan_.step() == plan_.pages;
    return {.thread = t,
            .things = things,
            .own = own,
            .reach = all ? range{0, plan_.pages} : range{own.first - plan_.before, own.last + plan_.after},
            .left = &left_[things.first / chunk_ + t]};  // every thread before may have had a short chunk more
  }

  /// Adds each chunk to the thread's own pages or to its copy, and leaves those that reach further.
  void add_near_chunks(const share_of_thread& mine) {
    const dense<T> copy = copy_of(mine.thread);
    for_each_chunk(mine, [&](range some, uint8_t& is_left) {
      const range there = plan_.pages_of(touched_(some));
      is_left = false;
      if (there.empty()) return;
      if (mine.own.holds(there)) {
        open(scaled_.data(), there, beta_, y_);
        add_to_(y_, some);
      } else if (mine.reach.holds(there)) {
        open(&cleared_[mine.thread * plan_.pages], there, T(0), copy);
        add_to_(copy, some);
      } else {
        is_left = true;
        any_left_ = true;
      }
    });
    open(scaled_.data(), mine.own, beta_, y_);
  }

  /// Collects the thread's own pages from all copies.
  void collect_copies(const share_of_thread& mine, int64_t team) {
    for (int64_t p = mine.own.first; p < mine.own.last; ++p)
      for (int64_t other = 0; other < team; ++other)
        if (cleared_[other * plan_.pages + p]) add<T>(copy_of(other), y_, plan_.rows_of(p), n_);
  }

  /// Adds the chunks that are left, one thread after another.
  void add_far_chunks(const share_of_thread& mine, int64_t team) {
    for (int64_t turn = 0; any_left_ && turn < team; ++turn) {
      team_barrier(team);
      if (turn != mine.thread) continue;
      for_each_chunk(mine, [&](range some, uint8_t is_left) {
        if (is_left) add_to_(y_, some);
      });
    }
  }

 private:
  dense<T> copy_of(int64_t t) const {
    const int64_t shift = (plan_.before + t * plan_.step()) * plan_.page;
    return y_.column_step == 1 ? dense<T>{copies_.data() + shift * n_, n_, 1}
                               : dense<T>{copies_.data() + shift, 1, size_ / n_};
  }
  /// A page is cleared or scaled just before the first thing adds to it: then it is in the cache already.
  void open(uint8_t* opened, range pages, T factor, dense<T> out) const {
    for (int64_t p = pages.first; p < pages.last; ++p)
      if (!std::exchange(opened[p], 1)) scale(factor, out, plan_.rows_of(p), n_);
  }
  template <class Run>
  void for_each_chunk(const share_of_thread& mine, Run&& run) const {
    int64_t i = 0;
    in_blocks(mine.things, chunk_, [&](range some) { run(some, mine.left[i++]); });
  }

  const copy_plan& plan_;
  const int64_t chunk_;
  const dense<T> y_;
  const int64_t n_;
  const T beta_;
  Touched& touched_;
  AddTo& add_to_;
  int64_t size_ = 0;
  work_buffer<T> copies_;
  work_buffer<uint8_t> cleared_;  // which pages of each copy are
  work_buffer<uint8_t> scaled_;   // which pages of y are
  work_buffer<uint8_t> left_;     // which chunks are, for the end
  std::atomic<bool> any_left_{false};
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
  sum_with_copies sum(plan, chunk, y, n, beta, touched, add_to);
  if (!sum) {
    scale(beta, y, {0, plan.length}, n);
    add_to(y, range{0, plan.things});
    return;
  }
  run_team(plan.threads, [&](int64_t t, int64_t team) {
    const auto mine = sum.begin(t, share(team, t));
    sum.add_near_chunks(mine);
    team_barrier(team);
    sum.collect_copies(mine, team);
    sum.add_far_chunks(mine, team);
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
