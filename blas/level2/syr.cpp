// Updates of a symmetric matrix by one or two vectors. Each thread owns whole columns of the stored triangle.
#include "blas/level2/frame.hpp"
#include "blas/level2/helping_team.hpp"
#include "blas/level2/plan.hpp"
#include "core/blas/level2.hpp"
#include "orvo/blas.h"

using namespace orvo;
using namespace orvo::level2;

/// Runs columns(range) on the threads of a team, or whole().
template <class T, class Columns, class Whole>
static void divide_columns(char uplo, int64_t n, bool divisible, Columns&& columns, Whole&& whole) {
  if (n < 1) return;
  if (n < triangle_limits_of<T>.syr || !is_uplo(uplo) || !divisible) return whole();
  const auto block = [&](int64_t t, int64_t team) { return split_two_groups(upper(uplo) == 'U', n, team, t); };
  run_helping_team(reproducible_thread_budget<T>(n * n / 2), n * n / 2, block, columns, whole);
}

template <class T>
static void orvo_blas_syr(char uplo, int64_t n, T alpha, const T* x, int64_t incx, T* a, int64_t lda) {
  divide_columns<T>(
      uplo, n, alpha != T(0) && sound(n, lda, incx),
      [&](range columns) { orvo_blas_xsyr_in_thread(uplo, n, columns, alpha, x, incx, a, lda); },
      [&] { orvo_blas_xsyr(uplo, n, alpha, x, incx, a, lda); });
}

template <class T>
static void orvo_blas_syr2(char uplo, int64_t n, T alpha, const T* x, int64_t incx, const T* y, int64_t incy, T* a,
                           int64_t lda) {
  divide_columns<T>(
      uplo, n, alpha != T(0) && sound(n, lda, incx, incy),
      [&](range columns) { orvo_blas_xsyr2_in_thread(uplo, n, columns, alpha, x, incx, y, incy, a, lda); },
      [&] { orvo_blas_xsyr2(uplo, n, alpha, x, incx, y, incy, a, lda); });
}

#define EXPORT_SYR(p, T)                                                                                             \
  void orvo_blas_##p##syr(const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, T* a, \
                          const int64_t* lda) {                                                                      \
    orvo_blas_syr(*uplo, *n, *alpha, x, *incx, a, *lda);                                                             \
  }                                                                                                                  \
  void orvo_blas_##p##syr2(const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx,      \
                           const T* y, const int64_t* incy, T* a, const int64_t* lda) {                              \
    orvo_blas_syr2(*uplo, *n, *alpha, x, *incx, y, *incy, a, *lda);                                                  \
  }
ORVO_FOR_EACH_REAL(EXPORT_SYR)
