// Solves with the Bunch-Kaufman factors of a symmetric or Hermitian matrix, in full or packed storage
#include "lapack/solve/column_slices.hpp"

using namespace orvo;

namespace {

/// Few right-hand sides aren't shared out.
template <class T>
int64_t threads_for(int64_t n, int64_t nrhs) {
  // Three right-hand sides stay on the calling thread whatever the order; from four on, the work
  // decides.
  constexpr int64_t crossover = 4;
  // Each right-hand side costs about n * n multiply-adds, so n = 2000 with 4 of them counts as 16
  // million. The cast comes first so that the whole product is formed in double and can't overflow
  // an integer.
  return nrhs < crossover ? 1 : lapack_budget<T>(indefinite_solve_speed, static_cast<double>(n) * n * nrhs);
}

// Packed storage has no leading dimension, so ldb is the only one to test. It is argument 7, after
// ap, ipiv and b.
constexpr int64_t refused_by_sptrs(char uplo, int64_t n, int64_t nrhs, int64_t ldb) {
  if (!is_uplo(uplo)) return 1;
  if (n < 0) return 2;
  if (nrhs < 0) return 3;
  return is_short(ldb, n) ? 7 : 0;
}

constexpr int64_t refused_by_sytrs(char uplo, int64_t n, int64_t nrhs, int64_t lda, int64_t ldb) {
  if (!is_uplo(uplo)) return 1;
  if (n < 0) return 2;
  if (nrhs < 0) return 3;
  if (is_short(lda, n)) return 5;
  return is_short(ldb, n) ? 8 : 0;
}

// The kind picks the name that a refusal reports and goes on to the sequential solver, which needs
// it to tell a transposed factor from a conjugated one.
template <class T>
int64_t orvo_lapack_sytrs(symmetry kind, char uplo, int64_t n, int64_t nrhs, const T* a, int64_t lda,
                          const int64_t* ipiv, T* b, int64_t ldb) {
  if (const int64_t position = refused_by_sytrs(uplo, n, nrhs, lda, ldb))
    return refuse<T>(kind == symmetry::hermitian ? "HETRS" : "SYTRS", position);
  if (n == 0) return 0;
  // With two integers, the threads_for of this file is a better match than the one in
  // column_slices.hpp, which would have to convert nrhs to T. Changing the parameter types could
  // switch the overload silently.
  in_column_slices(threads_for<T>(n, nrhs), nrhs, b, ldb,
                   [&](int64_t count, T* x) { orvo_lapack_xsytrs(kind, uplo, n, count, a, lda, ipiv, x, ldb); });
  return 0;
}

template <class T>
int64_t orvo_lapack_sptrs(symmetry kind, char uplo, int64_t n, int64_t nrhs, const T* ap, const int64_t* ipiv, T* b,
                          int64_t ldb) {
  if (const int64_t position = refused_by_sptrs(uplo, n, nrhs, ldb))
    return refuse<T>(kind == symmetry::hermitian ? "HPTRS" : "SPTRS", position);
  if (n == 0) return 0;
  in_column_slices(threads_for<T>(n, nrhs), nrhs, b, ldb,
                   [&](int64_t count, T* x) { orvo_lapack_xsptrs(kind, uplo, n, count, ap, ipiv, x, ldb); });
  return 0;
}

}  // namespace

// Takes whole routine names rather than a prefix, so that one body serves both the symmetric and
// the Hermitian pair.
#define EXPORT(full, packed, kind, T)                                                                                  \
  void orvo_lapack_##full(const char* uplo, const int64_t* n, const int64_t* nrhs, const T* a, const int64_t* lda,     \
                          const int64_t* ipiv, T* b, const int64_t* ldb, int64_t* info) {                              \
    *info = orvo_lapack_sytrs(kind, *uplo, *n, *nrhs, a, *lda, ipiv, b, *ldb);                                         \
  }                                                                                                                    \
  void orvo_lapack_##packed(const char* uplo, const int64_t* n, const int64_t* nrhs, const T* ap, const int64_t* ipiv, \
                            T* b, const int64_t* ldb, int64_t* info) {                                                 \
    *info = orvo_lapack_sptrs(kind, *uplo, *n, *nrhs, ap, ipiv, b, *ldb);                                              \
  }
#define EXPORT_SYMMETRIC(p, T) EXPORT(p##sytrs, p##sptrs, symmetry::symmetric, T)
#define EXPORT_HERMITIAN(p, T) EXPORT(p##hetrs, p##hptrs, symmetry::hermitian, T)
// Complex types get both pairs, as a complex symmetric matrix is in general not Hermitian. For
// real types the two are the same, and the symmetric names suffice.
ORVO_FOR_EACH_PRECISION(EXPORT_SYMMETRIC)
ORVO_FOR_EACH_COMPLEX(EXPORT_HERMITIAN)
