/*
 * Forwards most solves to the routines of the archive, turning their info argument into a return
 * value or dropping it. Only the triangular solves hand info back, since a zero on the diagonal
 * can stop them even with legal arguments. The tridiagonal solve without pivots is computed here,
 * a few right-hand sides at a time. Nothing is shared between calls: each one works on the
 * caller's arrays alone and leaves its result in b.
 */
#include "core/lapack/solves.hpp"

#include "core/lapack/routines.hpp"
#include "core/range.hpp"

template <class T>
using indefinite_solve = void(char uplo, int64_t n, int64_t nrhs, const T* a, int64_t lda, const int64_t* ipiv, T* b,
                              int64_t ldb, int64_t* info);
template <class T>
using packed_indefinite_solve = void(char uplo, int64_t n, int64_t nrhs, const T* ap, const int64_t* ipiv, T* b,
                                     int64_t ldb, int64_t* info);
// Only the complex routine takes uplo: there the two triangles differ by a conjugation, while for
// real numbers the same e serves both. The diagonal d is real in either case.
template <class T>
using definite_tridiagonal_solve =
    std::conditional_t<orvo::is_complex<T>,
                       void(char uplo, int64_t n, int64_t nrhs, const orvo::real_of<T>* d, const T* e, T* b,
                            int64_t ldb, int64_t* info),
                       void(int64_t n, int64_t nrhs, const T* d, const T* e, T* b, int64_t ldb, int64_t* info)>;

ORVO_LAPACK_ROUTINE(gbtrs, void(char trans, int64_t n, int64_t kl, int64_t ku, int64_t nrhs, const T* ab, int64_t ldab,
                                const int64_t* ipiv, T* b, int64_t ldb, int64_t* info))
ORVO_LAPACK_ROUTINE(pbtrs, void(char uplo, int64_t n, int64_t kd, int64_t nrhs, const T* ab, int64_t ldab, T* b,
                                int64_t ldb, int64_t* info))
ORVO_LAPACK_ROUTINE(gttrs, void(char trans, int64_t n, int64_t nrhs, const T* dl, const T* d, const T* du, const T* du2,
                                const int64_t* ipiv, T* b, int64_t ldb, int64_t* info))
ORVO_LAPACK_ROUTINE(pttrs, definite_tridiagonal_solve<T>)
ORVO_LAPACK_ROUTINE(sytrs, indefinite_solve<T>)
ORVO_LAPACK_COMPLEX_ROUTINE(hetrs, indefinite_solve<T>)
ORVO_LAPACK_ROUTINE(sptrs, packed_indefinite_solve<T>)
ORVO_LAPACK_COMPLEX_ROUTINE(hptrs, packed_indefinite_solve<T>)
ORVO_LAPACK_ROUTINE(pptrs, void(char uplo, int64_t n, int64_t nrhs, const T* ap, T* b, int64_t ldb, int64_t* info))
ORVO_LAPACK_ROUTINE(tbtrs, void(char uplo, char trans, char diag, int64_t n, int64_t kd, int64_t nrhs, const T* ab,
                                int64_t ldab, T* b, int64_t ldb, int64_t* info))
ORVO_LAPACK_ROUTINE(tptrs, void(char uplo, char trans, char diag, int64_t n, int64_t nrhs, const T* ap, T* b,
                                int64_t ldb, int64_t* info))

using namespace orvo;

// The info that comes back is dropped, here and in the other void solves: with legal arguments it
// has nothing to report, as these routines don't test the factors for zeros.
template <class T>
void orvo_lapack_xgbtrs(char trans, int64_t n, int64_t kl, int64_t ku, int64_t nrhs, const T* ab, int64_t ldab,
                        const int64_t* ipiv, T* b, int64_t ldb) {
  int64_t info;
  archive::gbtrs<T>(trans, n, kl, ku, nrhs, ab, ldab, ipiv, b, ldb, &info);
}

template <class T>
void orvo_lapack_xpbtrs(char uplo, int64_t n, int64_t kd, int64_t nrhs, const T* ab, int64_t ldab, T* b, int64_t ldb) {
  int64_t info;
  archive::pbtrs<T>(uplo, n, kd, nrhs, ab, ldab, b, ldb, &info);
}

// du2 is the second superdiagonal of U, which row swaps during the factorization can fill. It
// belongs together with ipiv.
template <class T>
void orvo_lapack_xgttrs(char trans, int64_t n, int64_t nrhs, const T* dl, const T* d, const T* du, const T* du2,
                        const int64_t* ipiv, T* b, int64_t ldb) {
  int64_t info;
  archive::gttrs<T>(trans, n, nrhs, dl, d, du, du2, ipiv, b, ldb, &info);
}

template <class T>
void orvo_lapack_xpttrs(char uplo, int64_t n, int64_t nrhs, const real_of<T>* d, const T* e, T* b, int64_t ldb) {
  int64_t info;
  // The two signatures differ, so the choice must be made at compile time; uplo is dropped for
  // real T.
  if constexpr (is_complex<T>)
    archive::pttrs<T>(uplo, n, nrhs, d, e, b, ldb, &info);
  else
    archive::pttrs<T>(n, nrhs, d, e, b, ldb, &info);
}

// Takes neither ipiv nor du2, as in orvo_lapack_xgttrs: without row swaps U keeps a single
// superdiagonal. Every d[i] is used as a divisor, so none may be zero. Only 'N' and 'C' are told
// apart, in either case of letter; any other trans solves with the plain transpose.
template <class T>
void orvo_lapack_ps_xdttrsb(char trans, int64_t n, int64_t nrhs, const T* dl, const T* d, const T* du, T* b,
                            int64_t ldb) {
  // With no rows, x[n - 1] and x[0] below would lie outside the column.
  if (n == 0) return;
  const bool conjugated = upper(trans) == 'C';
  const auto op = [=](T x) { return conjugated ? conjugate(x) : x; };
  // Within a column every row waits for the one before, so a few columns go side by side.
  constexpr int64_t side_by_side = 4;
  in_blocks({0, nrhs}, side_by_side, [&](range columns) {
    // Runs one row's step on every column of the block before the next row begins. The steps of
    // different columns don't depend on each other, unlike those of successive rows.
    const auto in_columns = [&](auto&& step) {
      for (int64_t j = columns.first; j < columns.last; ++j) step(b + j * ldb);
    };
    if (upper(trans) == 'N') {
      // First L from the top down, whose unit diagonal needs no division, then U from the bottom
      // up. With dl = 2, d = 4 3, du = 1 and b = 5 13: x[1] = 13 - 2 * 5 = 3, then 3 / 3 = 1, and
      // x[0] = (5 - 1 * 1) / 4 = 1. For n = 1 only the division is left.
      for (int64_t i = 1; i < n; ++i) in_columns([&](T* x) { x[i] -= dl[i - 1] * x[i - 1]; });
      in_columns([&](T* x) { x[n - 1] /= d[n - 1]; });
      for (int64_t i = n - 2; i >= 0; --i) in_columns([&](T* x) { x[i] = (x[i] - du[i] * x[i + 1]) / d[i]; });
    } else {
      // Transposing reverses the order of the factors, so U comes first, now from the top down,
      // and L last, from the bottom up. With the same factors and b = 12 6: x[0] = 12 / 4 = 3,
      // x[1] = (6 - 1 * 3) / 3 = 1, and then x[0] = 3 - 2 * 1 = 1.
      in_columns([&](T* x) { x[0] /= op(d[0]); });
      for (int64_t i = 1; i < n; ++i) in_columns([&](T* x) { x[i] = (x[i] - op(du[i - 1]) * x[i - 1]) / op(d[i]); });
      for (int64_t i = n - 2; i >= 0; --i) in_columns([&](T* x) { x[i] -= op(dl[i]) * x[i + 1]; });
    }
  });
}

template <class T>
void orvo_lapack_xsytrs(symmetry kind, char uplo, int64_t n, int64_t nrhs, const T* a, int64_t lda, const int64_t* ipiv,
                        T* b, int64_t ldb) {
  int64_t info;
  // The Hermitian routine is declared for complex types only, so the call must not be compiled for
  // real ones. A real T goes on to sytrs whatever kind says, which is right because both kinds
  // mean the same matrix there.
  if constexpr (is_complex<T>)
    if (kind == symmetry::hermitian) return archive::hetrs<T>(uplo, n, nrhs, a, lda, ipiv, b, ldb, &info);
  archive::sytrs<T>(uplo, n, nrhs, a, lda, ipiv, b, ldb, &info);
}

template <class T>
void orvo_lapack_xsptrs(symmetry kind, char uplo, int64_t n, int64_t nrhs, const T* ap, const int64_t* ipiv, T* b,
                        int64_t ldb) {
  int64_t info;
  // The same choice as in orvo_lapack_xsytrs; the packed triangle has no leading dimension to pass
  // on.
  if constexpr (is_complex<T>)
    if (kind == symmetry::hermitian) return archive::hptrs<T>(uplo, n, nrhs, ap, ipiv, b, ldb, &info);
  archive::sptrs<T>(uplo, n, nrhs, ap, ipiv, b, ldb, &info);
}

template <class T>
void orvo_lapack_xpptrs(char uplo, int64_t n, int64_t nrhs, const T* ap, T* b, int64_t ldb) {
  int64_t info;
  archive::pptrs<T>(uplo, n, nrhs, ap, b, ldb, &info);
}

// A result above 0 means that b still holds the right-hand sides, so the caller must look at it
// before using b as the solution.
template <class T>
int64_t orvo_lapack_xtbtrs(char uplo, char trans, char diag, int64_t n, int64_t kd, int64_t nrhs, const T* ab,
                           int64_t ldab, T* b, int64_t ldb) {
  int64_t info;
  archive::tbtrs<T>(uplo, trans, diag, n, kd, nrhs, ab, ldab, b, ldb, &info);
  return info;
}

template <class T>
int64_t orvo_lapack_xtptrs(char uplo, char trans, char diag, int64_t n, int64_t nrhs, const T* ap, T* b, int64_t ldb) {
  int64_t info;
  archive::tptrs<T>(uplo, trans, diag, n, nrhs, ap, b, ldb, &info);
  return info;
}

// The templates are defined in this source, so other sources can link only to the types
// instantiated here. A new solve needs its line in this list.
#define INSTANTIATE(p, T)                                                                                              \
  template void orvo_lapack_xgbtrs(char, int64_t, int64_t, int64_t, int64_t, const T*, int64_t, const int64_t*, T*,    \
                                   int64_t);                                                                           \
  template void orvo_lapack_xpbtrs(char, int64_t, int64_t, int64_t, const T*, int64_t, T*, int64_t);                   \
  template void orvo_lapack_xgttrs(char, int64_t, int64_t, const T*, const T*, const T*, const T*, const int64_t*, T*, \
                                   int64_t);                                                                           \
  template void orvo_lapack_xpttrs(char, int64_t, int64_t, const real_of<T>*, const T*, T*, int64_t);                  \
  template void orvo_lapack_ps_xdttrsb(char, int64_t, int64_t, const T*, const T*, const T*, T*, int64_t);             \
  template void orvo_lapack_xsytrs(symmetry, char, int64_t, int64_t, const T*, int64_t, const int64_t*, T*, int64_t);  \
  template void orvo_lapack_xsptrs(symmetry, char, int64_t, int64_t, const T*, const int64_t*, T*, int64_t);           \
  template void orvo_lapack_xpptrs(char, int64_t, int64_t, const T*, T*, int64_t);                                     \
  template int64_t orvo_lapack_xtbtrs(char, char, char, int64_t, int64_t, int64_t, const T*, int64_t, T*, int64_t);    \
  template int64_t orvo_lapack_xtptrs(char, char, char, int64_t, int64_t, const T*, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
