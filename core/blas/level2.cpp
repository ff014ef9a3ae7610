#include "core/blas/level2.hpp"

#include <algorithm>

#include "core/blas/add_columns.hpp"
#include "core/blas/level1.hpp"
#include "core/blas/openblas.hpp"
#include "core/range.hpp"
#include "core/vector_part.hpp"

using namespace orvo;

/// Whether A is some rows of a larger matrix. The processor doesn't foresee the jump from one column to the next.
static constexpr bool is_slab(int64_t m, int64_t lda) { return m >= 8 && lda >= 2 * m; }

/// y = alpha A x + beta y, y contiguous
template <class T>
static void multiply_slab(int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx, T beta,
                          T* y) {
  constexpr int64_t strip = 4096 / sizeof(T);  // rows: what is fetched ahead stays in the first cache
  constexpr int64_t width = 32;
  x = first_element(x, n, incx);
  for (int64_t i = 0; i < m; i += strip) {
    const int64_t rows = std::min(strip, m - i);
    for (int64_t k = i; k < i + rows; ++k) y[k] = scaled(beta, y[k]);
    in_blocks({0, n}, width, [&](range block) {
      T factors[width];
      for (int64_t j = block.first; j < block.last; ++j) factors[j - block.first] = alpha * x[j * incx];
      add_all_columns(rows, block.size(), factors, a + i + block.first * lda, lda, y + i, columns_at_once * lda);
    });
  }
}

/// y = factor a + beta y
template <class T>
static void multiply_column(int64_t m, T factor, const T* a, T beta, T* y, int64_t incy) {
  y = first_element(y, m, incy);
  for (int64_t i = 0; i < m; ++i) y[i * incy] = factor * a[i] + scaled(beta, y[i * incy]);
}

/// Whether y = alpha A x + beta y is asked for, with legal arguments and something to multiply
template <class T>
static bool is_plain_product(char trans, int64_t m, int64_t n, T alpha, int64_t lda, int64_t incx, int64_t incy) {
  return upper(trans) == 'N' && m > 0 && n > 0 && lda >= m && alpha != T(0) && incx != 0 && incy != 0;
}

/// With 2, 6, 10, ... rows the complex gemv of OpenBLAS reads one element beyond x, so it gets all columns but the
/// last.
template <class T>
static void gemv_within_bounds(gemv_routine<T>* gemv, char trans, int64_t m, int64_t n, T alpha, const T* a,
                               int64_t lda, const T* x, int64_t incx, T beta, T* y, int64_t incy) {
  if (m % 4 == 2 && is_plain_product(trans, m, n, alpha, lda, incx, incy)) {
    const T last = *orvo_blas_l1_part_base(x, n - 1, 1, n, incx);
    multiply_column(m, alpha * last, a + (n - 1) * lda, beta, y, incy);
    x = orvo_blas_l1_part_base(x, 0, n - 1, n, incx);
    --n;
    beta = 1;
  }
  gemv(&trans, &m, &n, &alpha, a, &lda, x, &incx, &beta, y, &incy);
}

// The linker sends every call of cgemv and zgemv here, also those of the archive's own LAPACK: there x is often a row
// of the caller's matrix, and the element beyond it lies a whole column past the end of the array.
#define WRAP_GEMV(p, T)                                                                                                \
  extern "C" gemv_routine<T> __real_##p##gemv_;                                                                        \
  extern "C" void __wrap_##p##gemv_(const char* trans, const int64_t* m, const int64_t* n, const T* alpha, const T* a, \
                                    const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y,          \
                                    const int64_t* incy) {                                                             \
    gemv_within_bounds(__real_##p##gemv_, *trans, *m, *n, *alpha, a, *lda, x, *incx, *beta, y, *incy);                 \
  }
ORVO_FOR_EACH_COMPLEX(WRAP_GEMV)

/// The hemv of OpenBLAS, too, reads one element beyond contiguous vectors: in double precision beyond y with the upper
/// triangle of an odd order, in single precision beyond x with an order of 6, 14, 22, ... There it gets an order less,
/// and the longest column of the triangle is added here.
template <class T>
static void hemv_within_bounds(symv_routine<T>* hemv, char uplo, int64_t n, T alpha, const T* a, int64_t lda,
                               const T* x, int64_t incx, T beta, T* y, int64_t incy) {
  const bool above = upper(uplo) == 'U', legal = is_uplo(uplo) && n > 0 && lda >= n && incx != 0 && incy != 0;
  const bool reads_beyond = sizeof(T) == 16 ? above && n % 2 == 1 && incy == 1 : n % 8 == 6 && incx == 1;
  if (!reads_beyond || !legal || alpha == T(0)) {
    hemv(&uplo, &n, &alpha, a, &lda, x, &incx, &beta, y, &incy);
    return;
  }
  const int64_t column = above ? n - 1 : 0, rest = above ? 0 : 1, order = n - 1;
  const T* const x_rest = orvo_blas_l1_part_base(x, rest, order, n, incx);
  T* const y_rest = orvo_blas_l1_part_base(y, rest, order, n, incy);
  hemv(&uplo, &order, &alpha, a + rest * (lda + 1), &lda, x_rest, &incx, &beta, y_rest, &incy);

  a += column * lda;
  const T x_column = *orvo_blas_l1_part_base(x, column, 1, n, incx);
  T& y_column = *orvo_blas_l1_part_base(y, column, 1, n, incy);
  y_column = scaled(beta, y_column) +
             alpha * (std::real(a[column]) * x_column + orvo_blas_xdotc(order, a + rest, 1, x_rest, incx));
  orvo_blas_xaxpy(order, alpha * x_column, a + rest, 1, y_rest, incy);
}

#define WRAP_HEMV(p, T)                                                                                       \
  extern "C" symv_routine<T> __real_##p##hemv_;                                                               \
  extern "C" void __wrap_##p##hemv_(const char* uplo, const int64_t* n, const T* alpha, const T* a,           \
                                    const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y, \
                                    const int64_t* incy) {                                                    \
    hemv_within_bounds(__real_##p##hemv_, *uplo, *n, *alpha, a, *lda, x, *incx, *beta, y, *incy);             \
  }
ORVO_FOR_EACH_COMPLEX(WRAP_HEMV)

template <class T>
void orvo_blas_xgemv(char trans, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx,
                     T beta, T* y, int64_t incy) {
  if (is_slab(m, lda) && incy == 1 && is_plain_product(trans, m, n, alpha, lda, incx, incy))
    return multiply_slab(m, n, alpha, a, lda, x, incx, beta, y);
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
  const bool unit = upper(diag) == 'U';
  if constexpr (is_complex<T>)
    // Here, too, OpenBLAS reads one element beyond x, unless the last one has been solved for.
    if (upper(uplo) == 'U' && upper(trans) == 'N' && (unit || upper(diag) == 'N') && n % 4 == 2 && lda >= n &&
        incx == 1) {
      --n;
      if (!unit) x[n] /= a[n + n * lda];
      orvo_blas_xaxpy(n, -x[n], a + n * lda, 1, x, 1);
    }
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
