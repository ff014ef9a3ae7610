// Rows of a general matrix times dense columns: the product that is asked for most, with loops of its own.
#pragma once

#include "core/registers.hpp"
#include "core/spblas/views.hpp"

namespace orvo::spblas {

/// Some rows of C = alpha A B + beta C, or with conj(A). What a row of C becomes doesn't depend on the rows that are
/// computed with it.
template <class T, class I>
void multiply_general_rows(const orvo_spblas_csr_arrays<T, I>& a, bool conj, range rows, T alpha, dense<const T> b,
                           T beta, dense<T> c, int64_t n, bool stream);

/// Whether y[k] - x[k] is `difference` for all k < count
template <class I>
[[gnu::always_inline]] inline bool all_differ_by(const I* x, const I* y, int64_t count, I difference) {
  if (count < lane_count<I>) return std::equal(x, x + count, y, [&](I a, I b) { return b - a == difference; });
  const auto wrong = [&](int64_t k) { return (load_lanes<I>(y + k) - load_lanes<I>(x + k)) ^ difference; };
  lanes<I> all = wrong(count - lane_count<I>);
  for (int64_t k = 0; k < count - lane_count<I>; k += lane_count<I>) all |= wrong(k);
  const auto words = (lanes<int64_t>)all;
  int64_t any = 0;
  for (int64_t k = 0; k < lane_count<int64_t>; ++k) any |= words[k];
  return any == 0;
}

/// Whether `height` rows from row i on lie one after another, and each has the entries of the one before, one column
/// further right: a stencil on a grid, or a band. In a column of B they meet neighbours.
template <int height, class T, class I>
[[gnu::always_inline]] inline bool shifted_rows(const orvo_spblas_csr_arrays<T, I>& a, int64_t i) {
  const I length = a.pntre[i] - a.pntrb[i];
  if (height == 1 || length < 1 || !all_differ_by(a.pntrb + i, a.pntre + i, height, length)) return false;
  if (!a.three_arrays() && !std::equal(a.pntrb + i + 1, a.pntrb + i + height, a.pntre + i)) return false;
  const I* indx = a.indx + a.begin(i);
  return all_differ_by(indx, indx + length, (height - 1) * int64_t{length}, I(1));
}

}  // namespace orvo::spblas
