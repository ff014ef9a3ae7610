// Solves with factors beside the threaded OpenBLAS:   solves [PART OF A NAME]
#include <numeric>

#include "bench/support/in_place.hpp"
#include "orvo/blas.h"
#include "orvo/lapack.h"

using namespace orvo::bench;

static void solves(const selection& chosen, int64_t n, int64_t width, int64_t nrhs) {
  const std::string shape = std::to_string(n) + ", " + std::to_string(nrhs);
  const std::vector<double> b = random_array<double>(n * nrhs);
  std::vector<int64_t> ipiv(n);
  // Pivots count from 1, and row i is exchanged with itself, so nothing moves. To dsytrs, positive
  // entries also mean diagonal blocks of order 1.
  std::iota(ipiv.begin(), ipiv.end(), 1);
  int64_t info;

  // Factors close to the identity
  std::vector<double> a = random_array<double>(n * n, 1.0 / n);
  // Columns are n apart, so the diagonal is every (n + 1)th element: 0, 5, 10 and 15 for n = 4.
  for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = 1;
  chosen.beside_rival("dsytrs " + shape, 2.0 * n * n * nrhs, b, orvo_lapack_dsytrs, [&](auto* routine, double* x) {
    routine("L", &n, &nrhs, a.data(), &n, ipiv.data(), x, &n, &info);
  });

  // Row exchanges widen U to 2 width diagonals above the main one, with L's width below. For width
  // = 5 a column has 16 elements, with the diagonal at index 10.
  const int64_t ldab = 3 * width + 1;
  std::vector<double> ab = random_array<double>(ldab * n, 1.0 / n);
  for (int64_t j = 0; j < n; ++j) ab[2 * width + j * ldab] = 1;
  // L has width entries in a column and U has 2 width, with a multiplication and an addition for
  // each: 6 width per unknown.
  chosen.beside_rival("dgbtrs " + shape, 6.0 * n * width * nrhs, b, orvo_lapack_dgbtrs, [&](auto* routine, double* x) {
    routine("N", &n, &width, &width, &nrhs, ab.data(), &ldab, ipiv.data(), x, &n, &info);
  });

  const std::vector<double> d(n, 1);
  const std::vector<double> e = random_array<double>(n, 0.3);
  // The same e serves as the subdiagonal and both superdiagonals, the second of which needs n - 2
  // elements. L costs 2 operations per unknown and U 5, one of them a division.
  chosen.beside_rival("dgttrs " + shape, 7.0 * n * nrhs, b, orvo_lapack_dgttrs, [&](auto* routine, double* x) {
    routine("N", &n, &nrhs, e.data(), d.data(), e.data(), e.data(), ipiv.data(), x, &n, &info);
  });
}

// Solves with full factors, as orvo/lapack.h puts them together
static void dgetrs(const char*, const int64_t* n, const int64_t* nrhs, const double* a, const int64_t* lda,
                   const int64_t* ipiv, double* b, const int64_t* ldb, int64_t*) {
  const int64_t first = 1, one_by_one = 1;
  const double one = 1;
  // The factors belong to the matrix with its rows exchanged, so b has to be exchanged before L is
  // applied, and L before U.
  orvo_lapack_dlaswp(nrhs, b, ldb, &first, n, ipiv, &one_by_one);
  // "U" for a unit diagonal keeps L's diagonal from being read; that place in `a` holds U's.
  orvo_blas_dtrsm("L", "L", "N", "U", n, nrhs, &one, a, lda, b, ldb);
  orvo_blas_dtrsm("L", "U", "N", "N", n, nrhs, &one, a, lda, b, ldb);
}
static void dpotrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const double* a, const int64_t* lda,
                   double* b, const int64_t* ldb, int64_t*) {
  const double one = 1;
  // With "L" the matrix is L times its transpose, so the solve with L itself comes first.
  orvo_blas_dtrsm("L", uplo, "N", "N", n, nrhs, &one, a, lda, b, ldb);
  orvo_blas_dtrsm("L", uplo, "T", "N", n, nrhs, &one, a, lda, b, ldb);
}

static void solves_with_full_factors(const selection& chosen, int64_t n, int64_t nrhs) {
  const std::string shape = std::to_string(n) + ", " + std::to_string(nrhs);
  const std::vector<double> b = random_array<double>(n * nrhs);
  std::vector<int64_t> ipiv(n);
  std::iota(ipiv.begin(), ipiv.end(), 1);
  std::vector<double> a = random_array<double>(n * n, 1.0 / n);
  for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = 1;
  int64_t info;
  // The local dgetrs keeps LAPACK's argument list so that one lambda can call either routine; it
  // ignores trans and leaves info alone.
  chosen.beside_rival("dgetrs " + shape, 2.0 * n * n * nrhs, b, dgetrs, [&](auto* routine, double* x) {
    routine("N", &n, &nrhs, a.data(), &n, ipiv.data(), x, &n, &info);
  });
  chosen.beside_rival("dpotrs " + shape, 2.0 * n * n * nrhs, b, dpotrs,
                      [&](auto* routine, double* x) { routine("L", &n, &nrhs, a.data(), &n, x, &n, &info); });
}

int main(int argc, char** argv) {
  const selection chosen(argc, argv);
  for (const int64_t n : {20, 50, 200, 1000}) solves_with_full_factors(chosen, n, 1);
  solves(chosen, 50, 5, 8);
  solves(chosen, 2000, 100, 256);
}
