// How a sweep along the diagonal is cut into pieces of equal work, and the long rows into a segment for each piece that
// they cross. It depends on the matrix alone; threads only help to look at it.
#pragma once

#include <numeric>
#include <optional>
#include <span>

#include "core/serv/work_buffer.hpp"
#include "services/team.hpp"
#include "sparse_blas/csr_row_local_plan.hpp"
#include "sparse_blas/team.hpp"

namespace orvo::spblas {

/// Position s of a sweep stands for row s and for column s. A piece is a range of positions: it computes the short rows
/// among them, and of the long rows the entries in these columns.
class sweep_plan {
 public:
  struct long_row {
    int64_t row;
    range pieces;   // that it crosses
    int64_t first;  // number of its first segment; the others follow
  };

  /// Nothing without memory
  template <class T, class I>
  static std::optional<sweep_plan> of(const orvo_spblas_csr_arrays<T, I>& a, sweep_scale scale, int64_t threads) {
    sweep_plan plan;
    plan.scale = scale;
    plan.length_ = std::max(a.rows, a.cols);
    plan.cell_ = 128 * ceil_div(plan.length_, 128 * 4096);
    const int64_t cells = ceil_div(plan.length_, plan.cell_);
    // For each cell of positions, one place behind; added up, they tell what lies before a cell.
    const work_buffer<int64_t> work(cells + 1), counts(cells + 1);
    if (!work || !counts) return {};
    const auto rows_of = [&](int64_t cell) {
      return overlap({cell * plan.cell_, (cell + 1) * plan.cell_}, {0, a.rows});
    };

    work[0] = counts[0] = 0;
    run_team(threads, [&](int64_t t, int64_t team) {
      const range mine = split_even(cells, team, t);
      for (int64_t cell = mine.first; cell < mine.last; ++cell) {
        const range rows = rows_of(cell);
        int64_t entries = 0, count = 0;
        for (int64_t i = rows.first; i < rows.last; ++i) entries += std::max<int64_t>(a.row(i).size(), 0);
        for_each_long_row(a, scale, rows, [&](int64_t i, range) { entries -= a.row(i).size(), ++count; });
        work[cell + 1] = entries + row_cost * std::max<int64_t>(rows.size(), 0), counts[cell + 1] = count;
      }
    });
    std::partial_sum(&counts[0], &counts[cells + 1], &counts[0]);
    plan.count_ = counts[cells];
    plan.long_rows_ = work_buffer<long_row>(plan.count_);
    if (!plan.long_rows_) return {};

    // The work of a long row lies where its entries do: a few of them stand for the others.
    std::atomic<int64_t> long_entries{0};
    if (plan.count_ > 0)
      run_team(threads, [&](int64_t t, int64_t team) {
        const range mine = split_even(cells, team, t);
        int64_t entries = 0;
        for (int64_t cell = mine.first, next = counts[cell]; cell < mine.last; ++cell) {
          if (next == counts[cell + 1]) continue;
          for_each_long_row(a, scale, rows_of(cell), [&](int64_t i, range span) {
            plan.long_rows_[next++] = {i, span, 0};
            entries += a.row(i).size();
            in_blocks(a.row(i), 4096, [&](range some) {
              const int64_t there = a.column(some.first + some.size() / 2) / plan.cell_;
              std::atomic_ref(work[there + 1]).fetch_add(some.size(), std::memory_order_relaxed);
            });
          });
        }
        long_entries += entries;
      });
    std::partial_sum(&work[0], &work[cells + 1], &work[0]);
    plan.long_share = static_cast<double>(long_entries) / work[cells];

    // Few enough for the sums of the segments, 128 bytes each, to take less memory than their entries.
    const int64_t most = plan.count_ > 0 ? std::min(most_pieces, long_entries / plan.count_ / 16) : most_pieces;
    // Each cut costs a search in the long rows: large pieces, once there are enough of them for a team.
    const int64_t deserved = std::max(work[cells] >> 18, std::min<int64_t>(work[cells] >> 14, 64));
    plan.pieces = std::clamp<int64_t>(deserved, 1, most);
    int64_t* const piece_of = counts.data();
    for (int64_t k = 1; k <= plan.pieces; ++k) {
      plan.starts_[k] = boundary(k, plan.pieces, cells, [&](int64_t cell) { return work[cell]; });
      std::fill(piece_of + plan.starts_[k - 1], piece_of + plan.starts_[k], k - 1);
    }
    for (long_row& row : std::span(plan.long_rows_.data(), plan.count_)) {
      row.pieces = {piece_of[row.pieces.first / plan.cell_], piece_of[(row.pieces.last - 1) / plan.cell_] + 1};
      row.first = std::exchange(plan.segments, plan.segments + row.pieces.size());
    }
    return plan;
  }

  sweep_scale scale;
  int64_t pieces = 1, segments = 0;
  double long_share = 0;  // of the work

  range positions(int64_t piece) const {
    return {starts_[piece] * cell_, std::min(starts_[piece + 1] * cell_, length_)};
  }
  /// In the order of their rows
  std::span<const long_row> long_rows() const { return {long_rows_.data(), static_cast<size_t>(count_)}; }

  /// The entries of a long row that belong to a piece which it crosses. A search by halves never ends further left for
  /// a larger column, so the segments cover the row once even if it is not in order.
  template <class T, class I>
  range segment(const orvo_spblas_csr_arrays<T, I>& a, const long_row& row, int64_t piece) const {
    constexpr int64_t granule = 32;  // to be more exact would only cost cache misses
    const range entries = a.row(row.row);
    const auto start = [&](int64_t k) {
      if (k == row.pieces.first) return entries.first;
      if (k == row.pieces.last) return entries.last;
      int64_t low = 0, high = entries.size() / granule;
      while (low < high) {
        const int64_t middle = (low + high) / 2;
        a.column(entries.first + middle * granule) < positions(k).first ? low = middle + 1 : high = middle;
      }
      return entries.first + low * granule;
    };
    return {start(piece), start(piece + 1)};
  }

 private:
  static constexpr int64_t most_pieces = 256;
  static constexpr int64_t row_cost = 8;  // entries: a row of C is written, and one of B comes from memory

  template <class T, class I, class Use>
  static void for_each_long_row(const orvo_spblas_csr_arrays<T, I>& a, sweep_scale scale, range rows, Use&& use) {
    for (int64_t i = rows.first; i < rows.last; ++i)
      if (a.row(i).size() >= scale.shortest_long_row())
        if (const range span = long_row_span(a, i, scale); !span.empty()) use(i, span);
  }

  int64_t length_, cell_, count_;
  int64_t starts_[most_pieces + 1] = {};  // cells
  work_buffer<long_row> long_rows_;
};

}  // namespace orvo::spblas
