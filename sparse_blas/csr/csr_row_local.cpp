// Products in which a row of C depends on one row of A alone, so that threads never meet. With several columns the time
// goes into fetching B: the plan is about where it is read from, and in what order. The first road that fits is taken:
//
//   copy       B lies by columns and is met often, in no order: all of it is turned round first, and the product then
//              takes one of the last three roads
//   window     B lies by columns, is larger than a core's caches and is met near the diagonal: in a sweep along B
//              threads turn round the rows that they pass
//   sweep      B is as large, and long rows of A would each fetch it for themselves
//   strips     A is a stencil on a grid whose planes are larger than a core's cache
//   in order   all others; and any of them when there is no memory for its own road
#include "sparse_blas/csr/csr_row_local.hpp"

#include "core/serv/work_buffer.hpp"
#include "services/shared_pieces.hpp"
#include "services/team.hpp"
#include "sparse_blas/csr/csr_row_local_plan.hpp"
#include "sparse_blas/team.hpp"

namespace orvo::spblas {
namespace {

template <class T, class I>
void multiply_in_strips(const row_local_product<T, I>& product, int64_t threads, strips order) {
  shared_pieces shared;
  run_team(threads, [&](int64_t t, int64_t team) {
    shared.work_off(order.pieces(team), t, team, [&](int64_t piece) {
      const range rows = order.piece(team, piece);
      if (rows.empty()) return;
      prefetch_jump(product.a, product.a.begin(rows.first));
      product.compute(rows);
    });
    if (product.stream) orvo_spblas_end_streams();
  });
}

template <class T, class I>
void multiply_in_order(const row_local_product<T, I>& product, int64_t threads) {
  const auto& a = product.a;
  const bool diagonal = product.code.type == matrix_type::d;  // it may be longer than the list of rows
  shared_pieces shared;
  run_team(threads, [&](int64_t t, int64_t team) {
    const int64_t pieces = product_pieces(team, product.work());
    const auto border = [&](int64_t k) {
      return diagonal ? split_even(a.rows, pieces, k).first : balanced_border(a, pieces, k);
    };
    const auto heavy = [&](range rows) { return pieces > team && !diagonal && heavy_piece(a, rows, pieces); };
    // A border costs a search through memory: those of a thread's own pieces are looked for once.
    const range own = split_even(pieces, team, t);
    int64_t borders[most_pieces_each + 1];
    for (int64_t k = 0; k <= own.size(); ++k) borders[k] = border(own.first + k);
    const auto rows_of = [&](int64_t k) {
      return own.holds(k) ? range{borders[k - own.first], borders[k - own.first + 1]} : range{border(k), border(k + 1)};
    };
    // A very long row would be the last to end if it waited for its turn.
    for (int64_t k = own.first; k < own.last; ++k)
      if (heavy(rows_of(k))) product.compute(rows_of(k));
    shared.work_off(pieces, t, team, [&](int64_t k) {
      if (const range rows = rows_of(k); !heavy(rows)) product.compute(rows);
    });
    if (product.stream) orvo_spblas_end_streams();
  });
}

/// Row after row, unless a sweep or strips pay
template <class T, class I>
void multiply(const row_local_product<T, I>& product, int64_t threads, bool window) {
  if ((window || long_rows_want_sweep(product)) && multiply_in_sweep(product, window)) return;
  const std::optional<strips> order = choose_strips(product);
  if (order)
    multiply_in_strips(product, threads, *order);
  else
    multiply_in_order(product, threads);
}

/// Multiplies with a copy of B that lies by rows. Returns false, with nothing done, when there is no memory for it.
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
void multiply_row_local(row_local_product<T, I> product, call_budget budget) {
  const int64_t threads = product_team(budget, product.work(), product.a.rows);
  product.stream = streams_result(product);
  const bool by_columns = product.b.column_step != 1 && product.c.column_step != 1;
  const source_of_b source = by_columns ? choose_source(product.code, product.a, product.n) : source_of_b::in_place;
  if (source == source_of_b::copy && multiply_turned(product, threads)) return;
  multiply(product, threads, source == source_of_b::window);
}

#define ORVO_INSTANTIATE(T, I) template void multiply_row_local(row_local_product<T, I>, call_budget);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)

}  // namespace orvo::spblas
