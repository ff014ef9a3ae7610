// Sizes with one side thousands of times as long as the others. Every driver cuts such a side in its own way, and all
// that it packs must fit where it goes.
#pragma once

#include <cmath>
#include <random>

#include "tests/support/matrix.hpp"
#include "tests/support/settings.hpp"

namespace orvo::test {

/// Runs check(length, x, y) for a long side and two short ones, on teams of several sizes.
template <class T, class Check>
void for_long_sides(Check&& check) {
  constexpr int64_t most_elements = (16 << 20) / sizeof(T);
  std::mt19937 random(1);
  // As often between 10 and 20 as between 20 and 40
  const auto draw = [&](int64_t least, int64_t most) {
    std::uniform_real_distribution<double> exponent(0, std::log2(static_cast<double>(most) / least));
    return std::llround(least * std::exp2(exponent(random)));
  };
  for (const int threads : {1, 2, 3, 8, 8}) {
    const with_threads team(threads);
    const int64_t x = 8 * draw(1, 2), y = draw(2, 16);  // packed kernels start at a depth of 8
    const int64_t length = draw(10'000, std::min<int64_t>(400'000, most_elements / std::max(x, y)));
    SCOPED_TRACE(testing::Message() << length << ", " << x << ", " << y << " on " << threads << " threads");
    check(length, x, y);
  }
}

}  // namespace orvo::test
