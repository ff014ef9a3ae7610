/*
 * Forms a product of depth 1 column by column: each column of C receives x times one scaled
 * element of y. Where x can't be used in place, it is copied strip by strip, so that update_column
 * sees contiguous elements only. An alpha of 0 leaves just the scaling of C.
 */
#include "core/blas/gemm/gemmger.hpp"

#include <algorithm>

#include "core/vector_part.hpp"

using orvo::conjugate;

namespace {

/// c = f x + beta c
template <class T>
void update_column(int64_t m, T f, const T* x, T beta, T* c) {
  // With beta 0, C may hold anything, and a NaN in it would survive a multiplication by 0.
  if (beta == T(0))
    for (int64_t i = 0; i < m; ++i) c[i] = f * x[i];
  else if (beta == T(1))
    for (int64_t i = 0; i < m; ++i) c[i] += f * x[i];
  else
    for (int64_t i = 0; i < m; ++i) c[i] = f * x[i] + beta * c[i];
}

}  // namespace

template <class T>
void orvo_blas_xgemmger(char transa, char transb, int64_t m, int64_t n, T alpha, const T* x, int64_t incx, const T* y,
                        int64_t incy, T beta, T* c, int64_t ldc) {
  if (m <= 0 || n <= 0) return;
  if (alpha == T(0)) return orvo_blas_gemm_mscale(m, n, beta, c, ldc);
  const bool conj_a = orvo::upper(transa) == 'C', conj_b = orvo::upper(transb) == 'C';
  x = orvo::first_element(x, m, incx);
  y = orvo::first_element(y, n, incy);

  // Columns run over contiguous elements: others are gathered, a strip of rows at a time.
  constexpr int64_t strip = 512;
  // For real numbers 'C' changes nothing, so x is then used in place if its increment is 1.
  const bool gather = incx != 1 || (conj_a && orvo::is_complex<T>);
  T gathered[strip];
  // Without a copy one pass covers all m rows. With it, m = 1000 gives strips of 512 and 488 rows,
  // and y is read again for each.
  for (int64_t i0 = 0; i0 < m; i0 += gather ? strip : m) {
    const int64_t rows = gather ? std::min(strip, m - i0) : m;
    if (gather)
      for (int64_t i = 0; i < rows; ++i) {
        const T value = x[(i0 + i) * incx];
        gathered[i] = conj_a ? conjugate(value) : value;
      }
    for (int64_t j = 0; j < n; ++j) {
      const T value = y[j * incy];
      update_column(rows, alpha * (conj_b ? conjugate(value) : value), gather ? gathered : x, beta, c + i0 + j * ldc);
    }
  }
}

template <class T>
void orvo_blas_gemm_mscale(int64_t m, int64_t n, T factor, T* c, int64_t ldc) {
  if (factor == T(1)) return;
  for (int64_t j = 0; j < n; ++j) {
    T* column = c + j * ldc;
    // Zeros are stored because 0 times a NaN or an infinity is NaN.
    if (factor == T(0))
      std::fill_n(column, std::max<int64_t>(m, 0), T(0));
    else
      for (int64_t i = 0; i < m; ++i) column[i] *= factor;
  }
}

#define INSTANTIATE(p, T)                                                                                        \
  template void orvo_blas_xgemmger(char, char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*, \
                                   int64_t);                                                                     \
  template void orvo_blas_gemm_mscale(int64_t, int64_t, T, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
