// The band LU: its factors, multiplied out, restore the matrix.
#include "orvo/lapack.h"
#include "tests/support/lapack/lapack.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

struct band {
  int64_t m, n, kl, ku;
};

// Zero_columns counts from 0 and expected_info from 1. With expected_info = 0, info may be
// negative, or else must name the first zero on the diagonal of U.
template <class T>
void check_gbtrf(const band& b, std::vector<int64_t> zero_columns = {}, int64_t expected_info = 0) {
  SCOPED_TRACE(::testing::Message() << b.m << " x " << b.n << ", " << b.kl << " + " << b.ku);
  // Row kv of ab holds the diagonal: entry (i, j) sits at ab(kv + i - j, j), so a band of 20 + 3
  // has its diagonal in row 23 of 44. The kl rows on top are room for the fill-in that row
  // interchanges bring to U.
  const int64_t kv = b.kl + b.ku, k = std::min(b.m, b.n);
  auto a = matrix<T>::random(b.m, b.n);
  matrix<T> ab(kv + b.kl + 1, b.n, b.ku % 2);
  // A fill-in entry that gbtrf read before setting it would carry this NaN into the residual.
  ab.fill(nan_value<T>());
  for (int64_t j = 0; j < b.n; ++j)
    for (int64_t i = 0; i < b.m; ++i) {
      const bool inside = i - j <= b.kl && j - i <= b.ku;
      if (!inside || std::ranges::count(zero_columns, j)) a(i, j) = T(0);
      if (inside) ab(kv + i - j, j) = a(i, j);
    }

  std::vector<int64_t> ipiv(k);
  int64_t info = 77;
  ORVO_LAPACK_OF(T, gbtrf)(&b.m, &b.n, &b.kl, &b.ku, ab.ptr(), &ab.ld, ipiv.data(), &info);
  if (info >= 0) {
    // A long triangle is so nearly singular that its last pivot is all rounding, and may come out as zero.
    int64_t first_zero = 0;
    // Counting down leaves the smallest p in first_zero, from 1 as in info.
    for (int64_t p = k; p > 0; --p)
      if (ab(kv, p - 1) == T(0)) first_zero = p;
    EXPECT_EQ(info, first_zero);
  }
  if (expected_info != 0) {
    ASSERT_EQ(info, expected_info);
  }
  EXPECT_TRUE(ab.padding_intact());
  if (info < 0) return;

  // A = P(0) L(0) P(1) L(1) ... U, column by column
  matrix<T> product(b.m, b.n);
  product.fill(T(0));
  for (int64_t j = 0; j < b.n; ++j)
    for (int64_t p = std::min(j, k - 1); p >= std::max<int64_t>(j - kv, 0); --p) {
      const T u = ab(kv + p - j, j);
      product(p, j) = u;
      for (int64_t i = p + 1; i < std::min(b.m, p + b.kl + 1); ++i) product(i, j) += ab(kv + i - p, p) * u;
      // P(p) stands left of L(p), so the swap follows the elimination. Later interchanges don't
      // move the stored multipliers, which is why A can't simply be permuted beforehand.
      std::swap(product(p, j), product(ipiv[p] - 1, j));
    }
  EXPECT_TRUE(small_residual(product, a));
}

}  // namespace

template <class T>
struct band_lu : ::testing::Test {};
TYPED_TEST_SUITE(band_lu, precisions);

TYPED_TEST(band_lu, every_road_and_shape) {
  for (const int threads : {1, 3, 8}) {
    with_threads budget(threads);
    with_tuning panels({{"GBTRF", ispec::block_size, threads == 3 ? 16 : 33}});
    for (const band b : {band{0, 5, 1, 1},
                         {50, 50, 20, 3},
                         {201, 201, 0, 2},
                         {210, 210, 16, 0},
                         {300, 230, 41, 7},
                         {150, 330, 33, 90},
                         {20, 201, 40, 5},
                         {420, 420, 170, 111}})
      check_gbtrf<TypeParam>(b);
    // A zero column stays zero under elimination, so column 36 gives 37 and column 100 must not
    // replace it.
    check_gbtrf<TypeParam>({230, 230, 40, 30}, {36, 100}, 37);
  }
  with_threads budget(8);
  check_gbtrf<TypeParam>({250, 250, 12, 30});
}

TEST(band_lu, endings) {
  with_threads budget(4);
  const band b = {300, 300, 120, 100};
  with_tuning widest({{"GBTRF", ispec::block_size, 100}});
  with_failing_allocations([&] { check_gbtrf<double>(b); }, [](int64_t) {});
  inside_a_region([&] { check_gbtrf<double>(b); });
  with_stop_at stop(100);
  check_gbtrf<double>(b, {}, ORVO_LAPACK_STOPPED);
}

TEST(band_lu, refuses_illegal_arguments) {
  with_reports reports;
  // The last band needs 2 * 4 + 2 + 1 = 11 rows, one more than this. The null arrays demand that
  // arguments are judged before data is touched.
  const int64_t ldab = 10;
  for (const auto& [b, position] : {std::pair{band{-1, -1, 0, 0}, 1},
                                    {{1, -1, 0, 0}, 2},
                                    {{1, 1, -1, 0}, 3},
                                    {{1, 1, 0, -1}, 4},
                                    {{500, 500, 4, 2}, 6}}) {
    int64_t info;
    orvo_lapack_zgbtrf(&b.m, &b.n, &b.kl, &b.ku, nullptr, &ldab, nullptr, &info);
    EXPECT_EQ(info, -position);
    EXPECT_EQ(reports.take(), report_of<orvo_complex16>("GBTRF", position));
  }
}
