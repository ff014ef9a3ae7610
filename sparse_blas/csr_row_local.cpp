// Products in which a row of C depends on one row of A alone, so that threads never meet. With several columns the time
// goes into fetching B: the plan is about where it is read from, and in what order.
#include "sparse_blas/csr_row_local.hpp"

#include "core/serv/work_buffer.hpp"
#include "services/shared_pieces.hpp"
#include "services/team.hpp"
#include "sparse_blas/csr_row_local_plan.hpp"
#include "sparse_blas/team.hpp"

namespace orvo::spblas {
namespace {

template <class T, class I>
void multiply_in_strips(const row_local_product<T, I>& product, int64_t threads, strips order) {
  shared_pieces shared;
  run_team(threads, [&](int64_t t, int64_t team) {
    shared.work_off(order.pieces(), t, team, [&](int64_t piece) {
      if (order[piece].empty()) return;
      prefetch_jump(product.a, product.a.begin(order[piece].first));
      product.compute(order[piece]);
    });
    if (product.stream) orvo_spblas_end_streams();
  });
}

/// Row after row, or in a sweep where that pays
template <class T, class I>
void multiply(const row_local_product<T, I>& product, int64_t threads, bool window) {
  if ((window || long_rows_want_sweep(product)) && multiply_in_sweep(product, window)) return;
  if (const auto order = choose_strips(product)) return multiply_in_strips(product, threads, *order);
  const auto& a = product.a;
  const bool diagonal = product.code.type == matrix_type::d;
  shared_pieces shared;
  run_team(threads, [&](int64_t t, int64_t team) {
    const int64_t pieces = product_pieces(team, product.work());
    // A very long row would be the last to end if it waited for its turn: those in a thread's own pieces go first.
    const auto compute = [&](int64_t piece, bool heavy_ones) {
      // the diagonal may be longer than the list of rows
      const range rows = diagonal ? split_even(a.rows, pieces, piece) : balanced_rows(a, pieces, piece);
      if (heavy_ones == (pieces > team && !diagonal && heavy_piece(a, rows, pieces))) product.compute(rows);
    };
    const range own = split_even(pieces, team, t);
    for (int64_t piece = own.first; pieces > team && piece < own.last; ++piece) compute(piece, true);
    shared.work_off(pieces, t, team, [&](int64_t piece) { compute(piece, false); });
    if (product.stream) orvo_spblas_end_streams();
  });
}

/// From a copy of B that lies by rows. False without memory for it.
template <class T, class I>
bool multiply_turned(const row_local_product<T, I>& product, int64_t threads) {
  constexpr int64_t most = 64;  // columns at a time
  const work_buffer<T> copy(product.a.cols * std::min(product.n, most));
  if (!copy) return false;
  in_blocks({0, product.n}, most, [&](range columns) {
    const row_local_product<T, I> part = product.columns(columns);
    run_team(threads, [&](int64_t t, int64_t team) {
      in_blocks(split_even(product.a.cols, team, t), part.block_height, [&](range rows) {
        orvo_spblas_turn_rows(part.b.from_row(rows.first), rows.size(), part.n, &copy[rows.first * part.n]);
      });
    });
    multiply(part.from({copy.data(), part.n, 1}), threads, false);
  });
  return true;
}

}  // namespace

template <class T, class I>
void multiply_row_local(row_local_product<T, I> product) {
  const int64_t threads = product_team(thread_budget::now(), product.work(), product.a.rows);
  product.stream = streams_result(product);
  const bool by_columns = product.b.column_step != 1 && product.c.column_step != 1;
  const source_of_b source = by_columns ? choose_source(product.code, product.a, product.n) : source_of_b::in_place;
  if (source == source_of_b::copy && multiply_turned(product, threads)) return;
  multiply(product, threads, source == source_of_b::window);
}

#define ORVO_INSTANTIATE(T, I) template void multiply_row_local(row_local_product<T, I>);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)

}  // namespace orvo::spblas
