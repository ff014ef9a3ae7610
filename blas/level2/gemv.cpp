// y = alpha op(A) x + beta y. The threads divide y; where y is too short for that they divide x, and the caller adds up
// what each of them found.
#include "blas/level2/frame.hpp"
#include "blas/level2/level2.hpp"
#include "blas/level2/plan.hpp"
#include "blas/vector_part.hpp"
#include "core/blas/level2.hpp"
#include "core/serv/work_buffer.hpp"
#include "orvo/blas.h"
#include "services/team.hpp"

using namespace orvo;
using namespace orvo::level2;

namespace {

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

  bool transposed() const { return upper(trans) != 'N'; }
  int64_t length_x() const { return transposed() ? m : n; }
  int64_t length_y() const { return transposed() ? n : m; }

  void whole() const { orvo_blas_xgemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy); }

  /// y(rows) = alpha op(A)(rows, :) x + beta y(rows)
  void part_of_y(range rows) const {
    T* target = orvo_blas_l1_part_base(y, rows.first, rows.size(), length_y(), incy);
    if (transposed())
      orvo_blas_xgemv(trans, m, rows.size(), alpha, a + rows.first * lda, lda, x, incx, beta, target, incy);
    else
      orvo_blas_xgemv(trans, rows.size(), n, alpha, a + rows.first, lda, x, incx, beta, target, incy);
  }

  /// target = alpha op(A)(:, part) x(part)
  void part_of_x(range part, T* target) const {
    const T* source = orvo_blas_l1_part_base(x, part.first, part.size(), length_x(), incx);
    std::fill_n(target, length_y(), T(0));
    if (transposed())
      orvo_blas_xgemv(trans, part.size(), n, alpha, a + part.first, lda, source, incx, T(1), target, 1);
    else
      orvo_blas_xgemv(trans, m, part.size(), alpha, a + part.first * lda, lda, source, incx, T(1), target, 1);
  }
};

template <class T>
void divide_x(int64_t threads, const gemv_call<T>& call) {
  const int64_t length = call.length_y(), stride = (length + 63) / 64 * 64;  // no cache line of two threads
  const work_buffer<T> partial(threads * stride);
  if (!partial) return call.whole();

  int64_t members = 0;  // that left a partial result
  run_team(threads, [&](int64_t t, int64_t team) {
    if (team == 1) return call.whole();
    if (t == 0) members = team;
    call.part_of_x(split_tail(call.length_x(), team, t), &partial[t * stride]);
  });
  if (members == 0) return;
  T* y = orvo_blas_l1_part_base(call.y, 0, 1, length, call.incy);
  for (int64_t i = 0; i < length; ++i, y += call.incy) {
    T sum = partial[i];
    for (int64_t t = 1; t < members; ++t) sum += partial[t * stride + i];
    *y = scaled(call.beta, *y) + sum;
  }
}

}  // namespace

template <class T>
void orvo_blas_gemv(char trans, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx,
                    T beta, T* y, int64_t incy) {
  if (m < 1 || n < 1) return;
  const gemv_call<T> call{trans, m, n, alpha, a, lda, x, incx, beta, y, incy};
  if (std::max(m, n) < gemv_limits_of<T>.sequential || !is_trans(trans) || !sound(m, lda, incx, incy))
    return call.whole();
  const int64_t budget = thread_budget();
  if (budget == 1) return call.whole();
  const int64_t threads = gemv_threads<T>(call.transposed(), call.length_x(), call.length_y(), budget,
                                          budget > 12 && orvo_serv_get_dynamic() == 1);
  if (threads == 1) return call.whole();

  if (gemv_divides_x<T>(call.length_x(), call.length_y())) return divide_x(threads, call);
  run_team(threads, [&](int64_t t, int64_t team) {
    if (team == 1) return call.whole();
    call.part_of_y(split_tail(call.length_y(), team, t, call.transposed() ? 1 : 8));
  });
}

#define EXPORT_GEMV(p, T)                                                                                        \
  template void orvo_blas_gemv(char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*, int64_t); \
  void orvo_blas_##p##gemv(const char* trans, const int64_t* m, const int64_t* n, const T* alpha, const T* a,    \
                           const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y,             \
                           const int64_t* incy) {                                                                \
    orvo_blas_gemv(*trans, *m, *n, *alpha, a, *lda, x, *incx, *beta, y, *incy);                                  \
  }
ORVO_FOR_EACH_PRECISION(EXPORT_GEMV)
