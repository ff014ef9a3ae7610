/*
 * Multiplies general matrices by giving each thread of a team its own block of C. The
 * pointer-style entries pass their values down to the host driver, which settles the thread count
 * and either calls the sequential core routine or builds one call record. The driver then opens a
 * region where each thread works on its own record, narrows the operands to its block and runs the
 * kernel on it. Kernels have to be chosen before the partition, which uses their map.
 */
#include "blas/level3/gemm.hpp"

#include "blas/level3/gemm_plan.hpp"
#include "blas/level3/split.hpp"
#include "core/blas/level3.hpp"
#include "core/serv/services.hpp"
#include "orvo/blas.h"
#include "orvo/serv.h"

// Expects a record already narrowed to this thread's block, with its kernels chosen.
template <class T>
void omp_parallel_direct(level3_call<T>& own) {
  own.run_kernel();
}

template <class T>
void gemm_omp_driver_v2(const level3_call<T>& call) {
  // Read once before the region, so that all threads partition with the same setting.
  const bool dynamic = orvo_serv_get_dynamic();
  run_level3(call.info.num_threads, call, [dynamic](level3_call<T>& own) {
    orvo_blas_thread_info& info = own.info;
    // The size of the team is tested again inside the region; a lone thread computes the whole
    // product without a grid.
    if (info.num_threads == 1) return own.run_alone();
    info.split_kind = split_grid_by_columns;
    // Two rows of blocks need an even team and a C that is not very wide. With 8 threads, 1000 x
    // 1000 gives 2 x 4 (1000 > 125), while 100 x 1000 gives 1 x 8. The division below is therefore
    // exact.
    info.grid_rows = info.num_threads % 2 == 0 && own.c.rows > own.c.cols / 8 ? 2 : 1;
    info.grid_cols = info.num_threads / info.grid_rows;
    own.choose_kernels();
    gemm_partition_grid(own.a, own.b, own.c, info, own.kernels.map, dynamic);
    // The count is read after the partition, which receives info; a thread numbered beyond it has
    // no block and does nothing.
    if (info.thread_id < info.num_threads) omp_parallel_direct(own);
  });
}

template <class T>
void orvo_blas_gemm_host(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                         const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  // Only an empty C ends the call here. With k = 0 or alpha = 0 the product goes on, because C
  // must still be scaled by beta.
  if (m < 1 || n < 1) return;
  const int64_t budget = orvo_serv_domain_get_max_threads(ORVO_DOMAIN_BLAS);
  const int64_t threads = gemm_num_threads<T>(orvo_serv_cpu_detect(), budget, m, n, k);
  if (threads == 1) return orvo_blas_xgemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  level3_call<T> call({blas_op::gemm, nullptr, nullptr, nullptr, &transa, &transb, alpha, beta},
                      orvo_blas_describe(a, m, k, lda, transa), orvo_blas_describe(b, k, n, ldb, transb),
                      orvo_blas_describe_plain(c, m, n, ldc, 0), budget);
  // The record was built with the whole budget; the driver reads its team size from this field, so
  // it must be set first.
  call.info.num_threads = static_cast<int32_t>(threads);
  gemm_omp_driver_v2(call);
}

template <class T>
void orvo_blas_gemm(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                    const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  orvo_blas_gemm_host(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

#define EXPORT(p, T)                                                                                                   \
  template void orvo_blas_gemm(char, char, int64_t, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*,  \
                               int64_t);                                                                               \
  template void orvo_blas_gemm_host(char, char, int64_t, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, \
                                    T*, int64_t);                                                                      \
  template void omp_parallel_direct(level3_call<T>&);                                                                  \
  void orvo_blas_##p##gemm(const char* transa, const char* transb, const int64_t* m, const int64_t* n,                 \
                           const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b,               \
                           const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {                              \
    orvo_blas_gemm(*transa, *transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);                            \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
