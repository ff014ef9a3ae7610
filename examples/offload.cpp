// An LU factorization that is offered to the cards. It is a program of its own, because the cards are chosen once for
// a process:   orvo_offload_example   or   ORVO_SOFT_CARDS=2 orvo_offload_example
#include "orvo/offload.h"

#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <vector>

#include "orvo/blas.h"
#include "orvo/lapack.h"

int main() {
  const int64_t n = 1500, one = 1;
  const double unit = 1;
  std::minstd_rand engine;
  std::uniform_real_distribution<double> random(-1, 1);
  std::vector<double> a(n * n), x(n);
  for (double& element : a) element = random(engine);
  for (int64_t i = 0; i < n * n; ++i) x[i % n] += a[i];  // the solution is all ones

  std::vector<int64_t> pivots(n);
  int64_t info;
  const auto start = std::chrono::steady_clock::now();
  const int64_t status = orvo_lapack_ao_dgetrf_hao(&n, &n, a.data(), &n, pivots.data(), &info);
  if (status == ORVO_AO_NO_CARD) orvo_lapack_dgetrf(&n, &n, a.data(), &n, pivots.data(), &info);
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
  if ((status != 0 && status != ORVO_AO_NO_CARD) || info != 0) {
    fprintf(stderr, "the factorization failed: status %ld, info %ld\n", status, info);
    return EXIT_FAILURE;
  }

  orvo_lapack_dlaswp(&one, x.data(), &n, &one, &n, pivots.data(), &one);
  orvo_blas_dtrsm("L", "L", "N", "U", &n, &one, &unit, a.data(), &n, x.data(), &n);
  orvo_blas_dtrsm("L", "U", "N", "N", &n, &one, &unit, a.data(), &n, x.data(), &n);
  double error = 0;
  for (const double element : x)
    if (!(std::abs(element - 1) <= error)) error = std::abs(element - 1);
  printf("%-34s %-22s %12s %9.3f ms %9s %10.1e\n",
         status == 0 ? "hybrid LU with software cards" : "hybrid LU, no card: the plain one", "1500 x 1500", "",
         time.count(), "", error);
}
