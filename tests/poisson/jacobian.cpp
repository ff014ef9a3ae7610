// Central differences are exact for a quadratic function.
#include "orvo/jacobian.h"

#include <gtest/gtest.h>

#include "core/fft/records.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;
using orvo::fft::field_of;

namespace {

/// f(i) = (i + 1) x(0) x(n - 1) + the sum of (i - j) x(j)^2, times *factor
template <class R>
void scaled_quadratic(int64_t* m, int64_t* n, R* x, R* f, void* factor) {
  for (int64_t i = 0; i < *m; ++i) {
    // Summed in double and rounded once at the end, so for float the callback adds no error of its
    // own beyond that.
    double sum = (i + 1.0) * x[0] * x[*n - 1];
    for (int64_t j = 0; j < *n; ++j) sum += static_cast<double>(i - j) * x[j] * x[j];
    f[i] = static_cast<R>(sum * *static_cast<double*>(factor));
  }
}

template <class R>
void quadratic(int64_t* m, int64_t* n, R* x, R* f) {
  // The plain interface has no user pointer, so the factor is fixed here.
  double one = 1;
  scaled_quadratic(m, n, x, f, &one);
}

template <class R>
struct Jacobian : testing::Test {
  static constexpr auto plain = field_of<R>(orvo_trs_sjacobi, orvo_trs_djacobi);
  static constexpr auto with_data = field_of<R>(orvo_trs_sjacobix, orvo_trs_djacobix);
  const int64_t n = 5, m = 3;
  // A central difference of a square has no error term: for x = 2 and a step of 0.125, (2.125^2 -
  // 1.875^2) / 0.25 = 4 = 2x.
  const R x[5] = {2, 0, -3, 0.0625, -1}, eps = 0.125;  // all arithmetic is exact but for the last division
  // 99 marks entries not yet written. FailuresWriteNothing relies on it.
  std::vector<R> fjac = std::vector<R>(15, 99);

  void expect_derivatives(double factor) const {
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < m; ++i) {
        // The product x(0) x(n - 1) contributes to the first and last columns only. For i = 1, j =
        // 0 the entry is 2 * -1 + 2 * 1 * 2 = 2, stored by columns at fjac[1].
        const double mixed = j == 0 ? x[n - 1] : j == n - 1 ? x[0] : 0;
        EXPECT_NEAR(fjac[i + m * j], factor * ((i + 1.0) * mixed + 2.0 * static_cast<double>(i - j) * x[j]),
                    50 * std::numeric_limits<R>::epsilon());
      }
    }
  }
};
using reals = testing::Types<float, double>;
TYPED_TEST_SUITE(Jacobian, reals);

TYPED_TEST(Jacobian, OfAQuadraticFunction) {
  auto& t = *this;
  // Eight threads are more than the five columns.
  for (const int team : {1, 3, 8}) {
    const with_threads threads(team);
    ASSERT_EQ(t.plain(quadratic, &t.n, &t.m, t.fjac.data(), t.x, &t.eps), ORVO_TRS_SUCCESS);
    t.expect_derivatives(1);
    // A factor other than 1 fails if the user pointer is dropped or if the results of the plain
    // call are left standing.
    double factor = -2;
    ASSERT_EQ(t.with_data(scaled_quadratic, &t.n, &t.m, t.fjac.data(), t.x, &t.eps, &factor), ORVO_TRS_SUCCESS);
    t.expect_derivatives(factor);
  }
}

TYPED_TEST(Jacobian, FailuresWriteNothing) {
  auto& t = *this;
  const int64_t none = 0;
  const TypeParam no_step = 0;
  // Each call spoils one argument; the fjac of 99 must survive them for the check below.
  EXPECT_EQ(t.plain(nullptr, &t.n, &t.m, t.fjac.data(), t.x, &t.eps), ORVO_TRS_BAD_ARGUMENT);
  EXPECT_EQ(t.plain(quadratic, &none, &t.m, t.fjac.data(), t.x, &t.eps), ORVO_TRS_BAD_ARGUMENT);
  EXPECT_EQ(t.plain(quadratic, &t.n, &t.m, t.fjac.data(), t.x, &no_step), ORVO_TRS_BAD_ARGUMENT);
  EXPECT_EQ(t.with_data(scaled_quadratic, &t.n, &t.m, t.fjac.data(), t.x, &t.eps, nullptr), ORVO_TRS_BAD_ARGUMENT);
  int32_t status;
  // A successful run sets the first entry to 1 * x(4) + 0 = -1, so 99 still standing means that
  // nothing was written there, and then the status must say so.
  with_failing_allocations(
      [&] { status = t.plain(quadratic, &t.n, &t.m, t.fjac.data(), t.x, &t.eps); },
      [&](int64_t) { EXPECT_EQ(status, t.fjac[0] == 99 ? ORVO_TRS_NO_MEMORY : ORVO_TRS_SUCCESS); });
}

}  // namespace
