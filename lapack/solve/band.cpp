// Solves with the LU or the Cholesky factors of a band matrix
#include "lapack/solve/column_slices.hpp"

using namespace orvo;

namespace {

// The result is the place, in the exported argument list, of the first argument that fails, or 0.
// Arrays take up a place but aren't tested, so the numbers jump: ldab is 7 because ab is 6, and
// ldb is 10 after ipiv and b.
constexpr int64_t refused_by_gbtrs(char trans, int64_t n, int64_t kl, int64_t ku, int64_t nrhs, int64_t ldab,
                                   int64_t ldb) {
  if (!is_trans(trans)) return 1;
  if (n < 0) return 2;
  if (kl < 0) return 3;
  if (ku < 0) return 4;
  if (nrhs < 0) return 5;
  // The factors need more rows than the matrix had: kl for the multipliers, kl + ku for the
  // superdiagonals of U, which row interchanges widen, and one for the diagonal. With kl = 2 and
  // ku = 1 that makes 6.
  if (ldab < 2 * kl + ku + 1) return 7;
  return is_short(ldb, n) ? 10 : 0;
}

template <class T>
int64_t orvo_lapack_gbtrs(char trans, int64_t n, int64_t kl, int64_t ku, int64_t nrhs, const T* ab, int64_t ldab,
                          const int64_t* ipiv, T* b, int64_t ldb) {
  if (const int64_t position = refused_by_gbtrs(trans, n, kl, ku, nrhs, ldab, ldb)) return refuse<T>("GBTRS", position);
  if (n == 0) return 0;
  constexpr int64_t small_order = 200;
  // Looked up lazily: threads_for asks for it from two right-hand sides on, and an order up to 200
  // doesn't get that far.
  const auto crossover = [&] { return tuned<T>(ispec::crossover, "GBTRS", n, kl + ku, nrhs); };
  in_column_slices(n <= small_order ? 1 : threads_for(nrhs, crossover), nrhs, b, ldb,
                   [&](int64_t count, T* x) { orvo_lapack_xgbtrs(trans, n, kl, ku, count, ab, ldab, ipiv, x, ldb); });
  return 0;
}

constexpr int64_t refused_by_pbtrs(char uplo, int64_t n, int64_t kd, int64_t nrhs, int64_t ldab, int64_t ldb) {
  if (!is_uplo(uplo)) return 1;
  if (n < 0) return 2;
  if (kd < 0) return 3;
  if (nrhs < 0) return 4;
  // kd off-diagonals and the diagonal take kd + 1 rows, so kd = 3 needs an ldab of at least 4.
  if (ldab <= kd) return 6;
  return is_short(ldb, n) ? 8 : 0;
}

template <class T>
int64_t orvo_lapack_pbtrs(char uplo, int64_t n, int64_t kd, int64_t nrhs, const T* ab, int64_t ldab, T* b,
                          int64_t ldb) {
  if (const int64_t position = refused_by_pbtrs(uplo, n, kd, nrhs, ldab, ldb)) return refuse<T>("PBTRS", position);
  if (n == 0) return 0;
  const auto crossover = [&] { return tuned<T>(ispec::crossover, "PBTRS", n, kd, nrhs); };
  // No test for nrhs = 0 is needed: one thread gets an empty slice, and the solver isn't called.
  in_column_slices(threads_for(nrhs, crossover), nrhs, b, ldb,
                   [&](int64_t count, T* x) { orvo_lapack_xpbtrs(uplo, n, kd, count, ab, ldab, x, ldb); });
  return 0;
}

}  // namespace

// Scalars come as pointers and are read before any check. The return value becomes info, also
// after a refusal.
#define EXPORT(p, T)                                                                                                   \
  void orvo_lapack_##p##gbtrs(const char* trans, const int64_t* n, const int64_t* kl, const int64_t* ku,               \
                              const int64_t* nrhs, const T* ab, const int64_t* ldab, const int64_t* ipiv, T* b,        \
                              const int64_t* ldb, int64_t* info) {                                                     \
    *info = orvo_lapack_gbtrs(*trans, *n, *kl, *ku, *nrhs, ab, *ldab, ipiv, b, *ldb);                                  \
  }                                                                                                                    \
  void orvo_lapack_##p##pbtrs(const char* uplo, const int64_t* n, const int64_t* kd, const int64_t* nrhs, const T* ab, \
                              const int64_t* ldab, T* b, const int64_t* ldb, int64_t* info) {                          \
    *info = orvo_lapack_pbtrs(*uplo, *n, *kd, *nrhs, ab, *ldab, b, *ldb);                                              \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
