#include "core/blas/level2.hpp"

#include "core/blas/openblas.hpp"

using namespace orvo;

/// OpenBLAS would take further letters.
static char known_trans(char trans) { return is_trans(trans) ? trans : '?'; }

template <class T>
void orvo_blas_xgemv(char trans, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx,
                     T beta, T* y, int64_t incy) {
  const char letter = known_trans(trans);
  blas_routines<T>::gemv(&letter, &m, &n, &alpha, a, &lda, x, &incx, &beta, y, &incy);
}

template <class T>
void orvo_blas_xger(int64_t m, int64_t n, T alpha, const T* x, int64_t incx, const T* y, int64_t incy, T* a,
                    int64_t lda) {
  blas_routines<T>::ger(&m, &n, &alpha, x, &incx, y, &incy, a, &lda);
}

template <class T>
void orvo_blas_xgerc(int64_t m, int64_t n, T alpha, const T* x, int64_t incx, const T* y, int64_t incy, T* a,
                     int64_t lda) {
  if constexpr (is_complex<T>)
    blas_routines<T>::gerc(&m, &n, &alpha, x, &incx, y, &incy, a, &lda);
  else
    orvo_blas_xger(m, n, alpha, x, incx, y, incy, a, lda);
}

template <class T>
void orvo_blas_xsymv(char uplo, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx, T beta, T* y,
                     int64_t incy) {
  blas_routines<T>::symv(&uplo, &n, &alpha, a, &lda, x, &incx, &beta, y, &incy);
}

template <class T>
void orvo_blas_xsyr(char uplo, int64_t n, T alpha, const T* x, int64_t incx, T* a, int64_t lda) {
  blas_routines<T>::syr(&uplo, &n, &alpha, x, &incx, a, &lda);
}

template <class T>
void orvo_blas_xsyr2(char uplo, int64_t n, T alpha, const T* x, int64_t incx, const T* y, int64_t incy, T* a,
                     int64_t lda) {
  blas_routines<T>::syr2(&uplo, &n, &alpha, x, &incx, y, &incy, a, &lda);
}

template <class T>
void orvo_blas_xtrmv(char uplo, char trans, char diag, int64_t n, const T* a, int64_t lda, T* x, int64_t incx) {
  const char letter = known_trans(trans);
  blas_routines<T>::trmv(&uplo, &letter, &diag, &n, a, &lda, x, &incx);
}

template <class T>
void orvo_blas_xtrsv(char uplo, char trans, char diag, int64_t n, const T* a, int64_t lda, T* x, int64_t incx) {
  const char letter = known_trans(trans);
  blas_routines<T>::trsv(&uplo, &letter, &diag, &n, a, &lda, x, &incx);
}

#define INSTANTIATE(p, T)                                                                                         \
  template void orvo_blas_xgemv(char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*, int64_t); \
  template void orvo_blas_xger(int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T*, int64_t);           \
  template void orvo_blas_xgerc(int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T*, int64_t);          \
  template void orvo_blas_xtrmv(char, char, char, int64_t, const T*, int64_t, T*, int64_t);                       \
  template void orvo_blas_xtrsv(char, char, char, int64_t, const T*, int64_t, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

#define INSTANTIATE_REAL(p, T)                                                                           \
  template void orvo_blas_xsymv(char, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*, int64_t); \
  template void orvo_blas_xsyr(char, int64_t, T, const T*, int64_t, T*, int64_t);                        \
  template void orvo_blas_xsyr2(char, int64_t, T, const T*, int64_t, const T*, int64_t, T*, int64_t);
ORVO_FOR_EACH_REAL(INSTANTIATE_REAL)
