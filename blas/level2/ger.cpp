// Updates of a matrix by the product of a column and a row. Each thread owns whole columns of the matrix.
#include "blas/level2/frame.hpp"
#include "blas/level2/helping_team.hpp"
#include "blas/level2/level2.hpp"
#include "blas/level2/plan.hpp"
#include "core/blas/gemm/gemmger.hpp"
#include "core/blas/level2.hpp"
#include "core/vector_part.hpp"
#include "orvo/blas.h"

using namespace orvo;
using namespace orvo::level2;

/// Runs update(columns, y, a) on blocks of columns, each with its own elements of y and columns of A.
template <class T, class Update>
static void for_column_blocks(int64_t m, int64_t n, int64_t incx, const T* y, int64_t incy, T* a, int64_t lda,
                              Update&& update) {
  if (n < 1) return;
  const int64_t budget = n < 128 || !sound(m, lda, incx, incy) ? 1 : reproducible_thread_budget<T>(m * n);
  const auto block = [&](int64_t t, int64_t team) { return split_ceil(n, team, t); };
  const auto work = [&](range columns) {
    if (!columns.empty())
      update(columns.size(), orvo_blas_l1_part_base(y, columns.first, columns.size(), n, incy),
             a + columns.first * lda);
  };
  run_helping_team(column_threads(n, budget), m * n, block, work, [&] { update(n, y, a); });
}

template <class T>
void orvo_blas_gemmger(char transa, char transb, int64_t m, int64_t n, T alpha, const T* x, int64_t incx, const T* y,
                       int64_t incy, T beta, T* c, int64_t ldc) {
  for_column_blocks(m, n, incx, y, incy, c, ldc, [&](int64_t columns, const T* yj, T* cj) {
    orvo_blas_xgemmger(transa, transb, m, columns, alpha, x, incx, yj, incy, beta, cj, ldc);
  });
}

template <class T>
static void orvo_blas_ger(int64_t m, int64_t n, T alpha, const T* x, int64_t incx, const T* y, int64_t incy, T* a,
                          int64_t lda) {
  for_column_blocks(m, n, incx, y, incy, a, lda, [&](int64_t columns, const T* yj, T* aj) {
    orvo_blas_xger(m, columns, alpha, x, incx, yj, incy, aj, lda);
  });
}

template <class T>
static void orvo_blas_gerc(int64_t m, int64_t n, T alpha, const T* x, int64_t incx, const T* y, int64_t incy, T* a,
                           int64_t lda) {
  for_column_blocks(m, n, incx, y, incy, a, lda, [&](int64_t columns, const T* yj, T* aj) {
    orvo_blas_xgerc(m, columns, alpha, x, incx, yj, incy, aj, lda);
  });
}

#define INSTANTIATE(p, T)                                                                                       \
  template void orvo_blas_gemmger(char, char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*, \
                                  int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

#define EXPORT_GER(name, T, operation)                                                                       \
  void orvo_blas_##name(const int64_t* m, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, \
                        const T* y, const int64_t* incy, T* a, const int64_t* lda) {                         \
    operation(*m, *n, *alpha, x, *incx, y, *incy, a, *lda);                                                  \
  }
#define EXPORT_REAL(p, T) EXPORT_GER(p##ger, T, orvo_blas_ger)
#define EXPORT_COMPLEX(p, T) EXPORT_GER(p##geru, T, orvo_blas_ger) EXPORT_GER(p##gerc, T, orvo_blas_gerc)
ORVO_FOR_EACH_REAL(EXPORT_REAL)
ORVO_FOR_EACH_COMPLEX(EXPORT_COMPLEX)
