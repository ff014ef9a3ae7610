// A product whose depth is divided into layers: C = beta C + A(:, 0) B(0, :) + A(:, 1) B(1, :) + ...
#pragma once

#include "blas/level3/region.hpp"
#include "core/blas/gemm/gemm_blocked.hpp"
#include "core/blas/gemm/gemmger.hpp"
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
  /// The whole product, or one triangle of C, on a team with one thread for each layer. A thread that is done takes
  /// over some rows of a slower one's layer (services/shared_lines.hpp). False, and nothing done, for small products
  /// and those that the core's packed kernel leaves to others.
  bool multiply_together(orvo::gemm_part part) const {
    const auto &a = call.a, &b = call.b, &c = call.c;
    const auto& params = call.params;
    const auto depth_of = [&](int64_t layer) { return orvo::split_remainder_first(a.cols, layers, layer); };
    const int64_t deepest = depth_of(0).size();
    // In multiply-adds of real numbers on each thread: below, all are done before anyone could help.
    constexpr double worth_sharing = 1e7;
    const double work = (orvo::is_complex<T> ? 4.0 : 1.0) * c.rows * c.cols * deepest;
    if (work * (part == orvo::gemm_part::all ? 1 : 0.5) < worth_sharing) return false;
    const auto product = orvo::choose_gemm_in_blocks(part, a.trans(), b.trans(), c.rows, c.cols, deepest, params.alpha,
                                                     a.base, a.ld, b.base, b.ld, params.beta);
    if (!product) return false;

    // As in the sequential product, a block of B stays packed while the rows go by.
    const orvo::gemm_blocks& sizes = product->sizes;
    const int64_t depth_steps = orvo::ceil_div(deepest, sizes.depth);
    const int64_t column_blocks = orvo::ceil_div(c.cols, sizes.columns);
    const orvo::line_plan plan{depth_steps * column_blocks, product->kernel.rows, sizes.rows};
    orvo::packed_blocks<T> packed(*product);
    const auto all_rows = [&](int64_t) { return orvo::range{0, c.rows}; };
    orvo::work_off(call.shares.first(layers), call.info.thread_id, plan, all_rows, [&](const orvo::line_task& task) {
      const orvo::range i = task.lines, j = orvo::nth_block(c.cols, sizes.columns, task.step / depth_steps);
      const orvo::range layer = depth_of(task.origin);
      const orvo::range l = orvo::nth_block(layer.size(), sizes.depth, task.step % depth_steps);
      const bool beyond_diagonal = part == orvo::gemm_part::lower   ? i.last <= j.first
                                   : part == orvo::gemm_part::upper ? j.last <= i.first
                                                                    : false;
      if (beyond_diagonal || l.empty()) return;
      const bool scaled = task.origin == 0 && params.beta != T(0);
      if (scaled && l.first == 0)
        for (int64_t column = j.first; column < j.last; ++column) {
          const orvo::range rows = orvo::overlap(i, orvo::rows_in(part, c.rows, column));
          orvo_blas_gemm_mscale(rows.size(), 1, params.beta, c.at(rows.first, column), c.ld);
        }
      const auto block = target(i, j, task.origin);
      // C(i, j) += alpha A(i, l) B(l, j)
      packed.multiply(
          i, j, l.moved_by(layer.first),
          {.c = block.base, .ld = block.ld, .add = scaled || l.first > 0, .part = part, .diagonal = i.first - j.first});
    });
    return true;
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
