// Updates of a matrix by the product of a column and a row. The threads divide its columns, or its rows.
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

// Adds the product of a column and a row to a matrix, for ger and for the more general gemmger.
// Both describe their work as a function of a range of rows and a range of columns, and divide
// calls it either once for the whole matrix or once for each part. That function moves x with the
// rows, y with the columns and the matrix pointer with both. The parts don't overlap, so no thread
// needs a buffer or a sum at the end.
template <class T>
static const T* part_of(const T* x, range part, int64_t n, int64_t inc) {
  return orvo_blas_l1_part_base(x, part.first, part.size(), n, inc);
}

/// Runs update(rows, columns) on the parts of the matrix A.
template <class T, class Update>
static void divide(int64_t m, int64_t n, bool divisible, const T* a, Update&& update) {
  // Only n is tested here. A negative m makes sound() false, and so reaches the kernel in one
  // piece.
  if (n < 1) return;
  // The same function serves for the whole matrix: with both ranges starting at 0 the matrix
  // pointer doesn't move.
  const auto whole = [&] { update(range{0, m}, range{0, n}); };
  const int64_t budget = divisible ? reproducible_thread_budget<T>(m * n, ger_speed) : 1;
  if (budget == 1) return whole();
  const int32_t processor = orvo_serv_cpu_detect();
  // Matters only where rows are divided, which on AVX-512 happens below 32 columns; their borders
  // then move to cache lines as counted from the first column.
  const int64_t before = elements_before(a);
  const auto block = [&](int64_t part, int64_t parts) { return ger_part<T>(processor, m, n, before, parts, part); };
  // The plan may still answer 1, and the team then runs whole(). Off AVX-512, 100 columns give one
  // thread, and 200 columns with a budget of 8 give 200 / 32 = 6.
  run_helping_team(
      ger_threads(processor, n, budget), m * n, block, [&](matrix_part own) { update(own.rows, own.columns); }, whole);
}

template <class T>
void orvo_blas_gemmger(char transa, char transb, int64_t m, int64_t n, T alpha, const T* x, int64_t incx, const T* y,
                       int64_t incy, T beta, T* c, int64_t ldc) {
  // The letters only tell the kernel what to conjugate. Whatever they are, x runs along the rows
  // of C and y along its columns. Each element of C lies in one part, so beta is applied to it
  // once.
  divide(m, n, sound(m, ldc, incx, incy), c, [&](range rows, range columns) {
    orvo_blas_xgemmger(transa, transb, rows.size(), columns.size(), alpha, part_of(x, rows, m, incx), incx,
                       part_of(y, columns, n, incy), incy, beta, c + rows.first + columns.first * ldc, ldc);
  });
}

/// A = alpha x y^T + A, or alpha x y^H + A
template <class T, bool conjugated = false>
static void orvo_blas_ger(int64_t m, int64_t n, T alpha, const T* x, int64_t incx, const T* y, int64_t incy, T* a,
                          int64_t lda) {
  // Chosen at compile time; the two kernels take the same arguments and differ in whether y is
  // conjugated.
  constexpr auto update = conjugated ? orvo_blas_xgerc<T> : orvo_blas_xger<T>;
  divide(m, n, sound(m, lda, incx, incy), a, [&](range rows, range columns) {
    // Rows from 16 and columns from 3 with lda = 100 start at a + 316.
    update(rows.size(), columns.size(), alpha, part_of(x, rows, m, incx), incx, part_of(y, columns, n, incy), incy,
           a + rows.first + columns.first * lda, lda);
  });
}

// Only gemmger is declared for other code. The ger template is static and gets its instances from
// the exports below.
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
#define EXPORT_COMPLEX(p, T) EXPORT_GER(p##geru, T, orvo_blas_ger) EXPORT_GER(p##gerc, T, (orvo_blas_ger<T, true>))
ORVO_FOR_EACH_REAL(EXPORT_REAL)
ORVO_FOR_EACH_COMPLEX(EXPORT_COMPLEX)
