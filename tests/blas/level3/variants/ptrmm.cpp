/*
 * Compares the multiply by a triangle in packed storage with the multiply by the same triangle in
 * a full matrix. The shared check packs the triangle, runs both on equal right sides and compares
 * results and padding. The test drives it over thread counts, long sides and failing allocations.
 */
#include "core/blas/level3.hpp"
#include "orvo/blas.h"
#include "tests/support/long_sides.hpp"
#include "tests/support/matrix.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;

// The options hold side, triangle, transposition and diagonal in this order, passed as addresses
// of single letters.
static void ptrmm(const char* options, int64_t m, int64_t n, float alpha, const float* ap, float* b, int64_t ldb) {
  orvo_blas_sptrmm(options, options + 1, options + 2, options + 3, &m, &n, &alpha, ap, b, &ldb);
}
static void ptrmm(const char* options, int64_t m, int64_t n, double alpha, const double* ap, double* b, int64_t ldb) {
  orvo_blas_dptrmm(options, options + 1, options + 2, options + 3, &m, &n, &alpha, ap, b, &ldb);
}

template <class T>
class packed_trmm : public ::testing::Test {};
TYPED_TEST_SUITE(packed_trmm, real_precisions);

template <class T>
static void check(int64_t order, int64_t count) {
  const auto a = matrix<T>::random(order, order);
  for (const char* options : {"LUNN", "lltu", "LLNN", "RUCN", "RLNU", "runn"}) {
    const bool upper = orvo::upper(options[1]) == 'U', left = orvo::upper(options[0]) == 'L';
    std::vector<T> packed;
    // Columns of the triangle follow one another without gaps. For an upper one of order 3 the
    // order is a00, a01, a11, a02, a12, a22. A unit diagonal is stored as NaN, so a routine that
    // reads it spoils the result.
    for (int64_t j = 0; j < order; ++j)
      for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : order); ++i)
        packed.push_back(i == j && orvo::upper(options[3]) == 'U' ? nan_value<T>() : a(i, j));
    for (const T alpha : {T(2), T(0)}) {
      auto b = matrix<T>::random(left ? order : count, left ? count : order, 3, 2);
      auto expected = b;
      // The copy for the reference was taken before, so only the packed routine sees NaN in B.
      // With alpha 0 it has to write zeros without multiplying the old content.
      if (alpha == T(0)) b.fill(nan_value<T>());
      ptrmm(options, b.rows, b.cols, alpha, packed.data(), b.ptr(), b.ld);
      orvo_blas_xtrmm(options[0], options[1], options[2], options[3], b.rows, b.cols, alpha, a.ptr(), a.ld,
                      expected.ptr(), expected.ld);
      ASSERT_TRUE(near(b, expected, 2.0 * order)) << options << " " << order << ", " << count;
      ASSERT_TRUE(b.padding_intact());
    }
  }
}

TYPED_TEST(packed_trmm, gives_the_plain_multiply) {
  using T = TypeParam;
  for (const int threads : {1, 3, 8}) {
    with_threads budget(threads);
    for (const auto& [order, count] : {std::pair{1, 1}, {5, 0}, {0, 5}, {200, 5}, {130, 300}, {1500, 24}}) check<T>(order, count);
  }
  for_long_sides<T>([](int64_t length, int64_t x, int64_t) { check<T>(x, length); });
  with_threads budget(8);
  with_core core;
  // The same case passed above with 8 threads. Here it has to give the same result although
  // allocations fail.
  core->fail_count = 100;
  core->fail_allocation = 0;
  check<T>(130, 300);
}
