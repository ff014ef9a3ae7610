// One step of LU or QR on the columns that a card holds.
#include "core/lapack/lu.hpp"
#include "core/lapack/qr/reflectors.hpp"
#include "core/offload/kernels/table.hpp"
#include "core/offload/lapack_args.hpp"

namespace orvo::offload {
namespace {

/// Its data is null unless it lies in a buffer.
template <class T>
matrix_view<T> view(const soft_card& card, card_address address, int64_t rows, int64_t cols, int64_t ld) {
  return {card.block<T>(address, rows, cols, ld), rows, cols, ld};
}

template <class T>
bool getrf(soft_card& card, const hybrid_getrf_args& p, const card_address* buffers) {
  // The swap, the solve and the update each bring their own sizes and leading dimensions.
  const auto columns = view<T>(card, buffers[0], p.swap.rows, p.swap.columns, p.swap.ld);
  const int64_t* const ipiv = card.block<int64_t>(buffers[1], p.swap.pivots, 1, p.swap.pivots);
  const auto triangle = view<T>(card, buffers[2], p.solve.rows, p.solve.rows, p.solve.ldl);
  const auto solved = view<T>(card, buffers[3], p.solve.rows, p.solve.columns, p.solve.ldu);
  const auto l = view<T>(card, buffers[4], p.update.rows, p.update.depth, p.update.ldl);
  const auto u = view<T>(card, buffers[5], p.update.depth, p.update.columns, p.update.ldu);
  const auto c = view<T>(card, buffers[6], p.update.rows, p.update.columns, p.update.ldc);
  if (!columns.data || !ipiv || !triangle.data || !solved.data || !l.data || !u.data || !c.data) return false;
  // k1 and k2 count from 1. Row k2 has to exist, and so does its entry in ipiv: with 64 pivots and
  // 1000 rows, k2 may be 64 at most. If k1 is above k2, nothing is exchanged.
  if (p.swap.k1 < 1 || p.swap.k2 > std::min(p.swap.pivots, columns.rows)) return false;
  // The pivots come from the card's memory and serve as row numbers, so all are checked before the
  // first row moves.
  for (int64_t k = p.swap.k1; k <= p.swap.k2; ++k)
    if (ipiv[k - 1] < 1 || ipiv[k - 1] > columns.rows) return false;

  // The exchanges run in ascending k, and their order matters: ipiv = {3, 3} swaps rows 1 and 3,
  // then 2 and 3. They come before the solve and the product, which expect the rows in pivoted
  // order.
  orvo_lapack_xlaswp(columns.cols, columns.data, columns.ld, p.swap.k1, p.swap.k2, ipiv, 1);
  solve_unit_lower<T>(triangle, solved);
  subtract_product<T>(l, u, c);
  return true;
}

template <class T>
bool larfb(soft_card& card, const hybrid_larfb_args& p, const card_address* buffers) {
  const T* const v = card.block<T>(buffers[0], p.m, p.k, p.ldv);
  const T* const t = card.block<T>(buffers[1], p.k, p.k, p.ldt);
  T* const c = card.block<T>(buffers[2], p.m, p.n, p.ldc);
  // Scratch with a row for each column of C, as the reflectors are applied from the left.
  T* const work = card.block<T>(buffers[3], p.n, p.k, p.ldwork);
  if (!v || !t || !c || !work) return false;
  // C = (I - V T^H V^H) C, with the reflectors in the columns of V, in forward order. V's unit
  // diagonal is implied, and what lies above it isn't read.
  orvo_lapack_larfb('L', 'C', 'F', 'C', p.m, p.n, p.k, v, p.ldv, t, p.ldt, c, p.ldc, work, p.ldwork);
  return true;
}

// The last number is the count of buffers: getrf indexes 0 to 6, larfb 0 to 3.
#define KERNELS(p, T)                                                            \
  make_kernel<hybrid_getrf_args, getrf<T>, 7>("orvo_lapack_" #p "getrf_worker"), \
      make_kernel<hybrid_larfb_args, larfb<T>, 4>("orvo_lapack_" #p "larfb_worker"),
constexpr card_kernel kernels[] = {ORVO_FOR_EACH_PRECISION(KERNELS)};

}  // namespace

std::span<const card_kernel> lu_qr_kernels() { return kernels; }

}  // namespace orvo::offload
