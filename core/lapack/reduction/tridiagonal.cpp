/*
 * Reduces a symmetric or Hermitian matrix to tridiagonal form, in panels or through LAPACK. In a
 * panel step update_column applies the earlier columns of V and W to the new column,
 * generate_reflector turns it into v, project forms V^H v and W^H v, and finish_w combines these
 * with A v into the new column of W. After the panel orvo_lapack_ps_syr2k_nb subtracts V W^H + W
 * V^H from the rest of the matrix. orvo_lapack_sytd2 reduces what the panels leave.
 */
#include "core/lapack/reduction/tridiagonal.hpp"

#include "core/blas/level1.hpp"
#include "core/blas/level2.hpp"
#include "core/blas/level3.hpp"
#include "core/lapack/qr/reflectors.hpp"
#include "core/lapack/routines.hpp"

// The calls below use the first name of each pair for real and complex types alike.
ORVO_LAPACK_TWINS(sytrd, hetrd,
                  void(char uplo, int64_t n, T* a, int64_t lda, real_of<T>* d, real_of<T>* e, T* tau, T* work,
                       int64_t lwork, int64_t* info))
ORVO_LAPACK_TWINS(sytd2, hetd2,
                  void(char uplo, int64_t n, T* a, int64_t lda, real_of<T>* d, real_of<T>* e, T* tau, int64_t* info))
ORVO_LAPACK_TWINS(sptrd, hptrd, void(char uplo, int64_t n, T* ap, real_of<T>* d, real_of<T>* e, T* tau, int64_t* info))
ORVO_LAPACK_ROUTINE(latrd,
                    void(char uplo, int64_t n, int64_t nb, T* a, int64_t lda, real_of<T>* e, T* tau, T* w, int64_t ldw))

namespace orvo {

template <class T>
void generate_reflector(const column_step& step, T* column, real_of<T>* e, T* tau) {
  // `column` begins at row 0 of the matrix. Once the 1 replaces alpha, the column serves as v in
  // products, and the off-diagonal element is found in e.
  T* alpha = column + step.unit;
  orvo_lapack_larfg(step.active.size(), alpha, column + step.tail.first, 1, tau + step.index);
  e[step.index] = std::real(*alpha);
  *alpha = T(1);
}

template <class T>
void complete_w(int64_t n, T tau, const T* v, T* y) {
  // Expects y = tau A v. The correction makes A - v w^H - w v^H the matrix transformed from both
  // sides. With tau = 1, v = (1, 1) and y = (2, 0) the factor is -1/2 * 2 = -1 and w = (1, -1).
  orvo_blas_xaxpy(n, -tau / real_of<T>(2) * orvo_blas_xdotc(n, y, 1, v, 1), v, 1, y, 1);
}

/// y -= F x
template <class T>
static void subtract_columns(matrix_view<T> f, const T* x, T* y) {
  if (f.cols > 0) orvo_blas_xgemv('N', f.rows, f.cols, T(-1), f.data, f.ld, x, 1, T(1), y, 1);
}

template <class T>
void tridiagonal_panel<T>::update_column(int64_t k, T* scratch) const {
  const int64_t i = step(k).column;
  // The diagonal element lies outside the active rows but needs the update too, so the range is
  // widened to row i.
  const range rows = hull(step(k).active, {i, i + 1});
  // A(rows, i) -= F(rows, earlier) G(i, earlier)^H
  const auto subtract = [&](matrix_view<T> f, matrix_view<T> g) {
    // Row i of G is conjugated into consecutive elements, one for each earlier step, so scratch
    // needs room for k of them. The second call overwrites those of the first.
    for (int64_t c = 0; c < k; ++c) scratch[c] = conjugate(g(i, earlier(k).first + c));
    subtract_columns(f.block(rows, earlier(k)), scratch, v.at(rows.first, own(k)));
  };
  subtract(v, w);
  subtract(w, v);
  // The diagonal of a Hermitian matrix is real; this drops the imaginary part that rounding may
  // leave.
  v(i, own(k)) = std::real(v(i, own(k)));
}

template <class T>
void tridiagonal_panel<T>::project(int64_t k, matrix_view<T> factor, T* products) const {
  // The first step has no earlier columns: `products` stays unset, and finish_w does not read it
  // then.
  if (k == 0) return;
  const range active = step(k).active;
  const matrix_view<T> f = factor.block(active, earlier(k));
  orvo_blas_xgemv('C', f.rows, f.cols, T(1), f.data, f.ld, v.at(active.first, own(k)), 1, T(0), products, 1);
}

template <class T>
void tridiagonal_panel<T>::finish_w(int64_t k, T tau, const T* of_v, const T* of_w) const {
  const range active = step(k).active;
  // On entry y must hold A v, with A as it was before the panel. The products are crossed on
  // purpose: V takes W^H v, and W takes V^H v. tau must be applied before complete_w, which
  // expects the scaled vector.
  T* y = w.at(active.first, own(k));
  // y = tau (A - V W^H - W V^H) v
  subtract_columns(v.block(active, earlier(k)), of_w, y);
  subtract_columns(w.block(active, earlier(k)), of_v, y);
  orvo_blas_xscal(active.size(), tau, y, 1);
  complete_w(active.size(), tau, v.at(active.first, own(k)), y);
}

}  // namespace orvo

using namespace orvo;

template <class T>
void orvo_lapack_ps_symv_nb(stored_triangle<T> a, range columns, T alpha, const T* x, T* y) {
  // An ld equal to `packed` marks packed storage and is no distance between columns, so that
  // kernel is not given one.
  if (a.ld == a.packed)
    orvo_blas_xspmv_kernel(a.uplo(), a.n, columns, alpha, a.a, x, y);
  else
    orvo_blas_xsymv_kernel(a.uplo(), a.n, columns, alpha, a.a, a.ld, x, y);
}

template <class T>
void orvo_lapack_ps_syr2k_nb(bool upper, range columns, matrix_view<T> v, matrix_view<T> w, T* c, int64_t ldc) {
  if (columns.empty()) return;
  const int64_t j = columns.first;
  // c points to row 0 of column columns.first, hence c + j for the diagonal block. her2k touches
  // only the stored triangle of that block. Calls with disjoint column ranges write to disjoint
  // columns.
  orvo_blas_xher2k(upper ? 'U' : 'L', 'N', columns.size(), v.cols, T(-1), v.at(j, 0), v.ld, w.at(j, 0), w.ld, 1, c + j,
                   ldc);
  // For columns {4, 6} of a matrix of order 10 these are rows 0 to 3 if upper, or rows 6 to 9 if
  // lower. The upper range at column 0 and the lower one at the end have none.
  const range rows = upper ? range{0, j} : range{columns.last, v.rows};  // beside the diagonal block
  if (rows.empty()) return;
  for (const auto& [f, g] : {std::pair{v, w}, std::pair{w, v}})
    orvo_blas_xgemm('N', 'C', rows.size(), columns.size(), v.cols, T(-1), f.at(rows.first, 0), f.ld, g.at(j, 0), g.ld,
                    T(1), c + rows.first, ldc);
}

template <class T>
void orvo_lapack_xsytrd(char uplo, int64_t n, T* a, int64_t lda, real_of<T>* d, real_of<T>* e, T* tau, T* work,
                        int64_t lwork) {
  int64_t info;
  archive::sytrd<T>(uplo, n, a, lda, d, e, tau, work, lwork, &info);
}

template <class T>
void orvo_lapack_xlatrd(char uplo, int64_t n, int64_t nb, T* a, int64_t lda, real_of<T>* e, T* tau, T* w, int64_t ldw) {
  archive::latrd<T>(uplo, n, nb, a, lda, e, tau, w, ldw);
}

template <class T>
void orvo_lapack_sytd2(stored_triangle<T> a, int64_t count, real_of<T>* d, real_of<T>* e, T* tau) {
  const stored_triangle<T> rest = a.rest(count);
  // d, e and tau are indexed by the whole matrix, while LAPACK counts from the start of the
  // remaining triangle, so all three are shifted alike.
  const int64_t first = a.unreduced(count).first;
  int64_t info;
  if (a.ld == a.packed)
    archive::sptrd<T>(a.uplo(), rest.n, rest.a, d + first, e + first, tau + first, &info);
  else
    archive::sytd2<T>(a.uplo(), rest.n, rest.a, a.ld, d + first, e + first, tau + first, &info);
}

#define INSTANTIATE(p, T)                                                                                  \
  template struct orvo::tridiagonal_panel<T>;                                                              \
  template void orvo::generate_reflector(const column_step&, T*, real_of<T>*, T*);                         \
  template void orvo::complete_w(int64_t, T, const T*, T*);                                                \
  template void orvo_lapack_ps_symv_nb(stored_triangle<T>, range, T, const T*, T*);                        \
  template void orvo_lapack_ps_syr2k_nb(bool, range, matrix_view<T>, matrix_view<T>, T*, int64_t);         \
  template void orvo_lapack_xsytrd(char, int64_t, T*, int64_t, real_of<T>*, real_of<T>*, T*, T*, int64_t); \
  template void orvo_lapack_xlatrd(char, int64_t, int64_t, T*, int64_t, real_of<T>*, T*, T*, int64_t);     \
  template void orvo_lapack_sytd2(stored_triangle<T>, int64_t, real_of<T>*, real_of<T>*, T*);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
