/*
 * Computes general matrix products, choosing for each the cheapest route its shape and size allow.
 * The entry first offers the product to coprocessor cards, then sends small ones straight to the
 * sequential core routine and the rest to the host driver. That one turns single rows, single
 * columns and depth 1 into vector operations, and otherwise picks a generation and a thread count.
 * In the newer generation a region gives each thread either a block of C or a slice of the depth,
 * working on its own record.
 */
#include "blas/level3/gemm/gemm.hpp"

#include <array>
#include <cstdio>

#include "blas/level2/level2.hpp"
#include "blas/level3/gemm/gemm_grid.hpp"
#include "blas/level3/gemm/gemm_plan.hpp"
#include "blas/level3/layered_product.hpp"
#include "blas/level3/offload/gemm_rule.hpp"
#include "blas/level3/offload/offer.hpp"
#include "blas/level3/speed.hpp"
#include "blas/level3/split.hpp"
#include "core/blas/level3.hpp"
#include "core/blas/refused.hpp"
#include "core/serv/made_once.hpp"
#include "core/serv/processor_codes.hpp"
#include "core/serv/work_buffer.hpp"
#include "orvo/blas.h"
#include "orvo/serv.h"

namespace {

// Ends in a zero so that data() serves as a C string, both in warnings and in the name of the
// environment variable.
template <class T>
constexpr std::array routine_name{orvo::upper(orvo::scalar_traits<T>::letter), 'G', 'E', 'M', 'M', '\0'};

/// Each thread multiplies its part of C, and helps others then if the parts are large.
template <class T>
void omp_parallel_grid(level3_call<T>& own, const orvo::gemm_kernel<T>& kernel) {
  // References into the thread's own record: narrowing them below changes what run_kernel works
  // on.
  auto &a = own.a, &b = own.b, &c = own.c;
  // Tried while the operands are still whole. False means that nothing was done, so the plain
  // division below can take over without counting anything twice.
  if (own.params.op == blas_op::gemm &&
      omp_parallel_parts(own, kernel, {orvo::gemm_source<T>::rows_of(a.base, a.ld, a.trans())},
                         {orvo::gemm_source<T>::columns_of(b.base, b.ld, b.trans())}, a.cols))
    return;
  // Each thread derives the same grid from the same sizes, so the blocks fit together without any
  // exchange. In a 2 x 4 grid thread 5 gets block row 5 % 2 = 1 and block column 5 / 2 = 2. The
  // depth stays whole, so no element of C has two writers.
  const gemm_parts parts(own.info.num_threads, c.rows, c.cols, a.cols, kernel.rows, kernel.columns);
  const orvo::range rows = parts.rows(own.info.thread_id), columns = parts.columns(own.info.thread_id);
  gemm_narrow_rows(a, rows);
  gemm_narrow_columns(b, columns);
  gemm_narrow_rows(c, rows);
  gemm_narrow_columns(c, columns);
  own.run_kernel();
}

/// The kernel with which each thread packs for itself. Null: the product goes by the plan for this processor.
template <class T>
const orvo::gemm_kernel<T>* choose_packed_kernel(const level3_call<T>& call) {
  // With alpha 0 or depth 0 only beta C remains and there is nothing to pack.
  const bool only_scales = call.params.alpha == T(0) || call.a.cols == 0;
  if (only_scales || call.info.cpu_code != cpu_avx512 || orvo_blas_gemm_shares_panels()) return nullptr;
  return orvo::choose_gemm_kernel<T>();
}

/// C = alpha x y^T + beta C, x the one column of op(A), y the one row of op(B)
template <class T>
void outer_product(const orvo_blas_matrix_desc<T>& a, const orvo_blas_matrix_desc<T>& b, char transa, char transb,
                   T alpha, T beta, T* c, int64_t ldc) {
  // A column of op(A) is a row of the stored matrix when A is transposed, so its elements lie ld
  // apart. For the row of op(B) it is the other way round.
  const int64_t m = a.rows, n = b.cols, incx = a.transposed() ? a.ld : 1, incy = b.transposed() ? 1 : b.ld;
  if (incx != 1 && m > 64) {  // every column of C reads x again
    const orvo::work_buffer<T> x(m);
    // Without a buffer the call at the end reads x with its stride instead.
    if (orvo_serv_check_ptr_and_warn(x.data(), routine_name<T>.data()) == 0) {
      // Elements are copied as stored, without conjugation; transa still goes along with the copy.
      for (int64_t i = 0; i < m; ++i) x[i] = a.base[i * incx];
      return orvo_blas_gemmger<T>(transa, transb, m, n, alpha, x.data(), 1, b.base, incy, beta, c, ldc);
    }
  }
  orvo_blas_gemmger<T>(transa, transb, m, n, alpha, a.base, incx, b.base, incy, beta, c, ldc);
}

}  // namespace

// The kernel is picked once, before the region, so the whole team packs for the same tile size.
// Without one the product goes by plan.
template <class T>
void gemm_omp_driver_v2(const level3_call<T>& call) {
  const auto* const kernel = choose_packed_kernel(call);
  if (!kernel) return gemm_by_plan(call);
  // Both counts are formed in double, so large sizes cannot overflow. For C of 100 x 100 and depth
  // 10000 they are 10^4 elements of result against 2 * 10^6 of operands, the kind of shape for
  // which layers are considered.
  const double result = static_cast<double>(call.c.rows) * call.c.cols;
  const double operands = static_cast<double>(call.c.rows + call.c.cols) * call.a.cols;
  // Parts of a wide C read only A again, which is less than the partial results that layers would write.
  const bool is_wide = call.c.cols >= call.a.cols;
  run_level3(call.info.num_threads, call, [&](level3_call<T>& own) {
    const int32_t team = own.info.num_threads;
    // Decided by the team the region really has, not by the number asked for.
    if (team == 1) return own.run_alone();
    own.choose_kernels();
    if (is_wide || !layers_pay<T>(team, result, operands, call.a.cols)) return omp_parallel_grid(own, *kernel);
    // C += A(:, t) B(t, :) on thread t
    own.info.grid_rows = own.info.grid_cols = 1;
    // The grid is 1 x 1 x team: threads share only the depth. The operands must still be whole
    // here, as the depth split does its own narrowing.
    own.info.grid_depth = team;
    omp_parallel_ksplit(own);
  });
}

// --- the host driver

template <class T>
static double gemm_microseconds(double m, double n, double k) {
  // Arithmetic time plus the time to move all three matrices. For 100 x 100 x 100 in double that
  // is 10^6 multiply-adds and 240000 bytes. The double parameters keep m * n * k from overflowing.
  return level3_microseconds<T>(gemm_speed, m * n * k) +
         orvo::microseconds_from_memory((m * k + k * n + m * n) * sizeof(T));
}

template <class T>
void orvo_blas_gemm_host(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                         const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  if (m < 1 || n < 1) return;
  const double microseconds = gemm_microseconds<T>(m, n, k);
  // Refused arguments go to the core routine before any descriptor is built from them.
  if (orvo::refused_by_gemm(transa, transb, m, n, k, lda, ldb, ldc))
    return orvo_blas_xgemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  const auto a_desc = orvo_blas_describe(a, m, k, lda, transa), b_desc = orvo_blas_describe(b, k, n, ldb, transb);

  // One row, one column or depth 1: the vectors' elements are as far apart as the operand is stored.
  const int64_t along_row_a = a_desc.transposed() ? 1 : lda, along_column_b = b_desc.transposed() ? ldb : 1;
  // The matrix-vector calls below pass only 'N' or 'T', which cannot express a conjugated operand,
  // so such products take the general route.
  const bool conjugated = orvo::is_complex<T> && ((a_desc.kind | b_desc.kind) & kind_c);
  // A one-row product is solved transposed: C^T = alpha op(B)^T op(A)^T + beta C^T. Hence B stored
  // as k x n is used with 'T', and the results are written ldc apart, along the row of C.
  if (k > 0 && m == 1 && !conjugated)
    return b_desc.transposed() ? orvo_blas_gemv<T>('N', n, k, alpha, b, ldb, a, along_row_a, beta, c, ldc)
                               : orvo_blas_gemv<T>('T', k, n, alpha, b, ldb, a, along_row_a, beta, c, ldc);
  // Here op(A) keeps its own orientation and the column of C is contiguous.
  if (k > 0 && n == 1 && !conjugated)
    return a_desc.transposed() ? orvo_blas_gemv<T>('T', k, m, alpha, a, lda, b, along_column_b, beta, c, 1)
                               : orvo_blas_gemv<T>('N', m, k, alpha, a, lda, b, along_column_b, beta, c, 1);
  // Conjugated operands may come here too, since both letters are passed on.
  if (k == 1) return outer_product(a_desc, b_desc, transa, transb, alpha, beta, c, ldc);

  // Has to come before the call record is built, as the older driver takes plain arguments.
  if (orvo_blas_get_kernel_api_version() != 2)
    return orvo_blas_gemm_omp_driver_v1(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);

  // The estimated time limits the budget, and the plan may then use fewer threads than that.
  const int64_t budget = orvo::thread_budget(ORVO_DOMAIN_BLAS, microseconds);
  const int64_t threads = gemm_num_threads<T>(orvo_serv_cpu_detect(), budget, {m, n, k});
  if (threads == 1) return orvo_blas_xgemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  level3_call<T> call({blas_op::gemm, nullptr, nullptr, nullptr, &transa, &transb, alpha, beta}, a_desc, b_desc,
                      orvo_blas_describe_plain(c, m, n, ldc, 0), budget);
  call.info.num_threads = static_cast<int32_t>(threads);
  gemm_omp_driver_v2(call);
}

// --- the entry

/// This precision's setting
template <class T>
static gemm_offload_rule read_offload_rule() {
  // The name takes 25 characters and its zero, which fits in 32.
  char name[32], value[128];
  snprintf(name, sizeof name, "ORVO_ZEP_THRESHOLDS_%s", routine_name<T>.data());
  orvo_serv_getenv(name, value, sizeof value);
  return gemm_offload_rule::parse(value);
}

/// Whether such a product is sent to coprocessor cards
template <class T>
static bool wants_cards(char transa, int64_t m, int64_t n, int64_t k) {
  // The reader is a template argument, so each precision has a rule of its own.
  return orvo::made_once<read_offload_rule<T>>().template wants_cards<T>(transa, m, n, k);
}

template <class T>
void orvo_blas_gemm(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                    const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  if (m < 1 || n < 1) return;
  // Products that only scale C are never offered, and arguments are checked before the offer. Once
  // the offer is accepted, C is complete and the host must not run as well.
  if (k > 0 && alpha != T(0) && wants_cards<T>(transa, m, n, k) &&
      !orvo::refused_by_gemm(transa, transb, m, n, k, lda, ldb, ldc) &&
      offer_to_cards(gemm_call<T>{transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc}))
    return;
  // Sizes of 1 or 0 are left to the host driver, which has vector routines for them, even when the
  // product is small.
  if (std::min({m, n, k}) > 1 && !orvo::worth_a_team(gemm_microseconds<T>(m, n, k)))
    return orvo_blas_xgemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);  // sooner than a plan is made
  orvo_blas_gemm_host(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

// Instantiates the templates for callers elsewhere and defines the entry that takes its scalars by
// pointer.
#define EXPORT(p, T)                                                                                                   \
  template void gemm_omp_driver_v2(const level3_call<T>&);                                                             \
  template void orvo_blas_gemm(char, char, int64_t, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*,  \
                               int64_t);                                                                               \
  template void orvo_blas_gemm_host(char, char, int64_t, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, \
                                    T*, int64_t);                                                                      \
  void orvo_blas_##p##gemm(const char* transa, const char* transb, const int64_t* m, const int64_t* n,                 \
                           const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b,               \
                           const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {                              \
    orvo_blas_gemm(*transa, *transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);                            \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
