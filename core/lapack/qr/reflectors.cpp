/*
 * Makes Householder reflectors and applies them in blocks. Some routines hand their arguments to
 * LAPACK; the others build a reflector from inner products that the caller already has. Those
 * follow an order: the flag of orvo_lapack_checkvec goes to orvo_lapack_larfgn, whose s and tau go
 * to orvo_lapack_dfirstval. With the flag 1 x is overwritten by v, so products taken with the old
 * x no longer fit.
 */
#include "core/lapack/qr/reflectors.hpp"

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
  // Any letter but N becomes the conjugate transpose of the type, so 'T' conjugates too if T is
  // complex.
  if (upper(trans) != 'N') trans = is_complex<T> ? 'C' : 'T';
  archive::larfb<T>(side, trans, direct, storev, m, n, k, v, ldv, t, ldt, c, ldc, work, ldwork);
}

template <class T>
int64_t orvo_lapack_checkvec(int64_t n, const T* products, real_of<T> tol) {
  for (int64_t i = 0; i < n; ++i) {
    const real_of<T> size = magnitude(products[i]);
    // isfinite also catches NaN, for which both comparisons are false. The test for zero matters
    // when tol is 0.
    if (!std::isfinite(size) || size < tol || size == 0) return 1;
  }
  return 0;
}

template <class T>
T orvo_lapack_larfgn(int64_t n, T* alpha, T* x, int64_t incx, T xnorm2, T* tau, int64_t flag) {
  if (flag != 0) {
    orvo_lapack_larfg(n, alpha, x, incx, tau);
    return T(1);
  }
  const T old = *alpha;
  // beta takes the sign opposite to Re(alpha), so old - beta cannot cancel. With alpha = 3 and
  // xnorm2 = 16, beta = -5, tau = -8 / -5 = 1.6 and s = 1/8. alpha and xnorm2 must not both be
  // zero, as beta is a divisor.
  const real_of<T> beta = -std::copysign(std::hypot(std::abs(old), std::sqrt(std::real(xnorm2))), std::real(old));
  *alpha = beta;
  *tau = (beta - old) / beta;
  return T(1) / (old - beta);
}

template <class T>
void orvo_lapack_dfirstval(int64_t n, T* products, const T* row, int64_t lda, T s, T tau) {
  // The leading 1 of v contributes conj(row(c)). With row(c) = 2, p(c) = 8, s = 1/8 and tau = 1.6
  // the result is -1.6 (2 + 1) = -4.8.
  for (int64_t c = 0; c < n; ++c) products[c] = -tau * (conjugate(row[c * lda]) + s * products[c]);
}

#define INSTANTIATE(p, T)                                                                                         \
  template void orvo_lapack_larfg(int64_t, T*, T*, int64_t, T*);                                                  \
  template void orvo_lapack_larft(char, char, int64_t, int64_t, const T*, int64_t, const T*, T*, int64_t);        \
  template void orvo_lapack_larfb(char, char, char, char, int64_t, int64_t, int64_t, const T*, int64_t, const T*, \
                                  int64_t, T*, int64_t, T*, int64_t);                                             \
  template int64_t orvo_lapack_checkvec(int64_t, const T*, real_of<T>);                                           \
  template T orvo_lapack_larfgn(int64_t, T*, T*, int64_t, T, T*, int64_t);                                        \
  template void orvo_lapack_dfirstval(int64_t, T*, const T*, int64_t, T, T);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
