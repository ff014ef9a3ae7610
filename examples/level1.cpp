// Vector operations
#include <cmath>
#include <vector>

#include "orvo/blas.h"
#include "show.hpp"

// Times a dot product of sines and cosines and compares it with a sum in long double.
void show_level1() {
  const int64_t n = 10000000, one = 1;
  std::vector<double> x(n), y(n);
  for (int64_t i = 0; i < n; ++i) {
    x[i] = std::sin(i);
    y[i] = std::cos(i);
  }

  double result;
  show(
      "dot product, double", "10 million", [&] { result = orvo_blas_ddot(&n, x.data(), &one, y.data(), &one); },
      [&] {
        long double exact = 0, magnitudes = 0;
        for (int64_t i = 0; i < n; ++i) {
          const long double term = static_cast<long double>(x[i]) * y[i];
          exact += term;
          magnitudes += std::abs(term);
        }
        // Terms of both signs nearly cancel, so the error is taken relative to the sum of their
        // magnitudes, not to the small result.
        return static_cast<double>(std::abs(result - exact) / magnitudes);
      });
}
