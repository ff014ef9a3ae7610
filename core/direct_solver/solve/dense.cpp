/*
 * Solves with triangles in place and multiplies by rectangular blocks, for one or several right
 * sides. Each entry point looks at the width of the block and the number of right sides, then
 * either runs a loop for each right side or hands the whole task to the BLAS. multiply_block
 * leaves its product in a separate y whose columns are a.rows apart, the layout that
 * subtract_mirrored_product reads.
 */
#include "core/direct_solver/solve/dense.hpp"

#include "core/blas/level2.hpp"
#include "core/blas/level3.hpp"

namespace orvo::pds {
namespace {

// The widths up to which loops are faster than the BLAS in a product, and from which it is faster in a triangle
constexpr int64_t narrow = 4;
// A triangle of order 10 is solved by loops for one right side but by trsm for three; at order 25
// a single right side goes to trsv.
constexpr int64_t trsv_from = 20;
constexpr int64_t trsm_from = 5;

/// x = A^-1 x: each solved entry is eliminated from the others.
template <class T>
void substitute_by_columns(bool lower, bool unit, int64_t w, const T* __restrict a, int64_t lda, T* __restrict x) {
  for (int64_t step = 0; step < w; ++step) {
    // A lower triangle is solved from the first row and an upper one from the last, so x[k] has
    // lost its other terms by the time it is divided.
    const int64_t k = lower ? step : w - 1 - step;
    const T* column = a + k * lda;
    if (!unit) x[k] /= column[k];
    const T solved = x[k];
    const range open = lower ? range{k + 1, w} : range{0, k};
    for (int64_t i = open.first; i < open.last; ++i) x[i] -= column[i] * solved;
  }
}

/// x = A^-T x, or A^-H x: each entry collects those solved before it.
template <bool Conjugate, class T>
void substitute_by_rows(bool lower, bool unit, int64_t w, const T* a, int64_t lda, T* x) {
  for (int64_t step = 0; step < w; ++step) {
    // Transposing swaps lower and upper, hence the order opposite to substitute_by_columns. For a
    // lower triangle with w = 3, k = 1 comes second and subtracts only a(2, 1) x[2].
    const int64_t k = lower ? w - 1 - step : step;
    const T* column = a + k * lda;
    const range solved = lower ? range{k + 1, w} : range{0, k};
    const T rest = x[k] - column_product<Conjugate>(solved.size(), column + solved.first, x + solved.first);
    x[k] = unit ? rest : rest / mirrored(Conjugate, column[k]);
  }
}

// Overwrites y instead of adding to it, as the BLAS calls with a factor of 0 do, so y needs no
// initial value.
template <int Width, class T>
void multiply_narrow(const dense_block<T>& a, const T* __restrict x, T* __restrict y) {
  for (int64_t i = 0; i < a.rows; ++i) {
    T sum = a.a[i] * x[0];
    for (int k = 1; k < Width; ++k) sum += a.a[i + k * a.lda] * x[k];
    y[i] = sum;
  }
}

// The sums run over all rows before x is touched, so x is updated once for each column.
template <int Width, bool Conjugate, class T>
void subtract_narrow(const dense_block<T>& a, const T* y, T* x) {
  T sums[Width] = {};
  for (int64_t i = 0; i < a.rows; ++i)
    for (int k = 0; k < Width; ++k) sums[k] += mirrored(Conjugate, a.a[i + k * a.lda]) * y[i];
  for (int k = 0; k < Width; ++k) x[k] -= sums[k];
}

/// Calls loop<width>() for a narrow width.
template <int Width = 1, class Loop>
void with_width(int64_t width, Loop&& loop) {
  // Counts up from 1 until the width matches, which makes it a compile-time constant for the inner
  // loops. A width of 0 matches nothing, and `loop` is not called.
  if (width == Width) return loop.template operator()<Width>();
  if constexpr (Width < narrow) with_width<Width + 1>(width, loop);
}

}  // namespace

template <class T>
void solve_triangle(char uplo, char trans, char diag, int64_t w, const T* a, int64_t lda, rhs_block<T> x) {
  if (x.nrhs > 1 && w >= trsm_from) return orvo_blas_xtrsm('L', uplo, trans, diag, w, x.nrhs, T(1), a, lda, x.x, x.ldx);
  // Several right sides never get here, since trsm_from is the lower limit; trsv takes one vector.
  if (w >= trsv_from) return orvo_blas_xtrsv(uplo, trans, diag, w, a, lda, x.x, 1);
  const bool lower = uplo == 'L', unit = diag == 'U';
  for (int64_t j = 0; j < x.nrhs; ++j) {
    if (trans == 'N')
      substitute_by_columns(lower, unit, w, a, lda, x.column(j));
    else if (trans == 'C')
      substitute_by_rows<is_complex<T>>(lower, unit, w, a, lda, x.column(j));
    else
      substitute_by_rows<false>(lower, unit, w, a, lda, x.column(j));
  }
}

template <class T>
void multiply_block(const dense_block<T>& a, rhs_block<T> x, T* y) {
  if (a.columns <= narrow)
    return with_width(a.columns, [&]<int Width> {
      for (int64_t j = 0; j < x.nrhs; ++j) multiply_narrow<Width>(a, x.column(j), y + j * a.rows);
    });
  if (x.nrhs == 1) return orvo_blas_xgemv('N', a.rows, a.columns, T(1), a.a, a.lda, x.x, 1, T(0), y, 1);
  orvo_blas_xgemm('N', 'N', a.rows, x.nrhs, a.columns, T(1), a.a, a.lda, x.x, x.ldx, T(0), y, a.rows);
}

template <class T>
void subtract_mirrored_product(char trans, const dense_block<T>& a, const T* y, rhs_block<T> x) {
  if (a.columns <= narrow)
    return with_width(a.columns, [&]<int Width> {
      const auto subtract = trans == 'C' ? subtract_narrow<Width, is_complex<T>, T> : subtract_narrow<Width, false, T>;
      for (int64_t j = 0; j < x.nrhs; ++j) subtract(a, y + j * a.rows, x.column(j));
    });
  if (x.nrhs == 1) return orvo_blas_xgemv(trans, a.rows, a.columns, T(-1), a.a, a.lda, y, 1, T(1), x.x, 1);
  // gemm wants the sizes of the transposed block, columns before rows, whereas gemv above takes
  // them as stored.
  orvo_blas_xgemm(trans, 'N', a.columns, x.nrhs, a.rows, T(-1), a.a, a.lda, y, a.rows, T(1), x.x, x.ldx);
}

#define INSTANTIATE(p, T)                                                                   \
  template void solve_triangle(char, char, char, int64_t, const T*, int64_t, rhs_block<T>); \
  template void multiply_block(const dense_block<T>&, rhs_block<T>, T*);                    \
  template void subtract_mirrored_product(char, const dense_block<T>&, const T*, rhs_block<T>);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

}  // namespace orvo::pds
