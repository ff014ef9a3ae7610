#include "blas/level3/level3.hpp"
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
    check({340, 300, 310});
  }
  with_threads budget(8);
#pragma omp parallel num_threads(2)
#pragma omp single
  check({340, 300, 310});

  const product_case<T> without_alpha('N', 'C', {340, 300, 310}, T(0), T(2));  // A and B are NaN
  EXPECT_TRUE(without_alpha.correct(without_alpha.result(orvo_blas_gemm3m<T>)));
}
