/*
 * Compares the routines that reduce vectors to one value (dot products, norms, sums of magnitudes,
 * positions of extremes) with plain loops in long double. The typed tests reach the exported names
 * through routines<T> and dot, which hide how names and signatures differ between precisions.
 * Sizes and thread budgets vary so that short calls and divided ones are both covered. Further
 * tests take up extreme values, ties, NaNs, failing allocations and calls from within a parallel
 * region.
 */
#include "orvo/blas.h"
#include "tests/support/settings.hpp"
#include "tests/support/vector.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

template <class T>
struct routines;
// The routines with a real result carry two letters for complex types, as in scasum, while iamax
// and iamin carry only the letter of the precision.
#define ROUTINES(p, real_result, T)                             \
  template <>                                                   \
  struct routines<T> {                                          \
    static constexpr auto asum = orvo_blas_##real_result##asum; \
    static constexpr auto nrm2 = orvo_blas_##real_result##nrm2; \
    static constexpr auto iamax = orvo_blas_i##p##amax;         \
    static constexpr auto iamin = orvo_blas_i##p##amin;         \
  };
ROUTINES(s, s, float)
ROUTINES(d, d, double)
ROUTINES(c, sc, std::complex<float>)
ROUTINES(z, dz, std::complex<double>)

template <class T>
T dot(bool conjugate_x, const int64_t* n, const T* x, const int64_t* incx, const T* y, const int64_t* incy) {
  // The complex routines write through a pointer. The odd start value makes a call that writes
  // nothing show up, above all where zero is expected.
  T result(77);
  if constexpr (std::is_same_v<T, float>)
    result = orvo_blas_sdot(n, x, incx, y, incy);
  else if constexpr (std::is_same_v<T, double>)
    result = orvo_blas_ddot(n, x, incx, y, incy);
  else if constexpr (std::is_same_v<T, std::complex<float>>)
    (conjugate_x ? orvo_blas_cdotc : orvo_blas_cdotu)(&result, n, x, incx, y, incy);
  else
    (conjugate_x ? orvo_blas_zdotc : orvo_blas_zdotu)(&result, n, x, incx, y, incy);
  return result;
}

}  // namespace

template <class T>
class reductions : public ::testing::Test {};
TYPED_TEST_SUITE(reductions, precisions);

TYPED_TEST(reductions, follow_their_definition_for_any_size_and_increment) {
  using T = TypeParam;
  using sum = std::conditional_t<is_complex<T>, std::complex<long double>, long double>;
  for (const int threads : {1, 3, 8})
    for (const int64_t n : {1, 45, 1030, 20011})
      for (const auto& [ix, iy] : {std::pair{1, 1}, {2, -3}, {-1, 1}, {-1, -2}, {1, 0}, {0, 1}}) {
        SCOPED_TRACE(::testing::Message()
                     << "n " << n << ", increments " << ix << " " << iy << ", threads " << threads);
        const with_threads team(threads);
        const int64_t incx = ix, incy = iy;
        const auto x = strided<T>::random(n, incx, 1), y = strided<T>::random(n, incy, 2);
        sum xy = 0, conj_xy = 0;
        long double magnitudes = 0, squares = 0, products = 0;
        int64_t largest = 0, smallest = 0;
        // The reference loop goes through the logical elements, so it is the same for every
        // increment. Strict comparisons keep the first of equal extremes, as with increment 0,
        // where all elements are one and index 0 must win.
        for (int64_t i = 0; i < n; ++i) {
          xy += sum(x[i]) * sum(y[i]);
          conj_xy += sum(conjugate(x[i])) * sum(y[i]);
          magnitudes += magnitude(x[i]);
          squares += std::norm(sum(x[i]));
          products += std::abs(x[i] * y[i]);
          if (magnitude(x[i]) > magnitude(x[largest])) largest = i;
          if (magnitude(x[i]) < magnitude(x[smallest])) smallest = i;
        }
        // The errors are measured against the sum of the magnitudes rather than the result, which
        // may be close to zero by cancellation.
        const long double bound = 64 * epsilon<T>;  // equal summands round alike
        const T dotu = dot(false, &n, x.ptr(), &incx, y.ptr(), &incy);
        EXPECT_LE(std::abs(sum(dotu) - xy), bound * products);
        EXPECT_EQ(dotu, dot(false, &n, x.ptr(), &incx, y.ptr(), &incy)) << "another result of the same call";
        EXPECT_LE(std::abs(sum(dot(true, &n, x.ptr(), &incx, y.ptr(), &incy)) - conj_xy), bound * products);
        EXPECT_NEAR(routines<T>::nrm2(&n, x.ptr(), &incx), std::sqrt(squares), bound * std::sqrt(squares));
        // For increments of zero or less asum, iamax and iamin must return 0, but nrm2 must still
        // compute. Positions count from 1, so 0 can't be mistaken for an element.
        const bool forward = incx > 0;  // the others want no other vectors
        EXPECT_NEAR(routines<T>::asum(&n, x.ptr(), &incx), forward ? magnitudes : 0, bound * magnitudes);
        EXPECT_EQ(routines<T>::iamax(&n, x.ptr(), &incx), forward ? largest + 1 : 0);
        EXPECT_EQ(routines<T>::iamin(&n, x.ptr(), &incx), forward ? smallest + 1 : 0);
      }
  // Without elements the result is zero and even the increments may be null, so the size has to be
  // tested before anything else is read.
  for (const int64_t n : {0, -5}) {
    EXPECT_EQ(dot<T>(true, &n, nullptr, nullptr, nullptr, nullptr), T(0));
    EXPECT_EQ(routines<T>::nrm2(&n, nullptr, nullptr), 0);
    EXPECT_EQ(routines<T>::asum(&n, nullptr, nullptr), 0);
    EXPECT_EQ(routines<T>::iamax(&n, nullptr, nullptr), 0);
    EXPECT_EQ(routines<T>::iamin(&n, nullptr, nullptr), 0);
  }
}

TYPED_TEST(reductions, the_norm_has_the_range_of_its_type) {
  using T = TypeParam;
  using R = real_of<T>;
  using limits = std::numeric_limits<R>;
  const int64_t one = 1;
  for (const int64_t n : {2, 40000}) {
    const with_threads team(4);
    const double root = std::sqrt(static_cast<double>(n));
    const auto norm = [&](R first, R others) {
      std::vector<T> x(n, T(others));
      x[0] = T(first);
      return routines<T>::nrm2(&n, x.data(), &one);
    };
    // The square of large overflows and that of tiny, which is subnormal, vanishes, so a plain sum
    // of squares would fail. The norm itself stays in range: for 40000 elements it is 200 * large,
    // and large is a 1024th of the maximum.
    const R large = limits::max() / 1024, tiny = limits::min() / 4;
    EXPECT_NEAR(norm(large, large) / large, root, 8 * epsilon<T> * root);
    EXPECT_NEAR(norm(tiny, tiny) / tiny, root, 1e-6 * root);  // fewer digits below the smallest normal number
    EXPECT_NEAR(norm(large, tiny) / large, 1, 8 * epsilon<T>);
    EXPECT_NEAR(norm(1, tiny), 1, 8 * epsilon<T>);
    EXPECT_EQ(norm(0, 0), 0);
    EXPECT_EQ(norm(limits::infinity(), 1), limits::infinity());
    EXPECT_TRUE(std::isnan(norm(limits::quiet_NaN(), large)));
    EXPECT_TRUE(std::isnan(norm(tiny, limits::quiet_NaN())));
  }
}

TYPED_TEST(reductions, the_first_of_equal_extremes_wins) {
  using T = TypeParam;
  const with_threads team(8);
  const int64_t n = 40000, inc = 1;
  std::vector<T> x(n, T(2));
  EXPECT_EQ(routines<T>::iamax(&n, x.data(), &inc), 1);
  // The ties lie both side by side and far apart, so the first must win within a part and when the
  // parts are combined. Index 30009 counts as position 30010, and the negative sign checks that
  // magnitudes are compared.
  x[30010] = x[30009] = x[39999] = T(-5);
  x[20010] = x[39998] = T(0);
  EXPECT_EQ(routines<T>::iamax(&n, x.data(), &inc), 30010);
  EXPECT_EQ(routines<T>::iamin(&n, x.data(), &inc), 20011);
  // What is not a number is passed over, except in front.
  for (int64_t i = 1000; i < n; i += 1000) x[i] = nan_value<T>();  // where threads begin, too
  EXPECT_EQ(routines<T>::iamax(&n, x.data(), &inc), 30010);
  EXPECT_EQ(routines<T>::iamin(&n, x.data(), &inc), 20011);
  // A NaN in the first place wins both searches, although those further back were skipped.
  x[0] = nan_value<T>();
  EXPECT_EQ(routines<T>::iamax(&n, x.data(), &inc), 1);
  EXPECT_EQ(routines<T>::iamin(&n, x.data(), &inc), 1);
}

TYPED_TEST(reductions, more_partial_results_than_the_stack_takes) {
  using T = TypeParam;
  const with_threads team(600);
  // Each of the 600 threads can have 8192 elements. The summands are 0.25, and every partial sum
  // is a multiple of it small enough for a float, so the result n / 4 = 1228800 is exact and can
  // be compared with equality.
  const int64_t n = 600 * 8192, inc = 1;  // the largest part of all types
  const std::vector<T> x(n, T(0.5));
  with_failing_allocations(
      [&] {
        EXPECT_EQ(dot(true, &n, x.data(), &inc, x.data(), &inc), T(n / 4));
        EXPECT_EQ(routines<T>::iamax(&n, x.data(), &inc), 1);
      },
      [](int64_t) {});
}

TEST(dot, of_single_vectors_in_double_precision) {
  const int64_t one = 1, none = 0;
  const float sb = 0.5f;
  for (const int64_t n : {3, 40000}) {
    const with_threads team(4);
    std::vector<float> x(n, 0), y(n, 1);
    // In float, 1e8 + 1 rounds back to 1e8 and the 1 would be lost. Summed in double the three
    // products give exactly 1, and sdsdot adds its 0.5 to that.
    x[0] = 1e8f;
    x[1] = 1;
    x[2] = -1e8f;
    EXPECT_EQ(orvo_blas_dsdot(&n, x.data(), &one, y.data(), &one), 1);
    EXPECT_EQ(orvo_blas_sdsdot(&n, &sb, x.data(), &one, y.data(), &one), 1.5f);
    EXPECT_EQ(orvo_blas_sdot_direct(&one, x.data(), &one, y.data(), &one), 1e8f);
  }
  EXPECT_EQ(orvo_blas_sdsdot(&none, &sb, nullptr, nullptr, nullptr, nullptr), sb);
}

TEST(dot, inside_a_parallel_region) {
  const with_threads team(4);  // asked for; the runtime grants one
  const int64_t n = 20011, inc = 1;
  const std::vector<double> x(n, 1);
  double result[3] = {};
#pragma omp parallel for num_threads(3)
  // Each of the three calls must return the sum over the whole vector, whatever team it gets
  // inside the region.
  for (int i = 0; i < 3; ++i) result[i] = orvo_blas_ddot(&n, x.data(), &inc, x.data(), &inc);
  for (const double r : result) EXPECT_EQ(r, n);
}
