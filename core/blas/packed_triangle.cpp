/*
 * Multiplies by, solves with and unpacks triangles held in packed storage. The product and the
 * solve hand one vector at a time to the tpmv and tpsv routines and overwrite their operand;
 * unpacking only computes where each packed column begins and copies it.
 */
#include "core/blas/packed_triangle.hpp"

#include <algorithm>

#include "core/blas/gemm/gemmger.hpp"
#include "core/blas/openblas.hpp"
#include "core/blas/refused.hpp"
#include "core/serv/services.hpp"

using orvo::upper;

template <class T>
void orvo_blas_xptrmm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha, const T* ap, T* b,
                      int64_t ldb) {
  if (m < 1 || n < 1) return;
  if (const int64_t position = orvo::refused_by_ptrmm(side, uplo, transa, diag, m, ldb)) {
    // No terminating null here, so the length goes along with the name.
    const char name[] = {upper(orvo::scalar_traits<T>::letter), 'P', 'T', 'R', 'M', 'M'};
    return orvo_serv_xerbla(name, &position, sizeof name);
  }
  // tpmv takes no factor, so alpha goes into B beforehand.
  orvo_blas_gemm_mscale(m, n, alpha, b, ldb);
  if (alpha == T(0)) return;
  // A row x of B becomes x op(A), as a column op(A)^T x.
  const bool left = upper(side) == 'L', transposed = left != (upper(transa) == 'N');
  const char trans = transposed ? 'T' : 'N';
  // From the right the vectors are the m rows of B: row i begins at b + i and its elements lie ldb
  // apart.
  const int64_t order = left ? m : n, count = left ? n : m, inc = left ? 1 : ldb, next = left ? ldb : 1;
  for (int64_t i = 0; i < count; ++i)
    orvo::blas_routines<T>::tpmv(&uplo, &trans, &diag, &order, ap, b + i * next, &inc);
}

template <class T>
void orvo_blas_xtpsv(char uplo, char trans, char diag, int64_t n, const T* ap, T* x, int64_t incx) {
  const char letter = orvo::known_trans(trans);
  orvo::blas_routines<T>::tpsv(&uplo, &letter, &diag, &n, ap, x, &incx);
}

template <class T>
void orvo_blas_unpack_triangle(char uplo, int64_t n, orvo::range columns, const T* ap, T* a, int64_t lda) {
  const bool is_upper = upper(uplo) == 'U';
  // a points at the place of column columns.first, not of column 0. Upper column j follows 1 + 2 +
  // ... + j elements. Lower columns shrink from n: with n = 4, column 2 begins at 2 * 7 / 2 = 7 =
  // 4 + 3.
  for (int64_t j = columns.first; j < columns.last; ++j, a += lda)
    if (is_upper)
      std::copy_n(ap + j * (j + 1) / 2, j + 1, a);
    else
      std::copy_n(ap + j * (2 * n - j + 1) / 2, n - j, a + j);
}

#define INSTANTIATE(p, T)                                                                             \
  template void orvo_blas_xptrmm(char, char, char, char, int64_t, int64_t, T, const T*, T*, int64_t); \
  template void orvo_blas_unpack_triangle(char, int64_t, orvo::range, const T*, T*, int64_t);
ORVO_FOR_EACH_REAL(INSTANTIATE)

#define INSTANTIATE_SOLVE(p, T) template void orvo_blas_xtpsv(char, char, char, int64_t, const T*, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE_SOLVE)
