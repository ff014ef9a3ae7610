#include "core/blas/level3.hpp"

#include <algorithm>

#include "core/blas/openblas.hpp"

using orvo::blas_routines;
using orvo::is_complex;
using orvo::known_trans;
using orvo::real_of;

template <class T>
void orvo_blas_xgemm(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                     const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  transa = known_trans(transa);
  transb = known_trans(transb);
  blas_routines<T>::gemm(&transa, &transb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
}

template <class T>
void orvo_blas_xgemm3m(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                       const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  // Below this, it takes longer to pack and add the parts than to compute the fourth product.
  if (std::min({m, n, 4 * k}) < 64)
    return orvo_blas_xgemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  transa = known_trans(transa);
  transb = known_trans(transb);
  blas_routines<T>::gemm3m(&transa, &transb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
}

template <class T>
void orvo_blas_xsymm(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* b,
                     int64_t ldb, T beta, T* c, int64_t ldc) {
  blas_routines<T>::symm(&side, &uplo, &m, &n, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
}

template <class T>
void orvo_blas_xhemm(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* b,
                     int64_t ldb, T beta, T* c, int64_t ldc) {
  if constexpr (is_complex<T>)
    blas_routines<T>::hemm(&side, &uplo, &m, &n, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
  else
    orvo_blas_xsymm(side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);
}

template <class T>
void orvo_blas_xsyrk(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda, T beta, T* c,
                     int64_t ldc) {
  blas_routines<T>::syrk(&uplo, &trans, &n, &k, &alpha, a, &lda, &beta, c, &ldc);
}

template <class T>
void orvo_blas_xherk(char uplo, char trans, int64_t n, int64_t k, real_of<T> alpha, const T* a, int64_t lda,
                     real_of<T> beta, T* c, int64_t ldc) {
  if constexpr (is_complex<T>)
    blas_routines<T>::herk(&uplo, &trans, &n, &k, &alpha, a, &lda, &beta, c, &ldc);
  else
    orvo_blas_xsyrk(uplo, trans, n, k, alpha, a, lda, beta, c, ldc);
}

template <class T>
void orvo_blas_xsyr2k(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda, const T* b,
                      int64_t ldb, T beta, T* c, int64_t ldc) {
  blas_routines<T>::syr2k(&uplo, &trans, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
}

template <class T>
void orvo_blas_xher2k(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda, const T* b,
                      int64_t ldb, real_of<T> beta, T* c, int64_t ldc) {
  if constexpr (is_complex<T>)
    blas_routines<T>::her2k(&uplo, &trans, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
  else
    orvo_blas_xsyr2k(uplo, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

template <class T>
void orvo_blas_xtrmm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha, const T* a,
                     int64_t lda, T* b, int64_t ldb) {
  transa = known_trans(transa);
  blas_routines<T>::trmm(&side, &uplo, &transa, &diag, &m, &n, &alpha, a, &lda, b, &ldb);
}

template <class T>
void orvo_blas_xtrsm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha, const T* a,
                     int64_t lda, T* b, int64_t ldb) {
  transa = known_trans(transa);
  blas_routines<T>::trsm(&side, &uplo, &transa, &diag, &m, &n, &alpha, a, &lda, b, &ldb);
}

#define INSTANTIATE(p, T)                                                                                              \
  template void orvo_blas_xgemm(char, char, int64_t, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*, \
                                int64_t);                                                                              \
  template void orvo_blas_xsymm(char, char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*,          \
                                int64_t);                                                                              \
  template void orvo_blas_xhemm(char, char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*,          \
                                int64_t);                                                                              \
  template void orvo_blas_xsyrk(char, char, int64_t, int64_t, T, const T*, int64_t, T, T*, int64_t);                   \
  template void orvo_blas_xherk(char, char, int64_t, int64_t, real_of<T>, const T*, int64_t, real_of<T>, T*, int64_t); \
  template void orvo_blas_xsyr2k(char, char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*,         \
                                 int64_t);                                                                             \
  template void orvo_blas_xher2k(char, char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, real_of<T>,    \
                                 T*, int64_t);                                                                         \
  template void orvo_blas_xtrmm(char, char, char, char, int64_t, int64_t, T, const T*, int64_t, T*, int64_t);          \
  template void orvo_blas_xtrsm(char, char, char, char, int64_t, int64_t, T, const T*, int64_t, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

#define INSTANTIATE_COMPLEX(p, T)                                                                                    \
  template void orvo_blas_xgemm3m(char, char, int64_t, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, \
                                  T*, int64_t);
ORVO_FOR_EACH_COMPLEX(INSTANTIATE_COMPLEX)
