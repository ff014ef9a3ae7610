// The product of a general matrix with a B that no cache holds, in one sweep along B.
//
// Row after row, each long row would fetch its stretch of B from memory for itself. Here threads move along the
// diagonal in steps. A step computes the short rows there, and takes from all long rows the entries in these columns,
// while that part of B is in the cache; so the long rows are shared among threads too. Their sums are added at the end.
#include "core/spblas/dense_block.hpp"
#include "services/shared_pieces.hpp"
#include "sparse_blas/csr/csr_sweep_plan.hpp"

namespace orvo::spblas {
namespace {

/// A copy, row by row, of those rows of B that a step can reach. When its memory is full, the rows still needed move
/// back to the start.
template <class T>
class window_of_b {
 public:
  static int64_t capacity(sweep_scale scale) { return 5 * scale.step; }  // rows

  /// `memory` may be null; every read then goes to B itself.
  window_of_b(T* memory, dense<const T> b, int64_t length, int64_t n, sweep_scale scale)
      : memory_(memory), b_(b), length_(length), n_(n), scale_(scale) {}

  void move_to(range positions) {
    if (!memory_) return;
    const range wanted = overlap(scale_.within_reach(positions), {0, length_});
    if (wanted.empty() || !held_.holds(wanted.first)) {
      held_ = {wanted.first, wanted.first};
      start_ = wanted.first;
    } else if (wanted.last > start_ + capacity(scale_)) {
      std::copy(at(wanted.first), at(held_.last), memory_);
      start_ = wanted.first;
    }
    in_blocks({held_.last, wanted.last}, 128,
              [&](range rows) { orvo_spblas_turn_rows(b_.from_row(rows.first), rows.size(), n_, at(rows.first)); });
    held_ = wanted;
  }
  /// B for entries whose columns lie in columns(): from here if they can be had, else where it lies
  template <class Columns>
  dense<const T> source(Columns&& columns) const {
    return memory_ && held_.holds(columns()) ? dense<const T>{at(0), n_, 1} : b_;
  }

 private:
  T* at(int64_t row) const { return memory_ + (row - start_) * n_; }

  T* memory_;
  dense<const T> b_;
  int64_t length_, n_, start_ = 0;
  sweep_scale scale_;
  range held_{0, 0};
};

/// The entries of a long row that a piece has yet to multiply, and the number of the segment's sum
struct segment {
  range entries;
  int64_t number;
};

/// sum += some entries of a row times B
template <class T, class I>
void add_entries(const row_local_product<T, I>& product, range entries, const window_of_b<T>& window, T* sum) {
  orvo_spblas_csr_arrays<T, I> row = product.a;
  const I ends[] = {static_cast<I>(entries.first + row.base), static_cast<I>(entries.last + row.base)};
  row.rows = 1;
  row.pntrb = ends;
  row.pntre = ends + 1;
  const dense<const T> b = window.source([&] { return index_window(row.indx, entries, row.base); });
  orvo_spblas_csr_mmout_par(product.code, row, {0, 1}, T(1), b, T(1), {sum, 1, 1}, product.n);
}

/// One piece. `open` has room for a segment of each long row; `sums` are those of all segments, n neighbours each.
template <class T, class I>
void sweep_piece(const row_local_product<T, I>& product, const sweep_plan& plan, int64_t piece, window_of_b<T>& window,
                 segment* open, T* sums) {
  const auto& a = product.a;
  const range positions = plan.positions(piece);
  const auto long_rows = plan.long_rows();
  segment* end = open;
  for (const auto& row : long_rows)
    if (row.pieces.holds(piece)) {
      *end = {plan.segment(a, row, piece), row.first + piece - row.pieces.first};
      std::fill_n(sums + end->number * product.n, product.n, T(0));
      if (!end->entries.empty()) ++end;
    }
  auto next_long = std::partition_point(long_rows.begin(), long_rows.end(),
                                        [&](const auto& row) { return row.row < positions.first; });

  in_blocks(positions, plan.scale.step, [&](range here) {
    window.move_to(here);
    for (range rows = overlap(here, {0, a.rows}); !rows.empty();) {
      const bool cut = next_long != long_rows.end() && next_long->row < rows.last;
      const range short_rows{rows.first, cut ? next_long->row : rows.last};
      if (cut) {
        ++next_long;
        prefetch_jump(a, a.end(short_rows.last));
      }
      in_blocks(short_rows, product.block_height,
                [&](range some) { product.from(window.source([&] { return column_window(a, some); })).compute(some); });
      rows.first = short_rows.last + 1;
    }
    for (segment* s = open; s < end; ++s) {
      constexpr int64_t granule = 32;
      range now{s->entries.first, here.last == positions.last ? s->entries.last : s->entries.first};
      while (now.last < s->entries.last && a.column(std::min(now.last + granule, s->entries.last) - 1) < here.last)
        now.last = std::min(now.last + granule, s->entries.last);
      if (!now.empty()) add_entries(product, now, window, sums + s->number * product.n);
      s->entries.first = now.last;
    }
  });
}

/// C(i, :) = alpha (the sums of its segments, from left to right) + beta C(i, :)
template <class T, class I>
void finish_long_row(const row_local_product<T, I>& product, const sweep_plan::long_row& row, T* sums) {
  const int64_t n = product.n;
  const dense<T> sum{sums + row.first * n, n, 1};
  for (int64_t k = 1; k < row.pieces.size(); ++k) add<T>(sum.from_row(k), sum, {0, 1}, n);
  for_each_element(product.c.from_row(row.row), {0, 1}, n,
                   [&](T& out, int64_t, int64_t j) { out = product.alpha * sum(0, j) + scaled(product.beta, out); });
}

}  // namespace

template <class T, class I>
bool multiply_in_sweep(const row_local_product<T, I>& product, bool window) {
  int64_t threads =
      product_team(call_budget::now(product.microseconds()), product.work(), std::max(product.a.rows, product.a.cols));
  const auto scale = sweep_scale::of<T>(product.n);
  const std::optional<sweep_plan> plan = sweep_plan::of(product.a, scale, threads);
  if (!plan || (!window && plan->long_share < 1.0 / 16)) return false;
  threads = std::min(threads, plan->pieces);
  const int64_t width = std::min(product.n, group_width<T>), long_rows = std::ssize(plan->long_rows());
  const int64_t window_size = window ? window_of_b<T>::capacity(scale) * width : 0;
  const work_buffer<T> sums(plan->segments * width), windows(threads * window_size);
  const work_buffer<segment> open(threads * long_rows);
  if (!sums || !windows || !open) return false;

  in_blocks({0, product.n}, width, [&](range columns) {
    row_local_product<T, I> part = product.columns(columns);
    if (part.c.column_step == 1 && part.n < product.n) part.stream = false;  // parts of rows leave lines unfinished
    shared_pieces shared;
    run_team(threads, [&](int64_t t, int64_t team) {
      window_of_b<T> mine(window ? &windows[t * window_size] : nullptr, part.b, part.a.cols, part.n, scale);
      shared.work_off(plan->pieces, t, team, [&](int64_t piece) {
        sweep_piece(part, *plan, piece, mine, open.data() + t * long_rows, sums.data());
      });
      if (part.stream) orvo_spblas_end_streams();
      team_barrier(team);
      const range some = split_even(long_rows, team, t);
      for (int64_t k = some.first; k < some.last; ++k) finish_long_row(part, plan->long_rows()[k], sums.data());
    });
  });
  return true;
}

#define ORVO_INSTANTIATE(T, I) template bool multiply_in_sweep(const row_local_product<T, I>&, bool);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)

}  // namespace orvo::spblas
