/*
 * Sorts the entries of a row by column, moving each value or block along with its index, and finds
 * or adds up repeated columns. Rows already in order are left at once; long rows of single
 * elements try a byte-wise sort that needs memory, and everything else, or a failed allocation,
 * goes to an in-place merge sort with simple methods for short pieces. Every path is stable, so
 * repeats are later added in their original order.
 */
#include "core/sparse_handle/sort.hpp"

#include <numeric>

#include "core/serv/work_buffer.hpp"
#include "core/sparse_handle/blocks.hpp"

namespace orvo::handles {
namespace {

/// Long rows of single elements: by one byte of their columns after the other, from the lowest, to and fro between the
/// row and a copy. False, and nothing done, without memory.
template <class T, class I>
bool sort_by_bytes(I* columns, T* values, int64_t n) {
  const work_buffer<I> other_columns(n);
  const work_buffer<T> other_values(n);
  if (!other_columns || !other_values) return false;
  const auto [least, largest] = std::minmax_element(columns, columns + n);
  const I low = *least, width = *largest - low;
  I *from = columns, *to = other_columns.data();
  T *from_values = values, *to_values = other_values.data();
  // Only the bytes that the spread of the columns fills need a pass: columns from 70000 to 70200
  // have width 200 and take one. The first condition prevents a shift by the full width of I.
  for (int shift = 0; shift < 8 * int{sizeof(I)} && width >> shift != 0; shift += 8) {
    const auto byte = [&](int64_t p) { return (from[p] - low) >> shift & 255; };
    int64_t next[256] = {};
    for (int64_t p = 0; p < n; ++p) ++next[byte(p)];
    // Counts become the first place of each byte value: 2, 0, 3 turns into 0, 2, 2.
    std::exclusive_scan(next, next + 256, next, int64_t{0});
    // Going upwards keeps entries with equal bytes in order, on which the result of the earlier
    // passes depends.
    for (int64_t p = 0; p < n; ++p) {
      const int64_t place = next[byte(p)]++;
      to[place] = from[p];
      to_values[place] = from_values[p];
    }
    std::swap(from, to);
    std::swap(from_values, to_values);
  }
  // After an odd number of passes the sorted row lies in the copy.
  if (from != columns) {
    std::copy_n(from, n, columns);
    std::copy_n(from_values, n, values);
  }
  return true;
}

/// Merge sort in place: n log^2 n moves at most
template <class T, class I, class Size>
struct row_sorter {
  // Also the size of the arrays in place_by_rank, which therefore can't take a longer piece.
  static constexpr int64_t short_row = 48;

  I* columns;
  T* values;
  Size b;

  void sort(range r) const {
    if (r.size() <= short_row) {
      if (b == 1)
        place_by_rank(columns + r.first, values + r.first, static_cast<I>(r.size()));
      else
        insert_each(r);
      return;
    }
    const int64_t middle = r.first + r.size() / 2;
    sort({r.first, middle});
    sort({middle, r.last});
    merge(r.first, middle, r.last);
  }

  T* block(int64_t p) const { return values + p * b * b; }

  /// Single elements. Counting those that go before each one has no branch to mispredict, and runs in vectors.
  static void place_by_rank(I* columns, T* values, I n) {
    I old_columns[short_row];
    T old_values[short_row];
    std::copy_n(columns, n, old_columns);
    std::copy_n(values, n, old_values);
    for (I p = 0; p < n; ++p) {
      const I column = old_columns[p];
      I rank = 0;
      // Equal columns count only if they stand earlier, so each entry gets a rank of its own: 5,
      // 2, 5 gets ranks 1, 0, 2. An entry never counts itself.
      for (I q = 0; q < n; ++q) rank += old_columns[q] <= (q < p ? column : column - 1) ? 1 : 0;
      columns[rank] = column;
      values[rank] = old_values[p];
    }
  }

  void insert_each(range r) const {
    for (int64_t p = r.first + 1; p < r.last; ++p)
      for (int64_t q = p; q > r.first && columns[q - 1] > columns[q]; --q) {
        std::swap(columns[q - 1], columns[q]);
        std::swap_ranges(block(q - 1), block(q), block(q));
      }
  }

  /// The longer run is cut in half and the other where that half belongs; the inner pieces change places:
  ///   left1 left2 | right1 right2   ->   left1 right1 | left2 right2
  void merge(int64_t first, int64_t middle, int64_t last) const {
    if (first == middle || middle == last || columns[middle - 1] <= columns[middle]) return;
    int64_t left_cut = first + (middle - first) / 2, right_cut = middle + (last - middle) / 2;
    // Equal columns must stay left before right, hence lower_bound in the right run but
    // upper_bound in the left. For 2 5 7 9 | 1 5 8 the cuts fall before 7 and before 8; the
    // rotation gives 2 5 1 5 | 7 9 8, and each side is merged in turn.
    if (middle - first >= last - middle)
      right_cut = std::lower_bound(columns + middle, columns + last, columns[left_cut]) - columns;
    else
      left_cut = std::upper_bound(columns + first, columns + middle, columns[right_cut]) - columns;
    std::rotate(columns + left_cut, columns + middle, columns + right_cut);
    std::rotate(block(left_cut), block(middle), block(right_cut));
    const int64_t new_middle = left_cut + (right_cut - middle);
    merge(first, left_cut, new_middle);
    merge(new_middle, right_cut, last);
  }
};

}  // namespace

template <class T, class I>
void sort_row(I* columns, T* values, int64_t n, int64_t b) {
  constexpr int64_t long_row = 256;
  if (n < 2 || std::is_sorted(columns, columns + n)) return;
  // The byte-wise sort moves one value per entry, so blocks can't use it.
  if (b == 1 && n >= long_row && sort_by_bytes(columns, values, n)) return;
  with_block_size(b, [&](auto size) { row_sorter<T, I, decltype(size)>{columns, values, size}.sort({0, n}); });
}

template <class T, class I>
int64_t merge_repeats(I* columns, T* values, int64_t n) {
  // Entries before the first repeat stay where they are. Columns 1 3 3 4 4 with values 1 2 3 4 5
  // start at last = 1 and end as 1 3 4 with 1 5 9, returning 3. An empty row returns 0.
  int64_t last = std::adjacent_find(columns, columns + n) - columns;
  if (last == n) return n;
  for (int64_t p = last + 1; p < n; ++p) {
    if (columns[p] == columns[last]) {
      values[last] += values[p];
    } else {
      ++last;
      columns[last] = columns[p];
      values[last] = values[p];
    }
  }
  return last + 1;
}

template <class T, class I>
bool has_repeats(const block_rows<T, I>& a, range rows, I* marks) {
  for (int64_t i = rows.first; i < rows.last; ++i) {
    // A stamp unique to the row spares clearing the marks between rows. Checking the same row
    // again with the same marks would report a repeat for any entry in it.
    const I stamp = static_cast<I>(i + 1);
    for (int64_t p = a.begin(i); p < a.end(i); ++p)
      if (std::exchange(marks[a.column(p)], stamp) == stamp) return true;
  }
  return false;
}

#define ORVO_INSTANTIATE(T, I)                      \
  template void sort_row(I*, T*, int64_t, int64_t); \
  template int64_t merge_repeats(I*, T*, int64_t);  \
  template bool has_repeats(const block_rows<T, I>&, range, I*);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)

}  // namespace orvo::handles
