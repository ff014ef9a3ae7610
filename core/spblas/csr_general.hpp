// Rows of a general matrix times dense columns: the product that is asked for most, with loops of its own.
#pragma once

#include "core/blas/pack.hpp"
#include "core/spblas/views.hpp"

namespace orvo::spblas {

/// Some rows of C = alpha A B + beta C, or with conj(A). What a row of C becomes doesn't depend on the rows that are
/// computed with it.
template <class T, class I>
void multiply_general_rows(const orvo_spblas_csr_arrays<T, I>& a, bool conj, range rows, T alpha, dense<const T> b,
                           T beta, dense<T> c, int64_t n);

/// Whether pack<T>::size rows from row i on lie one after another, and each has the entries of the one before, one
/// column further right: a stencil on a grid, or a band. In a column of B they meet neighbours.
template <class T, class I>
inline bool shifted_rows(const orvo_spblas_csr_arrays<T, I>& a, int64_t i) {
  const range first = a.row(i);
  const int64_t length = first.size();
  if (length < 1 || pack<T>::size == 1) return false;
  for (int64_t r = 1; r < pack<T>::size; ++r)
    if (a.row(i + r) != range{first.first + r * length, first.last + r * length}) return false;
  const I* indx = a.indx + first.first;
  const int64_t count = (pack<T>::size - 1) * length;
  if (count < lane_count<I>)
    return std::equal(indx, indx + count, indx + length, [](I j, I next) { return next - j == 1; });
  lanes<I> differences{};
  const auto compare = [&](int64_t p) {
    differences |= (load_lanes<I>(indx + p + length) - load_lanes<I>(indx + p)) ^ 1;
  };
  for (int64_t p = 0; p < count - lane_count<I>; p += lane_count<I>) compare(p);
  compare(count - lane_count<I>);
  const auto words = (lanes<int64_t>)differences;
  int64_t any = 0;
  for (int64_t k = 0; k < lane_count<int64_t>; ++k) any |= words[k];
  return any == 0;
}

}  // namespace orvo::spblas
