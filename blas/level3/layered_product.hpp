// A product whose depth is divided into layers: C = beta C + A(:, 0) B(0, :) + A(:, 1) B(1, :) + ...
#pragma once

#include "blas/level3/region.hpp"
#include "services/split.hpp"

/// Whether each thread of a team had better take a layer of the depth than a part of C: for products with many more
/// rows in the operands than in the result, as A^T A. Divided by parts of C, the operands are read from memory by
/// several threads; divided by layers, each is read once, but every thread writes a result of its own. `result` and
/// `operands` are numbers of elements.
///   8 threads, doubles, C 1000 x 1000:  depth 20,000 -> yes, 5,000 -> no
template <class T>
constexpr bool layers_pay(int64_t team, double result, double operands, int64_t depth) {
  constexpr int64_t least_depth = 120, most_bytes = 200 << 20, cached_bytes = 20 << 20;
  const double results = static_cast<double>(team) * result, bytes = results * sizeof(T);
  const double written_to_memory = bytes <= cached_bytes ? 1 : 2;
  return depth / team >= least_depth && bytes <= most_bytes && written_to_memory * results <= operands;
}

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
