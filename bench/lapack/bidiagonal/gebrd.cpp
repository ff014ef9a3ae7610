// The reductions to bidiagonal form beside the threaded OpenBLAS:   gebrd [PART OF A NAME]     gebrd dgbbrdm
#include "tests/support/lapack/gebrd.hpp"

#include "bench/support/in_place.hpp"
#include "orvo/lapack.h"

using namespace orvo;
using namespace orvo::bench;
using std::to_string;

/// A loop over our panel and our gemm, beside gebrd
template <class T, class Labrd, class Gemm>
static void full(const selection& chosen, Labrd* labrd, Gemm* gemm, int64_t m, int64_t n) {
  const std::string routine = scalar_traits<T>::letter + std::string("gebrd");
  const std::string name = routine + " " + to_string(m) + " x " + to_string(n);
  // A case that wasn't chosen leaves here, before it allocates anything or looks up the rival.
  if (!chosen.holds(name)) return;
  // gebrd's best workspace is (m + n) times its block size, so this is enough for blocks of up to
  // 64 columns.
  const int64_t nb = 32, lwork = 64 * (m + n);
  std::vector<real_of<T>> d(n), e(n);
  std::vector<T> tauq(n), taup(n), work(lwork);
  int64_t info;
  const auto gebrd = rival<void(const int64_t*, const int64_t*, T*, const int64_t*, real_of<T>*, real_of<T>*, T*, T*,
                                T*, const int64_t*, int64_t*)>((routine + "_").c_str());
  const auto ours = [&](T* a) {
    test::gebrd(labrd, gemm, m, n, nb, a, m, d.data(), e.data(), tauq.data(), taup.data());
  };
  const auto theirs = [&](T* a) {
    gebrd(&m, &n, a, &m, d.data(), e.data(), tauq.data(), taup.data(), work.data(), &lwork, &info);
  };
  // For m >= n the reduction takes 4n^2(m - n/3) flops, four times those of an LU; that is 8/3 n^3
  // for a square matrix.
  report(name.c_str(), 4e-9 * lu_flops<T>(m, n), "GF/s", compare_in_place(random_array<T>(m * n), ours, theirs));
}

/// Beside dgbbrd, which takes the same matrix in band storage; kl = ku = k
static void band(const selection& chosen, char vect, int64_t n, int64_t k) {
  const std::string name = std::string("dgbbrdm ") + vect + " " + to_string(n) + ", " + to_string(2 * k);
  if (!chosen.holds(name)) return;
  const int64_t one = 1, none = 0, ldab = 2 * k + 1, lwork = 64 * n;
  std::vector<double> input = random_array<double>(n * n), d(n), e(n), q(n * n), pt(n * n), work(lwork);
  std::vector<double> in_band_storage(ldab * n);
  // Both sides get the same matrix: dense with zeros outside the band for ours, and in band
  // storage, with the diagonal in row k, for dgbbrd. For k = 32, entry (5, 3) goes to row 34 of
  // column 3, at 34 + 3 * 65 = 229.
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i) {
      if (std::abs(i - j) > k)
        input[i + j * n] = 0;
      else
        in_band_storage[k + i - j + j * ldab] = input[i + j * n];
    }
  int64_t info;
  const auto gbbrd =
      rival<void(const char*, const int64_t*, const int64_t*, const int64_t*, const int64_t*, const int64_t*, double*,
                 const int64_t*, double*, double*, double*, const int64_t*, double*, const int64_t*, double*,
                 const int64_t*, double*, int64_t*, size_t)>("dgbbrd_");
  const auto ours = [&](double* a) {
    const double zero = 0, unit = 1;
    // q and pt still hold the last run's result, so each run starts them from the identity again.
    // dgbbrd does the same by itself within its own time.
    if (vect != 'N')
      for (double* factor : {q.data(), pt.data()}) orvo_lapack_dlaset("A", &n, &n, &zero, &unit, factor, &n);
    orvo_lapack_dgbbrdm(&vect, &one, &n, &n, &none, &k, &k, a, &n, q.data(), &n, pt.data(), &n, nullptr, &one,
                        work.data(), &lwork, &info);
  };
  const auto theirs = [&](double*) {
    // dgbbrd overwrites its band, so each run needs a fresh one. The dense copy that the caller
    // restores is of no use here.
    std::vector<double> ab = in_band_storage;
    // The last argument is the length of the string vect, which Fortran compilers pass by value
    // after all others.
    gbbrd(&vect, &n, &n, &none, &k, &k, ab.data(), &ldab, d.data(), e.data(), q.data(), &n, pt.data(), &n, nullptr,
          &one, work.data(), &info, 1);
  };
  // For n = 1000, k = 32 and both factors this is 10^6 * (512 + 4000), or 4.5 Gflop, nearly all of
  // it for the factors.
  report(name.c_str(), 1e-9 * n * n * (16 * k + (vect == 'N' ? 0 : 4 * n)), "GF/s",
         compare_in_place(input, ours, theirs));
}

int main(int argc, char** argv) {
  const selection chosen(argc, argv);
  for (const int64_t n : {300, 1000, 2000, 3000}) full<double>(chosen, orvo_lapack_dlabrd, orvo_blas_dgemm, n, n);
  // The only wide case: for m < n the form is lower bidiagonal, which takes labrd's other branch.
  full<double>(chosen, orvo_lapack_dlabrd, orvo_blas_dgemm, 1000, 2000);
  full<orvo_complex16>(chosen, orvo_lapack_zlabrd, orvo_blas_zgemm, 1000, 1000);
  band(chosen, 'N', 2000, 32);
  band(chosen, 'B', 1000, 32);
}
