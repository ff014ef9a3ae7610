/*
 * Tests the out-of-place copy that scales, transposes or conjugates a matrix with a stride between
 * elements as well as between lines. The shared check builds the expected memory of B with a plain
 * loop and compares it whole, including gaps and a margin behind the end. The typed tests call it
 * over layouts, teams, processors and sizes; the plan tests cover the division into pieces and the
 * refusal of unknown letters.
 */
#include <gtest/gtest.h>

#include "blas/transpose/plan.hpp"
#include "orvo/trans.h"
#include "tests/support/matrix.hpp"
#include "tests/support/settings.hpp"

using namespace orvo;
using namespace orvo::test;

template <class T>
using omatcopy2_type = void(char, char, uint64_t, uint64_t, T, const T*, uint64_t, uint64_t, T*, uint64_t, uint64_t);
// The general template is null, and each precision specialises it with its own entry point.
template <class T>
static omatcopy2_type<T>* const omatcopy2 = nullptr;
#define NAME(p, T) \
  template <>      \
  omatcopy2_type<T>* const omatcopy2<T> = orvo_trans_orvo_##p##omatcopy2_par;
ORVO_FOR_EACH_PRECISION(NAME)

/// Copies a random matrix and looks at every element of the memory of B, `offset` elements behind a cache line.
template <class T>
static void check(char ordering, char trans, int64_t rows, int64_t cols, T alpha, int64_t stridea, int64_t strideb,
                  int64_t padding = 3, int64_t offset = 1) {
  // 'T' and 'C' transpose, 'R' and 'C' conjugate; so 'R' as a transposition letter is a conjugated
  // copy in place, unrelated to the 'R' of the ordering.
  const bool by_rows = upper(ordering) == 'R', transposed = upper(trans) == 'T' || upper(trans) == 'C';
  // Sizes are turned into lines and elements per line, so both orderings share the loops below.
  // For 'R', 'T', 64 x 128 with unit strides and padding 3, A has 64 lines at distance 131 and B
  // has 128 lines at distance 67.
  const int64_t outer = by_rows ? rows : cols, inner = by_rows ? cols : rows;
  const int64_t outer_b = transposed ? inner : outer, inner_b = transposed ? outer : inner;
  const int64_t lda = inner * stridea + padding, ldb = inner_b * strideb + padding;
  const int64_t size = offset + outer_b * ldb + 8;

  // Gaps in A hold NaN, which shows up in B if read. Gaps in B hold -77, and so do the 8 elements
  // behind its end, so stray writes are found. The 64 spare elements leave room to move b up to a
  // 64-byte boundary.
  std::vector<T> a(outer * lda + 1, nan_value<T>()), expected(size, T(-77)), memory(size + 64, T(-77));
  T* b = memory.data();
  while (reinterpret_cast<uintptr_t>(b) % 64 != 0) ++b;
  random_numbers<T> next;
  for (int64_t o = 0; o < outer; ++o)
    for (int64_t i = 0; i < inner; ++i) {
      const T x = a[o * lda + i * stridea] = next();
      expected[offset + (transposed ? i * ldb + o * strideb : o * ldb + i * strideb)] =
          alpha * (upper(trans) == 'R' || upper(trans) == 'C' ? conjugate(x) : x);
    }
  // The expected values are already computed. With alpha 0 the source turns to NaN throughout, and
  // B must still become 0.
  if (alpha == T(0)) std::fill(a.begin(), a.end(), nan_value<T>());
  omatcopy2<T>(ordering, trans, rows, cols, alpha, a.data(), lda, stridea, b + offset, ldb, strideb);
  int64_t wrong = 0;
  // A comparison with NaN is false, so the second condition is needed to count NaN as wrong.
  for (int64_t k = 0; k < size; ++k) wrong += std::abs(b[k] - expected[k]) > 4 * epsilon<T> || b[k] != b[k];
  EXPECT_EQ(wrong, 0) << ordering << trans << " " << rows << " x " << cols << ", alpha " << alpha << ", strides "
                      << stridea << " " << strideb;
}

template <class T>
class omatcopy2_par : public ::testing::Test {};
TYPED_TEST_SUITE(omatcopy2_par, precisions);

TYPED_TEST(omatcopy2_par, any_layout_letter_and_team) {
  using T = TypeParam;
  with_core core;
  for (const auto& [threads, processor] : {std::pair{1, cpu_avx512}, {3, cpu_avx512}, {8, cpu_avx512}, {8, cpu_avx2}}) {
    core->cpu_code = processor;
    const with_threads team(threads);
    for (const char ordering : {'R', 'c'})
      for (const char trans : {'N', 't', 'r', 'C'})
        for (const auto& [rows, cols] : {std::pair{1, 1}, {2, 2}, {64, 128}, {45, 150}, {0, 5}, {5, 0}}) {
          check(ordering, trans, rows, cols, T(1), 1, 1);
          check(ordering, trans, rows, cols, T(-2), 1, 1);
          check(ordering, trans, rows, cols, T(0), 1, 1);
          // Strides of 2 in A and 3 in B leave gaps between elements that the copy must skip.
          check(ordering, trans, rows, cols, T(1), 2, 3);
        }
  }
}

TYPED_TEST(omatcopy2_par, matrices_larger_than_the_caches) {
  using T = TypeParam;
  const with_threads team(1);
  // About 9 MiB for each matrix whatever the type: n is 1086 for double and 1536 for float.
  const int64_t n = std::sqrt((9 << 20) / sizeof(T));
  for (const int64_t offset : {0, 3}) {
    check('C', 'T', n, n + 5, T(1), 1, 1, 64 - n % 64, offset);  // lines of both begin alike
    check('R', 'C', n, n + 5, T(2), 1, 1, 64 - n % 64, offset);
    check('C', 'T', n + 1, n, T(1), 1, 1, 1, offset);
  }
}

TEST(omatcopy2_plan, pieces) {
  const auto tile = orvo_trans_par_tile2d;
  // Pieces are numbered along the columns first: with 2 x 2 tiles number 1 has the first rows and
  // the last columns. When one side is too short, as in the next two calls, the other takes the
  // whole division.
  EXPECT_EQ(tile(4, 4, 4, 1), (matrix_piece{{0, 2}, {2, 4}}));
  EXPECT_EQ(tile(8, 2, 4, 3), (matrix_piece{{6, 8}, {0, 2}}));
  EXPECT_EQ(tile(1, 8, 4, 2), (matrix_piece{{0, 1}, {4, 6}}));
  EXPECT_FALSE(tiles_evenly(cpu_avx2, 2, 2, 8));
  EXPECT_FALSE(tiles_evenly(cpu_avx2, 4, 4, 3));
  EXPECT_FALSE(tiles_evenly(cpu_avx2, 0, 4, 4));
  EXPECT_TRUE(tiles_evenly(cpu_avx2, 4, 4, 4));
  EXPECT_FALSE(tiles_evenly(cpu_avx512, 4, 4, 4));
  // 6 lines for 4 threads give pieces of 1, 1, 2 and 2, so the longer ones come last.
  const int64_t first[] = {0, 1, 2, 4, 6};
  for (int t = 0; t < 4; ++t) EXPECT_EQ(orvo_trans_par_split1d(6, 4, t), (range{first[t], first[t + 1]}));
}

TEST(omatcopy2_plan, unknown_letters_write_nothing) {
  const double a[4] = {1, 2, 3, 4};
  double b[4] = {};
  orvo_trans_orvo_domatcopy2_par('X', 'N', 2, 2, 1, a, 2, 1, b, 2, 1);
  orvo_trans_orvo_domatcopy2_par('R', 'Q', 2, 2, 1, a, 2, 1, b, 2, 1);
  // Looking at the first element is enough to notice a copy, which would have put 1 there.
  EXPECT_EQ(b[0], 0);
}
