// What one thread of a team computes of an operation with a symmetric or triangular matrix
#include "core/blas/add_columns.hpp"
#include "core/blas/level1.hpp"
#include "core/blas/level2.hpp"
#include "core/registers.hpp"
#include "core/vector_part.hpp"

using namespace orvo;

namespace {

/// The rows of column j that are stored
constexpr range stored_rows(char uplo, int64_t n, int64_t j) {
  return upper(uplo) == 'U' ? range{0, j + 1} : range{j, n};
}

/// The sum of x y, or of conj(x) y, over registers of numbers
template <class T>
struct dot_product {
  pack<T> direct, crossed;  // of complex numbers (re re, im im) and (re im, im re)
  void add(pack<T> x, pack<T> y) {
    direct.v += x.v * y.v;
    if constexpr (is_complex<T>) crossed.v += x.v * exchange_parts<real_of<T>>(y.v);
  }
  T value(bool conjugated) const {
    const T along = total(direct);
    if constexpr (is_complex<T>) {
      const T across = total(crossed);
      return conjugated ? T(along.real() + along.imag(), across.real() - across.imag())
                        : T(along.real() - along.imag(), across.real() + across.imag());
    } else {
      return along;
    }
  }
};
/// One for each of a few columns. Set one by one, they stay in registers from the start.
template <int columns, class T>
struct dot_products {
  dot_product<T> of[columns];
  dot_products() {
#pragma GCC unroll 4
    for (int c = 0; c < columns; ++c) of[c] = dot_product<T>{};
  }
};

/// Asks for what comes next in a few columns: the processor doesn't foresee the next page.
template <class T, size_t columns>
void fetch_ahead(const std::array<const T*, columns>& a, int64_t i) {
  constexpr int64_t ahead = 1024 / sizeof(T);
#pragma GCC unroll 4
  for (size_t c = 0; c < columns; ++c) prefetch(a[c] + i + ahead);
}

/// y = alpha A x + y and v = alpha A^H u + v for some rows of a few columns; each element of A is read once.
template <int columns, class T>
void multiply_both_ways(range rows, T alpha, std::array<const T*, columns> a, const T* x, T* y, const T* u, T* v) {
  const auto factors = [&]<size_t... c>(std::index_sequence<c...>) { return std::array{factor<T>(alpha * x[c])...}; }
  (std::make_index_sequence<columns>{});
  dot_products<columns, T> sums;
  pass_rows<T>(
      rows, [&](int64_t i) { fetch_ahead(a, i); },
      [&](int64_t i, auto access) {
        sum_of_products<T> result{access.load(y + i)};
        const pack<T> ui = access.load(u + i);
#pragma GCC unroll 4
        for (int c = 0; c < columns; ++c) {
          const pack<T> element = access.load(a[c] + i);
          result.add(factors[c], element);
          sums.of[c].add(element, ui);
        }
        access.store(result.value(), y + i);
      });
#pragma GCC unroll 4
  for (int c = 0; c < columns; ++c) v[c] += alpha * sums.of[c].value(true);
}

/// What the columns from j on add to y = alpha A x + y: the triangle on the diagonal, then the rows beyond it
template <int columns, class T, class Column>
void multiply_columns(char uplo, int64_t n, int64_t j, T alpha, Column column, const T* x, T* y) {
  const bool above = upper(uplo) == 'U';
  std::array<const T*, columns> a;
  for (int c = 0; c < columns; ++c) a[c] = column(j + c);
  T sums[columns] = {};
#pragma GCC unroll 4
  for (int c = 0; c < columns; ++c) {
    sums[c] += std::real(a[c][j + c]) * x[j + c];
#pragma GCC unroll 4
    for (int r = 0; r < c; ++r) {
      const T element = above ? a[c][j + r] : conjugate(a[r][j + c]);
      sums[r] += element * x[j + c];
      sums[c] += conjugate(element) * x[j + r];
    }
  }
  for (int c = 0; c < columns; ++c) y[j + c] += alpha * sums[c];
  multiply_both_ways<columns>(above ? range{0, j} : range{j + columns, n}, alpha, a, x + j, y, x, y + j);
}

/// column(j) is where row 0 of column j is, or would be.
template <class T, class Column>
void multiply_all_columns(char uplo, int64_t n, range columns, T alpha, Column column, const T* x, T* y) {
  int64_t j = columns.first;
  for (; j + columns_at_once <= columns.last; j += columns_at_once)
    multiply_columns<columns_at_once>(uplo, n, j, alpha, column, x, y);
  for (; j < columns.last; ++j) multiply_columns<1>(uplo, n, j, alpha, column, x, y);
}

}  // namespace

template <class T>
void orvo_blas_xsymv_kernel(char uplo, int64_t n, range columns, T alpha, const T* a, int64_t lda, const T* x, T* y) {
  const auto column = [=](int64_t j) { return a + j * lda; };
  multiply_all_columns(uplo, n, columns, alpha, column, x, y);
}

template <class T>
void orvo_blas_xspmv_kernel(char uplo, int64_t n, range columns, T alpha, const T* ap, const T* x, T* y) {
  const auto column = [=](int64_t j) { return ap + (upper(uplo) == 'U' ? j * (j + 1) : j * (2 * n - j - 1)) / 2; };
  multiply_all_columns(uplo, n, columns, alpha, column, x, y);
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

/// y = A x, A triangular: a few columns at a time
template <class T>
static void multiply_triangle(bool above, bool unit, int64_t n, const T* a, int64_t lda, const T* x, T* y) {
  std::fill_n(y, n, T(0));
  in_blocks({0, n}, columns_at_once, [&](range block) {
    for (int64_t j = block.first; j < block.last; ++j) {
      y[j] += unit ? x[j] : a[j + j * lda] * x[j];
      const range rows = above ? range{block.first, j} : range{j + 1, block.last};
      for (int64_t i = rows.first; i < rows.last; ++i) y[i] += a[i + j * lda] * x[j];
    }
    const range rest = above ? range{0, block.first} : range{block.last, n};
    add_all_columns(rest.size(), block.size(), x + block.first, a + rest.first + block.first * lda, lda, y + rest.first,
                    columns_at_once * lda);
  });
}

/// Elements j, j + 1, ... of A^T x or A^H x, A triangular
template <int columns, class T>
static void multiply_transposed(bool above, bool unit, bool conjugated, int64_t n, int64_t j, const T* a, int64_t lda,
                                const T* x, T* result) {
  std::array<const T*, columns> column;
  for (int c = 0; c < columns; ++c) column[c] = a + (j + c) * lda;
  dot_products<columns, T> sums;
  pass_rows<T>(
      above ? range{0, j} : range{j + columns, n}, [&](int64_t i) { fetch_ahead(column, i); },
      [&](int64_t i, auto access) {
        const pack<T> xi = access.load(x + i);
#pragma GCC unroll 4
        for (int c = 0; c < columns; ++c) sums.of[c].add(access.load(column[c] + i), xi);
      });
  for (int c = 0; c < columns; ++c) {  // the triangle on the diagonal
    const auto element = [&](int r) { return conjugated ? conjugate(column[c][j + r]) : column[c][j + r]; };
    T sum = sums.of[c].value(conjugated) + (unit ? x[j + c] : element(c) * x[j + c]);
    for (int r = above ? 0 : c + 1; r < (above ? c : columns); ++r) sum += element(r) * x[j + r];
    result[c] = sum;
  }
}

template <class T>
void orvo_blas_xtrmv_in_thread(char uplo, char trans, char diag, int64_t n, range rows, const T* a, int64_t lda,
                               const T* c, T* x, int64_t incx) {
  const bool above = upper(uplo) == 'U', unit = upper(diag) == 'U', conjugated = upper(trans) == 'C';
  constexpr int64_t strip = 4096 / sizeof(T);  // of the result, in the first cache
  in_blocks(rows, strip, [&](range own) {
    const int64_t s = own.first, length = own.size();
    T result[strip];
    if (upper(trans) == 'N') {  // the triangle on the diagonal, then the rectangle beside it
      multiply_triangle(above, unit, length, a + s + s * lda, lda, c + s, result);
      const range rest = above ? range{own.last, n} : range{0, s};
      add_all_columns(length, rest.size(), c + rest.first, a + s + rest.first * lda, lda, result);
    } else {
      int64_t j = s;
      for (; j + columns_at_once <= own.last; j += columns_at_once)
        multiply_transposed<columns_at_once>(above, unit, conjugated, n, j, a, lda, c, result + (j - s));
      for (; j < own.last; ++j) multiply_transposed<1>(above, unit, conjugated, n, j, a, lda, c, result + (j - s));
    }
    orvo_blas_xcopy(length, result, 1, orvo_blas_l1_part_base(x, s, length, n, incx), incx);
  });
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
