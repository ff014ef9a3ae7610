// x = op(A) x and x = op(A)^-1 x, A triangular. The threads of the product read a copy of x and write x.
#include "blas/level2/frame.hpp"
#include "blas/level2/helping_team.hpp"
#include "blas/level2/plan.hpp"
#include "core/blas/level1.hpp"
#include "core/blas/level2.hpp"
#include "core/serv/work_buffer.hpp"
#include "orvo/blas.h"

using namespace orvo;
using namespace orvo::level2;

// Spreads the product over a team when it is large enough. Each block of rows is computed from a
// private copy of x and written straight to x, so blocks can finish in any order.
template <class T>
static void orvo_blas_trmv(char uplo, char trans, char diag, int64_t n, const T* a, int64_t lda, T* x, int64_t incx) {
  if (n < 1) return;
  const auto whole = [&] { orvo_blas_xtrmv(uplo, trans, diag, n, a, lda, x, incx); };
  // Unknown letters, or sizes that fail sound(), get a budget of 1, so such arguments reach the
  // sequential routine unchanged.
  const bool known = is_uplo(uplo) && is_trans(trans) && (upper(diag) == 'U' || upper(diag) == 'N');
  const int64_t elements = n * (n + 1) / 2;
  const int64_t budget = known && sound(n, lda, incx) ? reproducible_thread_budget<T>(elements, trmv_speed) : 1;
  if (budget == 1) return whole();
  const int32_t processor = orvo_serv_cpu_detect();
  const int64_t threads = trmv_threads<T>(processor, n, budget);
  if (threads == 1) return whole();

  const work_buffer<T> copy(n);
  constexpr char routine[] = {upper(scalar_traits<T>::letter), 'T', 'R', 'M', 'V', '\0'};
  // Nothing has been written to x yet, so a failed allocation can still fall back to the
  // sequential routine, which needs no copy.
  if (orvo_serv_check_ptr_and_warn(copy.data(), routine)) return whole();
  // This must finish before the team starts, since the threads overwrite x. The copy has stride 1
  // whatever incx is.
  orvo_blas_xcopy(n, x, incx, copy.data(), 1);
  // Row i of an upper matrix holds n - i elements, so rows shrink downwards; transposing reverses
  // that. Upper with 'N' gives false, upper with 'T' gives true.
  const bool growing = (upper(uplo) == 'U') != (upper(trans) == 'N');  // the rows of op(A)
  const int64_t before = elements_before(x);
  const auto block = [&](int64_t part, int64_t parts) {
    return trmv_part<T>(processor, growing, n, before, parts, part);
  };
  const auto work = [&](range rows) {
    orvo_blas_xtrmv_in_thread(uplo, trans, diag, n, rows, a, lda, copy.data(), x, incx);
  };
  run_helping_team(threads, elements, block, work, whole);
}

#define EXPORT_TRMV(p, T)                                                                                       \
  void orvo_blas_##p##trmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const T* a, \
                           const int64_t* lda, T* x, const int64_t* incx) {                                     \
    orvo_blas_trmv(*uplo, *trans, *diag, *n, a, *lda, x, *incx);                                                \
  }
ORVO_FOR_EACH_PRECISION(EXPORT_TRMV)

void orvo_blas_dtrsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const double* a,
                     const int64_t* lda, double* x, const int64_t* incx) {
  // The solve is not divided here: it goes to the core in one call, and n below 1 leaves x
  // untouched.
  if (*n >= 1) orvo_blas_xtrsv(*uplo, *trans, *diag, *n, a, *lda, x, *incx);
}
