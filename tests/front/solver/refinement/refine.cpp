#include "front/solver/refinement/refine.hpp"

#include <immintrin.h>

#include "tests/support/matrix.hpp"

using namespace orvo;
using namespace orvo::test;

template <class T>
class Refinement : public ::testing::Test {};
TYPED_TEST_SUITE(Refinement, precisions);

/// As in a program built with -ffast-math
class flushed_denormals {
 public:
  flushed_denormals() { _mm_setcsr(before_ | _MM_FLUSH_ZERO_ON | _MM_DENORMALS_ZERO_ON); }
  ~flushed_denormals() { _mm_setcsr(before_); }

 private:
  const unsigned int before_ = _mm_getcsr();
};

// Where |A| |x| overflows, or the modulus of a complex number, rows would be divided by infinity. Where the products
// vanish, so would the residual.
TYPED_TEST(Refinement, JudgesNumbersNearTheEndsOfTheRange) {
  using T = TypeParam;
  using R = real_of<T>;
  using limits = std::numeric_limits<R>;
  T large = R(0.9) * limits::max();
  if constexpr (is_complex<T>) large = {large.real(), large.real()};
  const R huge = std::abs(large / R(2)), least = 16 * limits::min();
  const R tiny = std::ldexp(R(1), limits::min_exponent * 2 / 3), most = std::ldexp(R(1.75), limits::max_exponent - 1);
  const struct {
    R a[3];  // [a0 a1; 0 a2]
    T x[2], b[2];
    double backward_error;
  } rows[] = {
      {{1, 0, 1}, {large, 0}, {large, large / R(300)}, 1},
      {{1, 1, 1}, {large, -large}, {large / R(300), -large}, 1 / 601.0},
      {{1, 1, 1}, {large / R(2), large / R(2)}, {large, large / R(2)}, 0},
      {{huge, 0, least}, {1, 0}, {huge, least}, 1},
      {{huge, huge, 1}, {-1000, 1000}, {huge, 1000}, 1 / 2001.0},
      {{huge, huge, 1}, {-1.5, 1.5}, {huge / R(300), 1.5}, 1 / 901.0},
      {{most, most, 1}, {-0.625, 0.625}, {0, 0.625}, 0},
      {{1, 0, 1}, {large, least / 3}, {large, least / 3}, 0},
      {{1, 0, limits::min()}, {4 / limits::epsilon(), 0}, {4 / limits::epsilon(), limits::min()}, 1 / 401.0},
      {{tiny, tiny, 1}, {0, tiny}, {0, tiny}, 1},
      {{tiny, tiny, 1}, {-tiny, tiny}, {0, tiny}, 0},
  };
  for (const auto& row : rows) {
    const auto multiply = [&](int64_t, const auto* x, auto* y) {
      y[0] = row.a[0] * x[0] + row.a[1] * x[1];
      y[1] = row.a[2] * x[1];
    };
    solver::linear_system<T> system;
    system.n = 2;
    system.least_entry = *std::ranges::min_element(row.a, {}, [](R a) { return a == 0 ? limits::infinity() : a; });
    system.multiply = multiply;
    system.multiply_moduli = multiply;
    system.solve = [](int64_t, const T*, T* x) { x[0] = x[1] = 0; };  // which corrects nothing
    std::vector<T> x(row.x, row.x + 2);
    const solver::verdict verdict = solver::refine(system, 1, row.b, x.data(), {.acceptable = 1e-4});
    EXPECT_NEAR(verdict.backward_error, row.backward_error, 0.01 * row.backward_error);
    EXPECT_EQ(verdict.accurate, row.backward_error == 0);
    EXPECT_EQ(x, std::vector<T>(row.x, row.x + 2));
  }
}

// Its row and column are zeros, which says nothing about how exact the others are.
TYPED_TEST(Refinement, PassesOverAnUnknownThatNoEquationHas) {
  using T = TypeParam;
  using limits = std::numeric_limits<real_of<T>>;
  int products = 0;
  const auto multiply_moduli = [](int64_t, const auto* x, auto* y) {
    y[0] = x[0];
    y[1] = 0;
  };
  solver::linear_system<T> system;
  system.n = 2;
  system.multiply = [&](int64_t, const T* x, T* y) {
    ++products;
    multiply_moduli(1, x, y);
  };
  system.multiply_moduli = multiply_moduli;
  system.solve = [](int64_t, const T* b, T* x) { std::copy_n(b, 2, x); };
  const solver::refinement_rules rules = {.acceptable = 1e-4};

  for (const int exponent : {0, limits::min_exponent / 2, limits::min_exponent + 10, limits::min_exponent - 10}) {
    const std::vector<T> b = {std::ldexp(real_of<T>(3), exponent), 0};
    std::vector<T> x = {b[0] + b[0], 0};
    products = 0;
    EXPECT_TRUE(solver::refine(system, 1, b.data(), x.data(), rules).accurate) << exponent;
    EXPECT_EQ(x, b);
    EXPECT_EQ(products, 2) << "before and after the correction";
  }
  const std::vector<T> b = {1, 0};
  std::vector<T> x = b;
  {
    const flushed_denormals flushed;
    EXPECT_TRUE(solver::refine(system, 1, b.data(), x.data(), rules).accurate);
  }

  x[1] = limits::infinity();
  EXPECT_FALSE(solver::refine(system, 1, b.data(), x.data(), rules).accurate);
}

// [1 0; tiny tiny] x = [tiny 0]: the correction makes only the first entry right, after which the second row's products
// vanish.
TYPED_TEST(Refinement, JudgesAnXThatHasBecomeTiny) {
  using T = TypeParam;
  using R = real_of<T>;
  const R tiny = std::ldexp(R(1), std::numeric_limits<R>::min_exponent * 2 / 3);
  const auto multiply = [=](int64_t, const auto* x, auto* y) {
    y[0] = x[0];
    y[1] = tiny * x[0] + tiny * x[1];
  };
  solver::linear_system<T> system;
  system.n = 2;
  system.least_entry = tiny;
  system.multiply = multiply;
  system.multiply_moduli = multiply;
  system.solve = [](int64_t, const T* b, T* x) {
    x[0] = b[0];
    x[1] = 0;
  };
  const std::vector<T> b = {tiny, 0};
  std::vector<T> x = {1, 0};
  EXPECT_FALSE(solver::refine(system, 1, b.data(), x.data(), {.acceptable = 1e-4}).accurate);
}

// [1 0; 0 last] x = b: the last row is so small beside the first that its residual is flushed, or the sum of its
// moduli.
TYPED_TEST(Refinement, SeesAWrongXThoughDenormalNumbersAreFlushed) {
  using T = TypeParam;
  using limits = std::numeric_limits<real_of<T>>;
  constexpr real_of<T> tiny = 16 * limits::min();
  const flushed_denormals flushed;
  const struct {
    real_of<T> last, first_b, last_x;
    bool regular;
  } systems[] = {{1, 2 * limits::min() / limits::epsilon(), real_of<T>(0.97) * tiny, true}, {0, 1, 0, false}};
  for (const auto& [last, first_b, last_x, regular] : systems) {
    const real_of<T> diagonal[] = {1, last};
    const auto multiply = [&](int64_t, const auto* x, auto* y) {
      for (int i = 0; i < 2; ++i) y[i] = diagonal[i] * x[i];
    };
    solver::linear_system<T> system;
    system.n = 2;
    system.multiply = multiply;
    system.multiply_moduli = multiply;
    system.solve = [](int64_t, const T* b, T* x) { std::copy_n(b, 2, x); };
    const std::vector<T> b = {first_b, tiny};
    std::vector<T> x = {first_b, last_x};
    EXPECT_EQ(solver::refine(system, 1, b.data(), x.data(), {.acceptable = 1e-4}).accurate, regular);
    EXPECT_EQ(x == b, regular);
  }
}

// The small pivot of [stiff -stiff; 0 1] was raised, so the first x is far too small. It must have room to grow, though
// a stored entry that means nothing asks for large numbers.
TEST(RefinementInSinglePrecision, LeavesRoomForTheRightX) {
  constexpr float stiff = 0x1p45, raised = 0x1p33;
  const auto multiply = [](float sign) {
    return [sign](int64_t, const float* x, float* y) {
      y[0] = stiff * x[0] + sign * stiff * x[1];
      y[1] = x[1];
    };
  };
  solver::linear_system<float> system;
  system.n = 2;
  system.least_entry = 1e-26F;
  system.multiply = multiply(-1);
  system.multiply_moduli = multiply(1);
  system.solve = [](int64_t, const float* b, float* x) {
    x[1] = b[1] / raised;
    x[0] = b[0] / stiff + x[1];
  };
  const std::vector<float> b = {0, 1};
  std::vector<float> x = {1 / raised, 1 / raised};
  EXPECT_TRUE(solver::refine(system, 1, b.data(), x.data(), {.acceptable = 1e-4}).accurate);
  EXPECT_EQ(x, std::vector<float>(2, 1));
}

// Corrections with the factor of the unit matrix diverge for diag(1, 4), but the iteration gets there.
TYPED_TEST(Refinement, GoesOnAfterAColumnWithANaN) {
  using T = TypeParam;
  const auto multiply = [](int64_t nrhs, const auto* x, auto* y) {
    for (int64_t i = 0; i < 2 * nrhs; ++i) y[i] = real_of<T>(i % 2 == 0 ? 1 : 4) * x[i];
  };
  solver::linear_system<T> system;
  system.n = 2;
  system.multiply = multiply;
  system.multiply_moduli = multiply;
  system.solve = [](int64_t nrhs, const T* b, T* x) { std::copy_n(b, 2 * nrhs, x); };
  const std::vector<T> b = {1, nan_value<T>(), 1, 1};
  std::vector<T> x = b;
  EXPECT_FALSE(solver::refine(system, 2, b.data(), x.data(), {.acceptable = 1e-4}).accurate);
  EXPECT_LE(std::abs(x[3] - T(0.25)), 1e-4);
}
