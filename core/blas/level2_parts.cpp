// What one thread of a team computes of an operation with a symmetric or triangular matrix
#include "core/blas/level1.hpp"
#include "core/blas/level2.hpp"
#include "core/blas/pack.hpp"
#include "core/prefetch.hpp"
#include "core/vector_part.hpp"

using namespace orvo;

namespace {

/// The rows of column j that are stored
constexpr range stored_rows(char uplo, int64_t n, int64_t j) {
  return upper(uplo) == 'U' ? range{0, j + 1} : range{j, n};
}

/// y = alpha A x + y and v = alpha A^T u + v for a few columns and n rows; each element of A is read once.
template <int columns, class T>
void multiply_both_ways(int64_t n, T alpha, const T* a, int64_t lda, const T* x, T* y, const T* u, T* v) {
  T factor[columns], single[columns] = {};
  lanes<T> sum[columns] = {};
  for (int c = 0; c < columns; ++c) factor[c] = alpha * x[c];
  int64_t i = 0;
  constexpr int64_t ahead = 1024 / sizeof(T);  // the processor doesn't foresee the next page
  for (; i + lane_count<T> <= n; i += lane_count<T>) {
    pack<T> result = pack<T>::load(y + i);
    const lanes<T> ui = load_lanes<T>(u + i);
    for (int c = 0; c < columns; ++c) {
      prefetch(a + i + c * lda + ahead);
      const lanes<T> element = load_lanes<T>(a + i + c * lda);
      result.v += factor[c] * element;
      sum[c] += element * ui;
    }
    result.store(y + i);
  }
  for (; i < n; ++i)
    for (int c = 0; c < columns; ++c) {
      y[i] += factor[c] * a[i + c * lda];
      single[c] += a[i + c * lda] * u[i];
    }
  for (int c = 0; c < columns; ++c) {
    for (int64_t k = 0; k < lane_count<T>; ++k) single[c] += sum[c][k];
    v[c] += alpha * single[c];
  }
}

}  // namespace

template <class T>
void orvo_blas_xsymv_kernel(char uplo, int64_t n, range columns, T alpha, const T* a, int64_t lda, const T* x, T* y) {
  constexpr int width = 4;
  for (int64_t first = columns.first; first < columns.last; first += width) {
    const range block{first, std::min(first + width, columns.last)};
    for (int64_t j = block.first; j < block.last; ++j) {  // the triangle on the diagonal
      const range rows = overlap(stored_rows(uplo, n, j), block);
      for (int64_t i = rows.first; i < rows.last; ++i) {
        const T element = alpha * a[i + j * lda];
        y[i] += element * x[j];
        if (i != j) y[j] += element * x[i];
      }
    }
    const range rest = upper(uplo) == 'U' ? range{0, block.first} : range{block.last, n};
    const auto multiply = [&]<int count>(std::integral_constant<int, count>, int64_t j) {
      multiply_both_ways<count>(rest.size(), alpha, a + rest.first + j * lda, lda, x + j, y + rest.first,
                                x + rest.first, y + j);
    };
    if (block.size() == width)
      multiply(std::integral_constant<int, width>{}, first);
    else
      for (int64_t j = block.first; j < block.last; ++j) multiply(std::integral_constant<int, 1>{}, j);
  }
}

template <class T>
void orvo_blas_xsyr_in_thread(char uplo, int64_t n, range columns, T alpha, const T* x, int64_t incx, T* a,
                              int64_t lda) {
  x = orvo_blas_l1_part_base(x, 0, 1, n, incx);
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
  x = orvo_blas_l1_part_base(x, 0, 1, n, incx);
  y = orvo_blas_l1_part_base(y, 0, 1, n, incy);
  for (int64_t j = columns.first; j < columns.last; ++j) {
    const T along_x = alpha * y[j * incy], along_y = alpha * x[j * incx];
    if (along_x == 0 && along_y == 0) continue;
    T* column = a + j * lda;
    const range rows = stored_rows(uplo, n, j);
    for (int64_t i = rows.first; i < rows.last; ++i) column[i] += along_x * x[i * incx] + along_y * y[i * incy];
  }
}

template <class T>
void orvo_blas_xtrmv_in_thread(char uplo, char trans, char diag, int64_t n, range rows, const T* a, int64_t lda,
                               const T* c, T* x, int64_t incx) {
  const int64_t s = rows.first, length = rows.size();
  T* own = orvo_blas_l1_part_base(x, s, length, n, incx);
  // the triangle on the diagonal, then the rectangle beside, above or below it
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

#define INSTANTIATE(p, T) \
  template void orvo_blas_xtrmv_in_thread(char, char, char, int64_t, range, const T*, int64_t, const T*, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
#define INSTANTIATE_REAL(p, T)                                                                     \
  template void orvo_blas_xsymv_kernel(char, int64_t, range, T, const T*, int64_t, const T*, T*);  \
  template void orvo_blas_xsyr_in_thread(char, int64_t, range, T, const T*, int64_t, T*, int64_t); \
  template void orvo_blas_xsyr2_in_thread(char, int64_t, range, T, const T*, int64_t, const T*, int64_t, T*, int64_t);
ORVO_FOR_EACH_REAL(INSTANTIATE_REAL)
