/*
 * Tests the routines that overwrite vectors: axpy, axpby, scal, copy, swap and the rotations.
 * check runs a routine over many sizes, increments and thread budgets and compares both vectors
 * with a formula applied to one pair after the other. Separate tests pin down what must not be
 * read when a factor is zero or the size isn't positive, what each flag of rotm means, and that an
 * element's result doesn't depend on its place in memory.
 */
#include "orvo/blas.h"
#include "tests/support/settings.hpp"
#include "tests/support/vector.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

/// The routines of one precision; `mixed` are its letters where factors are real.
template <class T>
struct routines;
// For complex types the mixed letters select the variants with a real factor or sine, such as
// csscal and csrot. For real types both letters are the same, so real_scal is scal and real_rot is
// rot.
#define ROUTINES(p, mixed, T)                                       \
  template <>                                                       \
  struct routines<T> {                                              \
    static constexpr auto axpy = orvo_blas_##p##axpy;               \
    static constexpr auto axpy_direct = orvo_blas_##p##axpy_direct; \
    static constexpr auto axpby = orvo_blas_##p##axpby;             \
    static constexpr auto scal = orvo_blas_##p##scal;               \
    static constexpr auto real_scal = orvo_blas_##mixed##scal;      \
    static constexpr auto copy = orvo_blas_##p##copy;               \
    static constexpr auto swap = orvo_blas_##p##swap;               \
    static constexpr auto rot = orvo_blas_##p##rot;                 \
    static constexpr auto real_rot = orvo_blas_##mixed##rot;        \
  };
ROUTINES(s, s, float)
ROUTINES(d, d, double)
ROUTINES(c, cs, std::complex<float>)
ROUTINES(z, zd, std::complex<double>)

/// call(n, x, incx, y, incy) must do to the vectors what formula(x_i, y_i) does to one pair after the other.
template <class T, class Call, class Formula>
void check(const char* name, Call call, Formula formula) {
  for (const int threads : {1, 3, 8})
    for (const int64_t n : {1, 45, 20011})
      for (const auto& [incx, incy] : {std::pair{1, 1}, {2, -3}, {-1, 1}, {-1, -2}, {1, 0}, {0, 1}}) {
        const with_threads team(threads);
        auto x = strided<T>::random(n, incx, 1), y = strided<T>::random(n, incy, 2);
        auto wanted_x = x, wanted_y = y;
        // The order matters when an increment is 0, because one element is then read and rewritten
        // n times. Swapping x = (a, b, c) with a single y = d gives x = (d, a, b) and y = c.
        for (int64_t i = 0; i < n; ++i) formula(wanted_x[i], wanted_y[i]);
        const int64_t ix = incx, iy = incy;
        call(&n, x.ptr(), &ix, y.ptr(), &iy);
        const double scale = incx && incy ? 1 : n;  // one element gathers the errors of all
        // Both vectors are compared, so a routine that spoils its input fails as well.
        EXPECT_TRUE(near(x, wanted_x, scale) && near(y, wanted_y, scale))
            << name << ", n " << n << ", increments " << incx << " " << incy << ", " << threads << " threads";
      }
}

template <class T>
T number(double re, double im) {
  // A real type drops the imaginary part, which lets one test body serve all precisions.
  if constexpr (is_complex<T>)
    return T(real_of<T>(re), real_of<T>(im));
  else
    return T(re);
}

}  // namespace

template <class T>
class updates : public ::testing::Test {};
TYPED_TEST_SUITE(updates, precisions);

TYPED_TEST(updates, follow_their_formula_for_any_size_and_increment) {
  using T = TypeParam;
  using R = real_of<T>;
  using call = routines<T>;
  const T a = number<T>(0.6, -0.7), b = number<T>(0.25, 0.5);
  const R c(0.6), s(0.8);

  const auto axpy = [=](T& x, T& y) { y += a * x; };
  check<T>(
      "axpy", [&](auto n, T* x, auto ix, T* y, auto iy) { call::axpy(n, &a, x, ix, y, iy); }, axpy);
  check<T>(
      "axpy_direct", [&](auto n, T* x, auto ix, T* y, auto iy) { call::axpy_direct(n, &a, x, ix, y, iy); }, axpy);
  check<T>(
      "axpby", [&](auto n, T* x, auto ix, T* y, auto iy) { call::axpby(n, &a, x, ix, &b, y, iy); },
      [=](T& x, T& y) { y = a * x + b * y; });
  check<T>(
      "copy", [](auto n, T* x, auto ix, T* y, auto iy) { call::copy(n, x, ix, y, iy); }, [](T& x, T& y) { y = x; });
  check<T>(
      "swap", [](auto n, T* x, auto ix, T* y, auto iy) { call::swap(n, x, ix, y, iy); },
      [](T& x, T& y) { std::swap(x, y); });

  // Builds the formula for a complex or a real sine. The inner lambda refers to the sine instead
  // of copying it, so the sine has to outlive the check, as a and s do.
  const auto rotation = [&c](const auto& sine) {
    return [&](T& x, T& y) {
      // The new y needs the x from before the rotation.
      const T former = x;
      x = c * former + sine * y;
      y = c * y - conjugate(sine) * former;
    };
  };
  check<T>(
      "rot", [&](auto n, T* x, auto ix, T* y, auto iy) { call::rot(n, x, ix, y, iy, &c, &a); }, rotation(a));
  check<T>(
      "rot, real s", [&](auto n, T* x, auto ix, T* y, auto iy) { call::real_rot(n, x, ix, y, iy, &c, &s); },
      rotation(s));

  for (const int threads : {1, 3, 8})
    for (const int64_t n : {1, 45, 20011})
      for (const int64_t inc : {1, 3, 0, -1}) {
        const with_threads team(threads);
        auto x = strided<T>::random(n, inc), y = x;
        auto wanted_x = x, wanted_y = x;
        // With an increment of zero or less scal must leave the vector alone, so the expected
        // values then stay as they were.
        for (int64_t i = 0; inc > 0 && i < n; ++i) {
          wanted_x[i] *= a;
          wanted_y[i] *= s;
        }
        call::scal(&n, &a, x.ptr(), &inc);
        call::real_scal(&n, &s, y.ptr(), &inc);
        EXPECT_TRUE(near(x, wanted_x, 1) && near(y, wanted_y, 1)) << "scal, n " << n << ", increment " << inc;
      }
}

TYPED_TEST(updates, factors_of_zero_and_missing_vectors) {
  using T = TypeParam;
  using call = routines<T>;
  const with_threads team(4);
  const T zero(0), one(1), half(0.5);
  const int64_t inc = 1;
  for (const int64_t n : {9, 20011}) {
    const auto y = strided<T>::random(n, 1);
    // A vector of NaNs works as a detector: if a routine multiplies it by zero instead of skipping
    // it, the NaNs reach the result.
    strided<T> nan(n, 1);
    nan.fill(nan_value<T>());

    auto result = y;  // x is not read
    call::axpy(&n, &zero, nan.ptr(), &inc, result.ptr(), &inc);
    call::axpby(&n, &zero, nan.ptr(), &inc, &one, result.ptr(), &inc);
    EXPECT_TRUE(near(result, y, 0));
    call::axpby(&n, &zero, nan.ptr(), &inc, &half, result.ptr(), &inc);
    // Halving and doubling are exact in binary arithmetic, so the tolerance can be zero.
    for (int64_t i = 0; i < n; ++i) result[i] *= real_of<T>(2);
    EXPECT_TRUE(near(result, y, 0));

    result = nan;  // y is not read
    call::axpby(&n, &half, y.ptr(), &inc, &zero, result.ptr(), &inc);
    for (int64_t i = 0; i < n; ++i) result[i] *= real_of<T>(2);
    EXPECT_TRUE(near(result, y, 0));
    result = nan;
    // With both factors zero neither vector may be read, and the result is plain zeros although
    // both hold NaNs.
    call::axpby(&n, &zero, nan.ptr(), &inc, &zero, result.ptr(), &inc);
    EXPECT_TRUE(near(result, strided<T>(n, 1), 0));

    // Unlike axpby with a zero beta, scal has to multiply by its zero, and NaN times zero is NaN.
    result = nan;  // scal keeps what is no number
    call::scal(&n, &zero, result.ptr(), &inc);
    EXPECT_TRUE(std::isnan(std::abs(result[0])) && std::isnan(std::abs(result[n - 1])));
    if constexpr (is_complex<T>) {  // neither is such a factor zero
      // The real part is 0 and the imaginary part NaN. A test for zero that looked at the real
      // part alone would skip the update and leave y finite.
      const T factor(0, std::numeric_limits<real_of<T>>::quiet_NaN());
      result = y;
      call::axpy(&n, &factor, y.ptr(), &inc, result.ptr(), &inc);
      EXPECT_TRUE(std::isnan(std::abs(result[n - 1])));
    }
  }
  for (const int64_t n : {0, -5}) {
    call::axpy(&n, nullptr, nullptr, nullptr, nullptr, nullptr);
    call::axpby(&n, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    call::scal(&n, nullptr, nullptr, nullptr);
    call::copy(&n, nullptr, nullptr, nullptr, nullptr);
    call::swap(&n, nullptr, nullptr, nullptr, nullptr);
    call::rot(&n, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    // Valid pointers this time, and a factor of one: had a single element been processed, the
    // value would be 1.5.
    T untouched = half;
    call::axpy_direct(&n, &one, &one, &inc, &untouched, &inc);
    EXPECT_EQ(untouched, half);
  }
}

TEST(rotm, takes_from_its_parameters_what_the_flag_says) {
  const double nan = nan_value<double>();
  struct rotation {
    // The five parameters as the routine gets them, the flag first and then h11, h21, h12, h22,
    // followed by the matrix they should amount to.
    double param[5], h11, h21, h12, h22;
  };
  // Flag -1 takes all four entries, 0 implies a diagonal of ones, 1 implies h21 = -1 and h12 = 1,
  // and -2 means the identity. Entries that the flag makes irrelevant are NaN, so using one would
  // spoil the result.
  for (const rotation& r :
       {rotation{{-1, .5, .25, -.75, .5}, .5, .25, -.75, .5}, rotation{{0, nan, .25, -.75, nan}, 1, .25, -.75, 1},
        rotation{{1, .5, nan, nan, .25}, .5, -1, 1, .25}, rotation{{-2, nan, nan, nan, nan}, 1, 0, 0, 1}})
    check<double>(
        "rotm", [&](auto n, double* x, auto ix, double* y, auto iy) { orvo_blas_drotm(n, x, ix, y, iy, r.param); },
        [&](double& x, double& y) {
          const double former = x;
          x = r.h11 * former + r.h12 * y;
          y = r.h21 * former + r.h22 * y;
        });
}

TYPED_TEST(updates, an_element_comes_out_the_same_wherever_it_stands) {
  using T = TypeParam;
  using f = routines<T>;
  const int64_t n = 37;  // whole registers and a rest
  const T alpha = number<T>(0.7, -0.3), beta = number<T>(1.1, 0.2), sine = number<T>(0.48, 0.64);
  const real_of<T> cosine = 0.6, real_sine = 0.8;
  // Runs the call once on contiguous vectors and once with increments 2 and 3, from the same
  // seeds. The elements must be equal to the last bit, so a vectorized loop and the loops for its
  // rest or for strided data have to round alike.
  const auto compare_places = [&](const char* name, auto call) {
    const auto run = [&](int64_t incx, int64_t incy) {
      auto x = strided<T>::random(n, incx, 1), y = strided<T>::random(n, incy, 2);
      call(&n, x.ptr(), &incx, y.ptr(), &incy);
      return std::pair{x, y};
    };
    const auto [x, y] = run(1, 1);
    const auto [far_x, far_y] = run(2, 3);
    for (int64_t i = 0; i < n; ++i) EXPECT_TRUE(x[i] == far_x[i] && y[i] == far_y[i]) << name << ", element " << i;
  };
  compare_places("axpy", [&](auto n, T* x, auto ix, T* y, auto iy) { f::axpy(n, &alpha, x, ix, y, iy); });
  compare_places("axpby", [&](auto n, T* x, auto ix, T* y, auto iy) { f::axpby(n, &alpha, x, ix, &beta, y, iy); });
  // scal has no second vector, so y merely passes through unchanged.
  compare_places("scal", [&](auto n, T* x, auto ix, T*, auto) { f::scal(n, &alpha, x, ix); });
  compare_places("rot", [&](auto n, T* x, auto ix, T* y, auto iy) { f::rot(n, x, ix, y, iy, &cosine, &sine); });
  compare_places("real rot",
                 [&](auto n, T* x, auto ix, T* y, auto iy) { f::real_rot(n, x, ix, y, iy, &cosine, &real_sine); });
  // The call below names the routine for double, so the other precisions leave it out.
  if constexpr (std::is_same_v<T, double>) {
    const T param[] = {-1, 0.7, 0.3, -0.9, 1.1};
    compare_places("rotm", [&](auto n, T* x, auto ix, T* y, auto iy) { orvo_blas_drotm(n, x, ix, y, iy, param); });
  }
}
