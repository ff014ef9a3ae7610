// Rows of C = A B: row i of C is the sum of the rows k of B, each times A(i, k).
#include "core/sparse_handle/blocks.hpp"
#include "core/sparse_handle/sparse_sparse.hpp"
#include "core/spblas/dense_block.hpp"

namespace orvo::handles {
namespace {

/// Calls term(p, q) for each pair of an entry p in row i of A and an entry q of B that it meets.
template <class T, class I, class Term>
[[gnu::always_inline]] inline void for_each_term(const block_rows<T, I>& a, const block_rows<T, I>& b, int64_t i,
                                                 Term&& term) {
  for (int64_t p = a.begin(i), a_end = a.end(i); p < a_end; ++p) {
    const range met = b.row(a.column(p));
    for (int64_t q = met.first; q < met.last; ++q) term(p, q);
  }
}

/// C += A B for blocks, or C = A B for the first term
template <bool first, class T, class Size>
void multiply_blocks(Size size, dense<const T> a, dense<const T> b, dense<T> c) {
  for_each_in_block(size, [&](int64_t i, int64_t j) {
    T sum = a(i, 0) * b(0, j);
    for (int64_t k = 1; k < size; ++k) sum += a(i, k) * b(k, j);
    c(i, j) = first ? sum : c(i, j) + sum;
  });
}

}  // namespace

template <class T, class I>
void count_product_rows(const block_rows<T, I>& left, const block_rows<T, I>& right, range rows, I* marks, I* counts) {
  const block_rows<T, I> a = left, b = right;  // copies, which no store to an index can change
  for (int64_t i = rows.first; i < rows.last; ++i) {
    const I stamp = static_cast<I>(i + 1);
    I count = 0;
    for_each_term(a, b, i,
                  [&](int64_t, int64_t q) { count += std::exchange(marks[b.column(q)], stamp) != stamp ? 1 : 0; });
    counts[i] = count;
  }
}

template <class T, class I>
void fill_product_rows(const block_rows<T, I>& left, const block_rows<T, I>& right, range rows, I* marks,
                       const new_rows<T, I>& c) {
  with_block_size(left.lb, [&](auto size) {
    const block_rows<T, I> a = left, b = right;
    const I base = c.base;
    for (int64_t i = rows.first; i < rows.last; ++i) {
      const int64_t first = c.begin(i);
      int64_t next = first;
      for_each_term(a, b, i, [&](int64_t p, int64_t q) {
        const int64_t column = b.column(q), mark = marks[column];
        if (mark > first)
          return multiply_blocks<false>(size, block_at(a, p, size), block_at(b, q, size), block_at(c, mark - 1, size));
        multiply_blocks<true>(size, block_at(a, p, size), block_at(b, q, size), block_at(c, next, size));
        c.index[next++] = static_cast<I>(column + base);
        marks[column] = static_cast<I>(next);
      });
    }
  });
}

template <class T, class I>
void dense_product_rows(const block_rows<T, I>& a, const block_rows<T, I>& b, range rows, dense<T> c) {
  spblas::scale(T(0), c, {rows.first * a.lb, rows.last * a.lb}, b.cols * b.lb);
  with_block_size(a.lb, [&](auto size) {
    for (int64_t i = rows.first; i < rows.last; ++i)
      for_each_term(a, b, i, [&](int64_t p, int64_t q) {
        const dense<T> out = c.from_row(i * size).from_column(b.column(q) * size);
        multiply_blocks<false>(size, block_at(a, p, size), block_at(b, q, size), out);
      });
  });
}

#define ORVO_INSTANTIATE(T, I)                                                                                         \
  template void count_product_rows(const block_rows<T, I>&, const block_rows<T, I>&, range, I*, I*);                   \
  template void fill_product_rows(const block_rows<T, I>&, const block_rows<T, I>&, range, I*, const new_rows<T, I>&); \
  template void dense_product_rows(const block_rows<T, I>&, const block_rows<T, I>&, range, dense<T>);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)

}  // namespace orvo::handles
