// B = alpha op(A) B or alpha B op(A), A triangular in packed storage
#include <algorithm>

#include "blas/level3/gemm/gemm.hpp"
#include "blas/level3/level3.hpp"
#include "blas/level3/speed.hpp"
#include "core/blas/gemm/gemm_pack.hpp"
#include "core/blas/level3.hpp"
#include "core/blas/packed_triangle.hpp"
#include "core/blas/refused.hpp"
#include "core/serv/work_buffer.hpp"
#include "orvo/blas.h"
#include "orvo/serv.h"
#include "services/split.hpp"
#include "services/team.hpp"

/// How long one thread takes for `count` right-hand sides, each of which meets the whole triangle
template <class T>
static double ptrmm_microseconds(int64_t order, int64_t count) {
  return level3_microseconds<T>(triangular_speed, 0.5 * order * (order + 1) * count);
}

/// The regions that a team costs: it unpacks the triangle first, and then reads it from other caches.
static constexpr double ptrmm_cost_of_team(bool left) { return left ? 3.5 : 6; }

static int64_t ptrmm_threads(bool left, int64_t order, int64_t count, int64_t budget) {
  const double work = static_cast<double>(order) * (order + 1);
  return work * (count / budget) >= (left ? 12000 : 200000) ? budget : 1;
}

/// Threads that unpack so many elements for a product on `threads`: who multiplies alone wants a small triangle in its
/// own cache.
template <class T>
static int64_t unpacking_threads(int64_t elements, int64_t threads, int64_t budget) {
  constexpr int64_t small = 2 << 20;
  return elements * static_cast<int64_t>(sizeof(T)) <= small ? threads : budget;
}

/// The columns of a triangle that are unpacked at a time: 8 to 25 MB up to an order of 12,000, and deep enough for the
/// product
template <class T>
static int64_t unpacked_columns(int64_t order) {
  constexpr int64_t least = 256, bytes = 8 << 20;
  return std::min(order, std::max<int64_t>(least, bytes / sizeof(T) / order));
}

/// What trmm does, with some columns of A unpacked at a time into `a`. They hold the triangle that multiplies the same
/// lines of B, its rows or columns, and beside it a rectangle that connects these with the other lines of the triangle.
template <class T>
static void multiply_unpacked(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha, const T* ap,
                              T* b, int64_t ldb, int64_t threads, int64_t budget, T* a, int64_t lda) {
  const bool left = orvo::upper(side) == 'L', lower = orvo::upper(uplo) == 'L';
  const int64_t order = left ? m : n, width = unpacked_columns<T>(order), blocks = orvo::ceil_div(order, width);
  const bool small = !orvo::worth_a_team(ptrmm_microseconds<T>(order, left ? n : m), ptrmm_cost_of_team(left));
  const auto multiply = small ? orvo_blas_xtrmm<T> : orvo_blas_trmm_host<T>;
  const auto lines = [&](orvo::range r) { return b + r.first * (left ? 1 : ldb); };
  // Either the block's lines are added to the others, or the others to them; each time as they were before the call.
  const bool spreads = left == (orvo::upper(transa) == 'N'), forward = lower != spreads;

  for (int64_t step = 0; step < blocks; ++step) {
    const int64_t first = (forward ? step : blocks - 1 - step) * width;
    const orvo::range own{first, std::min(first + width, order)};
    const orvo::range others = lower ? orvo::range{own.last, order} : orvo::range{0, own.first};
    const int64_t elements = own.size() * (others.size() + own.size() / 2);
    orvo::run_team(unpacking_threads<T>(elements, threads, budget), [&](int64_t thread, int64_t team) {
      const orvo::range part = orvo::split_even(own.size(), team, thread);
      orvo_blas_unpack_triangle(uplo, order, part.moved_by(first), ap, a + part.first * lda, lda);
    });
    const auto multiply_triangle = [&] {
      multiply(side, uplo, transa, diag, left ? own.size() : m, left ? n : own.size(), alpha, a + own.first, lda,
               lines(own), ldb);
    };
    const auto add_rectangle = [&](orvo::range from, orvo::range to) {
      if (others.empty()) return;
      const T* const rectangle = a + others.first;
      if (left)
        orvo_blas_gemm_host(transa, 'N', to.size(), n, from.size(), alpha, rectangle, lda, lines(from), ldb, T(1),
                            lines(to), ldb);
      else
        orvo_blas_gemm_host('N', transa, m, to.size(), from.size(), alpha, lines(from), ldb, rectangle, lda, T(1),
                            lines(to), ldb);
    };
    if (spreads) add_rectangle(own, others);
    multiply_triangle();
    if (!spreads) add_rectangle(others, own);
  }
}

template <class T>
static void orvo_blas_ptrmm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha, const T* ap,
                            T* b, int64_t ldb) {
  if (m < 1 || n < 1) return;
  if (orvo::refused_by_ptrmm(side, uplo, transa, diag, m, ldb))
    return orvo_blas_xptrmm(side, uplo, transa, diag, m, n, alpha, ap, b, ldb);
  const bool left = orvo::upper(side) == 'L';
  const int64_t order = left ? m : n, count = left ? n : m;
  const int64_t budget =
      orvo::thread_budget(ORVO_DOMAIN_BLAS, ptrmm_microseconds<T>(order, count), ptrmm_cost_of_team(left));
  const int64_t threads = ptrmm_threads(left, order, count, budget);

  // Kernels for many right-hand sides want the triangle as a matrix. That pays from a few for each thread on, and
  // sooner where each would read a triangle beyond its cache again.
  constexpr int64_t cache = 8 << 20;
  const bool cached = order * (order + 1) / 2 * static_cast<int64_t>(sizeof(T)) <= cache;
  if (count > (cached ? 2 * threads + 2 : 4) && alpha != T(0)) {
    const int64_t lda = orvo_blas_padded_ld<T>(order);
    if (const orvo::work_buffer<T> a(unpacked_columns<T>(order) * lda); a)
      return multiply_unpacked(side, uplo, transa, diag, m, n, alpha, ap, b, ldb, threads, budget, a.data(), lda);
  }
  orvo::run_team(threads, [&](int64_t thread, int64_t team) {
    const orvo::range own = orvo::split_even(count, team, thread);
    orvo_blas_xptrmm(side, uplo, transa, diag, left ? m : own.size(), left ? own.size() : n, alpha, ap,
                     b + own.first * (left ? ldb : 1), ldb);
  });
}

#define EXPORT(p, T)                                                                                  \
  void orvo_blas_##p##ptrmm(const char* side, const char* uplo, const char* transa, const char* diag, \
                            const int64_t* m, const int64_t* n, const T* alpha, const T* ap, T* b,    \
                            const int64_t* ldb) {                                                     \
    orvo_blas_ptrmm(*side, *uplo, *transa, *diag, *m, *n, *alpha, ap, b, *ldb);                       \
  }
ORVO_FOR_EACH_REAL(EXPORT)
