/*
 * Chooses how a triangular multiply or solve is run; a record of function pointers says which of
 * the two it is. A call enters at triangular_entry, which may give it to cards, and otherwise goes
 * on to triangular_host. That settles trivial and refused calls, turns an estimate of the time
 * into a thread budget, and picks the sequential routine, the older driver or one of the two newer
 * ones. Those two receive the sizes, operands and thread count in one call record.
 */
#include "blas/level3/one_sided/triangular.hpp"

#include "blas/level3/offload/offer.hpp"
#include "blas/level3/speed.hpp"
#include "core/blas/gemm/gemmger.hpp"
#include "core/blas/refused.hpp"
#include "core/serv/processor_codes.hpp"
#include "orvo/serv.h"

template <class T>
int64_t triangular_num_threads(bool left, int64_t budget, int64_t m, int64_t n) {
  if ((m <= 16 && n <= 16) || budget <= 1) return 1;
  const int64_t order = left ? m : n, rhs = left ? n : m;
  // With a budget of 8, 40 right-hand sides occupy all 8 threads. With 10, 10 / 8 = 1 is too few
  // for each, so 10 / 2 = 5 threads take two each.
  const int64_t threads = rhs / budget >= 2 ? budget : std::max<int64_t>(1, rhs / 2);
  int64_t share = rhs / threads;
  // Only the test for smallness sees the share cut to whole fours: 7 counts as 4, and 3 as 0.
  if (!orvo::is_complex<T> && (left ? order > 512 : std::is_same_v<T, double>)) share -= share % 4;
  return triangular_is_small<T>(left, order, share) ? 1 : threads;
}

/// The microseconds that one thread takes. With a small triangle most of them go into the elements of B.
template <class T>
static double triangular_microseconds(int64_t order, int64_t right_hand_sides) {
  constexpr orvo::speed_alone elements = orvo::speed_by_bytes(40000);
  // Order 100 with 10 right-hand sides gives 5000 and 1000 elements. The products are formed in
  // floating point, so large sizes cannot overflow an integer.
  const double of_a = 0.5 * static_cast<double>(order) * order, of_b = static_cast<double>(order) * right_hand_sides;
  return level3_microseconds<T>(triangular_speed, of_a * right_hand_sides) + of_b / elements.of<T>() +
         orvo::microseconds_from_memory((of_a + of_b) * sizeof(T));
}

template <class T>
void triangular_host(const triangular_operation<T>& operation, char side, char uplo, char transa, char diag, int64_t m,
                     int64_t n, T alpha, const T* a, int64_t lda, T* b, int64_t ldb) {
  if (m < 1 || n < 1) return;
  if (alpha == T(0)) return orvo_blas_gemm_mscale(m, n, T(0), b, ldb);
  // Solves are tested here too, since both operations take the same letters and sizes. The records
  // below are built only from arguments that pass.
  if (orvo::refused_by_trmm(side, uplo, transa, diag, m, n, lda, ldb))
    return operation.sequential(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
  const bool left = orvo::upper(side) == 'L';

  if (orvo_blas_get_kernel_api_version() != 2)
    return operation.older(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);

  const int64_t order = left ? m : n;
  const double microseconds = triangular_microseconds<T>(order, left ? n : m);
  const int64_t budget =
      orvo::thread_budget(ORVO_DOMAIN_BLAS, microseconds, triangular_cost_of_team(left, order, left ? n : m));
  const int64_t threads = triangular_num_threads<T>(left, budget, m, n);
  // One thread for the triangle need not mean the sequential routine. From the left, a 1000 x 2
  // matrix B with a budget of 8 gets one thread, but order 1000 is above 200, so it goes on to a
  // driver that can halve it.
  if (budget <= 1 || (threads == 1 && order < triangular_halve_from<T>(1)))
    return operation.sequential(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
  auto triangle = orvo_blas_describe(a, order, order, lda, transa);
  triangle.kind |= orvo_blas_triangle_kind(uplo) | orvo_blas_diag_kind(diag);
  // The record keeps the addresses of this function's own parameters, so it must not be used after
  // the return.
  const triangular_call<T> call{{{{operation.op, &side, &uplo, &diag, &transa, nullptr, alpha, T(1)},
                                  triangle,
                                  orvo_blas_describe(b, m, n, ldb, 'N'),
                                  {},
                                  threads}}};
  if (call.info.cpu_code == cpu_many_core)
    operation.iterative(call);
  else
    operation.recursive(call);
}

template <class T>
void triangular_entry(const triangular_operation<T>& operation, char side, char uplo, char transa, char diag, int64_t m,
                      int64_t n, T alpha, const T* a, int64_t lda, T* b, int64_t ldb) {
  const bool computes = alpha != T(0) && !orvo::refused_by_trmm(side, uplo, transa, diag, m, n, lda, ldb);
  const bool left = orvo::upper(side) == 'L';
  if (computes && one_sided_wants_cards<T>(operation.op, left, m, n) &&
      offer_to_cards(orvo_blas_ao_problem<T>{operation.op, side, uplo, transa, diag, m, n, alpha, a, lda, nullptr, 0,
                                             T(0), b, ldb}))
    return;
  triangular_host(operation, side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
}

// trmm.cpp and trsm.cpp see only declarations of these templates; without the instantiations here
// they would not link.
#define INSTANTIATE(p, T)                                                                                              \
  template void triangular_host(const triangular_operation<T>&, char, char, char, char, int64_t, int64_t, T, const T*, \
                                int64_t, T*, int64_t);                                                                 \
  template int64_t triangular_num_threads<T>(bool, int64_t, int64_t, int64_t);                                         \
  template void triangular_entry(const triangular_operation<T>&, char, char, char, char, int64_t, int64_t, T,          \
                                 const T*, int64_t, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
