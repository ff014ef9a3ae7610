// The two stages of the QZ method with Q and Z, beside the threaded OpenBLAS:   qz [PART OF A NAME]
// The rates count the customary 14 n^3 and 46 n^3 complex operations.
#include "bench/support/in_place.hpp"
#include "orvo/lapack.h"

using namespace orvo;
using namespace orvo::bench;
using Z = orvo_complex16;

using gghd3_type = void(const char*, const char*, const int64_t*, const int64_t*, const int64_t*, Z*, const int64_t*,
                        Z*, const int64_t*, Z*, const int64_t*, Z*, const int64_t*, Z*, const int64_t*, int64_t*);

int main(int argc, char** argv) {
  const selection chosen(argc, argv);
  for (const int64_t n : {100, 250, 500}) {
    const std::string size = std::to_string(n);
    // `one` and n are passed as ilo and ihi, so the whole pair is reduced.
    const int64_t one = 1, lwork = 600 * n;
    // A complex multiplication takes 6 real operations and an addition 2, on average 4 for an
    // equal mix; hence the 4 beside n^3.
    const double cube = 4.0 * n * n * n;
    std::vector<Z> pair(2 * n * n), q(n * n), z(n * n), alpha(n), beta(n), work(lwork);
    std::vector<double> rwork(n);
    std::minstd_rand engine;
    std::normal_distribution<double> random;
    for (Z& x : pair) x = {random(engine), random(engine)};
    // Entries with normal real and imaginary parts have mean square 2, and column j of R keeps the
    // length of n - j of them: for n = 100 the diagonal falls from sqrt(200) to sqrt(2).
    for (int64_t j = 0; j < n; ++j) pair[n * n + j * (n + 1)] = std::sqrt(2 * (n - j));  // B as from a QR factorization
    int64_t info;

    const auto gghrd = [&](auto* routine, Z* a) {
      routine("I", "I", &n, &one, &n, a, &n, a + n * n, &n, q.data(), &n, z.data(), &n, &info);
    };
    // Takes a workspace that zgghrd has no arguments for, so it can't go through the shared lambda
    // above.
    const auto gghd3 = [&](Z* a) {
      rival<gghd3_type>("zgghd3_")("I", "I", &n, &one, &n, a, &n, a + n * n, &n, q.data(), &n, z.data(), &n,
                                   work.data(), &lwork, &info);
    };
    const auto ours = [&](Z* a) { gghrd(orvo_lapack_zgghrd, a); };
    chosen.beside_rival("zgghrd " + size, 14 * cube, pair, orvo_lapack_zgghrd, gghrd);
    if (const std::string name = "zgghrd " + size + ", beside zgghd3"; chosen.holds(name))
      report(name.c_str(), 14e-9 * cube, "GF/s", compare_in_place(pair, ours, gghd3));

    // zhgeqz needs a Hessenberg-triangular pair. This overwrites `pair`, so it has to come after
    // the zgghrd comparisons, which start from the full A.
    ours(pair.data());
    chosen.beside_rival("zhgeqz " + size, 46 * cube, pair, orvo_lapack_zhgeqz, [&](auto* routine, Z* h) {
      routine("S", "I", "I", &n, &one, &n, h, &n, h + n * n, &n, alpha.data(), beta.data(), q.data(), &n, z.data(), &n,
              work.data(), &lwork, rwork.data(), &info);
    });
  }
}
