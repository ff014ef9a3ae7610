// The reductions to tridiagonal form beside the threaded OpenBLAS:   sytrd [PART OF A NAME]     sytrd "dsytrd L"
#include <omp.h>

#include "bench/support/in_place.hpp"
#include "orvo/lapack.h"

using namespace orvo;
using namespace orvo::bench;
using std::to_string;

// T has to be named by the caller, while Routine is deduced. The lambda takes a Routine*, so the
// rival is called through the same signature as ours.
template <class T, class Routine>
static void full(const selection& chosen, const std::string& routine, Routine* ours, char uplo, int64_t n) {
  const std::string name = routine + " " + uplo + " " + to_string(n);
  if (!chosen.holds(name)) return;
  const int64_t lwork = 64 * n;
  // The tridiagonal matrix is real even when T is complex; tau and the workspace are of type T.
  std::vector<real_of<T>> d(n), e(n);
  std::vector<T> tau(n), work(lwork);
  int64_t info;
  chosen.beside_rival(name, 2 * lu_flops<T>(n, n), random_array<T>(n * n), ours, [&](Routine* sytrd, T* a) {
    sytrd(&uplo, &n, a, &n, d.data(), e.data(), tau.data(), work.data(), &lwork, &info);
  });
}

static void packed(const selection& chosen, char uplo, int64_t n) {
  std::vector<double> d(n), e(n), tau(n);
  int64_t info;
  // One triangle is stored column after column without gaps, 2,001,000 elements for n = 2000, so
  // there is no leading dimension to pass.
  chosen.beside_rival(std::string("dsptrd ") + uplo + " " + to_string(n), 2 * lu_flops<double>(n, n),
                      random_array<double>(n * (n + 1) / 2), orvo_lapack_dsptrd,
                      [&](auto* sptrd, double* ap) { sptrd(&uplo, &n, ap, d.data(), e.data(), tau.data(), &info); });
}

/// Beside dsytrd_sb2st on one thread, which is its best
static void band_without_q(const selection& chosen, char uplo, int64_t n, int64_t kd) {
  const std::string name = std::string("dsbrdbn ") + uplo + " " + to_string(n) + ", " + to_string(kd);
  if (!chosen.holds(name)) return;
  // A band of kd diagonals beside the main one fills kd + 1 rows, so 2 kd leaves rows to spare for
  // kd = 64. The one lwork also gives the size of the rival's reflectors.
  const int64_t ldab = 2 * kd, lwork = 8 * kd * n;
  std::vector<double> d(n), e(n), reflectors(lwork), work(lwork);
  int64_t info;
  // The three size_t at the end are the lengths that Fortran compilers append for character
  // arguments; the call passes 1 for each letter.
  const auto sb2st =
      rival<void(const char*, const char*, const char*, const int64_t*, const int64_t*, double*, const int64_t*,
                 double*, double*, double*, const int64_t*, double*, const int64_t*, int64_t*, size_t, size_t, size_t)>(
          "dsytrd_sb2st_");
  const auto ours = [&](double* ab) {
    orvo_lapack_dsbrdbn(&uplo, &n, &kd, ab, &ldab, d.data(), e.data(), work.data(), &lwork, &info);
  };
  // The thread count is a setting that outlives the call. Without putting it back, later parallel
  // regions started from here would also get one thread.
  const auto theirs = [&](double* ab) {
    const int threads = omp_get_max_threads();
    omp_set_num_threads(1);
    sb2st("N", "N", &uplo, &n, &kd, ab, &ldab, d.data(), e.data(), reflectors.data(), &lwork, work.data(), &lwork,
          &info, 1, 1, 1);
    omp_set_num_threads(threads);
  };
  report(name.c_str(), 6e-9 * n * n * kd, "GF/s", compare_in_place(random_array<double>(ldab * n), ours, theirs));
}

/// Beside dsbtrd
static void band_with_q(const selection& chosen, int64_t n, int64_t kd) {
  const std::string name = "dsbrdbm V " + to_string(n) + ", " + to_string(kd);
  if (!chosen.holds(name)) return;
  const int64_t ldab = 2 * kd, lwork = 16 * kd * n;
  // "V" asks dsbtrd to form Q from scratch, so q needs no starting values.
  std::vector<double> d(n), e(n), q(n * n), work(lwork);
  int64_t info;
  const auto sbtrd =
      rival<void(const char*, const char*, const int64_t*, const int64_t*, double*, const int64_t*, double*, double*,
                 double*, const int64_t*, double*, int64_t*, size_t, size_t)>("dsbtrd_");
  const auto ours = [&](double* ab) {
    orvo_lapack_dsbrdbm("V", "L", &n, &kd, ab, &ldab, d.data(), e.data(), q.data(), &n, work.data(), &lwork, &info);
  };
  // Unlike the rival in band_without_q, this one runs with the thread count as it stands. dsbtrd
  // has no lwork argument, as n elements are enough for it.
  const auto theirs = [&](double* ab) {
    sbtrd("V", "L", &n, &kd, ab, &ldab, d.data(), e.data(), q.data(), &n, work.data(), &info, 1, 1);
  };
  // Counts 2 n^3, whatever the bandwidth: 16e9 operations for n = 2000.
  report(name.c_str(), 2e-9 * n * n * n, "GF/s", compare_in_place(random_array<double>(ldab * n), ours, theirs));
}

int main(int argc, char** argv) {
  const selection chosen(argc, argv);
  for (const char uplo : {'L', 'U'}) {
    for (const int64_t n : {200, 500, 1000, 2000}) full<double>(chosen, "dsytrd", orvo_lapack_dsytrd, uplo, n);
    packed(chosen, uplo, 2000);
    band_without_q(chosen, uplo, 4000, 64);
  }
  full<double>(chosen, "dsytrd", orvo_lapack_dsytrd, 'L', 4000);
  full<orvo_complex16>(chosen, "zhetrd", orvo_lapack_zhetrd, 'L', 1000);
  band_with_q(chosen, 2000, 64);
}
