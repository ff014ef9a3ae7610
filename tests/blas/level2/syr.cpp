/*
 * Checks symmetric rank-one and rank-two updates, and the functions that share out their lines
 * among threads. For the updates, check runs both routines on copies of one triangle and counts
 * wrong elements, in the stored half by value and in the other half by whether NaN survived. The
 * plan tests pin exact bounds, so a change to the way work is shared shows there first. Two
 * further tests ask that refused arguments and a zero factor leave the matrix as it was.
 */
#include "blas/level2/plan.hpp"
#include "orvo/blas.h"
#include "tests/support/settings.hpp"
#include "tests/support/vector.hpp"

using namespace orvo;
using namespace orvo::test;

/// Both updates by the same vectors, the other triangle full of NaN. syr2 adds x y^T + y x^T.
template <class T, class Syr, class Syr2>
static void check(Syr* syr, Syr2* syr2, char uplo, int64_t n, int64_t incx, int64_t incy) {
  const T alpha(-1.5);
  const auto x = strided<T>::random(n, incx, 1), y = strided<T>::random(n, incy, 2);
  const auto before = triangle<T>(upper(uplo), n);
  auto once = before, twice = before;
  syr(&uplo, &n, &alpha, x.ptr(), &incx, once.ptr(), &once.ld);
  syr2(&uplo, &n, &alpha, x.ptr(), &incx, y.ptr(), &incy, twice.ptr(), &twice.ld);
  int64_t wrong = 0;
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i) {
      const bool stored = upper(uplo) == 'U' ? i <= j : i >= j;
      // The negated comparison also counts a NaN in the stored half as wrong, which a plain >
      // would miss. In the other half result == result holds just when the NaN has been
      // overwritten.
      const auto differs = [&](T result, T sum) {
        return stored ? !(std::abs(result - (before(i, j) + alpha * sum)) <= 16 * epsilon<T>) : result == result;
      };
      wrong += differs(once(i, j), x[i] * x[j]) + differs(twice(i, j), x[i] * y[j] + y[i] * x[j]);
    }
  EXPECT_EQ(wrong, 0) << uplo << " " << n << ", increments " << incx << " " << incy;
  EXPECT_TRUE(once.padding_intact() && twice.padding_intact());
}

TEST(syr, any_triangle_increment_and_team) {
  with_core core;
  for (const auto& [threads, processor] : {std::pair{1, cpu_avx512}, {3, cpu_avx512}, {8, cpu_avx512}, {3, cpu_avx2}})
    for (const char uplo : {'u', 'L'})
      for (const auto& [n, incx, incy] : {std::tuple{40, 1, 1}, {1500, 1, 1}, {1507, -2, 3}}) {
        SCOPED_TRACE(threads);
        core->cpu_code = processor;
        const with_threads team(threads);
        check<float>(orvo_blas_ssyr, orvo_blas_ssyr2, uplo, n, incx, incy);
        check<double>(orvo_blas_dsyr, orvo_blas_dsyr2, uplo, n, incx, incy);
      }
}

TEST(syr_plan, two_groups) {
  const auto firsts = [](bool growing, int64_t n) {
    std::vector<int64_t> first;
    for (int t = 0; t < 4; ++t) first.push_back(level2::split_two_groups(growing, n, 4, t).first);
    EXPECT_EQ(level2::split_two_groups(growing, n, 4, 3).last, n);
    return first;
  };
  using list = std::vector<int64_t>;
  // When lines shrink, the first two threads get 248 lines and the last two 504 and 500. When they
  // grow, the long parts come first. At order 1000 the parts are nearly even, and the starts in
  // these lists are multiples of 8.
  EXPECT_EQ(firsts(false, 1500), (list{0, 248, 496, 1000}));
  EXPECT_EQ(firsts(true, 1500), (list{0, 504, 1000, 1256}));
  EXPECT_EQ(firsts(true, 1000), (list{0, 248, 496, 752}));
  EXPECT_EQ(level2::split_two_groups(true, 1500, 128, 126), (range{1496, 1500}));  // no thread is left with the rest
}

TEST(syr, refused_arguments_touch_nothing) {
  const with_threads team(4);
  const int64_t n = 1500;
  const auto x = strided<double>::random(n, 1);
  const matrix<double> before(n, n, 1);
  auto a = before;
  const auto call = [&](char uplo, int64_t order, int64_t lda, int64_t incx) {
    const double alpha = 1;
    orvo_blas_dsyr(&uplo, &order, &alpha, x.ptr(), &incx, a.ptr(), &lda);
  };
  // One argument is wrong in each call: the letter, a leading dimension below the order, a zero
  // increment, a negative order.
  call('X', n, n, 1);
  call('U', n, n - 1, 1);
  call('U', n, n, 0);
  call('L', -1, n, 1);
  EXPECT_EQ(a.data, before.data);
}

TEST(syr, alpha_zero_leaves_the_matrix_whatever_the_vectors_hold) {
  const with_threads team(8);
  const int64_t n = 1500, one = 1;
  const double zero = 0;
  std::vector<double> x(n, 1), a(n * n, 2);
  // Multiplying by zero would turn this infinity into NaN, so a routine that does not return early
  // fails the count of 2.0 over the whole matrix.
  x[5] = INFINITY;
  orvo_blas_dsyr("L", &n, &zero, x.data(), &one, a.data(), &n);
  orvo_blas_dsyr2("U", &n, &zero, x.data(), &one, x.data(), &one, a.data(), &n);
  EXPECT_EQ(std::count(a.begin(), a.end(), 2.0), n * n);
}

TEST(split_lines, gives_each_line_to_one_member_and_short_ones_fewer_elements) {
  const auto bounds = [](bool growing, int64_t n, int64_t p) {
    std::vector<int64_t> all;
    for (int64_t t = 0; t < p; ++t) {
      const range own = level2::split_lines(growing, n, p, t);
      // A member must start where the one before it ended, so no line is lost or taken twice.
      EXPECT_TRUE(t == 0 || own.first == all.back());
      all.push_back(own.last);
    }
    return all;
  };
  // With growing lines the first member takes 472 lines, which hold 111,628 of the 500,500
  // elements, less than a quarter. Shrinking lines give the same part sizes in reverse: 142, 168,
  // 218 and 472.
  EXPECT_EQ(bounds(true, 1000, 4), (std::vector<int64_t>{472, 690, 858, 1000}));
  EXPECT_EQ(bounds(false, 1000, 4), (std::vector<int64_t>{142, 310, 528, 1000}));
  EXPECT_EQ(bounds(true, 1, 8).back(), 1);
}
