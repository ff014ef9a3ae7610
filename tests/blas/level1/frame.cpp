/*
 * Checks how a level 1 call is divided: how many threads its length, element type, increments and
 * budget lead to, and which stretch of each vector a part receives. Only the description of the
 * call is built and asked, so no routine runs.
 */
#include "blas/level1/frame.hpp"

#include <gtest/gtest.h>

#include <complex>
#include <vector>

#include "tests/support/settings.hpp"

using namespace orvo::level1;
using orvo::test::with_threads;

TEST(level1_frame, threads_for_a_call) {
  static double x, y;
  static std::complex<double> z;
  const auto threads = [](int budget, auto call) {
    const with_threads team(budget);
    return call.threads();
  };
  // 2048 doubles of two vectors make a part, 4096 of one
  EXPECT_EQ(threads(8, orvo_blas_l1_ctx{4095, &x, 1, &y, 1}), 1);
  EXPECT_EQ(threads(8, orvo_blas_l1_ctx{4096, &x, 1, &y, -1}), 2);
  // From two full parts on the count is rounded up: 6143 elements are just under three parts and
  // get three threads, though 4095 got one above.
  EXPECT_EQ(threads(8, orvo_blas_l1_ctx{3 * 2048 - 1, &x, 1, &y, 1}), 3);
  EXPECT_EQ(threads(4, orvo_blas_l1_ctx{10 * 2048, &x, 1, &y, 1}), 4);
  EXPECT_EQ(threads(1, orvo_blas_l1_ctx{10 * 2048, &x, 1, &y, 1}), 1);
  EXPECT_EQ(threads(8, orvo_blas_l1_ctx{100000, &x, 0, &y, 1}), 1);
  EXPECT_EQ(threads(8, orvo_blas_l1_ctx{100000, &x, 1, &y, 0}), 1);
  EXPECT_EQ(threads(8, orvo_blas_l1_ctx{8191, &x, 1}), 1);
  EXPECT_EQ(threads(8, orvo_blas_l1_ctx{8192, &x, 1}), 2);
  // A complex double counts as two doubles, so 4096 of them weigh as much as the 8192 above.
  EXPECT_EQ(threads(3, orvo_blas_l1_ctx{4096, &z, 1}), 2);
}

TEST(level1_frame, parts_cover_the_same_elements_of_both_vectors) {
  std::vector<double> x(10000), y(20000);
  const orvo_blas_l1_ctx call{10000, x.data(), 1, y.data(), -2};
  const auto first = call.part(0, 4), last = call.part(3, 4);
  EXPECT_EQ(first.n, 2500);
  EXPECT_EQ(first.x - x.data(), 0);
  // A part points at its lowest address. Element i of y lies at 2 * (9999 - i), so the last
  // element of the first part, 2499, lies at 15000.
  EXPECT_EQ(first.y - y.data(), 2 * 7500);  // y lies backwards
  EXPECT_EQ(last.first, 7500);
  EXPECT_EQ(last.x - x.data(), 7500);
  EXPECT_EQ(last.y - y.data(), 0);
  EXPECT_EQ((orvo_blas_l1_ctx{4097, x.data(), 1}).part(0, 2).n, 2049);
}
