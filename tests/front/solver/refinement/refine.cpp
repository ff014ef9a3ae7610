#include "front/solver/refinement/refine.hpp"

#include "tests/support/matrix.hpp"

using namespace orvo;
using namespace orvo::test;

template <class T>
class Refinement : public ::testing::Test {};
TYPED_TEST_SUITE(Refinement, precisions);

// Where |A| |x| overflows, or the modulus of a complex number, rows would be divided by infinity.
TYPED_TEST(Refinement, JudgesNumbersNearTheLargest) {
  using T = TypeParam;
  using R = real_of<T>;
  T large = R(0.9) * std::numeric_limits<R>::max();
  if constexpr (is_complex<T>) large = {large.real(), large.real()};
  const R huge = std::abs(large / R(2)), tiny = 16 * std::numeric_limits<R>::min();
  const struct {
    R a[3];  // [a0 a1; 0 a2]
    T x[2], b[2];
    double backward_error;
  } rows[] = {
      {{1, 0, 1}, {large, 0}, {large, large / R(300)}, 1},
      {{1, 1, 1}, {large, -large}, {large / R(300), -large}, 1 / 601.0},
      {{1, 1, 1}, {large / R(2), large / R(2)}, {large, large / R(2)}, 0},
      {{huge, 0, tiny}, {1, 0}, {huge, tiny}, 1},
  };
  for (const auto& row : rows) {
    const auto multiply = [&](int64_t, const auto* x, auto* y) {
      y[0] = row.a[0] * x[0] + row.a[1] * x[1];
      y[1] = row.a[2] * x[1];
    };
    solver::linear_system<T> system;
    system.n = 2;
    system.multiply = multiply;
    system.multiply_moduli = multiply;
    const T* const b = row.b;
    T r[2];
    solver::residual_size size;
    array<R> work;
    solver::measure_residuals(system, 1, &b, row.x, r, &size, work);
    EXPECT_NEAR(size.backward_error, row.backward_error, 0.01 * row.backward_error);
    EXPECT_TRUE(std::isfinite(solver::largest_modulus(2, row.x, 1)));
  }
}
