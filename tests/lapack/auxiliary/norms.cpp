// Norms against plain loops in long double
#include "orvo/lapack.h"
#include "tests/support/lapack/lapack.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

// Matrix norms are recomputed with simple sums in long double and compared with what the library
// returns. check_norms passes one matrix through the general, symmetric and, for complex types,
// Hermitian routines, building for the last two the full matrix that a triangle represents.
// plain_norm supplies the reference and expect_norm decides how closely the value must match. The
// tests vary shape, team size, scale, special values and failing allocations.
template <class T>
long double plain_norm(char norm, const matrix<T>& a) {
  std::vector<long double> rows(a.rows), columns(a.cols);
  long double largest = 0, squares = 0;
  for (int64_t j = 0; j < a.cols; ++j)
    for (int64_t i = 0; i < a.rows; ++i) {
      const long double square = std::norm(std::complex<long double>(a(i, j))), modulus = std::sqrt(square);
      // std::max(largest, NaN) would keep largest and lose the NaN, so the loop leaves at once.
      if (std::isnan(modulus)) return modulus;
      largest = std::max(largest, modulus);
      squares += square;
      rows[i] += modulus;
      columns[j] += modulus;
    }
  if (norm == 'm') return largest;
  if (norm == '1' || norm == 'O') return std::ranges::max(columns);
  return norm == 'I' ? std::ranges::max(rows) : std::sqrt(squares);
}

template <class T>
void expect_norm(real_of<T> value, long double expected) {
  // NaN equals nothing, and infinity or zero would spoil the quotient below, so these cases are
  // separated from the relative comparison.
  if (std::isnan(expected))
    EXPECT_TRUE(std::isnan(value));
  else if (std::isinf(expected) || expected == 0)
    EXPECT_EQ(value, expected);
  else
    EXPECT_NEAR(static_cast<double>(value / expected), 1, 40 * epsilon<T>);
}

/// Every norm of A, and of the symmetric and Hermitian matrices that its triangles stand for
template <class T>
void check_norms(const matrix<T>& a) {
  // The triangles are taken from the leading square: a 9 x 30 matrix supplies a 9 x 9 one.
  const int64_t n = std::min(a.rows, a.cols);
  std::vector<real_of<T>> work(a.rows);
  for (const char norm : {'m', '1', 'O', 'I', 'F', 'e'}) {
    SCOPED_TRACE(norm);
    expect_norm<T>(ORVO_LAPACK_OF(T, lange)(&norm, &a.rows, &a.cols, a.ptr(), &a.ld, work.data()), plain_norm(norm, a));
    for (const char uplo : {'u', 'L'}) {
      matrix<T> whole(n, n);
      // For 'u' the elements with i < j come from a directly and the others from their mirror
      // image, for 'L' the reverse. No conjugation is needed, because the norms depend on moduli
      // alone.
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = 0; i < n; ++i) whole(i, j) = (i < j) == (uplo == 'u') ? a(i, j) : a(j, i);
      expect_norm<T>(ORVO_LAPACK_OF(T, lansy)(&norm, &uplo, &n, a.ptr(), &a.ld, work.data()), plain_norm(norm, whole));
      if constexpr (is_complex<T>) {
        // The Hermitian routine still receives a with its diagonal unchanged, so it has to
        // disregard the imaginary parts there.
        for (int64_t i = 0; i < n; ++i) whole(i, i).imag(0);
        const auto lanhe = of_precision<T>(nullptr, nullptr, orvo_lapack_clanhe, orvo_lapack_zlanhe);
        expect_norm<T>(lanhe(&norm, &uplo, &n, a.ptr(), &a.ld, work.data()), plain_norm(norm, whole));
      }
    }
  }
}

}  // namespace

template <class T>
struct norms : ::testing::Test {};
TYPED_TEST_SUITE(norms, precisions);

TYPED_TEST(norms, on_every_team) {
  for (const int threads : {1, 3, 8}) {
    with_threads budget(threads);
    check_norms(matrix<TypeParam>::random(1, 1));
    check_norms(matrix<TypeParam>::random(9, 30, 1));
    check_norms(matrix<TypeParam>::random(300, 131, 2));
  }
}

TYPED_TEST(norms, keep_extreme_values) {
  using T = TypeParam;
  using limits = std::numeric_limits<real_of<T>>;
  const int64_t n = 130;
  // The squares leave the range of the type: for float, huge is about 3.4e34 and its square would
  // be near 1e69.
  const real_of<T> huge = limits::max() / 1e4f, tiny = limits::min() * 1e4f;
  with_threads budget(4);
  // the scales of the left and of the right half
  for (const auto& [left, right] : {std::pair{huge, tiny}, {tiny, huge}, {tiny, tiny}, {0, 0}}) {
    auto a = matrix<T>::random(n, n, 1);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i) a(i, j) *= j < n / 2 ? left : right;
    check_norms(a);
  }
  for (const real_of<T> special : {limits::infinity(), limits::quiet_NaN()}) {
    auto a = matrix<T>::random(n, n, 1);
    // Both special elements lie below the diagonal, so the general and 'L' norms must show them
    // while the 'u' norms stay finite.
    a(40, 3) = special;
    a(120, 100) = special;
    check_norms(a);
  }
}

TEST(norms, without_memory_and_in_a_smaller_team) {
  with_threads budget(8);
  const auto a = matrix<double>::random(130, 130);
  inside_a_region([&] { check_norms(a); });
  with_core core;
  core->allocations = 0;
  core->fail_allocation = 0;
  core->fail_count = 100;
  check_norms(a);
  // Without a counted allocation the failures set up above would have tested nothing.
  EXPECT_GT(core->allocations, 0);
}
