// A product whose depth is divided into layers: C = beta C + A(:, 0) B(0, :) + A(:, 1) B(1, :) + ...
#pragma once

#include "blas/level3/region.hpp"
#include "services/split.hpp"

/// Layer 0 is computed in C; each other one in a matrix of its own, which is added when all are complete.
template <class T>
struct layered_product {
  const level3_call<T>& call;  // the whole product
  int64_t layers;
  int64_t ld;            // of the partial matrices, at least the rows of C
  T* partial = nullptr;  // partial_size() elements

  int64_t partial_size() const { return (layers - 1) * ld * call.c.cols; }

  /// One block of C in one layer, which has this range of the depth
  void multiply(orvo::range rows, orvo::range columns, orvo::range depth, int64_t layer) const {
    const auto a = call.a.view(rows.first, depth.first, rows.size(), depth.size());
    const auto b = call.b.view(depth.first, columns.first, depth.size(), columns.size());
    auto params = call.params;
    if (layer > 0) params.beta = T(0);
    const auto c = target(rows, columns, layer);
    call.kernels.kernel(params, a, b, &c, nullptr, &call.kernels);
  }
  /// Where that block is computed
  orvo_blas_matrix_desc<T> target(orvo::range rows, orvo::range columns, int64_t layer) const {
    auto c = call.c.view(rows.first, columns.first, rows.size(), columns.size());
    if (layer > 0) {
      c.base = partial_at(layer, rows.first, columns.first);
      c.ld = ld;
    }
    return c;
  }

  /// Adds the partial matrices of a block to C, in the columns that fall to `layer`. Uses up the first of them.
  void add(orvo::range rows, orvo::range columns, int64_t layer) const {
    const orvo::range share = orvo::split_remainder_first(columns.size(), layers, layer);
    for (int64_t j = columns.first + share.first; j < columns.first + share.last; ++j) add_column(rows, j);
  }
  /// The same for some rows of one column
  void add_column(orvo::range rows, int64_t j) const {
    T* sum = partial_at(1, rows.first, j);
    for (int64_t l = 2; l < layers; ++l) add(rows.size(), partial_at(l, rows.first, j), sum);
    add(rows.size(), sum, call.c.at(rows.first, j));
  }

 private:
  T* partial_at(int64_t layer, int64_t i, int64_t j) const {
    return partial + ((layer - 1) * call.c.cols + j) * ld + i;
  }
  static void add(int64_t n, const T* __restrict x, T* __restrict y) {
    for (int64_t i = 0; i < n; ++i) y[i] += x[i];
  }
};
