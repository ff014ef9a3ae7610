#include "blas/level3/drivers_v1_plan.hpp"

#include "blas/level3/drivers_v1.hpp"
#include "core/blas/gemm/gemmger.hpp"
#include "core/blas/level3.hpp"
#include "orvo/serv.h"
#include "services/team.hpp"

namespace {

template <class T>
struct symmetric_product {
  bool hermitian;
  char side, uplo;
  int64_t m, n;
  T alpha;
  const T* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T beta;
  T* c;
  int64_t ldc;

  bool left() const { return orvo::upper(side) == 'L'; }
  int64_t order() const { return left() ? m : n; }
  int64_t right_hand_sides() const { return left() ? n : m; }

  void sequential(int64_t rows, int64_t columns, const T* diagonal, const T* b_block, T factor, T* c_block) const {
    const auto kernel = hermitian ? orvo_blas_xhemm<T> : orvo_blas_xsymm<T>;
    kernel(side, uplo, rows, columns, alpha, diagonal, lda, b_block, ldb, factor, c_block, ldc);
  }

  /// C(:, r) = alpha A B(:, r) + beta C(:, r), or the same with the rows r when A stands on the right
  void some_right_hand_sides(orvo::range r) const {
    if (left())
      sequential(m, r.size(), a, b + r.first * ldb, beta, c + r.first * ldc);
    else
      sequential(r.size(), n, a, b + r.first, beta, c + r.first);
  }

  /// C(r, :) += alpha A(r, s) B(s, :), or C(:, r) += alpha B(:, s) A(s, r), r and s apart: a general product with a
  /// rectangle of A, which is stored either as it stands or mirrored
  void off_diagonal(orvo::range r, orvo::range s, T factor) const {
    if (s.empty()) return;
    const char mirrored = hermitian ? 'C' : 'T';
    const bool lower = orvo::upper(uplo) == 'L';
    const bool stored = lower == (s.first < r.first);  // whether it is A(r, s) that is stored, not A(s, r)
    const T* rectangle = stored ? a + r.first + s.first * lda : a + s.first + r.first * lda;
    if (left())
      orvo_blas_xgemm(stored ? 'N' : mirrored, 'N', r.size(), n, s.size(), alpha, rectangle, lda, b + s.first, ldb,
                      factor, c + r.first, ldc);
    else
      orvo_blas_xgemm('N', stored ? mirrored : 'N', m, r.size(), s.size(), alpha, b + s.first * ldb, ldb, rectangle,
                      lda, factor, c + r.first * ldc, ldc);
  }

  /// The rows r of C, or its columns when A stands on the right. beta goes to the first product that touches them.
  void part_of_order(orvo::range r) const {
    const orvo::range before{0, r.first}, after{r.last, order()};
    off_diagonal(r, before, beta);
    const T factor = before.empty() ? beta : T(1);
    const T* diagonal = a + r.first * (lda + 1);
    if (left())
      sequential(r.size(), n, diagonal, b + r.first, factor, c + r.first);
    else
      sequential(m, r.size(), diagonal, b + r.first * ldb, factor, c + r.first * ldc);
    off_diagonal(r, after, T(1));
  }

  void run() const {
    if (m <= 0 || n <= 0) return;
    if (alpha == T(0)) return orvo_blas_gemm_mscale(m, n, beta, c, ldc);
    const int64_t threads = m <= 16 && n <= 16 ? 1 : orvo::thread_budget(ORVO_DOMAIN_BLAS);
    orvo::run_team(threads, [this](int64_t thread, int64_t team) {
      const bool whole_a = symm_divides_rhs_v1(hermitian, left(), order(), right_hand_sides(), team);
      const orvo::range part = orvo::split_tail(whole_a ? right_hand_sides() : order(), team, thread);
      if (part.empty()) return;
      if (whole_a)
        some_right_hand_sides(part);
      else
        part_of_order(part);
    });
  }
};

}  // namespace

template <class T>
void orvo_blas_symm_omp_driver_v1(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda,
                                  const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  symmetric_product<T>{false, side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc}.run();
}

template <class T>
void orvo_blas_hemm_omp_driver_v1(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda,
                                  const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  symmetric_product<T>{true, side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc}.run();
}

#define INSTANTIATE(name, T) \
  template void name(char, char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*, int64_t);
#define INSTANTIATE_SYMM(p, T) INSTANTIATE(orvo_blas_symm_omp_driver_v1, T)
#define INSTANTIATE_HEMM(p, T) INSTANTIATE(orvo_blas_hemm_omp_driver_v1, T)
ORVO_FOR_EACH_PRECISION(INSTANTIATE_SYMM)
ORVO_FOR_EACH_COMPLEX(INSTANTIATE_HEMM)
