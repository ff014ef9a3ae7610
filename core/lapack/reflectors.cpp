/*
 * Makes Householder reflectors and applies them, partly through the LAPACK archive and partly from
 * inner products that the caller already has. On the second path larfgn yields beta, tau and a
 * scale factor, dfirstval turns the inner products into update coefficients, and larfser updates
 * the rows with these. Flag 0 means that x is still unscaled after larfgn.
 */
#include "core/lapack/reflectors.hpp"

#include "core/blas/level1.hpp"
#include "core/lapack/routines.hpp"

ORVO_LAPACK_ROUTINE(larfg, void(int64_t n, T* alpha, T* x, int64_t incx, T* tau))
ORVO_LAPACK_ROUTINE(larft, void(char direct, char storev, int64_t n, int64_t k, const T* v, int64_t ldv, const T* tau,
                                T* t, int64_t ldt))
ORVO_LAPACK_ROUTINE(larfb,
                    void(char side, char trans, char direct, char storev, int64_t m, int64_t n, int64_t k, const T* v,
                         int64_t ldv, const T* t, int64_t ldt, T* c, int64_t ldc, T* work, int64_t ldwork))

using namespace orvo;

template <class T>
void orvo_lapack_larfg(int64_t n, T* alpha, T* x, int64_t incx, T* tau) {
  archive::larfg<T>(n, alpha, x, incx, tau);
}

template <class T>
void orvo_lapack_larft(char direct, char storev, int64_t n, int64_t k, const T* v, int64_t ldv, const T* tau, T* t,
                       int64_t ldt) {
  archive::larft<T>(direct, storev, n, k, v, ldv, tau, t, ldt);
}

template <class T>
void orvo_lapack_larfb(char side, char trans, char direct, char storev, int64_t m, int64_t n, int64_t k, const T* v,
                       int64_t ldv, const T* t, int64_t ldt, T* c, int64_t ldc, T* work, int64_t ldwork) {
  // Every letter but N means the conjugate transpose here, so a 'T' with complex data is sent as
  // 'C'.
  if (upper(trans) != 'N') trans = is_complex<T> ? 'C' : 'T';
  archive::larfb<T>(side, trans, direct, storev, m, n, k, v, ldv, t, ldt, c, ldc, work, ldwork);
}

template <class T>
int64_t orvo_lapack_checkvec(int64_t n, const T* products, real_of<T> tol) {
  for (int64_t i = 0; i < n; ++i) {
    const real_of<T> modulus = std::abs(products[i]);
    // NaN passes both comparisons, hence the finiteness test; the test for 0 matters when tol is
    // 0.
    if (!std::isfinite(modulus) || modulus < tol || modulus == 0) return 1;
  }
  return 0;
}

// With flag 0, x is left alone and the result is the factor that makes it the tail of v. For alpha
// = 3 and xnorm2 = 16, beta is -5, tau 1.6 and the factor 1/8.
template <class T>
T orvo_lapack_larfgn(int64_t n, T* alpha, T* x, int64_t incx, T xnorm2, T* tau, int64_t flag) {
  if (flag != 0) {
    orvo_lapack_larfg(n, alpha, x, incx, tau);
    return T(1);
  }
  const T old = *alpha;
  // The sign opposite to that of alpha's real part avoids cancellation in old - beta.
  const real_of<T> beta = -std::copysign(std::hypot(std::abs(old), std::sqrt(std::real(xnorm2))), std::real(old));
  *alpha = beta;
  *tau = (beta - old) / beta;
  return T(1) / (old - beta);
}

// products[c] comes in as a_c^H x with the unscaled x. For x = (4), a column (1, 2) and the
// numbers above, 8 becomes -1.6 (1 + 8 / 8) = -3.2.
template <class T>
void orvo_lapack_dfirstval(int64_t n, T* products, const T* row, int64_t lda, T s, T tau) {
  for (int64_t c = 0; c < n; ++c) products[c] = -tau * (conjugate(row[c * lda]) + s * products[c]);
}

template <class T>
void orvo_lapack_larfser(int64_t flag, bool holds_diagonal, matrix_view<T> rows, const T* coef) {
  // The 1 on top of v is not stored, so its row is updated separately and then left out.
  if (holds_diagonal) {
    for (int64_t c = 1; c < rows.cols; ++c) rows(0, c) += conjugate(coef[c]);
    rows = rows.from(1, 0);
  }
  // coef[0] is the scale factor, no coefficient. The scaling must precede the updates, which read
  // the finished v.
  if (flag == 0) orvo_blas_xscal(rows.rows, coef[0], rows.data, 1);
  for (int64_t c = 1; c < rows.cols; ++c)
    orvo_blas_xaxpy(rows.rows, conjugate(coef[c]), rows.data, 1, rows.at(0, c), 1);
}

#define INSTANTIATE(p, T)                                                                                         \
  template void orvo_lapack_larfg(int64_t, T*, T*, int64_t, T*);                                                  \
  template void orvo_lapack_larft(char, char, int64_t, int64_t, const T*, int64_t, const T*, T*, int64_t);        \
  template void orvo_lapack_larfb(char, char, char, char, int64_t, int64_t, int64_t, const T*, int64_t, const T*, \
                                  int64_t, T*, int64_t, T*, int64_t);                                             \
  template int64_t orvo_lapack_checkvec(int64_t, const T*, real_of<T>);                                           \
  template T orvo_lapack_larfgn(int64_t, T*, T*, int64_t, T, T*, int64_t);                                        \
  template void orvo_lapack_dfirstval(int64_t, T*, const T*, int64_t, T, T);                                      \
  template void orvo_lapack_larfser(int64_t, bool, matrix_view<T>, const T*);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
