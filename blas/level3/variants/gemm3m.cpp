// The complex product by three real ones: the plans of the general product over another kernel, or, where the core lets
// threads pack their operands, the blocked scheme of gemm3m_blocked.cpp.
#include "blas/level3/gemm/gemm.hpp"
#include "blas/level3/gemm/gemm_plan.hpp"
#include "blas/level3/level3.hpp"
#include "blas/level3/speed.hpp"
#include "blas/level3/variants/gemm3m_blocked.hpp"
#include "core/blas/level3.hpp"
#include "core/blas/refused.hpp"
#include "orvo/blas.h"
#include "orvo/serv.h"

// Sends a complex product down one of four routes: the general product, the sequential
// three-product kernel, the blocked scheme or a threaded plan. The tests run in order and the
// first that settles the matter ends the call. The blocked scheme may decline, but only before it
// has touched C, so the later tests can still choose another route.
template <class T>
void orvo_blas_gemm3m(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                      const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  const int64_t shortest = std::min({m, n, k});
  const auto four_products = [&] { orvo_blas_gemm_host(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc); };
  // Zero and negative sizes leave here too, as they make `shortest` at most 8.
  if (shortest <= 8 || alpha == T(0)) return four_products();
  const auto on_one_thread = [&] { orvo_blas_xgemm3m(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc); };
  if (orvo::refused_by_gemm(transa, transb, m, n, k, lda, ldb, ldc)) return on_one_thread();

  // Three real products instead of four: 1000 x 1000 x 1000 counts as 7.5e8 multiply-adds. The
  // cast comes first so that the sizes multiply as doubles and can't overflow.
  const double microseconds = level3_microseconds<T>(gemm_speed, 0.75 * static_cast<double>(m) * n * k);
  const int64_t budget = orvo::thread_budget(ORVO_DOMAIN_BLAS, microseconds);
  // The blocked scheme divides the columns of C among the threads, so budget <= n leaves at least
  // one for each.
  if (orvo_blas_gemm_api_support<orvo::real_of<T>>() == 1 && budget > 1 && budget <= n &&
      gemm3m_blocked<T>({transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc}, budget))
    return;

  if (shortest < 64 || !orvo_blas_three_products_pay<T>(m, n, k)) return four_products();
  const int64_t threads = gemm_num_threads<T>(orvo_serv_cpu_detect(), budget, {m, n, k});
  if (threads == 1) return on_one_thread();
  // Threads help each other with a plain product, which wins until each has much to do.
  constexpr double much = 1.2e7;  // multiply-adds
  // With 4 threads the limit is 4.8e7: order 300 (2.7e7) takes the plain product, order 400
  // (6.4e7) goes on.
  if (static_cast<double>(m) * n * k < much * threads) return four_products();
  level3_call<T> call({blas_op::gemm3m, nullptr, nullptr, nullptr, &transa, &transb, alpha, beta},
                      orvo_blas_describe(a, m, k, lda, transa), orvo_blas_describe(b, k, n, ldb, transb),
                      orvo_blas_describe_plain(c, m, n, ldc, 0), budget);
  // The constructor stores the budget only as max_threads; the count chosen above has to be set
  // separately.
  call.info.num_threads = static_cast<int32_t>(threads);
  gemm_omp_driver_v2(call);
}

#define EXPORT(p, T)                                                                                                \
  template void orvo_blas_gemm3m(char, char, int64_t, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, \
                                 T*, int64_t);                                                                      \
  void orvo_blas_##p##gemm3m(const char* transa, const char* transb, const int64_t* m, const int64_t* n,            \
                             const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b,          \
                             const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {                         \
    orvo_blas_gemm3m(*transa, *transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);                       \
  }
ORVO_FOR_EACH_COMPLEX(EXPORT)
