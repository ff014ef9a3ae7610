// Updates of one triangle of C: gemmt, syrk, herk, syr2k, her2k
#include "blas/level3/rank_k/rank_k.hpp"

#include "blas/level3/layered_product.hpp"
#include "blas/level3/level3.hpp"
#include "blas/level3/other_cores/drivers_v1.hpp"
#include "blas/level3/rank_k/rank_k_plan.hpp"
#include "blas/level3/speed.hpp"
#include "core/blas/gemm/gemmt.hpp"
#include "core/blas/level3.hpp"
#include "core/blas/refused.hpp"
#include "core/serv/processor_codes.hpp"
#include "orvo/blas.h"
#include "orvo/serv.h"

using orvo::real_of;

namespace {

/// C = alpha op(A) op(B) + beta C, for syr2k and her2k also the product with A and B exchanged. call(routine) hands the
/// same update to another routine: `sequential`, or `older` for the older generation.
template <class T, class Call, class Routine>
void update_triangle(blas_op op, char uplo, char transa, char transb, int64_t n, int64_t k, T alpha, const T* a,
                     int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc, Call&& call, Routine* sequential,
                     Routine* older) {
  // With beta = 1 and no product, C stays as it is. With any other beta the triangle must still be
  // scaled, so k = 0 or alpha = 0 alone is no reason to return.
  if (n < 1 || (beta == T(1) && (k < 1 || alpha == T(0)))) return;
  // Arguments that the check refuses go to the sequential routine as the caller gave them, before
  // anything is planned or described from them.
  if (orvo::refused_by_gemmt(uplo, transa, transb, n, k, lda, ldb, ldc)) return call(sequential);
  if (orvo_blas_get_kernel_api_version() != 2) return call(older);
  const bool two_products = rank_k_has_two_products(op);
  // A triangle takes half of the n * n * k multiply-adds of a full product, two products take all
  // of them: n = 1000 and k = 200 give 1e8 for syrk and 2e8 for syr2k. The leading double keeps
  // the whole chain out of integer arithmetic, where large sizes could overflow.
  const double multiply_adds = (two_products ? 1.0 : 0.5) * static_cast<double>(n) * n * k;
  const int64_t budget = orvo::thread_budget(ORVO_DOMAIN_BLAS, level3_microseconds<T>(rank_k_speed, multiply_adds));
  // Gives 1 when n and k are both at most 16; the update then skips the team altogether.
  const int64_t threads = rank_k_num_threads<T>(op, orvo_serv_cpu_detect(), budget, n, k);
  if (threads == 1) return call(sequential);

  // Reached only with beta other than 1. Depth 0 rules out shared panels and tiles in
  // rank_k_partition. `call` is not affected, since it holds the entry point's own k.
  if (alpha == T(0)) k = 0;  // the operands don't count
  // After their letters are applied, A is n by k and B is k by n. The kind of C carries the
  // triangle, which the modes read from there and not from uplo.
  const level3_call<T> whole({op, nullptr, &uplo, nullptr, &transa, &transb, alpha, beta},
                             orvo_blas_describe(a, n, k, lda, transa), orvo_blas_describe(b, k, n, ldb, transb),
                             orvo_blas_describe_plain(c, n, n, ldc, kind_n | orvo_blas_triangle_kind(uplo)), budget);
  const bool own_kernel = whole.info.cpu_code == cpu_avx512 && orvo::choose_gemm_kernel<T>();
  // Elements in the triangle against elements in the operands, which layers_pay weighs: n = 200
  // and k = 5000 give 20000 against 1000000, or 2000000 with two products.
  const double result = 0.5 * static_cast<double>(n) * n,
               operands = (two_products ? 2.0 : 1.0) * static_cast<double>(n) * k;
  // Each thread works out the division for itself from the same sizes and team, so all must come
  // to the same answer; nothing in these decisions may depend on thread_id.
  run_level3(threads, whole, [&](level3_call<T>& own) {
    orvo_blas_thread_info& info = own.info;
    // The team can turn out smaller than asked for. A single thread takes the sequential routine
    // with the caller's arguments.
    if (info.num_threads == 1) return call(sequential);
    // Saved because rank_k_partition may lower info.num_threads: when it splits columns, n = 20
    // leaves at most 10 threads of 64.
    const int32_t team = info.num_threads;
    rank_k_partition<T>(op, n, k, info);
    // Overrides the partition. Layers divide the depth and not the columns, so a small triangle
    // doesn't limit the number of threads and the full team is put back.
    if (own_kernel && layers_pay<T>(team, result, operands, k)) {
      info.split_kind = split_depth;
      info.num_threads = team;  // of which the partition keeps few for a small triangle
    }
    // The modes need the kernels: the tiles are cut in granules of kernels.map.unit_m, and
    // triangle_product computes their blocks.
    own.choose_kernels();
    // Threads beyond the lowered count have no part in the division and leave before any mode
    // starts.
    if (info.thread_id >= info.num_threads) return;
    // Tested before compute_mode, which may still say mode_shared_a from the partition when the
    // layers have overridden it.
    if (info.split_kind == split_depth) return rank_k_split_k(own);
    if (info.compute_mode == mode_shared_a)
      rank_k_shared_pack(own);
    else
      rank_k_triangle_split(own);
  });
}

/// The letters of op(A) and op(B)^T when `trans` selects A B^T or A^T B, with 'C' for `transposed` A B^H or A^H B.
/// Every letter but N selects the second.
struct letter_pair {
  // The order matters: members are initialized as declared, and b is derived from a.
  char a, b;
  // Exactly one of the two letters is N. 'n' with 'T' gives N and T, for A B^T; 't' with 'C' gives
  // C and N, for A^H B.
  constexpr letter_pair(char trans, char transposed)
      : a(orvo::upper(trans) == 'N' ? 'N' : transposed), b(a == 'N' ? transposed : 'N') {}
};

}  // namespace

template <class T>
void orvo_blas_gemmt(char uplo, char transa, char transb, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                     const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  // Sequential and older routines share one parameter list, so one generic lambda serves both. The
  // other entry points do the same with their own shorter lists.
  const auto call = [&](auto* routine) { routine(uplo, transa, transb, n, k, alpha, a, lda, b, ldb, beta, c, ldc); };
  update_triangle(blas_op::gemmt, uplo, transa, transb, n, k, alpha, a, lda, b, ldb, beta, c, ldc, call,
                  orvo_blas_xgemmt<T>, orvo_blas_gemmt_omp_driver_v1<T>);
}

template <class T>
void orvo_blas_syrk(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda, T beta, T* c,
                    int64_t ldc) {
  const letter_pair letters(trans, 'T');
  const auto call = [&](auto* routine) { routine(uplo, letters.a, n, k, alpha, a, lda, beta, c, ldc); };
  // A stands in for B as well, with the same lda; the opposite letters turn the general product
  // into A A^T or A^T A.
  update_triangle(blas_op::syrk, uplo, letters.a, letters.b, n, k, alpha, a, lda, a, lda, beta, c, ldc, call,
                  orvo_blas_xsyrk<T>, orvo_blas_syrk_omp_driver_v1<T>);
}

template <class T>
void orvo_blas_herk(char uplo, char trans, int64_t n, int64_t k, real_of<T> alpha, const T* a, int64_t lda,
                    real_of<T> beta, T* c, int64_t ldc) {
  const letter_pair letters(trans, 'C');
  const auto call = [&](auto* routine) { routine(uplo, letters.a, n, k, alpha, a, lda, beta, c, ldc); };
  // The common path works in T, so the real factors are widened here, while `call` passes them on
  // as real numbers.
  update_triangle(blas_op::herk, uplo, letters.a, letters.b, n, k, T(alpha), a, lda, a, lda, T(beta), c, ldc, call,
                  orvo_blas_xherk<T>, orvo_blas_herk_omp_driver_v1<T>);
}

template <class T>
void orvo_blas_syr2k(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda, const T* b,
                     int64_t ldb, T beta, T* c, int64_t ldc) {
  const letter_pair letters(trans, 'T');
  const auto call = [&](auto* routine) { routine(uplo, letters.a, n, k, alpha, a, lda, b, ldb, beta, c, ldc); };
  // The operands are stored in the same shape, n by k or k by n, and so the second product needs
  // only their pointers and leading dimensions exchanged.
  update_triangle(blas_op::syr2k, uplo, letters.a, letters.b, n, k, alpha, a, lda, b, ldb, beta, c, ldc, call,
                  orvo_blas_xsyr2k<T>, orvo_blas_syr2k_omp_driver_v1<T>);
}

template <class T>
void orvo_blas_her2k(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda, const T* b,
                     int64_t ldb, real_of<T> beta, T* c, int64_t ldc) {
  const letter_pair letters(trans, 'C');
  const auto call = [&](auto* routine) { routine(uplo, letters.a, n, k, alpha, a, lda, b, ldb, beta, c, ldc); };
  // Only beta is real. The second product takes the conjugate of alpha, which makes it the
  // conjugate transpose of the first and keeps the sum Hermitian.
  update_triangle(blas_op::her2k, uplo, letters.a, letters.b, n, k, alpha, a, lda, b, ldb, T(beta), c, ldc, call,
                  orvo_blas_xher2k<T>, orvo_blas_her2k_omp_driver_v1<T>);
}

// The exported functions take every argument by pointer, as Fortran callers pass them. The
// syrk_direct variant goes straight to the sequential routine, past update_triangle and its choice
// of threads.
#define EXPORT(p, T)                                                                                                \
  template void orvo_blas_gemmt(char, char, char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*, \
                                int64_t);                                                                           \
  void orvo_blas_##p##gemmt(const char* uplo, const char* transa, const char* transb, const int64_t* n,             \
                            const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b,           \
                            const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {                          \
    orvo_blas_gemmt(*uplo, *transa, *transb, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);                     \
  }                                                                                                                 \
  void orvo_blas_##p##syrk_direct(const char* uplo, const char* trans, const int64_t* n, const int64_t* k,          \
                                  const T* alpha, const T* a, const int64_t* lda, const T* beta, T* c,              \
                                  const int64_t* ldc) {                                                             \
    orvo_blas_xsyrk(*uplo, *trans, *n, *k, *alpha, a, *lda, *beta, c, *ldc);                                        \
  }
// Real and complex types both get these; the Hermitian updates further down are made for complex
// types only.
ORVO_FOR_EACH_PRECISION(EXPORT)

// R: the type of the factors, of which rank-2k updates have only beta in it
#define EXPORT_UPDATES(p, T, R, rank_k, rank_2k)                                                                       \
  template void orvo_blas_##rank_k(char, char, int64_t, int64_t, R, const T*, int64_t, R, T*, int64_t);                \
  template void orvo_blas_##rank_2k(char, char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, R, T*,      \
                                    int64_t);                                                                          \
  void orvo_blas_##p##rank_k(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const R* alpha,  \
                             const T* a, const int64_t* lda, const R* beta, T* c, const int64_t* ldc) {                \
    orvo_blas_##rank_k(*uplo, *trans, *n, *k, *alpha, a, *lda, *beta, c, *ldc);                                        \
  }                                                                                                                    \
  void orvo_blas_##p##rank_2k(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const T* alpha, \
                              const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const R* beta, T* c,     \
                              const int64_t* ldc) {                                                                    \
    orvo_blas_##rank_2k(*uplo, *trans, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);                              \
  }
#define EXPORT_SYMMETRIC(p, T) EXPORT_UPDATES(p, T, T, syrk, syr2k)
#define EXPORT_HERMITIAN(p, T) EXPORT_UPDATES(p, T, real_of<T>, herk, her2k)
ORVO_FOR_EACH_PRECISION(EXPORT_SYMMETRIC)
ORVO_FOR_EACH_COMPLEX(EXPORT_HERMITIAN)
