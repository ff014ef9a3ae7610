// The QR factorization and the panels as the rest of the library calls them: the exported routines with scalars by
// value. They return their info.
#pragma once

#include "core/blas/refused.hpp"
#include "core/lapack/basics.hpp"

/// A = Q R
template <class T>
int64_t orvo_lapack_geqrf(int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* work, int64_t lwork);
/// A = Q R of a tall panel, with the triangular factor, on at most `budget` threads; work holds n elements for each of
/// them but one.
template <class T>
void orvo_lapack_geqrf_pf(int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* t, int64_t ldt, T* work,
                          orvo::real_of<T> tol, int64_t budget);
/// The same without the triangular factor
template <class T>
void orvo_lapack_geqrf_pfnr(int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* work, int64_t lwork);
/// A = Q L of a tall panel, with the triangular factor
template <class T>
int64_t orvo_lapack_geqlf_pf(int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* t, int64_t ldt, T* work,
                             int64_t lwork);

namespace orvo {

constexpr int64_t refused_by_panel(int64_t m, int64_t n, int64_t lda) {
  if (m < 0) return 1;
  if (n < 0) return 2;
  return is_short(lda, m) ? 4 : 0;
}

constexpr int64_t refused_by_geqrf(int64_t m, int64_t n, int64_t lda, int64_t lwork) {
  if (const int64_t position = refused_by_panel(m, n, lda)) return position;
  return lwork != work_query && is_short(lwork, m == 0 ? 0 : n) ? 7 : 0;
}

/// The QR factorization by teams on a panel graph
struct qr_plan {
  int64_t threads;
  int64_t team_size;
  int64_t first_width, width;  // of the panels
  int64_t widest_run;          // panels that one update takes

  int64_t ldt() const { return widest_run * width; }
  // The areas of the work array, in elements
  int64_t panel_work() const { return (threads + 1) * ldt() * ldt(); }
  int64_t update_work_of_thread() const { return width * ldt(); }
  int64_t triangles(int64_t k) const { return ldt() * ldt() * (k / ldt() + 1); }
  int64_t work(int64_t k) const { return panel_work() + threads * update_work_of_thread() + triangles(k); }
};

enum class qr_outcome { done, stopped, no_memory };

/// work holds plan.work(min(m, n)) elements. Without memory nothing is touched.
template <class T>
qr_outcome factor_qr_in_teams(const qr_plan& plan, matrix_view<T> a, T* tau, T* work);

}  // namespace orvo
