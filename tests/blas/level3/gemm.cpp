#include "blas/level3/gemm.hpp"

#include "core/blas/level3.hpp"
#include "tests/support/matrix.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;

template <class T>
class gemm : public ::testing::Test {};
TYPED_TEST_SUITE(gemm, precisions);

TYPED_TEST(gemm, equals_the_sequential_product) {
  using T = TypeParam;
  with_threads threads(8);
  for (const char ta : {'N', 'T', 'C'})
    for (const char tb : {'n', 't', 'c'}) {
      const int64_t m = 203, n = 150, k = 99;
      const auto a = ta == 'N' ? matrix<T>::random(m, k, 3, 1) : matrix<T>::random(k, m, 3, 1);
      const auto b = tb == 'n' ? matrix<T>::random(k, n, 1, 2) : matrix<T>::random(n, k, 1, 2);
      auto c = matrix<T>::random(m, n, 5, 3), expected = c;
      orvo_blas_gemm(ta, tb, m, n, k, T(2), a.ptr(), a.ld, b.ptr(), b.ld, T(0.5), c.ptr(), c.ld);
      orvo_blas_xgemm(ta, tb, m, n, k, T(2), a.ptr(), a.ld, b.ptr(), b.ld, T(0.5), expected.ptr(), c.ld);
      EXPECT_TRUE(near(c, expected, 2 * k)) << ta << tb;
      EXPECT_TRUE(c.padding_intact());
    }
}
