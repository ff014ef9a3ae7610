// y = alpha A x + beta y, A symmetric. Each thread reads its columns of the stored triangle once, for both places in
// which an element counts.
#include "blas/level2/frame.hpp"
#include "blas/level2/partial_vectors.hpp"
#include "blas/level2/plan.hpp"
#include "core/blas/level1.hpp"
#include "core/blas/level2.hpp"
#include "orvo/blas.h"

using namespace orvo;
using namespace orvo::level2;

// Multiplies a symmetric matrix by a vector, reading one stored triangle. An element off the
// diagonal adds to two places of y, so threads with different columns would write the same
// elements; each therefore fills a vector of its own, and sum_partial_vectors adds these to beta
// y. Small or refused calls, and those without memory, take the sequential kernel.
template <class T>
static void orvo_blas_symv(char uplo, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx, T beta,
                           T* y, int64_t incy) {
  if (n < 1) return;
  const auto whole = [&] { orvo_blas_xsymv(uplo, n, alpha, a, lda, x, incx, beta, y, incy); };
  // With alpha = 0 only beta y is left, and no matrix needs dividing. The test of incx must also
  // come before the copy of x below.
  if (n < triangle_limits_of<T>.symv || alpha == T(0) || !is_uplo(uplo) || !sound(n, lda, incx, incy)) return whole();
  // Counts the stored triangle, and gives each thread at least 32 columns: n = 200 with a budget
  // of 8 makes 6 threads.
  const int64_t threads = column_threads(n, reproducible_thread_budget<T>(n * n / 2, symv_speed));
  if (threads == 1) return whole();

  // Declared outside the branch because the threads read it until the sum is done. It stays empty
  // when x has no gaps, and the lambda below tells the cases apart by that.
  work_buffer<T> copy;
  if (incx != 1) {
    copy = work_buffer<T>(n);
    // Nothing has been written to y yet, so the sequential kernel can still do the whole call.
    if (!copy) return whole();
    orvo_blas_xcopy(n, x, incx, copy.data(), 1);
  }
  const int32_t processor = orvo_serv_cpu_detect();
  const auto part = [&](int64_t p, int64_t parts, T* target) {
    // Columns of an upper triangle grow to the right, so 'U' asks for a division with fewer
    // columns towards the end. Beta isn't passed, as the target starts from zeros.
    orvo_blas_xsymv_kernel(uplo, n, symv_part(processor, upper(uplo) == 'U', n, parts, p), alpha, a, lda,
                           copy ? copy.data() : x, target);
  };
  sum_partial_vectors(threads, n * n / 2, n, beta, y, incy, part, whole);
}

#define EXPORT_SYMV(p, T)                                                                                      \
  void orvo_blas_##p##symv(const char* uplo, const int64_t* n, const T* alpha, const T* a, const int64_t* lda, \
                           const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy) {        \
    orvo_blas_symv(*uplo, *n, *alpha, a, *lda, x, *incx, *beta, y, *incy);                                     \
  }
ORVO_FOR_EACH_REAL(EXPORT_SYMV)
