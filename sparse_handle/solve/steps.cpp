#include "sparse_handle/solve/steps.hpp"

#include <algorithm>
#include <numeric>
#include <span>
#include <utility>

#include "core/test_seam.h"
#include "services/split.hpp"

namespace orvo::handles {
namespace {

// What takes how long, in quarters of a nanosecond (measured)
constexpr int64_t row_time = 4;
constexpr int64_t entry_time = 2;
constexpr int64_t surprise_time = 20;  // a row that is longer or shorter than the one before: a branch guessed wrong
constexpr int64_t near_jump = 60;      // to rows elsewhere, which mostly lie in a cache
constexpr int64_t far_jump = 500;      //  or not
constexpr int64_t values_in_cache = 1'000'000;
constexpr int64_t step_time = 4400;  // until all threads know that a step has ended
constexpr double microsecond = 4000;

/// A triangle whose rows count in the order of the solve: of an upper triangle, the last row is row 0.
template <class I>
struct ordered_triangle {
  const solve_pattern<I>& pattern;
  bool lower = pattern.side == spblas::triangle::l;
  int64_t size = pattern.rows.rows, base = pattern.rows.base;

  int64_t turned(int64_t i) const { return lower ? i : size - 1 - i; }
  /// The places of the entries beside the diagonal
  range entries(int64_t row) const {
    const format_block<I>& a = pattern.rows;
    const int64_t i = turned(row), end = a.end[i] - base;
    int64_t p = pattern.positions[i] - base;
    if (lower) return {a.start[i] - base, p};
    while (p < end && a.index[p] - base == i) ++p;
    return {p, end};
  }
  /// The row that an entry needs
  int64_t needed(int64_t p) const { return turned(pattern.rows.index[p] - base); }
  /// The last row that these entries need
  int64_t latest(range entries) const { return needed(lower ? entries.last - 1 : entries.first); }
};

/// Which chain needs which
template <class I>
struct chain_graph {
  int64_t chains = 0, values = 0;
  int64_t time = 0;      // of one thread
  work_buffer<I> first;  // row of each chain, and where the last one ends
  work_buffer<int64_t> times;
  work_buffer<I> needs;       // so many others
  work_buffer<I> user_start;  // the chains that need chain c: users[user_start[c]] to the next start
  work_buffer<I> users;
};

/// Cuts the rows into chains of at most this length, and counts the entries.
template <class I>
int64_t cut_chains(const ordered_triangle<I>& a, int64_t longest, chain_graph<I>& g, I* chain_of) {
  int64_t entries = 0;
  g.chains = 0;
  for (int64_t i = 0, begin = 0; i < a.size; ++i) {
    const range row = a.entries(i);
    if (i == 0 || i - begin == longest || row.empty() || a.latest(row) < begin) {
      begin = i;
      g.first[g.chains] = static_cast<I>(i);
      ++g.chains;
    }
    chain_of[i] = static_cast<I>(g.chains - 1);
    entries += row.size();
  }
  return entries;
}

/// False if the rows hardly form chains, or without memory
template <class I>
bool build_chains(const ordered_triangle<I>& a, chain_graph<I>& g) {
  constexpr int64_t long_chain = 64, short_chain = 8;
  work_buffer<I> chain_of(a.size);
  g.first = work_buffer<I>(a.size + 1);
  if (!chain_of || !g.first) return false;
  int64_t entries = cut_chains(a, long_chain, g, chain_of.data());
  if (g.chains * 2 * short_chain > a.size) entries = cut_chains(a, short_chain, g, chain_of.data());  // they are uneven
  g.first[g.chains] = static_cast<I>(a.size);
  if (2 * g.chains > a.size + 2) return false;

  work_buffer<I> needed(entries), last_user(g.chains);
  g.times = work_buffer<int64_t>(g.chains);
  g.needs = work_buffer<I>(g.chains);
  g.user_start = work_buffer<I>(g.chains + 1);
  if (!needed || !last_user || !g.times || !g.needs || !g.user_start) return false;
  std::fill_n(last_user.data(), g.chains, I(-1));
  std::fill_n(g.user_start.data(), g.chains + 1, I(0));
  const int64_t values = int64_t{a.pattern.rows.block_size} * a.pattern.rows.block_size;
  g.values = values * entries;
  int64_t pairs = 0, length = 0;
  g.time = 0;
  for (int64_t c = 0; c < g.chains; ++c) {
    const int64_t before = pairs;
    int64_t time = 0;
    for (int64_t i = g.first[c]; i < g.first[c + 1]; ++i) {
      const range row = a.entries(i);
      time += row_time + entry_time * values * row.size();
      if (std::exchange(length, row.size()) != row.size()) time += surprise_time;
      for (int64_t p = row.first; p < row.last; ++p) {
        const I other = chain_of[a.needed(p)];
        if (other == c || std::exchange(last_user[other], static_cast<I>(c)) == c) continue;
        needed[pairs++] = other;
        ++g.user_start[other];
      }
    }
    g.needs[c] = static_cast<I>(pairs - before);
    g.times[c] = time;
    g.time += time;
  }

  g.users = work_buffer<I>(pairs);
  if (!g.users) return false;
  std::partial_sum(&g.user_start[0], &g.user_start[g.chains], &g.user_start[0]);  // where the users of each chain end
  g.user_start[g.chains] = static_cast<I>(pairs);
  for (int64_t c = g.chains - 1; c >= 0; --c) {
    for (int64_t k = 0; k < g.needs[c]; ++k) {
      --pairs;
      I& end = g.user_start[needed[pairs]];  // moves down to the start
      --end;
      g.users[end] = static_cast<I>(c);
    }
  }
  return true;
}

/// A plan in the making; `time` is what a solve by it takes
template <class I>
struct draft {
  int64_t steps = 0, time = 0;
  int64_t piece_count = 0;
  work_buffer<I> start, pieces;
};

/// Adds the chains of a run, in their order and joined to pieces of the matrix. Returns the number of pieces.
template <class I>
int64_t add_run(const chain_graph<I>& g, std::span<I> chains, draft<I>& plan) {
  const int64_t before = plan.piece_count;
  std::ranges::sort(chains);
  for (size_t k = 0; k < chains.size(); ++k) {
    const int64_t c = chains[k];
    I* const next = plan.pieces.data() + 2 * plan.piece_count;
    if (k > 0 && chains[k - 1] == c - 1) {
      next[-1] = g.first[c + 1];
      continue;
    }
    next[0] = g.first[c];
    next[1] = g.first[c + 1];
    ++plan.piece_count;
  }
  return plan.piece_count - before;
}

/// Deals the chains that are ready to the runs of one step after another, as if the runs were carried out in turn.
template <class I>
class step_dealer {
 public:
  step_dealer(chain_graph<I>& g, int64_t runs)
      : g_(g), runs_(runs), ready_(g.chains), later_(g.chains), queue_(g.chains), computed_by_(g.chains) {}
  explicit operator bool() const { return ready_ && later_ && queue_ && computed_by_; }

  /// Before the first step, chains are ready that need no others.
  void begin() {
    std::fill_n(computed_by_.data(), g_.chains, -1);
    for (int64_t c = 0; c < g_.chains; ++c)
      if (g_.needs[c] == 0) ready_[ready_count_++] = static_cast<I>(c);
  }
  bool has_ready() const { return ready_count_ > 0; }

  struct run_times {
    int64_t longest = 0, sum = 0;
  };
  /// Adds a step whose runs take about `share` each.
  run_times add_step(int64_t share, draft<I>& plan) {
    const int64_t jump_time = g_.values > values_in_cache ? far_jump : near_jump;
    run_times times;
    first_mark_ = plan.steps * (runs_ + 1);
    later_count_ = 0;
    for (int64_t run = 0; run < runs_; ++run) {
      plan.start[plan.steps * runs_ + run] = static_cast<I>(plan.piece_count);
      const taken_chains taken = take(run, share);
      const int64_t time = taken.time + jump_time * add_run(g_, std::span(queue_.data(), taken.count), plan);
      times.longest = std::max(times.longest, time);
      times.sum += time;
    }
    ++plan.steps;
    std::swap(ready_, later_);
    ready_count_ = later_count_;
    return times;
  }

 private:
  struct taken_chains {
    int64_t count = 0, time = 0;
  };
  /// Queues a run's part of the ready chains, and behind them those that they alone make ready. The run takes the first
  /// ones, until it has its share; the others are for later steps.
  taken_chains take(int64_t run, int64_t share) {
    const range part = split_even(ready_count_, runs_, run);
    std::copy(&ready_[part.first], &ready_[part.last], &queue_[0]);
    int64_t queued = part.size();
    taken_chains taken;
    for (; taken.count < queued && taken.time < share; ++taken.count) {
      const int64_t c = queue_[taken.count];
      taken.time += g_.times[c];
      for (int64_t k = g_.user_start[c]; k < g_.user_start[c + 1]; ++k) {
        const I user = g_.users[k];
        const bool by_this_run_alone = mark(user, run);
        if (--g_.needs[user] > 0) continue;
        if (by_this_run_alone)
          queue_[queued++] = user;
        else
          later_[later_count_++] = user;
      }
    }
    std::copy(&queue_[taken.count], &queue_[queued], &later_[later_count_]);
    later_count_ += queued - taken.count;
    return taken;
  }

  /// Notes that a chain needs a result of this run. False if it also needs one of another run of the same step.
  bool mark(I chain, int64_t run) {
    const int64_t own = first_mark_ + run, several = first_mark_ + runs_;
    int64_t& by = computed_by_[chain];
    by = by < first_mark_ || by == own ? own : several;
    return by == own;
  }

  chain_graph<I>& g_;
  const int64_t runs_;
  work_buffer<I> ready_, later_;  // chains for this step and for those after it
  work_buffer<I> queue_;          // of a run
  int64_t ready_count_ = 0, later_count_ = 0;
  // The mark of the latest run whose results a chain needs. The marks of a step, one for each run and one for several,
  // are larger than those before.
  work_buffer<int64_t> computed_by_;
  int64_t first_mark_ = 0;
};

/// From the order of the solve to that of the rows, for an upper triangle
template <class I>
void turn_pieces(int64_t rows, draft<I>& plan) {
  for (int64_t k = 0; k < plan.piece_count; ++k) {
    I* const piece = plan.pieces.data() + 2 * k;
    const I first = piece[0];
    piece[0] = static_cast<I>(rows - piece[1]);
    piece[1] = static_cast<I>(rows - first);
  }
}

/// False without memory, or as soon as it is clear that the steps wouldn't gain much
template <class I>
bool make_steps(const ordered_triangle<I>& a, chain_graph<I>& g, int64_t runs, draft<I>& plan) {
  const int64_t fixed_time = orvo_core_seam.teams_for_any_work ? 0 : step_time;
  const int64_t most_steps = fixed_time > 0 ? std::min(g.chains, g.time / fixed_time) : g.chains;
  plan.start = work_buffer<I>(most_steps * runs + 1);
  plan.pieces = work_buffer<I>(2 * g.chains);
  step_dealer<I> chains(g, runs);
  if (!plan.start || !plan.pieces || !chains) return false;

  chains.begin();
  int64_t share = step_time;  // of a run, in time
  while (chains.has_ready()) {
    if (plan.steps == most_steps) return false;
    const auto [longest, sum] = chains.add_step(share, plan);
    plan.time += longest + fixed_time;
    if (fixed_time > 0 && 3 * plan.time > 2 * g.time) return false;
    const bool busy = 10 * sum > 9 * runs * longest;
    share = busy ? 2 * share : std::max(share / 2, step_time);
  }
  plan.start[plan.steps * runs] = static_cast<I>(plan.piece_count);
  if (!a.lower) turn_pieces(a.size, plan);
  return true;
}

}  // namespace

template <class I>
void plan_steps(const solve_pattern<I>& pattern, int64_t team, bool has_wide_levels, step_plan<I>*& slot) {
  const ordered_triangle<I> a{pattern};
  chain_graph<I> graph;
  draft<I> plan;
  auto record = new_record<step_plan<I>>();
  if (!record) return;
  const bool has_chains = build_chains(a, graph);
  if (!has_chains && has_wide_levels) return;
  record[0] = {1, 1, nullptr, nullptr, graph.time / microsecond};
  if (has_chains && team > 1 && make_steps(a, graph, team, plan)) {
    record[0].steps = static_cast<I>(plan.steps);
    record[0].runs = static_cast<I>(team);
    record[0].start = plan.start.release();
    record[0].pieces = plan.pieces.release();
  }
  slot = record.release();
}

#define ORVO_INSTANTIATE(w, I) template void plan_steps(const solve_pattern<I>&, int64_t, bool, step_plan<I>*&);
ORVO_SPARSE_FOR_EACH_WIDTH(ORVO_INSTANTIATE)

}  // namespace orvo::handles
