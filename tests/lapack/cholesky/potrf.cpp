// Cholesky in full and in packed storage, and the packed solve
#include "orvo/lapack.h"
#include "tests/support/lapack/symmetric.hpp"

using namespace orvo;
using namespace orvo::test;

// Overloads on the element type let the templates below call one name for all precisions. info
// starts at 99, so a routine that forgets to set it fails the comparison with 0 or with a negative
// position.
#define OVERLOADS(p, T)                                                                      \
  static int64_t potrf(char uplo, int64_t n, T* a, int64_t lda) {                            \
    int64_t info = 99;                                                                       \
    orvo_lapack_##p##potrf(&uplo, &n, a, &lda, &info);                                       \
    return info;                                                                             \
  }                                                                                          \
  static int64_t pptrf(char uplo, int64_t n, T* ap) {                                        \
    int64_t info = 99;                                                                       \
    orvo_lapack_##p##pptrf(&uplo, &n, ap, &info);                                            \
    return info;                                                                             \
  }                                                                                          \
  static int64_t pptrs(char uplo, int64_t n, int64_t nrhs, const T* ap, T* b, int64_t ldb) { \
    int64_t info = 99;                                                                       \
    orvo_lapack_##p##pptrs(&uplo, &n, &nrhs, ap, b, &ldb, &info);                            \
    return info;                                                                             \
  }
ORVO_FOR_EACH_PRECISION(OVERLOADS)

static with_tuning small_blocks() {
  // With a crossover of 0 and blocks of 4 or 5, small matrices already span many blocks: n = 40
  // makes ten for POTRF and eight for PPTRF. The settings hold as long as the returned object
  // lives, so callers must keep it in a variable.
  return with_tuning({{"POTRF", ispec::crossover, 0},
                      {"POTRF", ispec::block_size, 4},
                      {"PPTRF", ispec::crossover, 0},
                      {"PPTRF", ispec::block_size, 5},
                      {"PPTRS", ispec::crossover, 0},
                      {"PPTRS", ispec::block_size, 4}});
}

/// The other triangle holds a guard value, and the diagonal an imaginary part that must not count.
template <class T>
void check_potrf(char uplo, int64_t n) {
  // a stays whole as the reference; f is the copy that gets spoiled and factored.
  const matrix<T> a = dominant<T>(n);
  matrix<T> f = a;
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < n; ++i)
      if (!in_triangle(uplo, i, j)) f(i, j) = f.guard();
    // The routine has to take the diagonal as real. If it used the 3, the product of the factors
    // would miss a.
    if constexpr (is_complex<T>) f(j, j).imag(3);
  }
  ASSERT_EQ(potrf(uplo, n, f.ptr(), f.ld), 0);
  EXPECT_TRUE(small_residual(cholesky_product(uplo, f), a)) << uplo;
  EXPECT_TRUE(f.padding_intact());
  // Every element outside the triangle must still be the guard, so a block update that spills over
  // the diagonal is caught even if the factor is right.
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i) ASSERT_TRUE(in_triangle(uplo, i, j) || f(i, j) == f.guard());
}

// Packed storage has no other triangle to guard, so the residual of the unpacked factor is the
// whole check.
template <class T>
void check_pptrf(char uplo, int64_t n) {
  const matrix<T> a = dominant<T>(n);
  std::vector<T> ap = packed(uplo, a);
  ASSERT_EQ(pptrf(uplo, n, ap.data()), 0);
  EXPECT_TRUE(small_residual(cholesky_product(uplo, unpacked(uplo, n, ap)), a)) << uplo;
}

// Solves with a known factor, without calling pptrf. The factor is multiplied by scale, so the
// matrix is scale^2 F F^H, and the right side is scale F F^H x. The solution is then x / scale,
// which the last loop turns back into x. With scale = 2 the matrix is 4 F F^H, the right side 2 F
// F^H x and the solution x / 2.
template <class T>
void check_pptrs(char uplo, int64_t n, int64_t nrhs, real_of<T> scale = 1) {
  matrix<T> f = triangle<T>(upper(uplo), n);
  const auto x = matrix<T>::random(n, nrhs, 2);
  const matrix<T> product = times(cholesky_product(uplo, f), x);
  // Copying x gives b its shape; the loop then replaces every element.
  matrix<T> b = x;
  for (int64_t j = 0; j < nrhs; ++j)
    for (int64_t i = 0; i < n; ++i) b(i, j) = product(i, j) * scale;
  std::vector<T> ap = packed(uplo, f);
  for (T& entry : ap) entry *= scale;
  ASSERT_EQ(pptrs(uplo, n, nrhs, ap.data(), b.ptr(), b.ld), 0);
  for (int64_t j = 0; j < nrhs; ++j)
    for (int64_t i = 0; i < n; ++i) b(i, j) *= scale;
  EXPECT_TRUE(small_residual(b, x)) << uplo;
  EXPECT_TRUE(b.padding_intact());
}

template <class T>
struct Cholesky : ::testing::Test {};
TYPED_TEST_SUITE(Cholesky, precisions);

// The first sizes run with the default tuning and include the empty matrix and no right sides. The
// second group runs with small blocks: 4 and 5 are exactly one block of POTRF and PPTRF, and 51
// leaves a partial last block in both (12 * 4 + 3 and 10 * 5 + 1).
TYPED_TEST(Cholesky, EveryRoadAndTeam) {
  using T = TypeParam;
  for (const int threads : {1, 3, 8})
    for (const char uplo : {'u', 'L'}) {
      with_threads team(threads);
      for (const int64_t n : {0, 1, 31, 33, 203}) {
        check_potrf<T>(uplo, n);
        check_pptrf<T>(uplo, n);
        for (const int64_t nrhs : {0, 3, 70}) check_pptrs<T>(uplo, n, nrhs);
      }
      // Declared after the first loop on purpose: from here to the end of the iteration the small
      // blocks are in force, and the loop above must not see them.
      const with_tuning small = small_blocks();
      for (const int64_t n : {4, 5, 40, 51}) {
        check_potrf<T>(uplo, n);
        check_pptrf<T>(uplo, n);
        check_pptrs<T>(uplo, n, 38);
      }
    }
}

TYPED_TEST(Cholesky, WithoutMemory) {
  using T = TypeParam;
  with_threads team(3);
  const with_tuning small = small_blocks();
  // The checks themselves judge the result, so nothing is left to do in the second callback.
  const auto for_every_failure = [](auto&& check) { with_failing_allocations(check, [](int64_t) {}); };
  for (const char uplo : {'U', 'L'}) {
    for_every_failure([&] { check_potrf<T>(uplo, 30); });
    for (const int64_t n : {30, 141}) for_every_failure([&] { check_pptrf<T>(uplo, n); });
    for_every_failure([&] { check_pptrs<T>(uplo, 30, 28); });
    // the squares of the diagonal overflow
    const real_of<T> large = 16 * std::sqrt(std::numeric_limits<real_of<T>>::max());
    // Here scale^2 is 256 times the largest number, so a solver that forms the product of two
    // diagonal elements gets infinity. Dividing twice by the diagonal stays in range.
    for_every_failure([&] { check_pptrs<T>(uplo, 30, 28, large); });
  }
}

// Reports must name the first pivot that isn't positive, whichever thread meets one. Info counts
// from 1, so column 13 gives 14.
TYPED_TEST(Cholesky, TheFirstBadPivotIsReported) {
  using T = TypeParam;
  const int64_t n = 150;
  const with_tuning small = small_blocks();
  for (const int threads : {1, 8})
    for (const char uplo : {'U', 'L'})
      for (const int64_t column : {0, 13, 77, 149}) {
        with_threads team(threads);
        matrix<T> a = dominant<T>(n);
        // A second bad pivot in the last column must not win over the one in `column`. For column
        // 149 the two are the same.
        a(column, column) = a(n - 1, n - 1) = T(-1);
        with_failing_allocations([&] { EXPECT_EQ(pptrf(uplo, n, packed(uplo, a).data()), column + 1); },
                                 [](int64_t) {});
        // Zero and NaN must be refused like a negative pivot. In column 0 nothing is subtracted
        // before the test, so the zero arrives there exactly as zero.
        for (const T pivot : {T(-1), T(0), nan_value<T>()}) {
          matrix<T> f = a;
          f(column, column) = pivot;
          EXPECT_EQ(potrf(uplo, n, f.ptr(), f.ld), column + 1);
          // The factor of the part before the bad pivot has to be complete and correct, even
          // though the call failed.
          EXPECT_TRUE(small_residual(cholesky_product(uplo, trapezoid(uplo, f, column, column)), a));
        }
      }
}

// Stops the factorization at ever later steps, 1, 4, 7 and so on up to 40. Each call must return
// the stop code with all 8 threads finished; a thread left waiting for the others would hang the
// test.
TEST(Cholesky, AStopEndsEveryThread) {
  with_threads team(8);
  const with_tuning small = small_blocks();
  const matrix<double> a = dominant<double>(40);
  for (int step = 1; step <= 40; step += 3) {
    with_stop_at stop(step);
    matrix<double> f = a;
    EXPECT_EQ(potrf('L', 40, f.ptr(), f.ld), ORVO_LAPACK_STOPPED);
    std::vector<double> ap = packed('U', a);
    EXPECT_EQ(pptrf('U', 40, ap.data()), ORVO_LAPACK_STOPPED);
    // Steps 1 and 4 must leave the packed matrix as it was, and from step 7 on it must have
    // changed. The bound 5 equals the PPTRF block size set above.
    EXPECT_EQ(ap == packed('U', a), step <= 5);
  }
}

// Compares the whole storage for equality, without a tolerance. The order of the floating-point
// operations must therefore not depend on the number of threads.
TEST(Cholesky, TheSameBitsForEveryTeam) {
  const auto factor = [](int threads) {
    with_threads team(threads);
    matrix<double> f = dominant<double>(330);
    potrf('L', f.rows, f.ptr(), f.ld);
    return f.data;
  };
  EXPECT_EQ(factor(2), factor(7));
}

// The budget says 4 threads, but inside a region fewer may join. Work must be shared out by the
// team that really exists, or parts of the matrix would stay undone.
TEST(Cholesky, ATeamSmallerThanTheBudget) {
  with_threads team(4);
  const with_tuning small = small_blocks();
  with_core core;
  for (const bool memory : {true, false}) {
    // -1 lets all allocations succeed. Otherwise failures begin at the current count, and the 1000
    // leaves no room for a retry to succeed during the three checks.
    core->fail_allocation = memory ? -1 : core->allocations.load();
    core->fail_count = 1000;
    inside_a_region([] {
      check_potrf<double>('L', 30);
      check_pptrf<double>('U', 30);
      check_pptrs<double>('L', 30, 20);
    });
  }
}

TEST(Cholesky, Refusals) {
  with_reports reports;
  const int64_t n = 200;
  const matrix<float> before = dominant<float>(n);
  matrix<float> a = before;
  // Checks both signs of a refusal: info is minus the position of the argument, and the report
  // names the routine and the same position.
  const auto refused = [&](int64_t info, const char* routine, int64_t position) {
    EXPECT_EQ(info, -position);
    EXPECT_EQ(reports.take(), report_of<float>(routine, position));
  };
  for (const int threads : {1, 8}) {
    with_threads team(threads);
    // Both uplo and n are wrong here, and the earlier argument is the one to be reported.
    refused(potrf('X', -1, a.ptr(), n), "POTRF", 1);
    refused(potrf('U', -1, a.ptr(), n), "POTRF", 2);
    refused(potrf('L', n, a.ptr(), n - 1), "POTRF", 4);
    // Even an empty matrix needs a leading dimension of at least 1.
    refused(potrf('L', 0, a.ptr(), 0), "POTRF", 4);
    refused(pptrf('X', n, a.ptr()), "PPTRF", 1);
    refused(pptrf('U', -1, a.ptr()), "PPTRF", 2);
    refused(pptrs('X', n, n, before.ptr(), a.ptr(), n), "PPTRS", 1);
    refused(pptrs('U', -1, n, before.ptr(), a.ptr(), n), "PPTRS", 2);
    refused(pptrs('U', n, -1, before.ptr(), a.ptr(), n), "PPTRS", 3);
    refused(pptrs('U', n, n, before.ptr(), a.ptr(), n - 1), "PPTRS", 6);
  }
  // After all refusals in both team sizes the matrix must be bit for bit the same.
  EXPECT_EQ(a.data, before.data);
}
