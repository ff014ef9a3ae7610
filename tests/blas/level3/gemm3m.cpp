/*
 * Compares orvo_blas_gemm3m in the complex precisions with the expected product, for several
 * thread budgets and sizes, and with alpha 0. The last test lets allocations fail and demands the
 * right product all the same.
 */
#include "blas/level3/level3.hpp"
#include "tests/support/products.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;

template <class T>
class gemm3m : public ::testing::Test {};
TYPED_TEST_SUITE(gemm3m, complex_precisions);

template <class T>
static void check(const product_size& size) {
  check_product<T>(size, orvo_blas_gemm3m<T>);
}

TYPED_TEST(gemm3m, gives_the_plain_product) {
  using T = TypeParam;
  for (const int threads : {1, 3, 8}) {
    with_threads budget(threads);
    check<T>({150, 70, 90});
    check<T>({8, 200, 9});
  }
  with_threads budget(8);
  check<T>({2100, 30, 1100});  // two blocks down, three deep
  check<T>({20, 2100, 40});
#pragma omp parallel num_threads(2)
#pragma omp single
  // One thread of a running team makes the call, so the product starts inside a parallel region.
  check<T>({150, 70, 90});

  const product_case<T> without_alpha('N', 'C', {70, 60, 50}, T(0), T(2));
  EXPECT_TRUE(without_alpha.correct(without_alpha.result(orvo_blas_gemm3m<T>)));
}

TYPED_TEST(gemm3m, without_memory) {
  using T = TypeParam;
  with_threads budget(8);
  with_core core;
  core->fail_count = 100;
  const product_case<T> p('T', 'N', {100, 90, 80}, T(2), T(0));
  // Lives outside the lambdas: the first one writes it, the second judges it for the allocation
  // that failed.
  matrix<T> result = p.c;
  with_failing_allocations([&] { result = p.result(orvo_blas_gemm3m<T>); },
                           [&](int64_t n) { EXPECT_TRUE(p.correct(result)) << "from allocation " << n; });
}
