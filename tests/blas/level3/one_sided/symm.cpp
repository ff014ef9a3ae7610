// Symmetric and Hermitian products: every driver gives what the sequential kernel gives.
#include "blas/level3/level3.hpp"
#include "blas/level3/one_sided/one_sided.hpp"
#include "core/blas/level3.hpp"
#include "core/blas/test_seam.h"
#include "tests/support/long_sides.hpp"
#include "tests/support/matrix.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;

namespace {

template <class T>
class symm : public ::testing::Test {
 protected:
  // Runs both triangles with beta 0 and 0.5 for the given sides. The left side has to be passed as
  // a small 'l': the order of A is chosen by comparing with it, and 'L' would take n instead of m.
  void check(int64_t m, int64_t n, std::string_view sides = "lR") {
    const auto b = matrix<T>::random(m, n, 2, 2);
    for (const char side : sides)
      for (const char uplo : {'u', 'L'}) {
        const int64_t order = side == 'l' ? m : n;
        const auto a = triangle<T>(orvo::upper(uplo), order);
        for (const T beta : {T(0), T(0.5)}) {
          matrix<T> c = matrix<T>::random(m, n, 1, 3);
          // With beta 0 C may only be overwritten, and NaN exposes a read of it.
          if (beta == T(0)) c.fill(nan_value<T>());
          const auto compare = [&](const char* name, auto threaded, auto sequential) {
            matrix<T> result = c, expected = c;
            threaded(side, uplo, m, n, T(2), a.ptr(), a.ld, b.ptr(), b.ld, beta, result.ptr(), c.ld);
            sequential(side, uplo, m, n, T(2), a.ptr(), a.ld, b.ptr(), b.ld, beta, expected.ptr(), c.ld);
            ASSERT_TRUE(near(result, expected, 8 * std::sqrt(order))) << name << side << uplo << m << " x " << n;
            ASSERT_TRUE(result.padding_intact()) << name << side << uplo << m << " x " << n;
          };
          compare("symm ", orvo_blas_symm<T>, orvo_blas_xsymm<T>);
          // For real types the Hermitian product is the symmetric one, so only complex types run
          // it.
          if constexpr (orvo::is_complex<T>) compare("hemm ", orvo_blas_hemm<T>, orvo_blas_xhemm<T>);
        }
      }
  }

  with_core core_;
  with_answers<orvo_blas_answers> blas_{orvo_blas_seam};
};
TYPED_TEST_SUITE(symm, precisions);

}  // namespace

TYPED_TEST(symm, shared_columns_rows_and_order) {
  for (const int threads : {3, 24}) {
    with_threads team(threads);
    this->check(90, 150);  // both sides deserve a team
    this->check(150, 20);
  }
  with_threads team(4);
#pragma omp parallel num_threads(2)
#pragma omp single
  this->check(100, 50);
}

TYPED_TEST(symm, large_ones_go_through_the_general_product) {
  with_threads team(3);
  this->check(401, 300);
  this->check(90, 1500);
}

TYPED_TEST(symm, many_right_hand_sides) {
  // The short side x becomes the order of A in both calls: the long one counts columns for a
  // product from the left and rows for one from the right.
  for_long_sides<TypeParam>([&](int64_t length, int64_t x, int64_t) {
    this->check(x, length, "l");
    this->check(length, x, "R");
  });
}

TEST(symm_plan, small_products_wake_no_team) {
  // The number of elements alone doesn't decide: 230 x 1 isn't small, though 50 x 50 has far more.
  // The precision matters too, as 50 x 50 is no longer small in complex double.
  EXPECT_TRUE(symmetric_is_small<double>(50, 50));
  EXPECT_FALSE(symmetric_is_small<double>(90, 90));
  EXPECT_FALSE(symmetric_is_small<double>(230, 1));
  EXPECT_TRUE(symmetric_is_small<float>(70, 70));
  EXPECT_FALSE(symmetric_is_small<std::complex<double>>(50, 50));
}

TYPED_TEST(symm, blocks_along_the_diagonal) {
  with_threads team(4);
  this->core_->cpu_code = 6;
  // Orders 1000 and 1001 are more than three panels of 300 and leave a short rest of 100 or 101.
  this->blas_->panel_k = 300;
  this->check(1000, 1001);
}

TYPED_TEST(symm, nothing_is_read_with_alpha_0) {
  using T = TypeParam;
  with_threads team(4);
  matrix<T> nan(100, 100), c = matrix<T>::random(100, 100, 1, 1), half = c;
  nan.fill(nan_value<T>());
  for (T& x : half.data) x *= T(0.5);
  orvo_blas_symm('L', 'U', 100, 100, T(0), nan.ptr(), 100, nan.ptr(), 100, T(0.5), c.ptr(), c.ld);
  EXPECT_TRUE(near(c, half, 1));
  // With alpha and beta both 0 the result has to be plain zeros, even over NaN: scaling C by 0
  // would leave the NaN in place.
  c.fill(nan_value<T>());
  orvo_blas_symm('R', 'L', 100, 100, T(0), nan.ptr(), 100, nan.ptr(), 100, T(0), c.ptr(), c.ld);
  half.fill(T(0));
  EXPECT_TRUE(near(c, half, 1));
  EXPECT_TRUE(c.padding_intact());
}

TYPED_TEST(symm, refused_arguments_touch_nothing) {
  using T = TypeParam;
  with_threads team(4);
  const auto a = matrix<T>::random(100, 100);
  auto c = matrix<T>::random(100, 100, 0, 2);
  const auto before = c.data;
  const auto call = [&](char side, char uplo, int64_t lda, int64_t ldc) {
    orvo_blas_symm(side, uplo, 100, 100, T(1), a.ptr(), lda, a.ptr(), 100, T(2), c.ptr(), ldc);
  };
  // One argument is wrong at a time: side, uplo, then a leading dimension of A and of C that is
  // one short of the 100 rows. With beta 2, a call that went ahead would change C, and the
  // comparison is exact.
  call('X', 'U', 100, 100);
  call('L', 'X', 100, 100);
  call('L', 'U', 99, 100);
  call('L', 'U', 100, 99);
  EXPECT_EQ(c.data, before);
}
