/*
 * Makes one reflector at a time and applies it from the left, the right or both sides. The vector
 * stays in the caller's storage with a 1 at its head, so a reflector can be used only until that
 * storage is overwritten, and the caller has to put beta back itself. Each application first forms
 * a product with v in work, then makes a low-rank update.
 */
#include "core/lapack/band/reflect.hpp"

#include "core/blas/level1.hpp"
#include "core/blas/level2.hpp"
#include "core/lapack/qr/reflectors.hpp"
#include "core/lapack/routines.hpp"

// These take a stride for v, which is needed when it lies along a row.
ORVO_LAPACK_TWINS(symv, hemv,
                  void(char uplo, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx, T beta, T* y,
                       int64_t incy))
ORVO_LAPACK_TWINS(syr2, her2,
                  void(char uplo, int64_t n, T alpha, const T* x, int64_t incx, const T* y, int64_t incy, T* a,
                       int64_t lda))

namespace orvo {

template <class T>
short_reflector<T> reflector_in_place(bool of_row, T* x, int64_t length, int64_t inc) {
  // x H = (beta, 0, ...) is the same as H^H x^H = (beta, 0, ...)^T, so a conjugated row can be
  // treated like a column.
  if (is_complex<T> && of_row)
    for (int64_t i = 0; i < length; ++i) x[i * inc] = conjugate(x[i * inc]);
  // At length 1 the tail is empty, and the pointer stays on x instead of moving past the vector.
  T* tail = length > 1 ? x + inc : x;
  const T xnorm2 = orvo_blas_xdotc(length - 1, tail, inc, tail, inc);
  const int64_t flag = orvo_lapack_checkvec(1, &xnorm2, least_safe_product<T>);
  short_reflector<T> h{x, length, inc, T(0), x[0]};
  const T scale = orvo_lapack_larfgn(length, &h.beta, tail, inc, xnorm2, &h.tau, flag);
  if (flag == 0) orvo_blas_xscal(length - 1, scale, tail, inc);
  // The old leading element went into h.beta above, so nothing is lost here.
  x[0] = T(1);
  return h;
}

template <class T>
void reflect_rows(const short_reflector<T>& h, matrix_view<T> c, T* work) {
  if (c.cols <= 0 || h.tau == T(0)) return;
  orvo_blas_xgemv('C', c.rows, c.cols, T(1), c.data, c.ld, h.v, h.inc, T(0), work, 1);
  // work holds C^H v, so this subtracts conj(tau) v v^H C.
  orvo_blas_xgerc(c.rows, c.cols, -conjugate(h.tau), h.v, h.inc, work, 1, c.data, c.ld);
}

template <class T>
void reflect_columns(const short_reflector<T>& h, matrix_view<T> c, T* work) {
  if (c.rows <= 0 || h.tau == T(0)) return;
  orvo_blas_xgemv('N', c.rows, c.cols, T(1), c.data, c.ld, h.v, h.inc, T(0), work, 1);
  orvo_blas_xgerc(c.rows, c.cols, -h.tau, work, 1, h.v, h.inc, c.data, c.ld);
}

template <class T>
void reflect_both_sides(const short_reflector<T>& h, char uplo, T* a, int64_t lda, T* work) {
  if (h.tau == T(0)) return;
  const int64_t n = h.length;
  // w = tau A v - (tau / 2) ((tau A v)^H v) v
  std::fill_n(work, n, T(0));
  // Both products are added to work, hence the zeros above.
  if (h.inc == 1)
    orvo_blas_xsymv_kernel(uplo, n, {0, n}, h.tau, a, lda, h.v, work);
  else
    archive::symv<T>(uplo, n, h.tau, a, lda, h.v, h.inc, T(1), work, 1);
  // The correction makes two rank-one terms suffice. With n = 1, v = 1, tau = 2 and A = 3, tau A v
  // is 6, w is 6 - 6 = 0 and A stays 3, as (-1) 3 (-1) demands.
  orvo_blas_xaxpy(n, -h.tau / real_of<T>(2) * orvo_blas_xdotc(n, work, 1, h.v, h.inc), h.v, h.inc, work, 1);
  // A -= v w^H + w v^H
  if (h.inc == 1)
    orvo_blas_xsyr2_in_thread(uplo, n, {0, n}, T(-1), h.v, 1, work, 1, a, lda);
  else
    archive::syr2<T>(uplo, n, T(-1), h.v, h.inc, work, 1, a, lda);
}

#define INSTANTIATE(p, T)                                                       \
  template short_reflector<T> reflector_in_place(bool, T*, int64_t, int64_t);   \
  template void reflect_rows(const short_reflector<T>&, matrix_view<T>, T*);    \
  template void reflect_columns(const short_reflector<T>&, matrix_view<T>, T*); \
  template void reflect_both_sides(const short_reflector<T>&, char, T*, int64_t, T*);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

}  // namespace orvo
