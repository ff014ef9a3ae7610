// Rows of C = alpha A + B.
#include "core/sparse_handle/blocks.hpp"
#include "core/sparse_handle/sparse_sparse.hpp"

namespace orvo::handles {
namespace {

// The take methods open a new entry of C at `to`; add_b adds onto one already written. Both merges
// must write exactly as many entries as count_sum_rows counts for a row, or it would run into the
// next one.
template <class T, class I, class Size>
struct row_adder {
  Size size;
  T alpha;
  const block_rows<T, I> a, b;
  const new_rows<T, I>& c;

  void take_a(int64_t p, int64_t to) const {
    c.index[to] = static_cast<I>(a.column(p) + c.base);
    const dense<const T> from = block_at(a, p, size);
    const dense<T> out = block_at(c, to, size);
    for_each_in_block(size, [&](int64_t i, int64_t j) { out(i, j) = alpha * from(i, j); });
  }
  void take_b(int64_t q, int64_t to) const {
    c.index[to] = static_cast<I>(b.column(q) + c.base);
    copy_block(size, block_at(b, q, size), block_at(c, to, size));
  }
  void add_b(int64_t q, int64_t to) const {
    const dense<const T> from = block_at(b, q, size);
    const dense<T> out = block_at(c, to, size);
    for_each_in_block(size, [&](int64_t i, int64_t j) { out(i, j) += from(i, j); });
  }

  // Before each entry of A come B's entries in smaller columns; those in the same column are added
  // to it. A columns 1, 4 and B columns 0, 4, 4, 6 give 0, 1, 4, 6.
  void merge_sorted(int64_t row) const {
    const range left = a.row(row), right = b.row(row);
    int64_t q = right.first, next = c.begin(row);
    for (int64_t p = left.first; p < left.last; ++p, ++next) {
      const int64_t column = a.column(p);
      while (q < right.last && b.column(q) < column) take_b(q++, next++);
      take_a(p, next);
      while (q < right.last && b.column(q) == column) add_b(q++, next);
    }
    while (q < right.last) take_b(q++, next++);
  }

  void merge_marked(int64_t row, I* marks) const {
    const range left = a.row(row), right = b.row(row);
    const int64_t first = c.begin(row);
    int64_t next = first;
    for (int64_t p = left.first; p < left.last; ++p) {
      take_a(p, next++);
      // A mark of `first` or less is zero or left from an earlier row. With first = 10, A columns
      // 7, 2, 7 set mark 11 for 7 and 12 for 2; the second 7 gets an entry of its own but leaves
      // the mark, so B adds to the first.
      if (I& mark = marks[a.column(p)]; mark <= first) mark = static_cast<I>(next);
    }
    for (int64_t q = right.first; q < right.last; ++q) {
      // B's entries in columns that A lacks leave no mark, so repeats among them stay separate,
      // just as they were counted.
      if (const I mark = marks[b.column(q)]; mark > first)
        add_b(q, mark - 1);
      else
        take_b(q, next++);
    }
  }
};

}  // namespace

template <class T, class I>
bool count_sum_rows(const block_rows<T, I>& left, const block_rows<T, I>& right, range rows, I* marks, I* counts) {
  const block_rows<T, I> a = left, b = right;  // copies, which no store to an index can change
  const auto in_order = [](const I* index, range row) { return std::is_sorted(index + row.first, index + row.last); };
  bool sorted = true;
  for (int64_t i = rows.first; i < rows.last; ++i) {
    // Numbered from 1, so that a mark still at zero matches no row.
    const I stamp = static_cast<I>(i + 1);
    const range of_a = a.row(i), of_b = b.row(i);
    int64_t count = of_a.size();
    for (int64_t p = of_a.first; p < of_a.last; ++p) marks[a.column(p)] = stamp;
    for (int64_t q = of_b.first; q < of_b.last; ++q)
      if (marks[b.column(q)] != stamp) ++count;
    counts[i] = static_cast<I>(std::min<int64_t>(count, std::numeric_limits<I>::max()));
    sorted = sorted && in_order(a.indx, of_a) && in_order(b.indx, of_b);
  }
  return sorted;
}

template <class T, class I>
void fill_sum_rows(T alpha, const block_rows<T, I>& a, const block_rows<T, I>& b, range rows, I* marks,
                   const new_rows<T, I>& c) {
  // B's blocks are read with A's order, so the two must agree.
  with_block_size(a.lb, [&](auto size) {
    const row_adder<T, I, decltype(size)> adder{size, alpha, a, b, c};
    for (int64_t i = rows.first; i < rows.last; ++i) {
      if (marks)
        adder.merge_marked(i, marks);
      else
        adder.merge_sorted(i);
    }
  });
}

#define ORVO_INSTANTIATE(T, I)                                                                   \
  template bool count_sum_rows(const block_rows<T, I>&, const block_rows<T, I>&, range, I*, I*); \
  template void fill_sum_rows(T, const block_rows<T, I>&, const block_rows<T, I>&, range, I*, const new_rows<T, I>&);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)

}  // namespace orvo::handles
