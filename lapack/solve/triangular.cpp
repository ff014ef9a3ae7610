// Solves with a triangular matrix in band or packed storage. A zero on the diagonal is looked for before B is touched.
#include "core/blas/packed_triangle.hpp"
#include "core/lapack/cholesky/packed.hpp"
#include "lapack/solve/column_slices.hpp"

using namespace orvo;

namespace {

/// The first four arguments of both routines
constexpr int64_t refused_triangle(char uplo, char trans, char diag, int64_t n) {
  // Both routines start with uplo, trans, diag and n, so these positions hold for either, and each
  // caller goes on from 5.
  if (!is_uplo(uplo)) return 1;
  if (!is_trans(trans)) return 2;
  if (upper(diag) != 'N' && upper(diag) != 'U') return 3;
  return n < 0 ? 4 : 0;
}

/// The position, from 1, of the first zero on a diagonal that counts; else 0
template <class Diagonal>
int64_t first_zero(char diag, int64_t n, Diagonal&& diagonal) {
  // A unit diagonal is taken as ones whatever is stored there, so a stored zero must not stop the
  // solve.
  if (upper(diag) == 'U') return 0;
  // Goes upwards and stops at the first hit, since info has to name the smallest position: zeros
  // at i = 2 and i = 5 give 3.
  for (int64_t i = 0; i < n; ++i)
    if (magnitude(diagonal(i)) == 0) return i + 1;
  return 0;
}

constexpr int64_t refused_by_tbtrs(char uplo, char trans, char diag, int64_t n, int64_t kd, int64_t nrhs, int64_t ldab,
                                   int64_t ldb) {
  if (const int64_t position = refused_triangle(uplo, trans, diag, n)) return position;
  if (kd < 0) return 5;
  if (nrhs < 0) return 6;
  if (ldab <= kd) return 8;
  return is_short(ldb, n) ? 10 : 0;
}

template <class T>
int64_t orvo_lapack_tbtrs(char uplo, char trans, char diag, int64_t n, int64_t kd, int64_t nrhs, const T* ab,
                          int64_t ldab, T* b, int64_t ldb) {
  if (const int64_t position = refused_by_tbtrs(uplo, trans, diag, n, kd, nrhs, ldab, ldb))
    return refuse<T>("TBTRS", position);
  // Returns the info of the sequential routine. That counts only if one thread does everything;
  // in_column_slices drops what its body returns.
  const auto solve = [&](int64_t count, T* x) {
    return orvo_lapack_xtbtrs(uplo, trans, diag, n, kd, count, ab, ldab, x, ldb);
  };
  const int64_t threads = threads_for(nrhs, [&] {
    return orvo_lapack_ilaenv(ispec::crossover, routine_name<T>("TBTRS"), {&uplo, 1}, n, kd, nrhs, -1);
  });
  // The sequential routine gets all of B here and its info is passed on, so the search below is
  // left to the path with several threads.
  if (threads == 1) return solve(nrhs, b);

  // In band storage the diagonal is the last of the kd + 1 rows for an upper triangle and the
  // first for a lower one. With kd = 2, element (3, 3) of an upper triangle is ab[2 + 3 * ldab].
  const int64_t diagonal_row = upper(uplo) == 'U' ? kd : 0;
  // Has to come before the slices: no info gets out of them, and threads that had begun would
  // leave B partly overwritten.
  if (const int64_t info = first_zero(diag, n, [&](int64_t i) { return ab[diagonal_row + i * ldab]; })) return info;
  in_column_slices(threads, nrhs, b, ldb, solve);
  return 0;
}

constexpr int64_t refused_by_tptrs(char uplo, char trans, char diag, int64_t n, int64_t nrhs, int64_t ldb) {
  if (const int64_t position = refused_triangle(uplo, trans, diag, n)) return position;
  if (nrhs < 0) return 5;
  return is_short(ldb, n) ? 8 : 0;
}

template <class T>
int64_t orvo_lapack_tptrs(char uplo, char trans, char diag, int64_t n, int64_t nrhs, const T* ap, T* b, int64_t ldb) {
  if (const int64_t position = refused_by_tptrs(uplo, trans, diag, n, nrhs, ldb)) return refuse<T>("TPTRS", position);
  if (n == 0) return 0;
  // The view finds the diagonal, whose distance from one element to the next varies with the
  // column. For n = 4, element (2, 2) is ap[5] in an upper triangle and ap[7] in a lower one.
  const packed_matrix<const T> a{upper(uplo) == 'U', n, ap};
  if (const int64_t info = first_zero(diag, n, [&](int64_t i) { return a(i, i); })) return info;

  // A triangle costs half of n * n multiply-adds per right-hand side: n = 1000 with 10 of them
  // counts as 5 million.
  const int64_t budget = nrhs < 2 ? 1 : lapack_budget<T>(packed_triangle_speed, static_cast<double>(n) * n / 2 * nrhs);
  // Compares all right-hand sides, not those of one slice, with a crossover that depends on the
  // budget. A single thread skips the lookup and uses the solver for many columns.
  const bool singly = budget > 1 && nrhs < tuned<T>(ispec::crossover, "TPTRS", n, budget);
  // Each slice goes column by column through the BLAS solver for one vector, or at once through
  // the LAPACK one. Both overwrite x in place.
  in_column_slices(budget, nrhs, b, ldb, [&](int64_t count, T* x) {
    if (singly)
      for (int64_t j = 0; j < count; ++j) orvo_blas_xtpsv(uplo, trans, diag, n, ap, x + j * ldb, 1);
    else
      orvo_lapack_xtptrs(uplo, trans, diag, n, count, ap, x, ldb);
  });
  return 0;
}

}  // namespace

#define EXPORT(p, T)                                                                                          \
  void orvo_lapack_##p##tbtrs(const char* uplo, const char* trans, const char* diag, const int64_t* n,        \
                              const int64_t* kd, const int64_t* nrhs, const T* ab, const int64_t* ldab, T* b, \
                              const int64_t* ldb, int64_t* info) {                                            \
    *info = orvo_lapack_tbtrs(*uplo, *trans, *diag, *n, *kd, *nrhs, ab, *ldab, b, *ldb);                      \
  }                                                                                                           \
  void orvo_lapack_##p##tptrs(const char* uplo, const char* trans, const char* diag, const int64_t* n,        \
                              const int64_t* nrhs, const T* ap, T* b, const int64_t* ldb, int64_t* info) {    \
    *info = orvo_lapack_tptrs(*uplo, *trans, *diag, *n, *nrhs, ap, b, *ldb);                                  \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
