// The sequential kernels may be called from many threads at once.
#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <thread>

#include "core/blas/level3.hpp"
#include "tests/support/matrix.hpp"

using namespace orvo::test;

TEST(openblas_buffers, concurrent_products_are_equal_bit_for_bit) {
  const int64_t n = 150;
  const auto a = matrix<double>::random(n, n, 0, 1), b = matrix<double>::random(n, n, 0, 2);
  const auto product = [&](matrix<double>& c) {
    orvo_blas_xgemm('N', 'N', n, n, n, 1.0, a.ptr(), n, b.ptr(), n, 0.0, c.ptr(), n);
  };
  matrix<double> expected(n, n);
  product(expected);

  for (const int threads : {16, 100}) {  // fewer and more than there are kept buffers
    std::atomic<int> wrong{0};
    std::vector<std::thread> team;
    for (int t = 0; t < threads; ++t)
      team.emplace_back([&] {
        matrix<double> c(n, n);
        for (int round = 0; round < 16000 / threads; ++round) {
          product(c);
          wrong += memcmp(c.ptr(), expected.ptr(), n * n * sizeof(double)) != 0;
        }
      });
    for (auto& t : team) t.join();
    EXPECT_EQ(wrong, 0) << threads << " threads";
  }
}
