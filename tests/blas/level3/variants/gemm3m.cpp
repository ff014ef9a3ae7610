#include "blas/level3/level3.hpp"
#include "core/blas/test_seam.h"
#include "core/offload/test_seam.h"
#include "tests/support/long_sides.hpp"
#include "tests/support/products.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;

template <class T>
class gemm3m : public ::testing::Test {};
TYPED_TEST_SUITE(gemm3m, complex_precisions);

TYPED_TEST(gemm3m, gives_the_plain_product) {
  using T = TypeParam;
  const auto check = [](const product_size& size) { check_product<T>(size, orvo_blas_gemm3m<T>); };
  check({0, 5, 5});
  for (const int threads : {1, 3, 8}) {
    with_threads budget(threads);
    check({110, 100, 120});
    check({400, 300, 350});
  }
  with_threads budget(8);
#pragma omp parallel num_threads(2)
#pragma omp single
  check({340, 300, 310});

  for_long_sides<T>([&](int64_t length, int64_t x, int64_t) {
    check({8 * x, length / 10, 64});
    check({length / 10, 64, 8 * x});
  });

  const product_case<T> without_alpha('N', 'C', {340, 300, 310}, T(0), T(2));  // A and B are NaN
  EXPECT_TRUE(without_alpha.correct(without_alpha.result(orvo_blas_gemm3m<T>)));
}

// Where three products pay, a team takes them too, and so rounds differently from the plain product.
TYPED_TEST(gemm3m, a_team_saves_the_fourth_product) {
  using T = TypeParam;
  const product_case<T> p('N', 'N', {700, 600, 400}, T(1), T(0));
  for (const int threads : {1, 8}) {
    const with_threads budget(threads);
    const bool differs = p.result(orvo_blas_gemm3m<T>).data != p.result(orvo_blas_gemm<T>).data;
    EXPECT_EQ(differs, orvo_blas_three_products_pay<T>(p.m, p.n, p.k)) << threads;
  }
}

TYPED_TEST(gemm3m, in_blocks_where_threads_may_pack) {
  using T = TypeParam;
  with_answers blas(orvo_blas_seam);
  blas->api_support = 1;
  for (const int threads : {3, 8}) {
    with_threads budget(threads);
    check_product<T>({9, 9, 9}, orvo_blas_gemm3m<T>);
    check_product<T>({20, 3100, 130}, orvo_blas_gemm3m<T>);  // several blocks of columns a thread
  }
  // Two blocks of rows and two of the depth: whichever buffer is lost, every row gets beta and the product once.
  with_threads budget(3);
  const product_case<T> p('C', 'N', {1010, 11, 140}, T(2, 1), T(0.5, -1));
  matrix<T> c = p.c;
  int64_t warnings = 0;
  with_failing_allocations(
      [&] {
        testing::internal::CaptureStderr();
        c = p.result(orvo_blas_gemm3m<T>);
        const std::string routine = std::is_same_v<T, orvo_complex8> ? "CGEMM3M" : "ZGEMM3M";
        if (testing::internal::GetCapturedStderr().find(routine) != std::string::npos) ++warnings;
      },
      [&](int64_t n) { EXPECT_TRUE(p.correct(c)) << n; });
  EXPECT_EQ(warnings, 2 + 4 * 3);  // what is shared, and each thread's panels in each block
}

TEST(gemm3m_offload, is_never_offered_to_cards) {
  testing::GTEST_FLAG(death_test_style) = "threadsafe";  // a new process, which has read no thresholds yet
  const auto run = [] {
    setenv("ORVO_ZEP_THRESHOLDS_ZGEMM", "always", 1);
    orvo_offload_seam.status = -1;
    const product_case<orvo_complex16> p('N', 'N', {40, 40, 40}, 2, 0);
    _exit(p.correct(p.result(orvo_blas_gemm3m<orvo_complex16>)) ? 0 : 1);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}
