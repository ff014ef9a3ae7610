// C = alpha A B + beta C or alpha B A + beta C, A symmetric or Hermitian with one triangle stored
#include "blas/level3/level3.hpp"
#include "blas/level3/offload/offer.hpp"
#include "blas/level3/one_sided/symmetric.hpp"
#include "blas/level3/other_cores/drivers_v1.hpp"
#include "blas/level3/speed.hpp"
#include "core/blas/gemm/gemmger.hpp"
#include "core/blas/level3.hpp"
#include "core/blas/refused.hpp"
#include "core/serv/processor_codes.hpp"
#include "orvo/blas.h"
#include "orvo/serv.h"

namespace {

/// Into how many parts a team cuts the order of A; it cuts the right-hand sides into as many as occupy all threads.
/// With many of them A is still halved, so that no thread has to pack all of it.
constexpr int64_t parts_of_order(int64_t order, int64_t right_hand_sides, int64_t team) {
  // A team of 8 with order 1000 and 100 right-hand sides gets 8 parts; with 2000 right-hand sides
  // it gets 2, and a team of 7 gets 1. The result always divides the team evenly, which the
  // numbering of threads in omp_driver_leaf needs.
  const bool many = right_hand_sides >= order || right_hand_sides / team >= 320;
  if (!many) return team;
  return team % 2 == 0 ? 2 : 1;
}

/// As a general product: the core's packed kernels also take a matrix of which one triangle is stored.
template <class T>
bool multiply_in_parts(const one_sided_call<T>& call, const level3_call<T>& own) {
  using source = orvo::gemm_source<T>;
  const orvo::gemm_kernel<T>* const kernel = orvo::choose_gemm_kernel<T>();
  // False leaves the work undone, and the caller goes on to the kernels that it chooses itself.
  if (!kernel || own.info.cpu_code != cpu_avx512) return false;
  const bool upper = own.a.kind & kind_upper;
  const T *const a = own.a.base, *const b = own.b.base;
  orvo::gemm_operand<T> symmetric{call.left ? source::rows_of(a, own.a.ld, 'N') : source::columns_of(a, own.a.ld, 'N')};
  // On the right, A is taken by columns instead of rows, which exchanges its two indices and so
  // the name of the stored triangle: upper on the left stays upper, upper on the right becomes
  // lower.
  symmetric.stored = upper == call.left ? orvo::gemm_part::upper : orvo::gemm_part::lower;
  symmetric.hermitian = own.params.op == blas_op::hemm;
  return call.left ? omp_parallel_parts(own, *kernel, symmetric, {source::columns_of(b, own.b.ld, 'N')}, call.order())
                   : omp_parallel_parts(own, *kernel, {source::rows_of(b, own.b.ld, 'N')}, symmetric, call.order());
}

template <class T>
void omp_driver_leaf(const one_sided_call<T>& call) {
  run_level3<T>(call.info.max_threads, call, [&](level3_call<T>& own) {
    const int64_t thread = own.info.thread_id, team = own.info.num_threads;
    // The team may turn out smaller than the one asked for; a single thread has nobody to share
    // with.
    if (team == 1) return own.run_alone();
    if (multiply_in_parts(call, own)) return;
    // Must come before the map is read below, since the granules are those of the chosen kernels.
    own.choose_kernels();
    const int64_t order = call.order(), rhs = call.right_hand_sides(), parts = parts_of_order(order, rhs, team);
    const auto& map = own.kernels.map;
    // With A on the left its order runs along the rows of C and the right-hand sides along the
    // columns; on the right it is the other way round.
    const int64_t along_order = call.left ? map.unit_m : map.unit_n, across = call.left ? map.unit_n : map.unit_m;
    // Threads form team / parts groups, one for each share of right-hand sides, and the members of
    // a group divide the order. In a team of 8 with 2 parts, thread 5 takes share 2 of 4 and part
    // 1 of 2.
    const orvo::range some = orvo::split_granules(rhs, across, team / parts, thread / parts);
    // Built from own, not from call, so that the blocks carry this thread's kernels. A share is
    // empty when there are fewer granules than groups.
    if (!some.empty())
      symmetric_block(one_sided_call<T>{own}.some_right_hand_sides(some),
                      orvo::split_granules(order, along_order, parts, thread % parts),
                      [](const one_sided_call<T>& block) { block.run_kernel(); });
  });
}

/// Applies one block column of A after the other to all of C. beta goes to the first.
template <class T>
void omp_driver_iterative(one_sided_call<T> call) {
  // beta refers into the by-value copy of the call, so changing it reaches the later diagonal
  // blocks but not the caller.
  const T alpha = call.params.alpha;
  T& beta = call.params.beta;
  // Order 1000 in blocks of 400 gives 0-400, 400-800 and 800-1000. The second one updates C at
  // 0-400, then its own diagonal part, then 800-1000. The first round thus touches all of C and
  // applies beta everywhere; with beta still in place, a later round would scale C again.
  call.walk(true, [&](orvo::range r) {
    call.update(orvo_blas_gemm<T>, {0, r.first}, r, alpha, beta);
    omp_driver_leaf(call.diagonal_block(r));
    call.update(orvo_blas_gemm<T>, {r.last, call.order()}, r, alpha, beta);
    beta = T(1);
  });
}

template <class T>
void symm_host(blas_op op, symmetric_function<T>* sequential, symmetric_function<T>* older, char side, char uplo,
               int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* b, int64_t ldb, T beta, T* c,
               int64_t ldc) {
  if (m < 1 || n < 1) return;
  // Without a product only the scaling of C remains, and neither A nor B is read.
  if (alpha == T(0)) return orvo_blas_gemm_mscale(m, n, beta, c, ldc);
  // Comes before the cards and the threaded drivers, which take the arguments as sound.
  if (orvo::refused_by_symm(side, uplo, m, n, lda, ldb, ldc))
    return sequential(side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);
  const bool left = orvo::upper(side) == 'L';
  // Only symm is offered; hemm goes on to the host.
  if (op == blas_op::symm && one_sided_wants_cards<T>(op, left, m, n) &&
      offer_to_cards(orvo_blas_ao_problem<T>{op, side, uplo, 'N', 'N', m, n, alpha, a, lda, b, ldb, beta, c, ldc}))
    return;
  if (orvo_blas_get_kernel_api_version() != 2) return older(side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);

  const int64_t order = left ? m : n;
  // This is the order squared times the right-hand sides, whichever side A is on. The cast makes
  // it a product of doubles, which can't overflow as integers could.
  const double microseconds = level3_microseconds<T>(symmetric_speed, static_cast<double>(order) * m * n);
  // A small call doesn't ask for a budget at all. In double precision the limit is 812500: 85 x 85
  // counts 85 * 85 * 101 = 729725 and stays sequential, while 100 x 100 counts 1160000 and asks.
  const int64_t budget =
      symmetric_is_small<T>(order, left ? n : m) ? 1 : orvo::thread_budget(ORVO_DOMAIN_BLAS, microseconds);
  if (budget <= 1) return sequential(side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);
  const auto call = describe_symmetric(op, side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc, budget);
  // Here the diagonal blocks go one after the other, each with its own team, and the products
  // between them run threaded.
  if (call.info.cpu_code == cpu_many_core && m >= 1000 && n > 1000)
    omp_driver_iterative(call);
  else
    omp_driver_leaf(call);
}

}  // namespace

template <class T>
void orvo_blas_symm(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* b,
                    int64_t ldb, T beta, T* c, int64_t ldc) {
  symm_host<T>(blas_op::symm, orvo_blas_xsymm, orvo_blas_symm_omp_driver_v1, side, uplo, m, n, alpha, a, lda, b, ldb,
               beta, c, ldc);
}

template <class T>
void orvo_blas_hemm(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* b,
                    int64_t ldb, T beta, T* c, int64_t ldc) {
  symm_host<T>(blas_op::hemm, orvo_blas_xhemm, orvo_blas_hemm_omp_driver_v1, side, uplo, m, n, alpha, a, lda, b, ldb,
               beta, c, ldc);
}

// Instantiates the template for one precision and defines the entry that takes every argument by
// pointer, as Fortran callers pass them.
#define EXPORT(name, p, T)                                                                                         \
  template void orvo_blas_##name(char, char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*,     \
                                 int64_t);                                                                         \
  void orvo_blas_##p##name(const char* side, const char* uplo, const int64_t* m, const int64_t* n, const T* alpha, \
                           const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c,    \
                           const int64_t* ldc) {                                                                   \
    orvo_blas_##name(*side, *uplo, *m, *n, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);                              \
  }
#define EXPORT_SYMM(p, T) EXPORT(symm, p, T)
#define EXPORT_HEMM(p, T) EXPORT(hemm, p, T)
// A real Hermitian matrix is just symmetric, so hemm exists for the complex types alone.
ORVO_FOR_EACH_PRECISION(EXPORT_SYMM)
ORVO_FOR_EACH_COMPLEX(EXPORT_HEMM)
