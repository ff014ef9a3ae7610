// Rows of a dense operand scaled and added in place, along whichever way they lie in memory.
#pragma once

#include <algorithm>

#include "core/range.hpp"
#include "core/spblas/views.hpp"

namespace orvo::spblas {

/// Calls run(pointer, length) for each contiguous run of some rows of n columns.
template <class T, class Run>
void for_each_run(dense<T> y, range rows, int64_t n, Run&& run) {
  if (rows.empty()) return;
  if (y.by_rows())
    for (int64_t i = rows.first; i < rows.last; ++i) run(y.at(i, 0), n);
  else
    for (int64_t j = 0; j < n; ++j) run(y.at(rows.first, j), rows.size());
}

/// y = beta y. With beta zero y is not read, so that a NaN goes; with beta one it is not touched.
template <class T>
void scale(T beta, dense<T> y, range rows, int64_t n) {
  if (beta == T(1)) return;
  for_each_run(y, rows, n, [beta](T* run, int64_t length) {
    if (beta == T(0))
      std::fill_n(run, length, T(0));
    else
      for (int64_t i = 0; i < length; ++i) run[i] *= beta;
  });
}

/// Calls update(y(i, j), i, j) for some rows of n columns, neighbours in memory one after another.
template <class T, class Update>
void for_each_element(dense<T> y, range rows, int64_t n, Update&& update) {
  if (y.by_rows())
    for (int64_t i = rows.first; i < rows.last; ++i)
      for (int64_t j = 0; j < n; ++j) update(y(i, j), i, j);
  else
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = rows.first; i < rows.last; ++i) update(y(i, j), i, j);
}

/// y = alpha x, also with alpha zero. x may be y.
template <class T>
void copy_scaled(T alpha, dense<const T> x, dense<T> y, range rows, int64_t n) {
  if (alpha == T(1))  // multiplied, a complex infinity would become a NaN
    return for_each_element(y, rows, n, [=](T& out, int64_t i, int64_t j) { out = x(i, j); });
  for_each_element(y, rows, n, [=](T& out, int64_t i, int64_t j) { out = alpha * x(i, j); });
}

/// y += x
template <class T>
void add(dense<const T> x, dense<T> y, range rows, int64_t n) {
  for_each_element(y, rows, n, [=](T& out, int64_t i, int64_t j) { out += x(i, j); });
}

}  // namespace orvo::spblas
