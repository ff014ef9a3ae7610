/*
 * Factors the first ncolm columns of packed symmetric matrices and checks the result by
 * multiplying it back together. The overloads pick one of two routines, which store the same
 * factors in different forms, and `check` turns either form into L and L D. It adds the part of
 * the matrix that is left over after those columns and compares the sum with the original. The
 * tests vary team size, shape, zero pivots, lack of memory and column counts out of range.
 */
#include "orvo/lapack.h"
#include "tests/support/lapack/symmetric.hpp"

using namespace orvo;
using namespace orvo::test;

// The last two arguments are passed as null, so the routines have to work without them. There is
// no info to return.
#define OVERLOAD(p, T)                                                                                     \
  static void spffrt(bool unit, std::vector<T>& ap, int64_t n, int64_t ncolm) {                            \
    (unit ? orvo_lapack_##p##spffrtx : orvo_lapack_##p##spffrt2)(ap.data(), &n, &ncolm, nullptr, nullptr); \
  }
ORVO_FOR_EACH_PRECISION(OVERLOAD)

/// L D L^T and the Schur complement add up to A.
template <class T>
void check(bool unit, const matrix<T>& a, int64_t ncolm) {
  const int64_t n = a.rows;
  std::vector<T> ap = packed('L', a);
  spffrt(unit, ap, n, ncolm);
  const matrix<T> f = unpacked('L', n, ap);
  matrix<T> l = identity<T>(n, ncolm);
  matrix<T> ld = l;
  for (int64_t j = 0; j < ncolm; ++j) {
    // The unit form stores D and L. The other form stores 1 / d on the diagonal and L D below it.
    // For d = 4 and l = 0.5 the unit form holds 4 and 0.5, the other 0.25 and 2; both give l = 0.5
    // and l d = 2 here. A zero pivot is stored as zero in either form and must not be inverted.
    const T d = unit || f(j, j) == T(0) ? f(j, j) : T(1) / f(j, j);
    ld(j, j) = d;
    for (int64_t i = j + 1; i < n; ++i) {
      l(i, j) = unit || d == T(0) ? f(i, j) : f(i, j) / d;
      ld(i, j) = l(i, j) * d;
    }
  }
  // A plain transpose for complex types too: the matrices are symmetric, not Hermitian, which is
  // why the typed test passes false to dominant.
  matrix<T> sum = times('N', ld, 'T', l);
  // The Schur complement is stored in the lower triangle, so max and min mirror it. With ncolm = n
  // nothing is left to add.
  for (int64_t j = ncolm; j < n; ++j)
    for (int64_t i = ncolm; i < n; ++i) sum(i, j) += f(std::max(i, j), std::min(i, j));
  // Against the dominant diagonal and n rows, a lost update of one panel would pass for rounding in single precision.
  EXPECT_TRUE(small_residual(sum, a, 10.0)) << "unit " << unit << ", " << ncolm << " columns";
}

template <class T>
struct Spffrt : ::testing::Test {};
TYPED_TEST_SUITE(Spffrt, precisions);

TYPED_TEST(Spffrt, BothFormsOnEveryRoad) {
  // The shapes include complete factorizations, a single column, and 129 of 130 columns, which
  // leaves a 1 x 1 remainder.
  const std::pair<int64_t, int64_t> shapes[] = {{1, 1},   {19, 7},    {100, 100}, {101, 50},
                                                {130, 1}, {130, 129}, {230, 230}, {230, 101}};
  for (const int threads : {1, 3, 8})
    for (const auto& [n, ncolm] : shapes)
      for (const bool unit : {false, true}) {
        with_threads team(threads);
        check(unit, dominant<TypeParam>(n, false), ncolm);
      }
}

TEST(Spffrt, AZeroPivotEliminatesNothing) {
  with_threads team(3);
  matrix<double> a = dominant<double>(120);
  // A zero row and column stay exactly zero under the updates from other columns, so pivots 0 and
  // 45 are still zero when their turn comes.
  for (const int64_t j : {0, 45})
    for (int64_t i = 0; i < a.rows; ++i) a(i, j) = a(j, i) = 0;
  for (const bool unit : {false, true}) check(unit, a, 70);
}

/// The first diagonal block is itself factored by a team, and spans several tiles of the update kernel.
TEST(Spffrt, WidePanels) {
  with_threads team(4);
  const int64_t n = 2500;
  const int64_t ncolm = 140;
  check(true, dominant<double>(n), ncolm);
}

TEST(Spffrt, WithoutMemoryOrWithASmallerTeam) {
  with_threads team(4);
  const matrix<double> a = dominant<double>(120);
  with_failing_allocations([&] { check(false, a, 70); }, [](int64_t) {});
  inside_a_region([&] { check(true, a, 70); });
}

TEST(Spffrt, ColumnsOutsideTheMatrix) {
  const std::vector<float> before = packed('L', dominant<float>(120));
  // Counts below 1 or above n = 120 must leave the array as it was.
  for (const int64_t ncolm : {-1, 0, 121}) {
    std::vector<float> ap = before;
    spffrt(false, ap, 120, ncolm);
    EXPECT_EQ(ap, before);
  }
}
