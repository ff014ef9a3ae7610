// y = alpha op(A) x + beta y. The threads divide y; where y is too short for that they divide x and add up what each of
// them found.
#include "blas/level2/frame.hpp"
#include "blas/level2/helping_team.hpp"
#include "blas/level2/level2.hpp"
#include "blas/level2/partial_vectors.hpp"
#include "blas/level2/plan.hpp"
#include "core/blas/level1.hpp"
#include "core/blas/level2.hpp"
#include "core/uninitialized.hpp"
#include "core/vector_part.hpp"
#include "orvo/blas.h"

using namespace orvo;
using namespace orvo::level2;

namespace {

// Multiplies a general matrix by a vector, in one of three ways. The call's arguments are gathered
// once in a gemv_call, whose methods run the kernel on the whole product, on a part of y or on a
// part of x. The driver first sends refused or small calls to the whole product, then asks the
// plan for the number of threads and for the vector to divide. Parts of y are disjoint and each
// applies beta itself; parts of x all add to private vectors, and beta is applied when these are
// summed.
template <class T>
struct gemv_call {
  char trans;
  int64_t m, n;
  T alpha;
  const T* a;
  int64_t lda;
  const T* x;
  int64_t incx;
  T beta;
  T* y;
  int64_t incy;

  // Any letter but N counts as transposed, so the answer means something only once is_trans has
  // accepted the letter.
  bool transposed() const { return upper(trans) != 'N'; }
  int64_t length_x() const { return transposed() ? m : n; }
  int64_t length_y() const { return transposed() ? n : m; }

  void whole() const { orvo_blas_xgemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy); }

  /// y(rows) = alpha op(A)(rows, :) x + beta y(rows)
  void part_of_y(range rows) const {
    // With a negative increment BLAS keeps element 0 at the highest address, so the start of a
    // part depends on its size and on the full length too: of 10 elements with incy = -1, elements
    // 0 to 3 lie in y[6] to y[9].
    T* target = orvo_blas_l1_part_base(y, rows.first, rows.size(), length_y(), incy);
    // An element of y belongs to a column of A when A is transposed, and to a row otherwise. Hence
    // the step of lda for each element here, and of 1 in add_columns.
    if (transposed())
      orvo_blas_xgemv(trans, m, rows.size(), alpha, a + rows.first * lda, lda, x, incx, beta, target, incy);
    else
      add_columns(rows, target);
  }

  /// The kernel writes y anew for every few columns. Beyond its own part the processor reads ahead, and takes the cache
  /// lines there from the threads that write them: so each adds up short parts in memory of its own.
  void add_columns(range rows, T* target) const {
    constexpr int64_t short_part = 1024;
    // This includes beta, so it must run exactly once on a part.
    const auto multiply = [&](T* sum, int64_t inc) {
      orvo_blas_xgemv(trans, rows.size(), n, alpha, a + rows.first, lda, x, incx, beta, sum, inc);
    };
    if (rows.size() > short_part) return multiply(target, incy);
    // May start uninitialized, because the copy below fills the rows.size() elements that are
    // used. The old y has to be there before the kernel runs, since beta y is part of the result.
    uninitialized<T, short_part> own;
    orvo_blas_xcopy(rows.size(), target, incy, own.data(), 1);
    multiply(own.data(), 1);
    orvo_blas_xcopy(rows.size(), own.data(), 1, target, incy);
  }

  /// target += alpha op(A)(:, part) x(part)
  void part_of_x(range part, T* target) const {
    // The target holds partial sums without gaps, so the kernel gets increment 1 and a factor of 1
    // for it. The caller's beta must stay out: it would count once for each part.
    const T* source = orvo_blas_l1_part_base(x, part.first, part.size(), length_x(), incx);
    if (transposed())
      orvo_blas_xgemv(trans, part.size(), n, alpha, a + part.first, lda, source, incx, T(1), target, 1);
    else
      orvo_blas_xgemv(trans, m, part.size(), alpha, a + part.first * lda, lda, source, incx, T(1), target, 1);
  }
};

}  // namespace

template <class T>
void orvo_blas_gemv(char trans, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx,
                    T beta, T* y, int64_t incy) {
  // Without rows or columns y stays as it is; it isn't even scaled by beta.
  if (m < 1 || n < 1) return;
  const gemv_call<T> call{trans, m, n, alpha, a, lda, x, incx, beta, y, incy};
  if (!is_trans(trans) || !sound(m, lda, incx, incy)) return call.whole();
  const int64_t budget = level2_budget<T>(m * n, gemv_speed);
  if (budget == 1) return call.whole();
  const int32_t processor = orvo_serv_cpu_detect();
  // The plan looks at the dynamic mode only for budgets above 12, so it is asked for only then.
  // Example off AVX-512: 200 x 200 doubles, not transposed, budget 16, give parts of 12 rows and
  // 12 * 200 = 2400 elements, less than 4096. Dynamic mode then takes 40000 / 3072 = 13 threads,
  // fixed mode one.
  const int64_t threads = gemv_threads<T>(processor, call.transposed(), call.length_x(), call.length_y(), budget,
                                          budget > 12 && orvo_serv_get_dynamic() == 1);
  if (threads == 1) return call.whole();

  // Takes the budget and not the threads, as gemv_threads did when it asked the same question, so
  // that both decide alike.
  if (gemv_divides_x<T>(processor, call.transposed(), call.length_x(), call.length_y(), budget)) {
    const auto part = [&](int64_t p, int64_t parts, T* target) {
      call.part_of_x(split_remainder_first(call.length_x(), parts, p), target);
    };
    return sum_partial_vectors(threads, m * n, call.length_y(), beta, y, incy, part, [&] { call.whole(); });
  }
  const int64_t before = elements_before(y);
  // There may be four times as many parts as threads, from 524288 elements on. The block must
  // follow from part and parts alone, because any thread may come to work on it.
  const auto block = [&](int64_t part, int64_t parts) {
    return gemv_part<T>(processor, call.transposed(), call.length_y(), before, parts, part);
  };
  run_helping_team(
      threads, m * n, block, [&](range rows) { call.part_of_y(rows); }, [&] { call.whole(); });
}

#define EXPORT_GEMV(p, T)                                                                                        \
  template void orvo_blas_gemv(char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*, int64_t); \
  void orvo_blas_##p##gemv(const char* trans, const int64_t* m, const int64_t* n, const T* alpha, const T* a,    \
                           const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y,             \
                           const int64_t* incy) {                                                                \
    orvo_blas_gemv(*trans, *m, *n, *alpha, a, *lda, x, *incx, *beta, y, *incy);                                  \
  }
ORVO_FOR_EACH_PRECISION(EXPORT_GEMV)
