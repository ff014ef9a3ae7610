// Factorizations by the Bunch-Kaufman panels beside the threaded OpenBLAS:   panels [PART OF A NAME]
#include "bench/support/in_place.hpp"
#include "orvo/lapack.h"
#include "tests/support/lapack/indefinite.hpp"

using namespace orvo;
using namespace orvo::bench;

using sytrf_type = void(const char*, const int64_t*, double*, const int64_t*, int64_t*, double*, const int64_t*,
                        int64_t*);
using sptrf_type = void(const char*, const int64_t*, double*, int64_t*, int64_t*);

int main(int argc, char** argv) {
  const selection chosen(argc, argv);
  const int64_t n = 2000, nb = 64;
  const std::vector<double> input = random_array<double>(n * n);
  // One workspace for all four factorizations: its width is what the packed panel asks for, and
  // the rival's dsytrf is told its whole length.
  std::vector<double> w(n * test::packed_panel_columns(orvo_lapack_dlaspf, nb));
  const auto lwork = static_cast<int64_t>(w.size());
  std::vector<int64_t> ipiv(n);
  int64_t info;
  // Both formats start from the same n^2 random numbers. The full one reads the triangle that uplo
  // names, the packed one the first n(n + 1) / 2 = 2,001,000 of them. Either way the count is n^3
  // / 3, or 2.67 Gflop.
  const auto measure = [&](const std::string& name, auto&& ours, auto&& theirs) {
    if (chosen.holds(name)) report(name.c_str(), 1e-9 * n * n * n / 3, "GF/s", compare_in_place(input, ours, theirs));
  };
  for (const char uplo : {'L', 'U'}) {
    measure(
        std::string("dsytrf 2000 ") + uplo,
        [&](double* a) { test::sytrf_over(orvo_lapack_dlasyf, uplo, n, nb, a, n, ipiv.data(), w.data()); },
        [&](double* a) { rival<sytrf_type>("dsytrf_")(&uplo, &n, a, &n, ipiv.data(), w.data(), &lwork, &info); });
    // dsptrf takes no workspace and no block size: LAPACK's works column by column, whereas ours
    // gathers nb columns in w before it updates the rest.
    measure(
        std::string("dsptrf 2000 ") + uplo,
        [&](double* ap) { test::sptrf_over(orvo_lapack_dlaspf, uplo, n, nb, ap, ipiv.data(), w.data()); },
        [&](double* ap) { rival<sptrf_type>("dsptrf_")(&uplo, &n, ap, ipiv.data(), &info); });
  }
}
