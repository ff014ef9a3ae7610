#include "sparse_handle/solve/levels.hpp"

#include "sparse_blas/counting_sort.hpp"
#include "sparse_handle/team.hpp"

namespace orvo::handles {
namespace {

/// pending[i] = the entries of row i in the strict triangle
template <class I>
void count_pending(const triangle_pattern<I>& pattern, I* pending) {
  const format_block<I>& a = pattern.rows;
  share_rows(library_team(), a.rows, [&](range rows) {
    for (int64_t i = rows.first; i < rows.last; ++i) {
      I p = pattern.positions[i];
      if (pattern.side == spblas::triangle::l) {
        pending[i] = p - a.start[i];
        continue;
      }
      while (p < a.end[i] && a.index[p - a.base] == i + a.base) ++p;
      pending[i] = a.end[i] - p;
    }
  });
}

/// Each row of a level tells those that need it; the ones that wait no longer make the next level. Returns the number
/// of levels, or 0 if rows are left over: then the two patterns don't belong together.
template <class I>
int64_t assign_levels(const triangle_pattern<I>& pattern, I* pending, I* queue, I* level) {
  const int64_t n = pattern.rows.rows, base = pattern.rows.base;
  const bool lower = pattern.side == spblas::triangle::l;
  int64_t placed = 0, levels = 0;
  for (int64_t i = 0; i < n; ++i)
    if (pending[i] == 0) queue[placed++] = static_cast<I>(i);

  for (range last{0, placed}; !last.empty(); last = {last.last, placed}, ++levels)
    for (int64_t place = last.first; place < last.last; ++place) {
      const int64_t j = queue[place], end = pattern.transposed_start[j + 1] - base;
      level[j] = static_cast<I>(levels);
      for (int64_t p = pattern.transposed_start[j] - base; p < end; ++p) {
        const int64_t i = pattern.transposed_index[p] - base;
        if ((lower ? i > j : i < j) && --pending[i] == 0) queue[placed++] = static_cast<I>(i);
      }
    }
  return placed == n ? levels : 0;
}

/// From the first to the last level that has more than a thirtieth of the average number of rows
template <class I>
range wide_levels(const I* level_start, int64_t levels) {
  const double threshold = static_cast<double>(level_start[levels]) / static_cast<double>(levels) / 30.0;
  range wide{0, 0};
  for (int64_t l = 0; l < levels; ++l)
    if (static_cast<double>(level_start[l + 1] - level_start[l]) > threshold) wide = hull(wide, {l, l + 1});
  return wide;
}

}  // namespace

template <class I>
int analyse_levels(const triangle_pattern<I>& pattern, level_analysis<I>*& slot) {
  const int64_t n = pattern.rows.rows;
  if (n < 1) return ORVO_SPARSE_INVALID_VALUE;
  auto record = new_record<level_analysis<I>>();
  work_buffer<I> level_rows(n), pending(n), level(n);
  if (!record || !level_rows || !pending || !level) return ORVO_SPARSE_ALLOCATION_FAILED;

  count_pending(pattern, pending.data());
  const int64_t levels = assign_levels(pattern, pending.data(), level_rows.data(), level.data());
  if (levels == 0) return ORVO_SPARSE_INVALID_VALUE;
  work_buffer<I> level_start(levels + 1);
  if (!level_start) return ORVO_SPARSE_ALLOCATION_FAILED;

  // Ascending rows within a level let a thread walk through the matrix in one direction.
  const int status = spblas::counting_sort<I>(
      1, n, levels, 0, level_start.data(),
      [&](int64_t, int64_t, auto&& visit) {
        for (int64_t i = 0; i < n; ++i) visit(level[i], i, i);
      },
      [&](int64_t to, int64_t i, int64_t) { level_rows[to] = static_cast<I>(i); });
  if (status != ORVO_SPARSE_OK) return status;

  const range wide = wide_levels(level_start.data(), levels);
  record[0] = {static_cast<I>(levels), level_start.release(), level_rows.release(), static_cast<I>(wide.first),
               static_cast<I>(wide.last)};
  slot = record.release();
  return ORVO_SPARSE_OK;
}

#define ORVO_INSTANTIATE(w, I) template int analyse_levels(const triangle_pattern<I>&, level_analysis<I>*&);
ORVO_SPARSE_FOR_EACH_WIDTH(ORVO_INSTANTIATE)

}  // namespace orvo::handles
