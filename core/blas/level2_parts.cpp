// What one thread of a team computes of an operation with a symmetric or triangular matrix
#include "core/blas/level1.hpp"
#include "core/blas/level2.hpp"
#include "core/prefetch.hpp"
#include "core/registers.hpp"
#include "core/vector_part.hpp"

using namespace orvo;

namespace {

/// The rows of column j that are stored
constexpr range stored_rows(char uplo, int64_t n, int64_t j) {
  return upper(uplo) == 'U' ? range{0, j + 1} : range{j, n};
}

/// y = alpha A x + y and v = alpha A^H u + v for some rows of a few columns; each element of A is read once.
template <int columns, class T>
void multiply_both_ways(range rows, T alpha, const T* const* a, const T* x, T* y, const T* u, T* v) {
  using R = real_of<T>;
  T factor[columns], single[columns] = {};
  lanes<R> sum[columns] = {};
  [[maybe_unused]] lanes<R> crossed[columns] = {};  // (re a im u, im a re u)
  for (int c = 0; c < columns; ++c) factor[c] = alpha * x[c];
  int64_t i = rows.first;
  constexpr int64_t ahead = 1024 / sizeof(T);  // the processor doesn't foresee the next page
  for (; i + pack<T>::size <= rows.last; i += pack<T>::size) {
    pack<T> result = pack<T>::load(y + i);
    const lanes<R> ui = pack<T>::load(u + i).v;
    for (int c = 0; c < columns; ++c) {
      prefetch(a[c] + i + ahead);
      const pack<T> element = pack<T>::load(a[c] + i);
      result = multiply_add(factor[c], element, result);
      sum[c] += element.v * ui;
      if constexpr (is_complex<T>) crossed[c] += element.v * exchange_parts<R>(ui);
    }
    result.store(y + i);
  }
  for (; i < rows.last; ++i)
    for (int c = 0; c < columns; ++c) {
      y[i] += factor[c] * a[c][i];
      single[c] += conjugate(a[c][i]) * u[i];
    }
  for (int c = 0; c < columns; ++c) {
    for (int64_t k = 0; k < lane_count<R>; ++k) single[c] += sum[c][k];
    if constexpr (is_complex<T>)
      for (int64_t k = 0; k < lane_count<R>; k += 2) single[c] += T(0, crossed[c][k] - crossed[c][k + 1]);
    v[c] += alpha * single[c];
  }
}

/// column(j) is where row 0 of column j is, or would be.
template <class T, class Column>
void multiply_columns(char uplo, int64_t n, range columns, T alpha, Column column, const T* x, T* y) {
  constexpr int width = 4;
  in_blocks(columns, width, [&](range block) {
    const T* a[width];
    for (int64_t j = block.first; j < block.last; ++j) {  // the triangle on the diagonal
      const T* stored = a[j - block.first] = column(j);
      const range rows = overlap(stored_rows(uplo, n, j), block);
      for (int64_t i = rows.first; i < rows.last; ++i) {
        if (i == j) {
          y[j] += alpha * std::real(stored[j]) * x[j];
        } else {
          y[i] += alpha * stored[i] * x[j];
          y[j] += alpha * conjugate(stored[i]) * x[i];
        }
      }
    }
    const range rest = upper(uplo) == 'U' ? range{0, block.first} : range{block.last, n};
    if (block.size() == width) return multiply_both_ways<width>(rest, alpha, a, x + block.first, y, x, y + block.first);
    for (int64_t j = block.first; j < block.last; ++j)
      multiply_both_ways<1>(rest, alpha, a + (j - block.first), x + j, y, x, y + j);
  });
}

}  // namespace

template <class T>
void orvo_blas_xsymv_kernel(char uplo, int64_t n, range columns, T alpha, const T* a, int64_t lda, const T* x, T* y) {
  const auto column = [=](int64_t j) { return a + j * lda; };
  multiply_columns(uplo, n, columns, alpha, column, x, y);
}

template <class T>
void orvo_blas_xspmv_kernel(char uplo, int64_t n, range columns, T alpha, const T* ap, const T* x, T* y) {
  const auto column = [=](int64_t j) { return ap + (upper(uplo) == 'U' ? j * (j + 1) : j * (2 * n - j - 1)) / 2; };
  multiply_columns(uplo, n, columns, alpha, column, x, y);
}

template <class T>
void orvo_blas_xsyr_in_thread(char uplo, int64_t n, range columns, T alpha, const T* x, int64_t incx, T* a,
                              int64_t lda) {
  x = first_element(x, n, incx);
  for (int64_t j = columns.first; j < columns.last; ++j) {
    const T factor = alpha * x[j * incx];
    if (factor == 0) continue;
    T* column = a + j * lda;
    const range rows = stored_rows(uplo, n, j);
    for (int64_t i = rows.first; i < rows.last; ++i) column[i] += factor * x[i * incx];
  }
}

template <class T>
void orvo_blas_xsyr2_in_thread(char uplo, int64_t n, range columns, T alpha, const T* x, int64_t incx, const T* y,
                               int64_t incy, T* a, int64_t lda) {
  x = first_element(x, n, incx);
  y = first_element(y, n, incy);
  for (int64_t j = columns.first; j < columns.last; ++j) {
    const T along_x = alpha * conjugate(y[j * incy]), along_y = conjugate(alpha * x[j * incx]);
    T* column = a + j * lda;
    if (along_x != T(0) || along_y != T(0)) {
      const range rows = stored_rows(uplo, n, j);
      int64_t i = rows.first;
      if (incx == 1 && incy == 1)
        for (; i + pack<T>::size <= rows.last; i += pack<T>::size) {
          const pack<T> half = multiply_add(along_x, pack<T>::load(x + i), pack<T>::load(column + i));
          multiply_add(along_y, pack<T>::load(y + i), half).store(column + i);
        }
      for (; i < rows.last; ++i)
        column[i] = multiply_add(along_y, y[i * incy], multiply_add(along_x, x[i * incx], column[i]));
    }
    if constexpr (is_complex<T>) column[j].imag(0);
  }
}

/// Some rows of x = op(A) c: the triangle on the diagonal, then the rectangle beside, above or below it
template <class T>
static void multiply_rows(char uplo, char trans, char diag, int64_t n, range rows, const T* a, int64_t lda, const T* c,
                          T* x, int64_t incx) {
  const int64_t s = rows.first, length = rows.size();
  T* own = orvo_blas_l1_part_base(x, s, length, n, incx);
  orvo_blas_xcopy(length, c + s, 1, own, incx);
  orvo_blas_xtrmv(uplo, trans, diag, length, a + s + s * lda, lda, own, incx);
  const bool plain = upper(trans) == 'N';
  const range rest = (upper(uplo) == 'U') == plain ? range{rows.last, n} : range{0, s};
  if (plain)
    orvo_blas_xgemv(trans, length, rest.size(), T(1), a + s + rest.first * lda, lda, c + rest.first, 1, T(1), own,
                    incx);
  else
    orvo_blas_xgemv(trans, rest.size(), length, T(1), a + rest.first + s * lda, lda, c + rest.first, 1, T(1), own,
                    incx);
}

template <class T>
void orvo_blas_xtrmv_in_thread(char uplo, char trans, char diag, int64_t n, range rows, const T* a, int64_t lda,
                               const T* c, T* x, int64_t incx) {
  // The product by rows is faster with a rectangle than with a triangle.
  const int64_t height = upper(trans) == 'N' ? 32 : 0;
  in_blocks(rows, height, [&](range block) { multiply_rows(uplo, trans, diag, n, block, a, lda, c, x, incx); });
}

#define INSTANTIATE(p, T)                                                                                              \
  template void orvo_blas_xsymv_kernel(char, int64_t, range, T, const T*, int64_t, const T*, T*);                      \
  template void orvo_blas_xspmv_kernel(char, int64_t, range, T, const T*, const T*, T*);                               \
  template void orvo_blas_xsyr2_in_thread(char, int64_t, range, T, const T*, int64_t, const T*, int64_t, T*, int64_t); \
  template void orvo_blas_xtrmv_in_thread(char, char, char, int64_t, range, const T*, int64_t, const T*, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
#define INSTANTIATE_REAL(p, T) \
  template void orvo_blas_xsyr_in_thread(char, int64_t, range, T, const T*, int64_t, T*, int64_t);
ORVO_FOR_EACH_REAL(INSTANTIATE_REAL)
