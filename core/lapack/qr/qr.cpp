/*
 * Runs the QR, QL and LQ factorizations on one thread, mostly by calling the team routines with an
 * empty team. orvo_lapack_xgeqrf is the blocked driver: it factors a panel, which leaves the
 * triangular factor in t, and applies that block to the columns on its right before the next panel
 * overwrites t. A wide QL panel is factored in its last columns, and the others are then updated
 * in place. The blocked LQ goes to the archive.
 */
#include "core/lapack/qr/qr.hpp"

#include "core/blas/level1.hpp"
#include "core/lapack/routines.hpp"

ORVO_LAPACK_ROUTINE(gelqf, void(int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* work, int64_t lwork, int64_t* info))

using namespace orvo;

namespace {

/// The blocked QR on one thread: panels of nb columns, each applied to so many columns at a time
struct qr_blocks {
  int64_t nb, targets;

  // The width is n / 16 rounded down to a multiple of 8, from 16 to 96, but no more than m or n.
  // For m = n = 1000 that is 62, then 56, and work() is 56 * (56 + 512) = 31808.
  qr_blocks(int64_t m, int64_t n)
      : nb(std::min({m, n, std::clamp<int64_t>(n / 16 / 8 * 8, 16, 96)})), targets(std::min<int64_t>(n, 512)) {}
  int64_t work() const { return nb * (nb + targets); }
};

}  // namespace

template <class T>
void orvo_lapack_apply_to_rest(panel_kind kind, matrix_view<const T> square, const T* tau, matrix_view<T> rest) {
  const int64_t k = square.cols;
  for (int64_t c = 0; c < rest.cols; ++c)
    for (int64_t step = 0; step < k; ++step) {
      // Q^H applies the reflectors of a QR from the first to the last, those of a QL from the last
      // to the first. Their stored parts lie below the diagonal in a QR and above it in a QL.
      const int64_t j = kind == panel_kind::ql ? k - 1 - step : step;
      const range tail = kind == panel_kind::ql ? range{0, j} : range{j + 1, k};
      const T* const v = square.at(tail.first, j);
      // The 1 of v at row j is not stored, so rest(j, c) is handled apart from the tail. With tau
      // = 1.6, v = (1, 0.5) and a column (1, 2) the factor is -1.6 * (1 + 1) = -3.2, and the
      // column becomes (-2.2, 0.4), of the same length.
      const T factor =
          -conjugate(tau[j]) * (rest(j, c) + orvo_blas_xdotc(tail.size(), v, 1, rest.at(tail.first, c), 1));
      rest(j, c) += factor;
      orvo_blas_xaxpy(tail.size(), factor, v, 1, rest.at(tail.first, c), 1);
    }
}

template <class T>
void orvo_lapack_geqr2(matrix_view<T> a, T* tau, T* work) {
  orvo_lapack_factor_panel_team<T>({}, {panel_kind::qr, a, tau, nullptr, 0, work, nullptr});
}

template <class T>
void orvo_lapack_xgeqrf_pf(matrix_view<T> a, T* tau, T* t, int64_t ldt) {
  if (a.rows <= 0 || a.cols <= 0) return;
  barrier_cell unused;
  orvo_lapack_laqrf_team<T>({}, unused, a, tau, t, ldt, nullptr);
}

template <class T>
void orvo_lapack_xgeqlf_pf(matrix_view<T> a, T* tau, T* t, int64_t ldt) {
  // L ends up in the last columns: a 3 by 5 panel is factored in columns 2 to 4, and columns 0 and
  // 1 are the rest. With no more columns than rows, the rest is empty.
  const range rest = {0, std::max<int64_t>(a.cols - a.rows, 0)};
  const matrix_view<T> factored = a.from(0, rest.last);
  orvo_lapack_factor_panel_team<T>({}, {panel_kind::ql, factored, tau, t, ldt, nullptr, nullptr});
  orvo_lapack_apply_to_rest<T>(panel_kind::ql, factored, tau, a.columns(rest));
}

template <class T>
void orvo_lapack_xgelqf_pf(matrix_view<T> a, T* tau, T* t, int64_t ldt, T* work) {
  orvo_lapack_factor_panel_team<T>({}, {panel_kind::lq, a, tau, t, ldt, work, nullptr});
}

// n can be the larger one, and the unblocked fallback needs it: for m = 1 and n = 1000 the blocks
// want only 1 * (1 + 512) = 513.
int64_t orvo_lapack_xgeqrf_work(int64_t m, int64_t n) { return std::max(n, qr_blocks(m, n).work()); }

template <class T>
void orvo_lapack_xgeqrf(matrix_view<T> a, T* tau, T* work, int64_t lwork) {
  if (a.rows <= 0 || a.cols <= 0) return;
  const qr_blocks blocks(a.rows, a.cols);
  // Declared out here so that the memory lasts until the last panel is done.
  work_buffer<T> allocated;
  if (lwork < blocks.work()) {
    allocated = work_buffer<T>(blocks.work());
    if (!allocated) return orvo_lapack_geqr2(a, tau, work);
    work = allocated.data();
  }

  // The first nb * nb elements hold the triangular factor of the current panel, the nb * targets
  // after them the scratch for applying it.
  T* const t = work;
  T* const scratch = work + blocks.nb * blocks.nb;
  // No panel reaches beyond min(m, n), so each has at least as many rows as columns. In a wide
  // matrix the last panel still updates the columns to its right.
  in_blocks({0, std::min(a.rows, a.cols)}, blocks.nb, [&](range columns) {
    const range rows = {columns.first, a.rows};
    const matrix_view<T> panel = a.block(rows, columns);
    orvo_lapack_xgeqrf_pf(panel, tau + columns.first, t, blocks.nb);
    in_blocks({columns.last, a.cols}, blocks.targets, [&](range targets) {
      orvo_lapack_larfb_team<T>({}, panel, t, blocks.nb, a.block(rows, targets), scratch);
    });
  });
}

template <class T>
int64_t orvo_lapack_xgelqf(int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* work, int64_t lwork) {
  int64_t info;
  archive::gelqf<T>(m, n, a, lda, tau, work, lwork, &info);
  if (info == 0 && m == 0) store_work_size(work, 1);  // the archive answers a query with 0, and then refuses that
  return info;
}

#define INSTANTIATE(p, T)                                                                              \
  template void orvo_lapack_apply_to_rest(panel_kind, matrix_view<const T>, const T*, matrix_view<T>); \
  template void orvo_lapack_geqr2(matrix_view<T>, T*, T*);                                             \
  template void orvo_lapack_xgeqrf_pf(matrix_view<T>, T*, T*, int64_t);                                \
  template void orvo_lapack_xgeqlf_pf(matrix_view<T>, T*, T*, int64_t);                                \
  template void orvo_lapack_xgelqf_pf(matrix_view<T>, T*, T*, int64_t, T*);                            \
  template void orvo_lapack_xgeqrf(matrix_view<T>, T*, T*, int64_t);                                   \
  template int64_t orvo_lapack_xgelqf(int64_t, int64_t, T*, int64_t, T*, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
