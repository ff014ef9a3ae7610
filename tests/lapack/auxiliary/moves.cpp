// Interchanges, copies and fills against plain loops
#include "orvo/lapack.h"
#include "tests/support/lapack/lapack.hpp"

using namespace orvo;
using namespace orvo::test;

// Row interchanges, copies and fills are replayed element by element on a second matrix, and the
// two are then compared exactly, since moving values involves no rounding. The comparisons cover
// the whole storage, so a write outside the addressed elements shows as well. Each typed test runs
// in all of the listed precisions, and the thread budget is set by a guard object before the
// routine is called.
template <class T>
struct moves : ::testing::Test {};
TYPED_TEST_SUITE(moves, precisions);

TYPED_TEST(moves, laswp) {
  using T = TypeParam;
  const int64_t m = 23, k1 = 3, k2 = 17;
  std::vector<int64_t> ipiv(3 * m);
  // Pivots are 1-based and lie between 1 and m, with repeats allowed: i = 1 gives 1 + 10 % 23 =
  // 11.
  for (size_t i = 0; i < ipiv.size(); ++i) ipiv[i] = 1 + (7 * i * i + 3 * i) % m;
  for (const int threads : {1, 3})
    for (const int64_t n : {7, 131})
      for (const int64_t incx : {1, 3, -1, -2, 0}) {
        with_threads budget(threads);
        auto a = matrix<T>::random(m, n, 2), expected = a;
        for (int64_t step = 0; incx != 0 && step <= k2 - k1; ++step) {
          const int64_t i = incx > 0 ? k1 + step : k2 - step;
          // A positive incx reads pivots upwards from k1 - 1, a negative one goes from row k2 down
          // to k1. With incx = 3 the last index is 2 + 14 * 3 = 44, with incx = -2 the first is 16
          // * 2 = 32, both inside the 69 entries.
          const int64_t partner = ipiv[incx > 0 ? k1 - 1 + step * incx : (i - 1) * -incx];
          for (int64_t j = 0; j < n; ++j) std::swap(expected(i - 1, j), expected(partner - 1, j));
        }
        ORVO_LAPACK_OF(T, laswp)(&n, a.ptr(), &a.ld, &k1, &k2, ipiv.data(), &incx);
        EXPECT_TRUE(a.data == expected.data) << threads << " " << n << " " << incx;
      }
}

TYPED_TEST(moves, laswp_reports_a_pivot_outside_the_array) {
  using T = TypeParam;
  with_threads budget(3);
  with_reports reports;
  const int64_t n = 129, one = 1, two = 2;
  auto a = matrix<T>::random(5, n);
  for (const int64_t last : {0, 5, 6}) {
    // The matrix has 5 rows, so 5 is the last valid pivot, while 0 and 6 fall just outside.
    const int64_t ipiv[] = {2, last};
    ORVO_LAPACK_OF(T, laswp)(&n, a.ptr(), &a.ld, &one, &two, ipiv, &one);
    EXPECT_EQ(reports.take(), last == 5 ? "" : report_of<T>("LASWP", 6));
    EXPECT_TRUE(a.padding_intact());
  }
}

TYPED_TEST(moves, lacpy_and_laset) {
  using T = TypeParam;
  with_tuning tuning({{"LASET", ispec::crossover, 0}});
  const T alpha = 2, beta = 3;
  for (const int threads : {1, 3, 8})
    for (const auto& [m, n] : {std::pair<int64_t, int64_t>{5, 0}, {9, 7}, {151, 70}, {70, 151}, {10001, 1}})
      for (const char uplo : {'u', 'L', 'A'}) {
        with_threads budget(threads);
        const auto a = matrix<T>::random(m, n, 1);
        auto copy = matrix<T>::random(m, n, 3, 2), filled = copy, expected_copy = copy, expected_fill = copy;
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < m; ++i) {
            if ((uplo == 'u' && i > j) || (uplo == 'L' && i < j)) continue;
            expected_copy(i, j) = a(i, j);
            expected_fill(i, j) = i == j ? beta : alpha;
          }
        ORVO_LAPACK_OF(T, lacpy)(&uplo, &m, &n, a.ptr(), &a.ld, copy.ptr(), &copy.ld);
        ORVO_LAPACK_OF(T, laset)(&uplo, &m, &n, &alpha, &beta, filled.ptr(), &filled.ld);
        EXPECT_TRUE(copy.data == expected_copy.data) << threads << uplo << m;
        EXPECT_TRUE(filled.data == expected_fill.data) << threads << uplo << m;
      }
}

TEST(lacpy, overlapping_arrays_are_copied_in_order) {
  with_threads budget(8);
  const int64_t m = 100, n = 200;
  const auto before = matrix<double>::random(m, n + 1);
  auto a = before;
  // The source starts one column to the right of the destination. Writing column j destroys source
  // column j - 1, so the columns must be finished from left to right, even with 8 threads.
  orvo_lapack_dlacpy("A", &m, &n, &a(0, 1), &m, a.ptr(), &m);
  EXPECT_TRUE(std::equal(a.ptr(), a.ptr() + m * n, &before(0, 1)));
}
