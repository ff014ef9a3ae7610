// How a sweep along the diagonal is cut into pieces of equal work, and the long rows into a segment for each piece that
// they cross. It depends on the matrix alone; threads only help to look at it.
#pragma once

#include <numeric>
#include <optional>
#include <span>

#include "core/serv/work_buffer.hpp"
#include "services/team.hpp"
#include "sparse_blas/csr/csr_row_local_plan.hpp"
#include "sparse_blas/team.hpp"

namespace orvo::spblas {

/// Position s of a sweep stands for row s and for column s. A piece is a range of positions: it computes the short rows
/// among them, and of the long rows the entries in these columns.
class sweep_plan {
 public:
  struct long_row {
    int64_t row;
    range columns;      // that it spans
    range pieces{};     // that it crosses
    int64_t first = 0;  // number of its first segment; the others follow
  };

  /// Empty when there is no memory for the plan
  template <class T, class I>
  static std::optional<sweep_plan> of(const orvo_spblas_csr_arrays<T, I>& a, sweep_scale scale, int64_t threads) {
    sweep_plan plan;
    plan.scale = scale;
    plan.length_ = std::max(a.rows, a.cols);
    plan.cell_ = 128 * ceil_div(plan.length_, 128 * 4096);
    const int64_t cells = plan.cells();
    // For each cell of positions, one place behind; added up, they tell what lies before a cell.
    const work_buffer<int64_t> work(cells + 1), counts(cells + 1);
    if (!work || !counts) return {};
    work[0] = counts[0] = 0;

    plan.weigh_short_rows(a, threads, work.data(), counts.data());
    std::partial_sum(&counts[0], &counts[cells + 1], &counts[0]);
    plan.count_ = counts[cells];
    plan.long_rows_ = work_buffer<long_row>(plan.count_);
    if (!plan.long_rows_) return {};
    const int64_t long_entries = plan.count_ > 0 ? plan.list_long_rows(a, threads, counts.data(), work.data()) : 0;
    std::partial_sum(&work[0], &work[cells + 1], &work[0]);
    plan.cut(work.data(), long_entries, counts.data());  // `counts` is free again, and serves as scratch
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
        if (a.column(entries.first + middle * granule) < positions(k).first)
          low = middle + 1;
        else
          high = middle;
      }
      return entries.first + low * granule;
    };
    return {start(piece), start(piece + 1)};
  }

 private:
  static constexpr int64_t most_pieces = 256;
  static constexpr int64_t row_cost = 8;  // entries: a row of C is written, and one of B comes from memory

  int64_t cells() const { return ceil_div(length_, cell_); }
  range rows_of(int64_t cell, int64_t rows) const { return nth_block(rows, cell_, cell); }

  template <class T, class I, class Use>
  void for_each_long_row(const orvo_spblas_csr_arrays<T, I>& a, range rows, Use&& use) const {
    for (int64_t i = rows.first; i < rows.last; ++i)
      if (a.row(i).size() >= scale.shortest_long_row())  // spares most rows the call
        if (const range span = long_row_span(a, i, scale); !span.empty()) use(i, span);
  }

  /// The work of each cell's short rows, and the number of its long ones
  template <class T, class I>
  void weigh_short_rows(const orvo_spblas_csr_arrays<T, I>& a, int64_t threads, int64_t* work, int64_t* counts) const {
    run_team(threads, [&](int64_t t, int64_t team) {
      const range mine = split_even(cells(), team, t);
      for (int64_t cell = mine.first; cell < mine.last; ++cell) {
        const range rows = rows_of(cell, a.rows);
        int64_t entries = 0, count = 0;
        for (int64_t i = rows.first; i < rows.last; ++i) entries += std::max<int64_t>(a.row(i).size(), 0);
        for_each_long_row(a, rows, [&](int64_t i, range) {
          entries -= a.row(i).size();
          ++count;
        });
        work[cell + 1] = entries + row_cost * rows.size();
        counts[cell + 1] = count;
      }
    });
  }

  /// Fills the list, in which before[cell] rows precede a cell's, and returns the number of their entries. The work of
  /// a long row is added to the cells where these lie: a few of them stand for the others.
  template <class T, class I>
  int64_t list_long_rows(const orvo_spblas_csr_arrays<T, I>& a, int64_t threads, const int64_t* before, int64_t* work) {
    std::atomic<int64_t> total{0};
    run_team(threads, [&](int64_t t, int64_t team) {
      const range mine = split_even(cells(), team, t);
      int64_t entries = 0;
      for (int64_t cell = mine.first, next = before[cell]; cell < mine.last; ++cell) {
        if (next == before[cell + 1]) continue;
        for_each_long_row(a, rows_of(cell, a.rows), [&](int64_t i, range span) {
          long_rows_[next++] = {i, span};
          entries += a.row(i).size();
          in_blocks(a.row(i), 4096, [&](range some) {
            const int64_t there = a.column(some.first + some.size() / 2) / cell_;
            std::atomic_ref(work[there + 1]).fetch_add(some.size(), std::memory_order_relaxed);
          });
        });
      }
      total += entries;
    });
    return total;
  }

  /// Makes pieces and segments from the work before each cell. `piece_of` is room for a number a cell.
  void cut(const int64_t* before, int64_t long_entries, int64_t* piece_of) {
    const int64_t work = before[cells()];
    long_share = static_cast<double>(long_entries) / work;
    // Few enough for the sums of the segments, 128 bytes each, to take less memory than their entries.
    const int64_t most = count_ > 0 ? std::min(most_pieces, long_entries / count_ / 16) : most_pieces;
    // Each cut costs a search in the long rows: large pieces, once there are enough of them for a team.
    const int64_t deserved = std::max(work >> 18, std::min<int64_t>(work >> 14, 64));
    pieces = std::clamp<int64_t>(deserved, 1, most);
    for (int64_t k = 1; k <= pieces; ++k) {
      starts_[k] = boundary(k, pieces, cells(), [&](int64_t cell) { return before[cell]; });
      std::fill(piece_of + starts_[k - 1], piece_of + starts_[k], k - 1);
    }
    for (long_row& row : std::span(long_rows_.data(), count_)) {
      row.pieces = {piece_of[row.columns.first / cell_], piece_of[(row.columns.last - 1) / cell_] + 1};
      row.first = std::exchange(segments, segments + row.pieces.size());
    }
  }

  int64_t length_, cell_, count_;
  int64_t starts_[most_pieces + 1] = {};  // cells
  work_buffer<long_row> long_rows_;
};

}  // namespace orvo::spblas
