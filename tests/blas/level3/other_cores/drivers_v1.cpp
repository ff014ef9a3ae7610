// The older generation of the symmetric, triangular and rank-k drivers: every scheme gives what the sequential kernel
// gives.
#include "blas/level3/other_cores/drivers_v1.hpp"

#include "blas/level3/other_cores/drivers_v1_plan.hpp"
#include "core/blas/gemm/gemmt.hpp"
#include "core/blas/level3.hpp"
#include "core/blas/test_seam.h"
#include "tests/support/matrix.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;
using orvo::is_complex;
using orvo::real_of;

namespace {

template <class T>
class drivers_v1 : public ::testing::Test {
 protected:
  // Set before the body of each typed test. The plain tests further down do not use this fixture
  // and call the drivers or plans directly.
  void SetUp() override { blas_->api_version = 1; }

  /// call(c, threaded) on two copies of `c`, the second time with the sequential kernel. Once more inside a region,
  /// where the driver gets a team of one.
  template <class Call>
  void compare(const matrix<T>& c, double scale, const std::string& what, Call&& call) {
    matrix<T> expected = c, result = c, nested = c;
    // The flag picks the kernel, and call must otherwise pass the same arguments both times. Since
    // it writes into the matrix it is given, the three copies keep the runs apart.
    call(expected, false);
    call(result, true);
#pragma omp parallel num_threads(2)
#pragma omp single
    call(nested, true);
    ASSERT_TRUE(near(result, expected, scale)) << what;
    ASSERT_TRUE(near(nested, expected, scale)) << what << " inside a region";
    ASSERT_TRUE(result.padding_intact()) << what;
  }

  with_core core_;
  with_answers<orvo_blas_answers> blas_{orvo_blas_seam};
};
TYPED_TEST_SUITE(drivers_v1, precisions);

/// The result of a rank-k update before it: real diagonal, NaN in the triangle when beta will be 0
template <class T>
matrix<T> updated(char uplo, int64_t n, bool overwritten) {
  auto c = matrix<T>::random(n, n, 1, 3);
  // Runs over the named triangle with its diagonal: for 'U' and column 1 these are rows 0 and 1,
  // for 'L' rows 1 to n - 1. The other triangle keeps its numbers, which an update must leave
  // alone.
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : n); ++i)
      if (overwritten) c(i, j) = nan_value<T>();
  return c;
}

}  // namespace

TYPED_TEST(drivers_v1, symmetric_products) {
  using T = TypeParam;
  for (const int threads : {3, 24})
    for (const char side : {'L', 'R'})
      for (const char uplo : {'U', 'L'})
        for (const bool wide : {false, true}) {  // divides the order of A, or the right-hand sides
          with_threads team(threads);
          // The shape decides what is long: on the left 260 by 40 means a matrix A of order 260
          // and few right-hand sides, and 40 by 260 the opposite. On the right it is the other way
          // round.
          const int64_t m = wide ? 40 : 260, n = wide ? 260 : 40, order = side == 'L' ? m : n;
          const auto a = triangle<T>(uplo, order), b = matrix<T>::random(m, n, 2, 2);
          for (const T beta : {T(0), T(0.5)}) {
            auto c = matrix<T>::random(m, n, 1, 3);
            // With beta 0 the old C must be overwritten and not scaled, because 0 times NaN is NaN
            // and would survive into the result.
            if (beta == T(0)) c.fill(nan_value<T>());
            const std::string what = std::string{side, uplo} + (wide ? " wide" : " tall");
            // Driver and kernel have the same signature, so the conditional only picks a function
            // and one list of arguments serves both. The same pattern is used in the tests below.
            this->compare(c, order, what, [&](matrix<T>& r, bool threaded) {
              (threaded ? orvo_blas_symm_omp_driver_v1<T> : orvo_blas_xsymm<T>)(side, uplo, m, n, T(2), a.ptr(), a.ld,
                                                                                b.ptr(), b.ld, beta, r.ptr(), r.ld);
            });
            // The Hermitian routines exist for complex numbers, and if constexpr keeps these calls
            // from being compiled for real types.
            if constexpr (is_complex<T>)
              this->compare(c, order, "hermitian " + what, [&](matrix<T>& r, bool threaded) {
                (threaded ? orvo_blas_hemm_omp_driver_v1<T> : orvo_blas_xhemm<T>)(side, uplo, m, n, T(2), a.ptr(), a.ld,
                                                                                  b.ptr(), b.ld, beta, r.ptr(), r.ld);
              });
          }
        }
  // alpha 0 reads neither A nor B
  with_threads team(4);
  // A and B are full of NaN, so a single product with them would spoil C, even one multiplied by
  // alpha 0. What remains is C times beta, which half holds.
  matrix<T> nan(100, 100), c = matrix<T>::random(100, 100), half = c;
  nan.fill(nan_value<T>());
  for (T& x : half.data) x *= T(0.5);
  orvo_blas_symm_omp_driver_v1('L', 'U', 100, 100, T(0), nan.ptr(), 100, nan.ptr(), 100, T(0.5), c.ptr(), 100);
  EXPECT_TRUE(near(c, half, 1));
}

TYPED_TEST(drivers_v1, triangular_multiply_and_solve) {
  using T = TypeParam;
  with_threads team(5);
  for (const int cpu_code : {0, 3, 4, 7})
    for (const char side : {'L', 'R'})
      for (const char uplo : {'U', 'L'})
        for (const char trans : {'N', 'T', 'C'})
          for (const char diag : {'U', 'N'}) {
            this->core_->cpu_code = cpu_code;
            const int64_t m = 83, n = 131, order = side == 'L' ? m : n;
            // m + n - order is the side that is not the order of A: 131 on the left and 83 on the
            // right. Both plans must use the whole team for each processor code, or the
            // comparisons would not test the sharing.
            ASSERT_EQ(trmm_plan_v1<T>(side == 'L', cpu_code, order, m + n - order, 5).threads, 5);
            ASSERT_EQ(trsm_plan_v1<T>(side == 'L', cpu_code, order, m + n - order, 5).threads, 5);
            const auto a = triangle<T>(uplo, order), b = matrix<T>::random(m, n, 2, 2);
            const std::string what = std::string{side, uplo, trans, diag} + " on " + std::to_string(cpu_code);
            this->compare(b, 8, "trmm " + what, [&](matrix<T>& r, bool threaded) {
              (threaded ? orvo_blas_trmm_omp_driver_v1<T> : orvo_blas_xtrmm<T>)(side, uplo, trans, diag, m, n, T(2),
                                                                                a.ptr(), a.ld, r.ptr(), r.ld);
            });
            this->compare(b, 8, "trsm " + what, [&](matrix<T>& r, bool threaded) {
              (threaded ? orvo_blas_trsm_omp_driver_v1<T> : orvo_blas_xtrsm<T>)(side, uplo, trans, diag, m, n, T(2),
                                                                                a.ptr(), a.ld, r.ptr(), r.ld);
            });
          }
}

TYPED_TEST(drivers_v1, rank_k_updates) {
  using T = TypeParam;
  // gemmt needs the second factor transposed when the first is plain. Complex types use 'C' there
  // and so cover the conjugation as well, which for real types would change nothing.
  constexpr auto transposed = is_complex<T> ? 'C' : 'T';
  with_threads team(4);
  for (const int cpu_code : {1, 4, 7})
    for (const char uplo : {'U', 'L'})
      for (const char trans : {'N', 'T'})
        for (const auto& size : {std::pair<int64_t, int64_t>{103, 100}, {40, 900}, {50, 0}})
          for (const real_of<T> beta : {0.0, 0.5}) {
            this->core_->cpu_code = cpu_code;
            const int64_t n = size.first, k = size.second;
            const bool plain = trans == 'N';
            const auto a = plain ? matrix<T>::random(n, k, 2, 1) : matrix<T>::random(k, n, 2, 1);
            const auto b = plain ? matrix<T>::random(n, k, 1, 2) : matrix<T>::random(k, n, 1, 2);
            // The NaN goes in for beta 0 alone; with 0.5 the old values count and have to be
            // ordinary numbers.
            const auto c = updated<T>(uplo, n, beta == 0);
            const std::string what =
                std::string{uplo, trans} + " n " + std::to_string(n) + " on " + std::to_string(cpu_code);
            this->compare(c, 4 * k, "syrk " + what, [&](matrix<T>& r, bool threaded) {
              (threaded ? orvo_blas_syrk_omp_driver_v1<T> : orvo_blas_xsyrk<T>)(uplo, trans, n, k, T(2), a.ptr(), a.ld,
                                                                                T(beta), r.ptr(), r.ld);
            });
            // Allows twice the tolerance of syrk, as each entry is the sum of two products of
            // depth k.
            this->compare(c, 8 * k, "syr2k " + what, [&](matrix<T>& r, bool threaded) {
              (threaded ? orvo_blas_syr2k_omp_driver_v1<T> : orvo_blas_xsyr2k<T>)(uplo, trans, n, k, T(2), a.ptr(),
                                                                                  a.ld, b.ptr(), b.ld, T(beta), r.ptr(),
                                                                                  r.ld);
            });
            // Both factors have the same shape, so exactly one of them is transposed: with 103 by
            // 100 it is B, and with 100 by 103 it is A. Either way the result has order 103.
            this->compare(c, 4 * k, "gemmt " + what, [&](matrix<T>& r, bool threaded) {
              (threaded ? orvo_blas_gemmt_omp_driver_v1<T> : orvo_blas_xgemmt<T>)(uplo, trans, plain ? transposed : 'N',
                                                                                  n, k, T(2), a.ptr(), a.ld, b.ptr(),
                                                                                  b.ld, T(beta), r.ptr(), r.ld);
            });
            if constexpr (is_complex<T>) {
              // The Hermitian updates take 'N' or 'C', so the 'T' of the outer loop becomes a
              // conjugate transpose here.
              const char conjugated = plain ? 'N' : 'C';
              this->compare(c, 4 * k, "herk " + what, [&](matrix<T>& r, bool threaded) {
                (threaded ? orvo_blas_herk_omp_driver_v1<T> : orvo_blas_xherk<T>)(uplo, conjugated, n, k, real_of<T>(2),
                                                                                  a.ptr(), a.ld, beta, r.ptr(), r.ld);
              });
              // alpha has an imaginary part because her2k uses alpha in one product and its
              // conjugate in the other. With a real alpha, mixing them up would go unnoticed. beta
              // is real, which keeps the diagonal real.
              this->compare(c, 8 * k, "her2k " + what, [&](matrix<T>& r, bool threaded) {
                (threaded ? orvo_blas_her2k_omp_driver_v1<T> : orvo_blas_xher2k<T>)(uplo, conjugated, n, k, T(2, 1),
                                                                                    a.ptr(), a.ld, b.ptr(), b.ld, beta,
                                                                                    r.ptr(), r.ld);
              });
            }
          }
}

TEST(drivers_v1_failures, a_deep_update_does_without_its_work_memory) {
  with_threads team(4);
  const int64_t n = 40, k = 900;
  ASSERT_EQ(syrk_scheme_v1<double>(7, false, n, k, 4), rank_k_scheme_v1::depth);
  const auto a = matrix<double>::random(n, k);
  // c is never written, so each run with another lost allocation can begin from the same values.
  matrix<double> c = matrix<double>::random(n, n), expected = c, result = c;
  orvo_blas_xsyrk('L', 'N', n, k, 1.0, a.ptr(), n, 0.5, expected.ptr(), n);
  with_failing_allocations(
      [&] {
        result = c;
        orvo_blas_syrk_omp_driver_v1('L', 'N', n, k, 1.0, a.ptr(), n, 0.5, result.ptr(), n);
      },
      [&](int64_t) { EXPECT_TRUE(near(result, expected, k)); });
}

TEST(drivers_v1_plan, triangular) {
  using plan = triangular_plan_v1;
  // The default plan is what the functions return when the work is not to be divided; the
  // comparisons below rely on that.
  const plan alone;
  // processor code 0 and 1 know one limit
  EXPECT_EQ(trmm_plan_v1<double>(true, 0, 16, 16, 8), alone);
  EXPECT_EQ(trmm_plan_v1<double>(true, 1, 16, 17, 8), (plan{8, 1}));
  EXPECT_EQ(trmm_plan_v1<double>(true, 7, 10, 1000, 8), (plan{8, 1}));
  EXPECT_EQ(trmm_plan_v1<double>(true, 7, 20, 30, 8), alone);
  // The shares are not equal: an even split of 80 would give each thread 10, but the last of the
  // eight gets 24, from 56 up to 80.
  EXPECT_EQ(trmm_plan_v1<double>(true, 7, 600, 80, 8).part(80, 8, 7), (orvo::range{56, 80}));
  EXPECT_EQ(trmm_plan_v1<double>(false, 7, 100, 30, 8).part(30, 8, 7), (orvo::range{0, 30}));
  EXPECT_EQ(trmm_plan_v1<double>(false, 7, 10, 100, 8), alone);
  EXPECT_EQ(trmm_plan_v1<std::complex<double>>(false, 7, 5000, 16, 8), alone);
  // solves
  EXPECT_EQ(trsm_plan_v1<double>(true, 7, 500, 3, 16).threads, 3);
  EXPECT_EQ(trsm_plan_v1<double>(true, 3, 16, 20, 8), alone);
  // One more right-hand side than in the line above, 21 instead of 20, is enough to go from a
  // single thread to all eight.
  EXPECT_EQ(trsm_plan_v1<double>(true, 3, 16, 21, 8), (plan{8, 4, true}));
  EXPECT_EQ(trsm_plan_v1<double>(true, 4, 100, 4, 8), alone);
  // Here the plan takes two of the eight threads for 20 right-hand sides, and 15 are left to one.
  EXPECT_EQ(trsm_plan_v1<std::complex<float>>(false, 3, 100, 20, 8), (plan{2, 1, true}));
  EXPECT_EQ(trsm_plan_v1<std::complex<float>>(false, 3, 100, 15, 8), alone);
  EXPECT_EQ(trsm_plan_v1<float>(true, 4, 64, 64, 8), (plan{8, 1, true}));
  // The team stays the same on both sides of this limit; from 64 to 65 only the second number of
  // the plan changes, from 1 to 8.
  EXPECT_EQ(trsm_plan_v1<float>(true, 4, 64, 65, 8), (plan{8, 8, true}));
  EXPECT_EQ(trsm_plan_v1<double>(true, 1, 600, 40, 8), alone);
  EXPECT_EQ(trsm_plan_v1<double>(false, 1, 15, 1000, 8), alone);
  EXPECT_EQ(trsm_plan_v1<double>(false, 7, 15, 1000, 8).threads, 8);
}

TEST(drivers_v1_plan, rank_k) {
  using enum rank_k_scheme_v1;
  EXPECT_EQ(syrk_scheme_v1<double>(1, false, 17, 5, 2), panels);
  EXPECT_EQ(syrk_scheme_v1<double>(7, true, 16, 5, 2), alone);
  // For n 16 the depth is divided from k 320 on, which is 20 times n; 319 falls back to pairs.
  EXPECT_EQ(syrk_scheme_v1<double>(7, false, 16, 320, 2), depth);
  EXPECT_EQ(syrk_scheme_v1<double>(7, false, 16, 319, 2), pairs);
  // Here k is 20 times n again and the scheme is still pairs, so the ratio does not decide alone.
  // The complex case below does not divide the depth even at 16 by 320.
  EXPECT_EQ(syrk_scheme_v1<double>(7, false, 500, 10000, 2), pairs);
  EXPECT_EQ(syrk_scheme_v1<std::complex<double>>(7, false, 16, 320, 2), pairs);
  EXPECT_EQ(syrk_scheme_v1<float>(7, false, 63, 10, 8), alone);

  EXPECT_EQ(syr2k_scheme_v1<double>(4, true, true, true, 1000, 100, 8), pairs);
  EXPECT_EQ(syr2k_scheme_v1<double>(4, false, true, true, 1000, 100, 8), panels);
  EXPECT_EQ(syr2k_scheme_v1<double>(7, true, true, true, 1000, 100, 8), panels);
  // The limit on n belongs to the lower side: 1248 still works in pairs and 1249 in panels.
  EXPECT_EQ(syr2k_scheme_v1<double>(4, true, false, true, 1248, 32, 8), pairs);
  EXPECT_EQ(syr2k_scheme_v1<double>(4, true, false, true, 1249, 32, 8), panels);
  EXPECT_EQ(syr2k_scheme_v1<double>(4, true, true, false, 100, 32, 8), panels);
  EXPECT_EQ(syr2k_scheme_v1<float>(4, true, true, true, 2301, 100, 8), panels);
  EXPECT_EQ(syr2k_scheme_v1<float>(4, true, false, false, 2501, 100, 8), panels);
  EXPECT_EQ(syr2k_scheme_v1<float>(5, true, true, false, 3601, 100, 8), panels);
  EXPECT_EQ(syr2k_scheme_v1<float>(5, true, true, true, 3601, 100, 8), pairs);

  // Collects the number of columns in each block, from the first to the last, so that a whole
  // division can be compared at once. The widths must add up to n.
  const auto widths = [](bool upper, int64_t n, int64_t blocks) {
    std::vector<int64_t> result;
    for (int64_t b = 0; b < blocks; ++b) result.push_back(split_block_columns(upper, n, blocks, b).size());
    return result;
  };
  using list = std::vector<int64_t>;
  // The wider and uneven blocks come first for an upper triangle and last for a lower one, where
  // the same list is mirrored: 15 + 16 + 6 * 12 is 103.
  EXPECT_EQ(widths(true, 103, 8), (list{15, 16, 12, 12, 12, 12, 12, 12}));
  EXPECT_EQ(widths(false, 103, 8), (list{12, 12, 12, 12, 12, 12, 16, 15}));
  EXPECT_EQ(widths(true, 100, 8), (list{16, 12, 12, 12, 12, 12, 12, 12}));
  // More blocks than there is work for: 1 + 4 * 4 covers the 17 columns, and the other eleven
  // blocks are empty. A caller has to cope with a width of 0.
  EXPECT_EQ(widths(true, 17, 16), (list{1, 4, 4, 4, 4, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}));
  EXPECT_EQ(widths(false, 31, 4), (list{8, 8, 8, 7}));
}
