// Sparse rows added up: a row of the sum or the product of two matrices is a sum of rows.
#pragma once

#include <limits>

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
/// and nothing written, when they are more than the index type I counts.
template <class I>
bool counts_to_pointers(I* counts, int64_t rows, I base = 1) {
  int64_t end = base;
  for (int64_t i = 1; i <= rows; ++i) end += counts[i];
  if (end > std::numeric_limits<I>::max()) return false;
  counts[0] = base;
  for (int64_t i = 1; i <= rows; ++i) counts[i] += counts[i - 1];
  return true;
}

}  // namespace orvo::spblas
