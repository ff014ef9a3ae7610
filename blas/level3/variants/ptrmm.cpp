// B = alpha op(A) B or alpha B op(A), A triangular in packed storage
#include "blas/level3/level3.hpp"
#include "core/blas/gemm/gemm_pack.hpp"
#include "core/blas/packed_triangle.hpp"
#include "core/blas/refused.hpp"
#include "core/serv/work_buffer.hpp"
#include "orvo/blas.h"
#include "orvo/serv.h"
#include "services/split.hpp"
#include "services/team.hpp"

/// Threads for `count` right-hand sides, each of which meets the whole triangle
static int64_t ptrmm_threads(bool left, int64_t order, int64_t count) {
  const int64_t threads = orvo_serv_domain_get_max_threads(ORVO_DOMAIN_BLAS);
  const int64_t share = count / threads;
  const double work = static_cast<double>(order) * (order + 1) * share;
  return work >= (left ? 12000 : 200000) ? threads : 1;
}

template <class T>
static void orvo_blas_ptrmm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha, const T* ap,
                            T* b, int64_t ldb) {
  if (m < 1 || n < 1) return;
  if (orvo::refused_by_ptrmm(side, uplo, transa, diag, m, ldb))
    return orvo_blas_xptrmm(side, uplo, transa, diag, m, n, alpha, ap, b, ldb);
  const bool left = orvo::upper(side) == 'L';
  const int64_t order = left ? m : n, count = left ? n : m, threads = ptrmm_threads(left, order, count);

  // Kernels for many right-hand sides want the triangle as a matrix, which pays from a few for each thread.
  if (count > 2 * threads + 2 && alpha != T(0)) {
    const int64_t lda = orvo_blas_padded_ld<T>(order);
    if (const orvo::work_buffer<T> a(order * lda); a) {
      orvo::run_team(threads, [&](int64_t thread, int64_t team) {
        const orvo::range own = orvo::split_triangle(orvo::upper(uplo) == 'U', order, team, thread);
        orvo_blas_unpack_triangle(uplo, order, own, ap, a.data(), lda);
      });
      return orvo_blas_trmm_host(side, uplo, transa, diag, m, n, alpha, a.data(), lda, b, ldb);
    }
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
