// The Cholesky factorizations beside the threaded OpenBLAS, and they and the packed fronts beside our own dgemm:
//   cholesky [PART OF A NAME]     cholesky "dpotrf L"
#include "bench/support/in_place.hpp"
#include "orvo/lapack.h"

using namespace orvo;
using namespace orvo::bench;
using std::to_string;

// Times full and packed Cholesky routines on matrices made definite by a heavy diagonal. The
// helpers build the input, and potrf and packed hand it to the selection together with a lambda
// that makes the call, so that one lambda drives both our routine and the rival's. At the end main
// relates a full factorization and a partial one of a packed front to dgemm, where no rival is
// needed.
template <class T>
static std::vector<T> definite(int64_t n) {
  std::vector<T> a = random_array<T>(n * n);
  // Entry i * (n + 1) is the diagonal. The rest needn't be symmetric, as potrf reads only the
  // triangle that uplo names.
  for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = T(real_of<T>(n));
  return a;
}

static std::vector<double> packed_definite(char uplo, int64_t n) {
  std::vector<double> ap = random_array<double>(n * (n + 1) / 2);
  // The diagonal ends column j of a packed upper triangle and begins it in a lower one. For n = 4
  // that is 0, 2, 5, 9 for U and 0, 4, 7, 9 for L.
  for (int64_t j = 0; j < n; ++j) ap[uplo == 'U' ? j * (j + 3) / 2 : j * (2 * n - j + 1) / 2] = n;
  return ap;
}

template <class T, class Routine>
static void potrf(const selection& chosen, Routine* ours, char uplo, int64_t n) {
  const std::string name = scalar_traits<T>::letter + std::string("potrf ") + uplo + " " + to_string(n);
  // Without this, a case that wasn't chosen would still build its matrix, 128 MB for n = 4000.
  if (!chosen.holds(name)) return;
  int64_t info;
  chosen.beside_rival(name, (is_complex<T> ? 4.0 : 1.0) * n * n * n / 3, definite<T>(n), ours,
                      [&](Routine* routine, T* a) { routine(&uplo, &n, a, &n, &info); });
}

static void packed(const selection& chosen, char uplo, int64_t n, int64_t nrhs) {
  const std::vector<double> ap = packed_definite(uplo, n);
  const std::string shape = uplo + std::string(" ") + to_string(n);
  int64_t info;
  chosen.beside_rival("dpptrf " + shape, 1.0 * n * n * n / 3, ap, orvo_lapack_dpptrf,
                      [&](auto* routine, double* a) { routine(&uplo, &n, a, &info); });
  // ap serves as the factor just as it is: the two triangular solves, n^2 flops each per
  // right-hand side, take no notice of where it came from, and its large diagonal keeps the
  // solutions small.
  chosen.beside_rival("dpptrs " + shape + ", " + to_string(nrhs), 2.0 * n * n * nrhs, random_array<double>(n * nrhs),
                      orvo_lapack_dpptrs,
                      [&](auto* routine, double* b) { routine(&uplo, &n, &nrhs, ap.data(), b, &n, &info); });
}

int main(int argc, char** argv) {
  const selection chosen(argc, argv);
  for (const char uplo : {'L', 'U'}) {
    for (const int64_t n : {8, 24, 64, 128, 192, 400, 1000, 4000}) potrf<double>(chosen, orvo_lapack_dpotrf, uplo, n);
    packed(chosen, uplo, 50, 8);
    packed(chosen, uplo, 200, 8);
    packed(chosen, uplo, 2000, 256);
  }
  potrf<float>(chosen, orvo_lapack_spotrf, 'L', 2000);
  potrf<orvo_complex16>(chosen, orvo_lapack_zpotrf, 'L', 2000);

  const int64_t n = 4000;
  const int64_t ncolm = 2000;
  const auto cube = [](double x) { return x * x * x; };
  int64_t info;
  chosen.beside_dgemm("dpotrf L 4000, of dgemm", cube(n) / 3, definite<double>(n),
                      [&](double* a) { orvo_lapack_dpotrf("L", &n, a, &n, &info); });
  // Only the first 2000 columns are eliminated, which leaves out the cube of the remaining order:
  // (64 - 8) / 3 = 18.7 Gflop, 7/8 of the full factorization above.
  chosen.beside_dgemm("dspffrt2 4000, 2000, of dgemm", (cube(n) - cube(n - ncolm)) / 3, packed_definite('L', n),
                      [&](double* ap) { orvo_lapack_dspffrt2(ap, &n, &ncolm, nullptr, nullptr); });
}
