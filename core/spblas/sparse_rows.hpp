// Sparse rows added up, sorted and transposed: a row of the sum or the product of two matrices is a sum of rows.
#pragma once

#include <algorithm>
#include <limits>
#include <optional>

#include "core/serv/work_buffer.hpp"
#include "core/spblas/views.hpp"

namespace orvo::spblas {

/// For each column of the row that is being made: the position of its entry in the result, plus 1. Positions grow from
/// row to row, so a mark at or below the row's first position is stale and nothing needs clearing. When there is no
/// memory for a mark a column, a small array serves, and a row is made in several passes of `width` columns.
class column_marks {
 public:
  explicit column_marks(int64_t columns)
      : columns(columns),
        memory_(work_buffer<int64_t>::zeroed(columns)),
        marks_(memory_ ? memory_.data() : few_),
        width(memory_ ? columns : std::size(few_)) {}
  column_marks(const column_marks&) = delete;
  int64_t& operator[](int64_t column) const { return marks_[column]; }

  const int64_t columns;
  int64_t next = 0;  // position behind the last row, for who only counts

 private:
  int64_t few_[512] = {};
  const work_buffer<int64_t> memory_;
  int64_t* const marks_;

 public:
  const int64_t width;
};

/// Makes one row and returns the position behind it. terms(add) calls add(matrix, row, scaled) for each row that
/// belongs to it, where scaled(value) is what an entry contributes. The entries go to c and jc from position `next` on;
/// `count_only`: nowhere.
template <bool count_only, class T, class I, class Terms>
int64_t add_rows(const column_marks& marks, int64_t next, T* c, I* jc, Terms&& terms) {
  for (int64_t window = 0; window < marks.columns; window += marks.width) {
    const int64_t start = next;
    terms([&](const orvo_spblas_csr_arrays<T, I>& x, int64_t row, auto&& scaled) {
      for (int64_t p = x.begin(row); p < x.end(row); ++p) {
        const int64_t column = int64_t{x.indx[p]} - x.base - window;
        if (column < 0 || column >= marks.width) continue;
        int64_t& mark = marks[column];
        const bool first = mark <= start;
        if (first) mark = ++next;
        if constexpr (!count_only) {
          const int64_t at = mark - 1;
          c[at] = first ? scaled(x.val[p]) : c[at] + scaled(x.val[p]);
          if (first) jc[at] = x.indx[p];
        }
      }
    });
  }
  return next;
}

/// Turns the number of entries of each row, which stands one place behind, into pointers that count from `base`. False,
/// and nothing written, when they are more than I can count.
template <class I>
bool counts_to_pointers(I* counts, int64_t rows, I base = 1) {
  int64_t end = base;
  for (int64_t i = 1; i <= rows; ++i) end += counts[i];
  if (end > std::numeric_limits<I>::max()) return false;
  counts[0] = base;
  for (int64_t i = 1; i <= rows; ++i) counts[i] += counts[i - 1];
  return true;
}

/// Puts entries in increasing order of column. Most rows are in order or nearly so; no memory is needed.
template <class T, class I>
void sort_entries(I* columns, T* values, int64_t n) {
  if (std::is_sorted(columns, columns + n)) return;
  for (int64_t gap = n;;) {  // Shell's method: insertion at shrinking distances
    gap = gap > 2 ? gap * 5 / 11 : 1;
    for (int64_t i = gap; i < n; ++i) {
      const I column = columns[i];
      const T value = values[i];
      int64_t to = i;
      for (; to >= gap && columns[to - gap] > column; to -= gap) {
        columns[to] = columns[to - gap];
        values[to] = values[to - gap];
      }
      columns[to] = column;
      values[to] = value;
    }
    if (gap == 1) return;
  }
}

/// A^T or A^H in rows, each sorted, with the index base of A
template <class T, class I>
class transposed_rows {
 public:
  /// Empty when there is no memory for the copy
  static std::optional<transposed_rows> of(const orvo_spblas_csr_arrays<T, I>& a, bool conjugated) {
    const int64_t entries = a.rows > 0 ? a.end(a.rows - 1) - a.begin(0) : 0;
    transposed_rows t;
    t.values_ = work_buffer<T>(std::max<int64_t>(entries, 1));
    t.columns_ = work_buffer<I>(std::max<int64_t>(entries, 1));
    t.pointers_ = work_buffer<I>(a.cols + 2);
    if (!t.values_ || !t.columns_ || !t.pointers_) return {};

    // Counted two places ahead, the sums are the starts of the rows one place ahead; filling moves them to the ends.
    I* pointers = t.pointers_.data();
    std::fill_n(pointers, a.cols + 2, I(0));
    for (int64_t i = 0; i < a.rows; ++i)
      for (int64_t p = a.begin(i); p < a.end(i); ++p) ++pointers[int64_t{a.indx[p]} - a.base + 2];
    pointers[0] = pointers[1] = a.base;
    for (int64_t j = 2; j < a.cols + 2; ++j) pointers[j] += pointers[j - 1];
    for (int64_t i = 0; i < a.rows; ++i)
      for (int64_t p = a.begin(i); p < a.end(i); ++p) {
        const int64_t to = pointers[int64_t{a.indx[p]} - a.base + 1]++ - a.base;
        t.columns_[to] = static_cast<I>(i + a.base);
        t.values_[to] = conjugated ? conjugate(a.val[p]) : a.val[p];
      }
    t.rows_ = {a.cols, a.rows, a.base, t.values_.data(), t.columns_.data(), pointers, pointers + 1};
    return t;
  }
  const orvo_spblas_csr_arrays<T, I>& rows() const { return rows_; }

 private:
  work_buffer<T> values_;
  work_buffer<I> columns_, pointers_;
  orvo_spblas_csr_arrays<T, I> rows_;
};

}  // namespace orvo::spblas
