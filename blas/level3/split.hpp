// How the rows and columns of a matrix-matrix operation are divided among the threads of a region: first the ranges,
// then the functions that narrow a thread's descriptors to them.
#pragma once

#include <algorithm>

#include "core/blas/records.hpp"
#include "services/split.hpp"

// --- ranges

/// The share of `member` among `team`, by the division rule of the plan.
///   10 over 4, even: 3 3 3 1    10 over 4, remainder first: 3 3 2 2    100 over 4 in granules of 8: 28 24 24 24
/// An empty share begins at 0.
constexpr orvo::range gemm_partition_1d(int64_t total, int64_t team, int64_t member, int32_t rule, int64_t granule) {
  int64_t share = total / team, first, last;
  if (rule == divide_remainder_first) return orvo::split_remainder_first(total, team, member);
  if (rule == divide_even) {
    if (share + 1 < total - share * (team - 1)) ++share;
    first = member * share;
    last = member < team - 1 ? first + share : total;
  } else {
    // Shares are whole granules. Thread 0 takes what is left when that is at most one granule; otherwise the first
    // threads take one granule more each, the last of them also the tail.
    share = share / granule * granule;
    const int64_t left = total - team * share, more = left / granule;
    if (left <= granule) {
      first = member == 0 ? 0 : member * share + left;
      last = (member + 1) * share + left;
    } else {
      first = member < more ? member * (share + granule) : member * share + left;
      last = member < more - 1 ? first + share + granule : (member + 1) * share + left;
    }
  }
  if (first >= total) return {0, 0};
  return {first, std::min(last, total)};
}

/// One dimension of C as the blocks of a grid: the first `longer` blocks have share + 1 units, the others share units,
/// and the last one ends at `total`.
struct gemm_grid_line {
  int64_t total, parts, unit, share, longer;

  constexpr orvo::range block(int64_t i) const {
    const auto bound = [this](int64_t b) { return std::min(total, unit * (b * share + std::min(b, longer))); };
    return {bound(i), i == parts - 1 ? total : bound(i + 1)};
  }
  constexpr int64_t largest() const { return std::max(block(0).size(), block(parts - 1).size()); }
};

/// Cuts `total` into at most `parts` blocks. `dynamic`: threads may stay idle, so that all others get equal blocks.
///   11 over 3: 4 4 3, dynamic 5 5 1    1002 over 4: 251 251 250 250, dynamic 252 252 252 246
///   100 over 4 in granules of 8: 32 24 24 20
constexpr gemm_grid_line gemm_cut_grid_line(int64_t total, int64_t parts, int32_t rule, int64_t granule, bool dynamic,
                                            bool rows) {
  if (rule == divide_granules) {
    int64_t units = orvo::ceil_div(total, granule);
    if (!dynamic && units < parts) {
      granule = 1;
      units = total;
    }
    parts = std::max<int64_t>(1, std::min(parts, units));
    return {total, parts, granule, units / parts, units % parts};
  }
  const int64_t share = total / parts, last = total - share * (parts - 1);
  if (last <= share + 1) return {total, parts, 1, share, 0};
  if (!dynamic) return {total, parts, 1, share, total % parts};
  const int64_t block = rows && parts < last ? share + 2 : share + 1;
  return {total, orvo::ceil_div(total, block), 1, block, 0};
}

// --- descriptors

template <class T>
void gemm_narrow_rows(orvo_blas_matrix_desc<T>& x, orvo::range r) {
  x = x.view(r.first, 0, r.size(), x.cols);
}
template <class T>
void gemm_narrow_columns(orvo_blas_matrix_desc<T>& x, orvo::range r) {
  x = x.view(0, r.first, x.rows, r.size());
}

/// Narrows one operand to the thread's share of its rows (split_rows) or columns (split_columns), and returns the
/// share.
template <class T>
orvo::range gemm_partition_1d(orvo_blas_matrix_desc<T>& x, const orvo_blas_thread_info& info,
                              const orvo_blas_kernel_map& map) {
  const bool rows = info.split_kind == split_rows;
  const orvo::range share = gemm_partition_1d(rows ? x.rows : x.cols, info.num_threads, info.thread_id,
                                              info.division_rule, rows ? map.unit_m : map.unit_n);
  if (rows)
    gemm_narrow_rows(x, share);
  else
    gemm_narrow_columns(x, share);
  return share;
}

/// Narrows A, B and C to the thread's block of a grid_rows x grid_cols grid, and numbers the threads anew within their
/// groups: those with the same rows of C are the first group, those with the same columns the second.
/// info.block_m becomes the height of the largest block, which all threads need to run the same number of steps. A
/// thread outside the grid gets empty operands and a number that is not below num_threads.
template <class T>
void gemm_partition_grid(orvo_blas_matrix_desc<T>& a, orvo_blas_matrix_desc<T>& b, orvo_blas_matrix_desc<T>& c,
                         orvo_blas_thread_info& info, const orvo_blas_kernel_map& map, bool dynamic) {
  const gemm_grid_line rows = gemm_cut_grid_line(c.rows, info.grid_rows, info.division_rule, map.unit_m, dynamic, true);
  const gemm_grid_line columns =
      gemm_cut_grid_line(c.cols, info.grid_cols, info.division_rule, map.unit_n, dynamic, false);
  const int32_t height = static_cast<int32_t>(rows.parts), width = static_cast<int32_t>(columns.parts);
  const int32_t t = info.thread_id;
  const bool inside = t < height * width, by_rows = info.split_kind == split_grid_by_rows;
  const int32_t i = by_rows ? t / width : t % height, j = by_rows ? t % width : t / height;
  const orvo::range r = inside ? rows.block(i) : orvo::range{0, 0}, s = inside ? columns.block(j) : orvo::range{0, 0};
  a = a.view(r.first, 0, r.size(), inside ? a.cols : 0);
  b = b.view(0, s.first, inside ? b.rows : 0, s.size());
  c = c.view(r.first, s.first, r.size(), s.size());
  info.block_m = rows.largest();

  info.num_threads = height * width;
  info.num_groups = 0;
  info.group_id = info.group_id2 = -1;
  if (info.compute_mode != mode_shared_a && info.compute_mode != mode_shared_ab) return;
  info.num_groups = height;
  info.group_id = i;
  info.thread_id = inside ? j : width;
  info.num_threads = info.group_threads = width;
  info.thread_id2 = info.num_threads2 = info.group_threads2 = -1;
  if (info.compute_mode != mode_shared_ab) return;
  info.num_groups = height + width;
  info.group_id2 = height + j;
  info.thread_id2 = inside ? i : height;
  info.num_threads2 = info.group_threads2 = height;
}
