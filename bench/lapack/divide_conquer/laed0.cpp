// Divide and conquer on the tridiagonal form of a random matrix, beside the threaded OpenBLAS:   laed0 [PART OF A NAME]
#include "bench/support/in_place.hpp"
#include "orvo/lapack.h"

using namespace orvo;
using namespace orvo::bench;

/// d and then e, distributed as the reduction of a Gaussian matrix leaves them, with a norm near 1
static std::vector<double> reduced_random_matrix(int64_t n) {
  // The engine has its default seed, so every run of the program gets the same matrices.
  std::mt19937 engine;
  std::vector<double> t(2 * n);
  for (int64_t i = 0; i < n; ++i) {
    t[i] = std::normal_distribution<double>()(engine) / std::sqrt(2 * n);
    // The squares average (n - i) / 4n, so e falls from about 0.5 to, for n = 1000, about 0.016.
    // With a small d, the eigenvalues then lie roughly within twice 0.5 of zero.
    t[n + i] = std::sqrt(std::chi_squared_distribution<double>(n - i)(engine) / (4 * n));
  }
  return t;
}

using stedc_type = void(const char*, const int64_t*, double*, double*, double*, const int64_t*, double*, const int64_t*,
                        int64_t*, const int64_t*, int64_t*);

int main(int argc, char** argv) {
  const selection chosen(argc, argv);
  for (const int64_t n : {1000, 2000, 3000}) {
    const std::string size = std::to_string(n);
    // zlaed0 below needs the most: for n = 2000 about 12.05 million doubles and 122,006 integers,
    // against the 16 million and 200,000 here. The 2 asks dlaed0 for the eigenvectors of the
    // tridiagonal matrix itself, for which it doesn't touch qstore, hence the null.
    const int64_t lwork = 4 * n * n, liwork = 100 * n, tridiagonal = 2;
    const double flops = 4.0 / 3 * n * n * n;
    const std::vector<double> input = reduced_random_matrix(n);
    std::vector<double> q(n * n), work(lwork);
    std::vector<int64_t> iwork(liwork);
    int64_t info;
    const auto ours = [&](double* t) {
      orvo_lapack_dlaed0(&tridiagonal, &n, &n, t, t + n, q.data(), &n, nullptr, &n, work.data(), iwork.data(), &info);
    };
    const auto theirs = [&](double* t) {
      rival<stedc_type>("dstedc_")("I", &n, t, t + n, q.data(), &n, work.data(), &lwork, iwork.data(), &liwork, &info);
    };
    if (const std::string name = "dlaed0 " + size + ", beside dstedc"; chosen.holds(name))
      report(name.c_str(), 1e-9 * flops, "GF/s", compare_in_place(input, ours, theirs));

    if (n > 2000) continue;
    std::vector<orvo_complex16> dense = random_array<orvo_complex16>(n * n), qstore(n * n);
    // Only t is restored between runs. dense stays as the last run left it, but as it is only
    // multiplied by orthogonal eigenvectors, its columns don't grow.
    chosen.beside_rival("zlaed0 " + size, 6 * flops, input, orvo_lapack_zlaed0, [&](auto* routine, double* t) {
      routine(&n, &n, t, t + n, dense.data(), &n, qstore.data(), &n, work.data(), iwork.data(), &info);
    });
  }
}
