// The scratch holds the result of section 0, then two conjugated short rows for the updates. Section 1 leaves its
// result at the head of column i of X or Y.
#include "core/lapack/reduction/bidiagonal.hpp"

#include "core/blas/level1.hpp"
#include "core/blas/level2.hpp"
#include "core/lapack/qr/reflectors.hpp"
#include "core/lapack/routines.hpp"

ORVO_LAPACK_ROUTINE(labrd, void(int64_t m, int64_t n, int64_t nb, T* a, int64_t lda, real_of<T>* d, real_of<T>* e,
                                T* tauq, T* taup, T* x, int64_t ldx, T* y, int64_t ldy))

namespace orvo {
namespace {

/// y = op(F) x + beta y; nothing for an empty F
template <class T>
void multiply(char trans, matrix_view<T> f, const T* x, int64_t incx, T beta, T* y) {
  // An empty F leaves y unscaled as well, so even beta = 0 does not clear it then.
  if (f.rows > 0 && f.cols > 0) orvo_blas_xgemv(trans, f.rows, f.cols, T(1), f.data, f.ld, x, incx, beta, y, 1);
}

/// y -= op(F) x
template <class T>
void subtract(char trans, matrix_view<T> f, const T* x, T* y, int64_t incy = 1) {
  if (f.rows > 0 && f.cols > 0) orvo_blas_xgemv(trans, f.rows, f.cols, T(-1), f.data, f.ld, x, 1, T(1), y, incy);
}

// Both pointers stand for element 0, not for r.first. With equal pointers and increments the
// elements are conjugated in place.
template <class T>
void copy_conjugated(range r, const T* from, int64_t from_inc, T* to, int64_t to_inc) {
  for (int64_t j = r.first; j < r.last; ++j) to[j * to_inc] = conjugate(from[j * from_inc]);
}

/// Returns beta.
template <class T>
real_of<T> reflect(int64_t length, T* x, int64_t inc, T* tau, bool with_unit) {
  // larfg gets a copy of the head, so beta never lands in x: x[0] becomes 1 or keeps its old
  // value. At length 1 there is no tail, and x itself is passed to avoid a pointer beyond the
  // data.
  T alpha = x[0];
  orvo_lapack_larfg(length, &alpha, length > 1 ? x + inc : x, inc, tau);
  if (with_unit) x[0] = T(1);
  return std::real(alpha);
}

}  // namespace

template <class T>
void bidiagonal_panel<T>::prepare_column_update(int64_t i) const {
  // The scratch is shared by all threads of a step. With nb = 32 its parts begin at 0, 32 and 64;
  // both kinds of update use the one at 32, so a column update must be over before a row update is
  // prepared.
  copy_conjugated({0, i}, y.at(i, 0), y.ld, scratch + x.cols, 1);
}

template <class T>
void bidiagonal_panel<T>::update_column(int64_t i, range rows) const {
  subtract('N', a.block(rows, {0, i}), scratch + x.cols, a.at(rows.first, i));
  // Column i of A above the panel's active rows holds elements of U^H, since store_row conjugates
  // u on its way back. So they are used as they stand, and store_row must have run for the earlier
  // rows.
  subtract('N', x.block(rows, {0, v_rows(i).first}), a.at(0, i), a.at(rows.first, i));
}

template <class T>
void bidiagonal_panel<T>::prepare_row_update(int64_t i) const {
  copy_conjugated({0, u_columns(i).first}, a.at(i, 0), a.ld, scratch + x.cols, 1);
  copy_conjugated({0, i}, x.at(i, 0), x.ld, scratch + 2 * x.cols, 1);
}

template <class T>
void bidiagonal_panel<T>::update_row(int64_t i, range columns) const {
  // The working row is conjugated, so the update is too: V Y^H turns into Y times the conjugated
  // row i of V, and X U^H into U times the conjugated row i of X.
  T* part = row + columns.first * row_inc;
  subtract('N', y.block(columns, {0, u_columns(i).first}), scratch + x.cols, part, row_inc);
  subtract('C', a.block({0, i}, columns), scratch + 2 * x.cols, part, row_inc);
}

template <class T>
void bidiagonal_panel<T>::load_row(int64_t i, range columns) const {
  // If the working row is row i itself, this conjugates it in place, and a second call would undo
  // the first.
  copy_conjugated(columns, a.at(i, 0), a.ld, row, row_inc);
}

template <class T>
void bidiagonal_panel<T>::store_row(int64_t i, range columns) const {
  copy_conjugated(columns, row, row_inc, a.at(i, 0), a.ld);
}

template <class T>
void bidiagonal_panel<T>::reflect_column(int64_t i) const {
  const range rows = v_rows(i);
  // The reflector made first in a step gives the diagonal, the other one the off-diagonal. For a 5
  // x 3 matrix that is v, so its betas go to d; for 3 x 5 they go to e.
  real_of<T>* betas = upper() ? d : e;
  betas[i] = reflect(rows.size(), a.at(rows.first, i), 1, tauq + i, i + 1 < a.cols);
}

template <class T>
void bidiagonal_panel<T>::reflect_row(int64_t i) const {
  const range columns = u_columns(i);
  real_of<T>* betas = upper() ? e : d;
  betas[i] = reflect(columns.size(), row + columns.first * row_inc, row_inc, taup + i, i + 1 < a.rows);
}

template <class T>
void bidiagonal_panel<T>::multiply_for_y(int64_t i, range columns) const {
  // Each column of A gives one element of Y, so threads with separate column ranges write to
  // separate places. The 1 at the head of v must be in place.
  multiply('C', a.block(v_rows(i), columns), a.at(v_rows(i).first, i), 1, T(0), y.at(columns.first, i));
}

template <class T>
void bidiagonal_panel<T>::section_for_y(int64_t i, int64_t section) const {
  const range rows = v_rows(i);
  const T* v = a.at(rows.first, i);
  // Both results are complete sums over the rows of v, and finish_y needs them whole. The head of
  // column i of Y is free for section 1, because the part of Y in use starts below it.
  if (section == 0)
    multiply('C', a.block(rows, {0, i}), v, 1, T(0), scratch);  // V^H v
  else
    multiply('C', x.block(rows, {0, rows.first}), v, 1, T(0), y.at(0, i));  // X^H v
}

template <class T>
void bidiagonal_panel<T>::finish_y(int64_t i, range columns) const {
  T* part = y.at(columns.first, i);
  subtract('N', y.block(columns, {0, i}), scratch, part);
  subtract('C', a.block({0, v_rows(i).first}, columns), y.at(0, i), part);
  // tauq multiplies all three terms, so the scaling comes last.
  orvo_blas_xscal(columns.size(), tauq[i], part, 1);
}

template <class T>
void bidiagonal_panel<T>::multiply_for_x(int64_t i, range columns, T beta, T* target) const {
  // A range of columns gives only a partial sum for every row, so threads need targets of their
  // own. On one target, columns {3, 6} with beta 0 and then {6, 9} with beta 1 give the product
  // for {3, 9}.
  multiply('N', a.block({i + 1, a.rows}, columns), row + columns.first * row_inc, row_inc, beta, target + i + 1);
}

template <class T>
void bidiagonal_panel<T>::section_for_x(int64_t i, int64_t section) const {
  const range columns = u_columns(i);
  const T* u = row + columns.first * row_inc;
  // Overwrites V^H v, so finish_y must be done with it. If m >= n, column i of Y is also among the
  // factors here.
  if (section == 0)
    multiply('C', y.block(columns, {0, columns.first}), u, row_inc, T(0), scratch);  // Y^H u
  else
    multiply('N', a.block({0, i}, columns), u, row_inc, T(0), x.at(0, i));  // U^H u
}

template <class T>
void bidiagonal_panel<T>::finish_x(int64_t i, range rows) const {
  T* part = x.at(rows.first, i);
  // `part` must already hold A u, with the partial sums of all column ranges added up.
  subtract('N', a.block(rows, {0, u_columns(i).first}), scratch, part);
  subtract('N', x.block(rows, {0, i}), x.at(0, i), part);
  orvo_blas_xscal(rows.size(), taup[i], part, 1);
}

}  // namespace orvo

using namespace orvo;

template <class T>
void orvo_lapack_xlabrd(int64_t m, int64_t n, int64_t nb, T* a, int64_t lda, real_of<T>* d, real_of<T>* e, T* tauq,
                        T* taup, T* x, int64_t ldx, T* y, int64_t ldy) {
  archive::labrd<T>(m, n, nb, a, lda, d, e, tauq, taup, x, ldx, y, ldy);
}

#define INSTANTIATE(p, T)                                                                                        \
  template struct orvo::bidiagonal_panel<T>;                                                                     \
  template void orvo_lapack_xlabrd(int64_t, int64_t, int64_t, T*, int64_t, real_of<T>*, real_of<T>*, T*, T*, T*, \
                                   int64_t, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
