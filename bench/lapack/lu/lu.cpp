// The LU factorizations beside the threaded OpenBLAS, and beside our own dgemm:   lu [PART OF A NAME]     lu dgbtrf
#include "bench/support/in_place.hpp"
#include "orvo/lapack.h"

using namespace orvo;
using namespace orvo::bench;
using std::to_string;

// Times LU with partial pivoting on dense and band matrices beside the rival, then dense LU with
// and without pivoting beside dgemm. getrf and gbtrf each build a name, leave if it isn't chosen,
// and pass one lambda that calls either library's routine. The matrices are random, so rows do get
// swapped, except in the last case, which has no pivoting and needs a heavy diagonal.
template <class T, class Routine>
static void getrf(const selection& chosen, Routine* ours, int64_t m, int64_t n) {
  const std::string name = scalar_traits<T>::letter + ("getrf " + to_string(m) + " x " + to_string(n));
  if (!chosen.holds(name)) return;
  int64_t info;
  std::vector<int64_t> ipiv(n);
  chosen.beside_rival(name, lu_flops<T>(m, n), random_array<T>(m * n), ours,
                      [&](Routine* routine, T* a) { routine(&m, &n, a, &m, ipiv.data(), &info); });
}

static void gbtrf(const selection& chosen, int64_t n, int64_t k) {
  const std::string name = "dgbtrf " + to_string(n) + ", kl = ku = " + to_string(k);
  if (!chosen.holds(name)) return;
  // Row swaps can widen U to 2k superdiagonals, so the band needs k rows more than its own 2k + 1.
  // For k = 20 that makes 61.
  const int64_t ldab = 3 * k + 1;
  int64_t info;
  std::vector<int64_t> ipiv(n);
  // Each column updates a block of k by 2k at two flops an entry, hence 4nk^2: 0.8 Gflop for k =
  // 100.
  chosen.beside_rival(name, 4.0 * n * k * k, random_array<double>(ldab * n), orvo_lapack_dgbtrf,
                      [&](auto* routine, double* ab) { routine(&n, &n, &k, &k, ab, &ldab, ipiv.data(), &info); });
}

int main(int argc, char** argv) {
  const selection chosen(argc, argv);
  for (const int64_t n : {8, 16, 32, 64, 96, 200, 400, 1000, 4000}) getrf<double>(chosen, orvo_lapack_dgetrf, n, n);
  for (const auto& [m, n] : {std::pair{1000, 24}, {4000, 96}, {20000, 200}, {200, 20000}})
    getrf<double>(chosen, orvo_lapack_dgetrf, m, n);
  for (const int64_t n : {32, 2000}) {
    getrf<float>(chosen, orvo_lapack_sgetrf, n, n);
    getrf<orvo_complex16>(chosen, orvo_lapack_zgetrf, n, n);
  }
  for (const int64_t k : {20, 100, 300}) gbtrf(chosen, 20000, k);

  const int64_t n = 4000;
  int64_t info;
  std::vector<int64_t> ipiv(n);
  std::vector<double> a = random_array<double>(n * n);
  chosen.beside_dgemm("dgetrf 4000, of dgemm", lu_flops<double>(n, n), a,
                      [&](double* copy) { orvo_lapack_dgetrf(&n, &n, copy, &n, ipiv.data(), &info); });
  // This has to follow the dgetrf case, which works on a copy of a: with such a diagonal it would
  // find no rows to swap, while dgetrfnpi can't swap any and depends on it.
  for (int64_t i = 0; i < n; ++i) a[i + i * n] = n;
  chosen.beside_dgemm("dgetrfnpi 4000, of dgemm", lu_flops<double>(n, n), a,
                      [&](double* copy) { orvo_lapack_dgetrfnpi(&n, &n, &n, copy, &n, &info); });
}
