/*
 * Merges k x k blocks into one in two passes, and cuts blocks up in a single pass. The counts of
 * count_merged_rows must become row starts before fill_merged_rows can run. Both find repeated
 * block columns through `marks`, but one stores group stamps there and the other positions, so
 * marks must be zeroed in between.
 */
#include "core/sparse_handle/reblock.hpp"

#include "core/sparse_handle/blocks.hpp"
#include "core/sparse_handle/sort.hpp"

namespace orvo::handles {
namespace {

/// Calls visit(row within the group, entry) for the entries of group g.
template <class T, class I, class Visit>
void for_each_in_group(const block_rows<T, I>& a, int64_t k, int64_t g, Visit&& visit) {
  // The last group may be short: 10 rows with k = 4 leave it rows 8 and 9.
  for (int64_t i = g * k; i < std::min(g * k + k, a.rows); ++i)
    for (int64_t p = a.begin(i); p < a.end(i); ++p) visit(i - g * k, p);
}

}  // namespace

template <class T, class I>
void count_merged_rows(const block_rows<T, I>& a, int64_t k, range groups, I* marks, I* counts) {
  for (int64_t g = groups.first; g < groups.last; ++g) {
    // Never 0 and new for each group, so marks needn't be cleared between groups. With k = 2,
    // columns 0, 1 and 5 give block columns 0, 0 and 2, which count as 2.
    const I stamp = static_cast<I>(g + 1);
    I count = 0;
    for_each_in_group(a, k, g, [&](int64_t, int64_t p) {
      if (std::exchange(marks[a.column(p) / k], stamp) != stamp) ++count;
    });
    counts[g] = count;
  }
}

template <class T, class I>
void fill_merged_rows(const block_rows<T, I>& a, int64_t k, range groups, I* marks, const merged_blocks<T, I>& c) {
  const int64_t order = k * a.lb;
  for (int64_t g = groups.first; g < groups.last; ++g) {
    // A mark is the position behind the block of its column; one up to `first` is from an earlier row.
    const int64_t first = int64_t{c.start[g]} - c.base;
    int64_t next = first;
    for_each_in_group(a, k, g, [&](int64_t, int64_t p) {
      const int64_t column = a.column(p) / k;
      // With first = 10 a new block gets mark 11, and a repeat finds 11 > 10. For a next group
      // that starts at 11, that mark is old.
      if (marks[column] > first) return;
      c.index[next++] = static_cast<I>(column + c.base);
      marks[column] = static_cast<I>(next);
    });
    std::sort(c.index + first, c.index + next);
    if (!c.values) continue;

    for (int64_t to = first; to < next; ++to) {
      // Sorting may have moved the columns, so their marks are set anew before values are placed
      // by them.
      marks[c.index[to] - c.base] = static_cast<I>(to + 1);
      std::fill_n(c.values + to * c.stride, order * order, T(0));
    }
    with_block_size(a.lb, [&](auto b) {
      for_each_in_group(a, k, g, [&](int64_t row, int64_t p) {
        const int64_t column = a.column(p), to = marks[column / k] - 1;
        const dense<T> merged = block_at(c.values + to * c.stride, order, c.blocks_by_rows);
        // With k = 2 and b = 3, column 5 lies in block column 2, from its column 5 % 2 * 3 = 3 on.
        copy_block(b, block_at(a, p, b), merged.from_row(row * b).from_column(column % k * b));
      });
    });
  }
}

template <class T, class I>
void split_rows(const block_rows<T, I>& a, range rows, const new_rows<T, I>& c) {
  const int64_t k = a.lb / c.block_size;
  with_block_size(c.block_size, [&](auto b) {
    for (int64_t i = rows.first; i < rows.last; ++i) {
      // Each earlier block makes k * k new ones, so separate ranges of rows write to separate
      // places.
      int64_t next = k * k * (a.begin(i) - a.begin(0));
      for (int64_t s = 0; s < k; ++s) {
        const int64_t first = next;
        for (int64_t p = a.begin(i); p < a.end(i); ++p)
          for (int64_t t = 0; t < k; ++t, ++next) {
            c.index[next] = static_cast<I>(k * a.column(p) + t + c.base);
            copy_block(b, block_at(a, p, a.lb).from_row(s * b).from_column(t * b), block_at(c, next, b));
          }
        sort_row(c.index.data() + first, c.values.data() + first * b * b, next - first, b);
        // The lowest place written is 1, so start[0] is left to the caller.
        c.start[i * k + s + 1] = static_cast<I>(next + c.base);
      }
    }
  });
}

#define ORVO_INSTANTIATE(T, I)                                                                             \
  template void count_merged_rows(const block_rows<T, I>&, int64_t, range, I*, I*);                        \
  template void fill_merged_rows(const block_rows<T, I>&, int64_t, range, I*, const merged_blocks<T, I>&); \
  template void split_rows(const block_rows<T, I>&, range, const new_rows<T, I>&);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)

}  // namespace orvo::handles
