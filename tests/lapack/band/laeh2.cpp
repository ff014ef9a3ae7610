// The product with a staircase of reflectors against a plain loop
#include "orvo/lapack.h"
#include "tests/support/lapack/lapack.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

// A random staircase of reflectors is applied to a matrix by a plain loop, and laeh2 must give the
// same product within rounding. The vectors and factors are generated while the reference is
// computed, and everything the loop does not set stays NaN, so reading it would spoil the result.
// The comparison is repeated while allocations fail.
template <class T>
void check(int64_t m, int64_t n, int64_t nb) {
  SCOPED_TRACE(testing::Message() << m << " x " << n << ", nb = " << nb);
  matrix<T> v(n, nb, 1), c = matrix<T>::random(m, n, 2), expected = c, work(std::max(m, n), 1);
  v.fill(nan_value<T>());
  std::vector<T> tau(n, nan_value<T>());
  random_numbers<T> random(5);
  // Groups go from last to first, but reflectors inside a group go forwards: n = 9 and nb = 3 give
  // 6, 7, 8, 3, 4, 5, 0, 1, 2.
  for (int64_t group = (n - 1) / nb; group >= 0; --group)
    for (int64_t j = group * nb; j < std::min((group + 1) * nb, n); ++j) {
      const int64_t end = std::min(j + nb, n);
      // In real precisions a reflector of length one is skipped, and its vector and tau remain
      // NaN.
      if (!is_complex<T> && end - j < 2) continue;
      real_of<T> square = 0;
      for (int64_t l = j; l < end; ++l) square += std::norm(v(l, j % nb) = random());
      tau[j] = (T(1) + random() / T(2)) / square;
      for (int64_t i = 0; i < m; ++i) {
        T sum = 0;
        for (int64_t l = j; l < end; ++l) sum += expected(i, l) * v(l, j % nb);
        for (int64_t l = j; l < end; ++l) expected(i, l) -= tau[j] * sum * conjugate(v(l, j % nb));
      }
    }

  matrix<T> result = c;
  with_failing_allocations(
      [&] {
        // Each attempt needs a fresh copy, since the call overwrites its matrix. No attempt may
        // fail: the product must be right without memory too.
        result = c;
        ORVO_LAPACK_OF(T, laeh2)(&m, &n, &nb, tau.data(), v.ptr(), &v.ld, result.ptr(), &result.ld, work.ptr());
      },
      [&](int64_t) {
        EXPECT_TRUE(near(result, expected, n));
        EXPECT_TRUE(result.padding_intact() && work.padding_intact());
      });
}

template <class T>
class Laeh2 : public ::testing::Test {};
TYPED_TEST_SUITE(Laeh2, precisions);

TYPED_TEST(Laeh2, BothRoadsWithAndWithoutMemory) {
  for (const auto& [threads, rows_for_blocks] : {std::pair{1, 0}, {3, 0}, {8, 1000}}) {
    const with_threads team(threads);
    const with_tuning road({{"LAEH2", ispec::crossover, rows_for_blocks}});
    const int64_t shapes[][3] = {{4, 1, 3}, {4, 2, 2}, {5, 6, 1}, {7, 5, 9}, {3, 61, 4}, {0, 9, 3}, {401, 33, 8}};
    for (const auto& [m, n, nb] : shapes) check<TypeParam>(m, n, nb);
  }
}

}  // namespace
