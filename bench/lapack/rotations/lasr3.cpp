// 32 sequences of rotations beside as many calls of OpenBLAS's dlasr
#include "bench/support/in_place.hpp"
#include "orvo/lapack.h"

using namespace orvo::bench;

using lasr_type = void(const char*, const char*, const char*, const int64_t*, const int64_t*, const double*,
                       const double*, double*, const int64_t*);

int main() {
  const int64_t n = 2000, k = 32;
  // Sequence j keeps its n cosines at 2 j n and its n sines right behind them, at (2 j + 1) n.
  std::vector<double> cs = random_array<double>(2 * k * n), work(4 * k * k + k * n);
  // Sines that complete the cosines make true rotations, which preserve the length of what they
  // turn.
  for (int64_t j = 0; j < k; ++j)
    for (int64_t i = 2 * j * n; i < (2 * j + 1) * n; ++i) cs[i + n] = std::sqrt(1 - cs[i] * cs[i]);

  for (const char* side : {"L", "R"}) {
    const auto ours = [&](double* a) {
      orvo_lapack_dlasr3(side, "V", "F", &n, &n, &k, cs.data(), &n, a, &n, work.data(), nullptr, nullptr);
    };
    const auto theirs = [&](double* a) {
      for (int64_t j = 0; j < k; ++j)
        rival<lasr_type>("dlasr_")(side, "V", "F", &n, &n, &cs[2 * j * n], &cs[(2 * j + 1) * n], a, &n);
    };
    // Rotating a pair of entries takes 4 multiplications and 2 additions, hence 6 k n^2.
    report((std::string("dlasr3 2000, k = 32, side ") + side).c_str(), 6e-9 * k * n * n, "GF/s",
           compare_in_place(random_array<double>(n * n), ours, theirs));
  }
}
