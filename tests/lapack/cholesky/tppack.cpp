/*
 * Compares the copying of a rectangular block between a packed triangle and a full array with an
 * element by element loop. One `block` describes the place in the triangle and serves both
 * directions, and `copy` picks packing or unpacking. `check` works out what both arrays should
 * hold afterwards and compares them whole, so stray writes show up as well as wrong values. Bad
 * arguments are tested apart, as they come back in info without a report.
 */
#include "orvo/lapack.h"
#include "tests/support/lapack/symmetric.hpp"

using namespace orvo;
using namespace orvo::test;

// i and j count from 1 and give the block's first element in the triangle of order n. rows and
// cols are measured in the triangle; with a transpose the full array is cols x rows.
struct block {
  char uplo, trans;
  int64_t n, i, j, rows, cols;
};

// The block is passed by value, so the routines get pointers to the members of a local copy.
#define OVERLOAD(p, T)                                                                                      \
  static int64_t copy(bool packing, block b, T* ap, T* a, int64_t lda) {                                    \
    int64_t info = 99;                                                                                      \
    if (packing)                                                                                            \
      orvo_lapack_##p##tppack(&b.uplo, &b.trans, &b.n, ap, &b.i, &b.j, &b.rows, &b.cols, a, &lda, &info);   \
    else                                                                                                    \
      orvo_lapack_##p##tpunpack(&b.uplo, &b.trans, &b.n, ap, &b.i, &b.j, &b.rows, &b.cols, a, &lda, &info); \
    return info;                                                                                            \
  }
ORVO_FOR_EACH_PRECISION(OVERLOAD)

template <class T>
void check(bool packing, block b) {
  const bool transposed = upper(b.trans) != 'N';
  auto whole = matrix<T>::random(b.n, b.n, 0, 1);
  auto a = matrix<T>::random(transposed ? b.cols : b.rows, transposed ? b.rows : b.cols, 2, 2);
  // ap and a must be taken before the loop below, which turns `whole` and `expected` into the
  // results.
  std::vector<T> ap = packed(b.uplo, whole);
  matrix<T> expected = a;
  // Conjugation undoes itself, so the same function serves packing and unpacking.
  const auto op = [&](T x) { return upper(b.trans) == 'C' ? conjugate(x) : x; };
  for (int64_t q = 0; q < b.cols; ++q)
    for (int64_t p = 0; p < b.rows; ++p) {
      // Elements of the block outside the triangle aren't copied. Both indices are one too large
      // here, which doesn't change how row and column compare.
      if (!in_triangle(b.uplo, b.i + p, b.j + q)) continue;
      T& full = transposed ? expected(q, p) : expected(p, q);
      // The 1-based start becomes 0-based: a block at (40, 3) begins at whole(39, 2).
      T& stored = whole(b.i - 1 + p, b.j - 1 + q);
      if (packing)
        stored = op(full);
      else
        full = op(stored);
    }
  ASSERT_EQ(copy(packing, b, ap.data(), a.ptr(), a.ld), 0);
  // Equality is exact because values are moved, not computed. The side that was read is compared
  // too and must be unchanged.
  EXPECT_TRUE(ap == packed(b.uplo, whole) && a.data == expected.data)
      << packing << b.uplo << b.trans << " " << b.rows << " x " << b.cols;
}

template <class T>
struct Tppack : ::testing::Test {};
TYPED_TEST_SUITE(Tppack, precisions);

TYPED_TEST(Tppack, MatchesAPlainLoop) {
  const int64_t n = 90;
  // The whole triangle, a block that ends in the last row (40 + 51 - 1 = 90), one that crosses the
  // diagonal, the last element, and an empty block.
  const int64_t lower_blocks[][4] = {{1, 1, n, n}, {40, 3, 51, 25}, {9, 2, 30, 77}, {n, n, 1, 1}, {5, 5, 0, 30}};
  for (const int threads : {1, 3})
    for (const auto& [i, j, rows, cols] : lower_blocks)
      for (const char trans : {'N', 'T', 'c'})
        for (const bool packing : {true, false}) {
          with_threads team(threads);
          check<TypeParam>(packing, {'L', trans, n, i, j, rows, cols});
          // Swapping i with j and rows with cols mirrors each lower block into the upper triangle.
          check<TypeParam>(packing, {'u', trans, n, j, i, cols, rows});
        }
}

TEST(Tppack, RefusalsAreNotReported) {
  with_reports reports;
  const int64_t lda = 3;
  // With lda = 3, four rows are too many without a transpose and four columns with one. A start on
  // the wrong side of the diagonal counts against j, and a block that runs past row or column 9
  // against its own size.
  const std::pair<block, int64_t> cases[] = {{{'X', 'N', 9, 1, 1, 3, 3}, 1},  {{'U', 'X', 9, 1, 1, 3, 3}, 2},
                                             {{'U', 'N', -1, 1, 1, 3, 3}, 3}, {{'U', 'N', 0, 1, 1, 0, 0}, 5},
                                             {{'U', 'N', 9, 2, 1, 3, 3}, 6},  {{'L', 'N', 9, 1, 2, 3, 3}, 6},
                                             {{'L', 'N', 9, 8, 1, 3, 3}, 7},  {{'U', 'N', 9, 1, 8, 3, 3}, 8},
                                             {{'U', 'N', 9, 1, 1, 4, 3}, 10}, {{'U', 'T', 9, 1, 1, 3, 4}, 10}};
  // The pointers are null, so a refusal must come before any element is touched.
  double* const untouched = nullptr;
  for (const auto& [b, position] : cases)
    for (const bool packing : {true, false}) EXPECT_EQ(copy(packing, b, untouched, untouched, lda), -position);
  EXPECT_EQ(reports.take(), "");
}
