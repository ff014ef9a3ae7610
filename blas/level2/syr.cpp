// Updates of a symmetric matrix by one or two vectors. Each thread owns whole columns of the stored triangle.
#include "blas/level2/frame.hpp"
#include "blas/level2/helping_team.hpp"
#include "blas/level2/plan.hpp"
#include "core/blas/level2.hpp"
#include "orvo/blas.h"

using namespace orvo;
using namespace orvo::level2;

/// Runs columns(range) on the threads of a team, or whole(), whose speed it is.
template <class T, class Columns, class Whole>
static void divide_columns(char uplo, int64_t n, bool divisible, const speed_alone& speed, Columns&& columns,
                           Whole&& whole) {
  if (n < 1) return;
  // The stored triangle with its diagonal: n = 4 has 10 elements.
  const int64_t elements = n * (n + 1) / 2;
  // An unknown letter must not get as far as block, which would take anything but U for a lower
  // triangle.
  const int64_t budget = is_uplo(uplo) && divisible ? reproducible_thread_budget<T>(elements, speed) : 1;
  if (budget == 1) return whole();
  const int32_t processor = orvo_serv_cpu_detect();
  // Off AVX-512 the first half of the parts shares fewer columns where these are long. Of 1500
  // columns it gets 1000 in an upper triangle, whose first columns are short, and 496 in a lower
  // one.
  const auto block = [&](int64_t part, int64_t parts) {
    return syr_part(processor, upper(uplo) == 'U', n, parts, part);
  };
  // Off AVX-512 real matrices below order 1500 get one thread here, and so whole(). At 1500 the
  // triangle has 1125750 elements, more than 524288, so each thread starts with four parts.
  run_helping_team(syr_threads<T>(processor, n, budget), elements, block, columns, whole);
}

// A = alpha x x^T + A in one triangle. Unlike ger, a part gets all of x and the full n beside its
// columns, since the kernel finds the rows of each column from uplo.
template <class T>
static void orvo_blas_syr(char uplo, int64_t n, T alpha, const T* x, int64_t incx, T* a, int64_t lda) {
  // With alpha = 0 there is nothing to add, so the call isn't worth a team and goes to the
  // sequential kernel.
  divide_columns<T>(
      uplo, n, alpha != T(0) && sound(n, lda, incx), syr_speed,
      [&](range columns) { orvo_blas_xsyr_in_thread(uplo, n, columns, alpha, x, incx, a, lda); },
      [&] { orvo_blas_xsyr(uplo, n, alpha, x, incx, a, lda); });
}

// A = alpha x y^T + alpha y x^T + A in one triangle. Both products go into a column together, so
// one thread owns it and no element is written by two.
template <class T>
static void orvo_blas_syr2(char uplo, int64_t n, T alpha, const T* x, int64_t incx, const T* y, int64_t incy, T* a,
                           int64_t lda) {
  // Here incy has to be nonzero as well. The speed is about half that of syr, as each element
  // takes two products, so the same matrix counts as more work.
  divide_columns<T>(
      uplo, n, alpha != T(0) && sound(n, lda, incx, incy), syr2_speed,
      [&](range columns) { orvo_blas_xsyr2_in_thread(uplo, n, columns, alpha, x, incx, y, incy, a, lda); },
      [&] { orvo_blas_xsyr2(uplo, n, alpha, x, incx, y, incy, a, lda); });
}

// The scalars are read before n is tested, so their pointers must be valid even for n = 0.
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
