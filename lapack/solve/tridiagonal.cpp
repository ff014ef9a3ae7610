// Solves with the factors of a tridiagonal matrix: LU with and without pivoting, and L D L^H
#include "lapack/solve/column_slices.hpp"

using namespace orvo;

namespace {

// Five arrays, dl, d, du, du2 and ipiv, and then b stand between nrhs and ldb, which is therefore
// argument 10.
constexpr int64_t refused_by_gttrs(char trans, int64_t n, int64_t nrhs, int64_t ldb) {
  if (!is_trans(trans)) return 1;
  if (n < 0) return 2;
  if (nrhs < 0) return 3;
  return is_short(ldb, n) ? 10 : 0;
}

// Row interchanges give U a second superdiagonal, which is why du2 comes with ipiv. All five
// arrays describe the factors, not the original matrix.
template <class T>
int64_t orvo_lapack_gttrs(char trans, int64_t n, int64_t nrhs, const T* dl, const T* d, const T* du, const T* du2,
                          const int64_t* ipiv, T* b, int64_t ldb) {
  if (const int64_t position = refused_by_gttrs(trans, n, nrhs, ldb)) return refuse<T>("GTTRS", position);
  if (n == 0) return 0;
  // Depends on the order as well as on nrhs, and is evaluated only if there are at least two
  // right-hand sides.
  const auto crossover = [&] { return tuned<T>(ispec::crossover, "GTTRS", n, nrhs); };
  in_column_slices(threads_for(nrhs, crossover), nrhs, b, ldb,
                   [&](int64_t count, T* x) { orvo_lapack_xgttrs(trans, n, count, dl, d, du, du2, ipiv, x, ldb); });
  return 0;
}

// Without pivoting there is neither du2 nor ipiv, so ldb moves up to position 8.
constexpr int64_t refused_by_dttrsb(char trans, int64_t n, int64_t nrhs, int64_t ldb) {
  if (!is_trans(trans)) return 1;
  if (n < 0) return 2;
  if (nrhs < 0) return 3;
  // Compares with n itself, so ldb = 0 is accepted when n = 0.
  return ldb < n ? 8 : 0;
}

template <class T>
int64_t orvo_lapack_dttrsb(char trans, int64_t n, int64_t nrhs, const T* dl, const T* d, const T* du, T* b,
                           int64_t ldb) {
  if (const int64_t position = refused_by_dttrsb(trans, n, nrhs, ldb)) return refuse<T>("DTTRSB", position);
  if (n == 0) return 0;
  // Counts the elements of B. With n = 1000, 7 right-hand sides make 7000 and stay on one thread,
  // while 8 reach the limit and go on to the crossover.
  constexpr int64_t few_entries = 8000;
  // The lookup also gets the budget, so the crossover can vary with the number of threads at hand.
  const auto crossover = [&] {
    return orvo_lapack_ilaenv(ispec::crossover, routine_name<T>("DTTRSB"), {&trans, 1}, n, nrhs, lapack_budget(), -1);
  };
  in_column_slices(n * nrhs < few_entries ? 1 : threads_for(nrhs, crossover), nrhs, b, ldb,
                   [&](int64_t count, T* x) { orvo_lapack_ps_xdttrsb(trans, n, count, dl, d, du, x, ldb); });
  return 0;
}

/// Only the complex forms have uplo, in front of the other arguments.
constexpr int64_t refused_by_pttrs(bool has_uplo, char uplo, int64_t n, int64_t nrhs, int64_t ldb) {
  // Shifts the positions by one if uplo leads the list: a bad n is 1 in the real form and 2 in the
  // complex one, a bad ldb 6 or 7.
  const int64_t before = has_uplo ? 1 : 0;
  // The real form can't fail here, because its export passes a fixed 'L'. So 1 from this line
  // always means uplo, though the real form also uses 1 for n.
  if (!is_uplo(uplo)) return 1;
  if (n < 0) return before + 1;
  if (nrhs < 0) return before + 2;
  return is_short(ldb, n) ? before + 6 : 0;
}

// D is real even if the matrix is complex Hermitian, hence the type of d. For complex types, uplo
// tells whether e holds the superdiagonal of the upper factor or the subdiagonal of the lower one.
template <class T>
int64_t orvo_lapack_pttrs(char uplo, int64_t n, int64_t nrhs, const real_of<T>* d, const T* e, T* b, int64_t ldb) {
  // The type alone decides which numbering applies, so the real and the complex exports share this
  // function.
  if (const int64_t position = refused_by_pttrs(is_complex<T>, uplo, n, nrhs, ldb)) return refuse<T>("PTTRS", position);
  if (n == 0) return 0;
  const auto crossover = [&] { return tuned<T>(ispec::crossover, "PTTRS", n, nrhs); };
  in_column_slices(threads_for(nrhs, crossover), nrhs, b, ldb,
                   [&](int64_t count, T* x) { orvo_lapack_xpttrs(uplo, n, count, d, e, x, ldb); });
  return 0;
}

}  // namespace

// Both of these have one signature for all precisions. The pttrs routines are exported separately
// below, because only their complex forms take uplo and have d and e of different types.
#define EXPORT(p, T)                                                                                              \
  void orvo_lapack_##p##gttrs(const char* trans, const int64_t* n, const int64_t* nrhs, const T* dl, const T* d,  \
                              const T* du, const T* du2, const int64_t* ipiv, T* b, const int64_t* ldb,           \
                              int64_t* info) {                                                                    \
    *info = orvo_lapack_gttrs(*trans, *n, *nrhs, dl, d, du, du2, ipiv, b, *ldb);                                  \
  }                                                                                                               \
  void orvo_lapack_##p##dttrsb(const char* trans, const int64_t* n, const int64_t* nrhs, const T* dl, const T* d, \
                               const T* du, T* b, const int64_t* ldb, int64_t* info) {                            \
    *info = orvo_lapack_dttrsb(*trans, *n, *nrhs, dl, d, du, b, *ldb);                                            \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)

#define EXPORT_REAL(p, T)                                                                                              \
  void orvo_lapack_##p##pttrs(const int64_t* n, const int64_t* nrhs, const T* d, const T* e, T* b, const int64_t* ldb, \
                              int64_t* info) {                                                                         \
    *info = orvo_lapack_pttrs('L', *n, *nrhs, d, e, b, *ldb);                                                          \
  }
ORVO_FOR_EACH_REAL(EXPORT_REAL)

#define EXPORT_COMPLEX(p, T)                                                                                \
  void orvo_lapack_##p##pttrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const real_of<T>* d, \
                              const T* e, T* b, const int64_t* ldb, int64_t* info) {                        \
    *info = orvo_lapack_pttrs(*uplo, *n, *nrhs, d, e, b, *ldb);                                             \
  }
ORVO_FOR_EACH_COMPLEX(EXPORT_COMPLEX)
