// The sequential kernels may be called from many threads at once, however little memory there is.
#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/resource.h>

#include <atomic>
#include <cstdio>
#include <cstring>
#include <thread>

#include "core/blas/level3.hpp"
#include "tests/support/matrix.hpp"
#include "tests/support/process.hpp"

using namespace orvo::test;

/// How many of these products differ from that of one thread when `threads` threads compute them at once
static int wrong_products(int threads, int products = 16000) {
  const int64_t n = 150;
  const auto a = matrix<double>::random(n, n, 0, 1), b = matrix<double>::random(n, n, 0, 2);
  const auto product = [&](matrix<double>& c) {
    orvo_blas_xgemm('N', 'N', n, n, n, 1.0, a.ptr(), n, b.ptr(), n, 0.0, c.ptr(), n);
  };
  matrix<double> expected(n, n);
  product(expected);

  std::atomic<int> wrong{0};
  std::vector<std::thread> team;
  for (int t = 0; t < threads; ++t)
    team.emplace_back([&] {
      matrix<double> c(n, n);
      for (int round = 0; round < products / threads; ++round) {
        product(c);
        wrong += memcmp(c.ptr(), expected.ptr(), n * n * sizeof(double)) != 0;
      }
    });
  for (auto& t : team) t.join();
  return wrong;
}

/// 300 MB are taken already: before this limit came there was room for two buffers.
static bool limit_memory() {
  const rlimit space{size_t{735} << 20, size_t{735} << 20};
  mallopt(M_ARENA_MAX, 1);  // the heaps of the threads would reserve 64 MiB each, and leave no room for a stack
  return setrlimit(RLIMIT_AS, &space) == 0;
}

TEST(openblas_buffers, threads_share_them_where_memory_is_limited) {
  if (under_sanitizer) GTEST_SKIP();
  const auto wrong = in_process({}, [] { return limit_memory() ? wrong_products(8) : -1; });
  EXPECT_EQ(wrong, 0);
}

TEST(openblas_buffers, a_copy_of_the_process_takes_those_of_the_threads_it_lost) {
  if (under_sanitizer) GTEST_SKIP();
  const auto done = in_process({}, [] {
    if (!limit_memory()) return false;
    std::thread([] { wrong_products(1); }).detach();
    usleep(10000);
    return copy_gets_through([] { wrong_products(1, 1); });
  });
  EXPECT_EQ(done, true);
}

TEST(openblas_buffers, concurrent_products_are_equal_bit_for_bit) {
  for (const int threads : {16, 100}) EXPECT_EQ(wrong_products(threads), 0) << threads << " threads";
}

TEST(openblas_buffers, every_buffer_holds_the_widest_panel) {
  const int64_t m = 8, k = 256, n = 66000;  // OpenBLAS packs 256 x 65,000 numbers at once
  matrix<double> a(m, k), b(k, n);
  a.fill(1);
  b.fill(1);
  const auto product = [&] {
    matrix<double> c(m, n);
    orvo_blas_xgemm('N', 'N', m, n, k, 1.0, a.ptr(), m, b.ptr(), k, 0.0, c.ptr(), m);
    EXPECT_EQ(c(m - 1, n - 1), k);
  };
  std::thread other(product);
  product();
  other.join();
}

namespace {

/// Ends the process well after products by OpenBLAS's own kernels and by ours.
ssize_t multiply(void*, const char*, size_t) {
  const int64_t n = 150;
  matrix<double> a(n, n), b(n, n), c(n, n);
  a.fill(1);
  b.fill(1);
  orvo_blas_xgemm('N', 'N', n, n, n, 1.0, a.ptr(), n, b.ptr(), n, 0.0, c.ptr(), n);
  orvo_blas_xsymm('L', 'U', n, n, 1.0, a.ptr(), n, b.ptr(), n, 1.0, c.ptr(), n);
  _exit(c(n - 1, n - 1) == 2 * n ? 9 : 1);
}

/// The system writes out what files still hold after all libraries' destructors.
[[noreturn]] void end_with_open_file() {
  FILE* const file = fopencookie(nullptr, "w", {.read = nullptr, .write = multiply, .seek = nullptr, .close = nullptr});
  fputs("held", file);
  exit(0);
}

}  // namespace

TEST(openblas_buffers, other_threads_may_call_until_the_process_is_gone) {
  EXPECT_EXIT(end_with_open_file(), testing::ExitedWithCode(9), "");
}
