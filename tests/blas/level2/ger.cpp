/*
 * Compares rank-one updates of a matrix with plain loops over the definition. The typed test sends
 * two vectors through orvo_blas_gemmger with operation letters and a factor for the matrix, while
 * check_update calls the exported routines, which take their arguments by pointer. In both, the
 * expected matrix is built before the call, and afterwards the result is compared within a
 * tolerance and the padding is checked. The budget test computes no matrix and reads thread counts
 * under changing settings of the core.
 */
#include "blas/level2/frame.hpp"
#include "blas/level2/level2.hpp"
#include "orvo/blas.h"
#include "tests/support/settings.hpp"
#include "tests/support/vector.hpp"

using namespace orvo;
using namespace orvo::test;

template <class T>
class ger : public ::testing::Test {};
TYPED_TEST_SUITE(ger, precisions);

TYPED_TEST(ger, product_of_depth_one_with_any_letters_and_factors) {
  using T = TypeParam;
  for (const int threads : {1, 3, 8}) {
    const with_threads team(threads);
    for (const auto& [m, n] : {std::pair{1, 130}, {600, 37}, {37, 1000}, {1003, 5}})
      for (const char transa : {'N', 't', 'C'})
        for (const char transb : {'N', 'T', 'c'})
          for (const auto& [alpha, beta] : {std::pair{T(2), T(0)}, {T(1), T(1)}, {T(0), T(-0.5)}}) {
            auto x = strided<T>::random(m, 3, 1), y = strided<T>::random(n, 2, 2);
            auto c = matrix<T>::random(m, n, 5, 3);
            // With beta zero the old matrix must not be read, and NaN shows if it is. The
            // expectation therefore goes through scaled, since 0 * NaN would itself be NaN.
            if (beta == T(0)) c.fill(nan_value<T>());
            auto wanted = c;
            // At depth one a transposed vector holds the same elements, so N and T expect the same
            // result and C alone conjugates its factor.
            for (int64_t j = 0; j < n; ++j)
              for (int64_t i = 0; i < m; ++i)
                wanted(i, j) = scaled(beta, c(i, j)) + alpha * (upper(transa) == 'C' ? conjugate(x[i]) : x[i]) *
                                                           (upper(transb) == 'C' ? conjugate(y[j]) : y[j]);
            // The vectors are spoiled after the expectation was built from their finite values, so
            // with alpha zero a kernel that multiplies them anyway leaves NaN in the matrix.
            if (alpha == T(0)) {
              x.fill(nan_value<T>());
              y.fill(nan_value<T>());
            }
            orvo_blas_gemmger(transa, transb, m, n, alpha, x.ptr(), x.inc, y.ptr(), y.inc, beta, c.ptr(), c.ld);
            ASSERT_TRUE(near(c, wanted, 4)) << transa << transb << " " << m << " x " << n << " beta " << beta;
            ASSERT_TRUE(c.padding_intact());
          }
  }
}

/// One exported update against its definition; vectors backwards and strided, teams of any size.
template <class T>
static void check_update(void (*update)(const int64_t*, const int64_t*, const T*, const T*, const int64_t*, const T*,
                                        const int64_t*, T*, const int64_t*),
                         bool conjugated) {
  with_core core;
  for (const auto& [threads, processor] : {std::pair{1, cpu_avx512}, {3, cpu_avx512}, {8, cpu_avx512}, {8, cpu_avx2}})
    for (const int64_t n : {20, 130, 1000}) {
      core->cpu_code = processor;
      const with_threads team(threads);
      const int64_t m = 70;
      const T alpha(1.5);
      const auto x = strided<T>::random(m, -2, 1), y = strided<T>::random(n, -1, 2);
      auto a = matrix<T>::random(m, n, 1, 3), wanted = a;
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = 0; i < m; ++i) wanted(i, j) += alpha * x[i] * (conjugated ? conjugate(y[j]) : y[j]);
      // The increments passed are negative here, while x[i] and y[j] in the loops above count
      // logical elements, whatever their place in memory.
      update(&m, &n, &alpha, x.ptr(), &x.inc, y.ptr(), &y.inc, a.ptr(), &a.ld);
      EXPECT_TRUE(near(a, wanted, 4)) << n << " columns, " << threads << " threads";
      EXPECT_TRUE(a.padding_intact());
    }
}

TEST(ger_entries, real_and_complex) {
  check_update(orvo_blas_sger, false);
  check_update(orvo_blas_dger, false);
  check_update(orvo_blas_cgeru, false);
  check_update(orvo_blas_cgerc, true);
  check_update(orvo_blas_zgeru, false);
  check_update(orvo_blas_zgerc, true);
}

TEST(level2_budget, processors_and_modes_that_keep_to_one_thread) {
  const with_threads team(4);
  with_core core;
  static constexpr speed_alone slow = speed_by_bytes(1);
  const auto any = [] { return level2::level2_budget<double>(1, slow); };
  const auto reproducible = [] { return level2::reproducible_thread_budget<double>(1, slow); };
  EXPECT_EQ(reproducible(), 4);
  // The settings pile up from here on. A cbwr of 4 cuts the reproducible budget from 4 to 1 but
  // leaves the other at 4, and a cbwr of 2 gives the 4 threads back until cbwr_branch is 5.
  core->cbwr = 4;
  EXPECT_EQ(reproducible(), 1);
  EXPECT_EQ(any(), 4);
  core->cbwr = 2;
  EXPECT_EQ(reproducible(), 4);
  core->cbwr_branch = 5;
  EXPECT_EQ(reproducible(), 1);
  core->cpu_code = 1;
  EXPECT_EQ(any(), 1);
}
