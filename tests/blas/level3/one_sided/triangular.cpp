// Triangular multiply and solve: every driver gives what the sequential kernel gives.
#include "blas/level3/one_sided/triangular.hpp"

#include <cstring>

#include "blas/level3/level3.hpp"
#include "blas/level3/offload/offer.hpp"
#include "core/blas/level3.hpp"
#include "core/blas/test_seam.h"
#include "core/offload/test_seam.h"
#include "tests/support/long_sides.hpp"
#include "tests/support/matrix.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;

namespace {

// gtest builds a new fixture for each test, so whatever a test changes through core_ and blas_,
// such as cpu_code or panel_k, belongs to that test's own pair of members.
template <class T>
class triangular : public ::testing::Test {
 protected:
  /// Both operations on a copy of b each, against the sequential kernels
  void check(char side, char uplo, char trans, char diag, const matrix<T>& a, const matrix<T>& b) {
    const std::string what = {side, uplo, trans, diag};
    // The tolerance handed to near grows with the root of the order of A: an order of 83 gives
    // about 73, an order of 1603 about 320.
    const double scale = 8 * std::sqrt(a.rows);
    // Both operations overwrite their right-hand sides, so the reference and the driver need a
    // copy each. The copies share the layout of b, which is why b.ld serves for both.
    matrix<T> expected = b, result = b;
    orvo_blas_xtrmm(side, uplo, trans, diag, b.rows, b.cols, T(2), a.ptr(), a.ld, expected.ptr(), b.ld);
    orvo_blas_trmm(side, uplo, trans, diag, b.rows, b.cols, T(2), a.ptr(), a.ld, result.ptr(), b.ld);
    ASSERT_TRUE(near(result, expected, scale)) << "trmm " << what;
    ASSERT_TRUE(result.padding_intact()) << "trmm " << what;
    // Starts again from b. Otherwise the solve would work on the two products, which may differ by
    // rounding, and errors of trmm would show up under the name of trsm.
    expected = result = b;
    orvo_blas_xtrsm(side, uplo, trans, diag, b.rows, b.cols, T(2), a.ptr(), a.ld, expected.ptr(), b.ld);
    orvo_blas_trsm(side, uplo, trans, diag, b.rows, b.cols, T(2), a.ptr(), a.ld, result.ptr(), b.ld);
    ASSERT_TRUE(near(result, expected, scale)) << "trsm " << what;
    ASSERT_TRUE(result.padding_intact()) << "trsm " << what;
  }

  // Runs check on 24 combinations of side, uplo, diag and trans. The order of A is m on the left
  // and n on the right, so a single call with 130 by 83 covers triangles of both orders.
  void check_all_options(int64_t m, int64_t n) {
    const auto b = matrix<T>::random(m, n, 2, 2);
    // The lower-case 'r' here and 't' below reach the drivers as they are, so both cases of a
    // letter have to be accepted. The choice of the order compares with 'L' alone and takes
    // anything else as right.
    for (const char side : {'L', 'r'})
      for (const char uplo : {'U', 'L'})
        for (const char diag : {'U', 'N'}) {
          const auto a = triangle<T>(uplo, side == 'L' ? m : n, diag == 'U');
          for (const char trans : {'N', 't', 'C'}) check(side, uplo, trans, diag, a, b);
        }
  }

  with_core core_;
  with_answers<orvo_blas_answers> blas_{orvo_blas_seam};
};
TYPED_TEST_SUITE(triangular, precisions);

}  // namespace

TYPED_TEST(triangular, shared_right_hand_sides) {
  for (const int threads : {3, 24}) {
    with_threads team(threads);
    // Makes sure that the shape is large enough for the whole team. If the plan gave one thread,
    // the comparisons below would pass without having tested any sharing.
    ASSERT_EQ(triangular_num_threads<TypeParam>(true, threads, 130, 83), threads);
    this->check_all_options(130, 83);
  }
  // The second part calls the drivers from within a running parallel region: one of its two
  // threads makes the calls while the other waits at the end of the single block. The results have
  // to be the same there.
  with_threads team(4);
#pragma omp parallel num_threads(2)
#pragma omp single
  this->check_all_options(83, 130);
}

/// Threads that are done take over right-hand sides of slower ones, which must not show in the result.
TYPED_TEST(triangular, right_hand_sides_that_change_hands) {
  using T = TypeParam;
  {
    with_threads team(3);
    this->check_all_options(517, 190);
    this->check_all_options(190, 517);
  }
  with_threads team(12);  // more than there are cores, so that some are late
  const int64_t order = 500, rhs = 613;
  const auto a = triangle<T>('L', order);
  for (const char side : {'L', 'R'})
    for (const auto operation : {orvo_blas_trsm<T>, orvo_blas_trmm<T>}) {
      // The order of A must match the rows of b on the left and its columns on the right, so the
      // 613 systems are columns in one case and rows in the other.
      const auto b = side == 'L' ? matrix<T>::random(order, rhs, 1, 2) : matrix<T>::random(rhs, order, 1, 2);
      matrix<T> first = b;
      for (int call = 0; call < 10; ++call) {
        matrix<T> x = b;
        // One third has no exact binary value, so scaling by it rounds. A computation that
        // depended on which thread took a part could then differ in the last bits.
        operation(side, 'L', 'N', 'N', b.rows, b.cols, T(1) / T(3), a.ptr(), a.ld, x.ptr(), x.ld);
        if (call == 0) first = x;
        // Compares bits and not closeness, because near would accept small differences between
        // runs. The reference is the first call and not the sequential kernel: this checks that
        // calls repeat, while check judges whether the values are right.
        ASSERT_EQ(memcmp(x.ptr(), first.ptr(), x.data.size() * sizeof(T)), 0) << side << ", call " << call;
      }
    }
}

TYPED_TEST(triangular, many_right_hand_sides) {
  using T = TypeParam;
  for_long_sides<T>([&](int64_t length, int64_t x, int64_t) {
    // The letters are uplo, trans and diag, in the order in which they are indexed below: "LTU" is
    // a lower triangle, transposed, with a unit diagonal.
    for (const char* letters : {"UNN", "LTU"}) {
      const auto a = triangle<T>(letters[0], x, letters[2] == 'U');
      // The triangle has the order x on both sides, so the long side is the number of right-hand
      // sides: columns here, rows in the next call.
      this->check('L', letters[0], letters[1], letters[2], a, matrix<T>::random(x, length, 1, 2));
      this->check('R', letters[0], letters[1], letters[2], a, matrix<T>::random(length, x, 1, 2));
    }
  });
}

// Checks the two sequential kernels against each other, without a third reference. This matters
// for the other tests, which take these kernels as the expected result.
TYPED_TEST(triangular, sequential_solve_undoes_the_product) {
  using T = TypeParam;
  for (const int64_t order : {1, 2, 3, 4, 5, 6, 7, 8, 13, 32, 75})
    for (const int64_t systems : {1, 19, 300})
      for (const char side : {'L', 'R'})
        for (const char uplo : {'U', 'L'})
          for (const char diag : {'U', 'N'})
            for (const char trans : {'N', 'T', 'C'}) {
              const auto a = triangle<T>(uplo, order, diag == 'U');
              const auto b =
                  side == 'L' ? matrix<T>::random(order, systems, 2, 2) : matrix<T>::random(systems, order, 2, 2);
              matrix<T> x = b;
              orvo_blas_xtrmm(side, uplo, trans, diag, b.rows, b.cols, T(2), a.ptr(), a.ld, x.ptr(), x.ld);
              // The factors cancel: the first call leaves 2 * op(A) * B, and solving with 0.5
              // times that gives B again. A wrong use of alpha in one of the kernels would leave x
              // off by a factor.
              orvo_blas_xtrsm(side, uplo, trans, diag, b.rows, b.cols, T(0.5), a.ptr(), a.ld, x.ptr(), x.ld);
              ASSERT_TRUE(near(x, b, 8 * std::sqrt(order))) << side << uplo << trans << diag << order << 'x' << systems;
              ASSERT_TRUE(x.padding_intact());
            }
}

TYPED_TEST(triangular, one_system_gets_what_it_gets_among_others) {
  using T = TypeParam;
  constexpr int64_t order = 150;
  for (const char side : {'L', 'R'})
    for (const char uplo : {'U', 'L'})
      for (const char trans : {'N', 'T', 'C'})
        for (const auto operation : {orvo_blas_xtrmm<T>, orvo_blas_xtrsm<T>}) {
          const bool left = side == 'L';
          const auto a = triangle<T>(uplo, order);
          auto several = left ? matrix<T>::random(order, 3) : matrix<T>::random(3, order), one = several;
          operation(side, uplo, trans, 'N', several.rows, several.cols, T(2), a.ptr(), a.ld, several.ptr(), several.ld);
          // Works on the first system alone, a column on the left or a row on the right. The
          // leading dimension stays that of the three systems, so a single row is still read with
          // the right stride.
          operation(side, uplo, trans, 'N', left ? order : 1, left ? 1 : order, T(2), a.ptr(), a.ld, one.ptr(), one.ld);
          (left ? several.cols : several.rows) = 1;
          // The extent of several was just cut to 1, which limits the comparison to the first
          // system. The other two were never computed in one and would not match.
          EXPECT_TRUE(near(several, one, 8 * std::sqrt(order))) << side << uplo << trans;
        }
}

TYPED_TEST(triangular, sequential_solve_divides_by_numbers_whose_reciprocals_overflow) {
  using T = TypeParam;
  // For double this is 2^-1068, whose reciprocal 2^1068 lies beyond the largest number, near
  // 2^1024; for float 2^-143 fails in the same way. A kernel that multiplied by the inverse of the
  // diagonal would give infinities.
  const T tiny = 64 * std::numeric_limits<orvo::real_of<T>>::denorm_min();
  for (const char side : {'L', 'R'}) {
    matrix<T> a(13, 13), b(13, 13), x(13, 13);
    a.fill(T(0));
    for (int64_t j = 0; j < 13; ++j) {
      a(j, j) = j % 4 ? T(1) : tiny;
      for (int64_t i = 0; i < 13; ++i) {
        x(i, j) = T(i + j);
        // A is diagonal, so the product only scales row i on the left or column j on the right. It
        // is exact even down here: i + j is at most 24, and 24 * 64 times the smallest number is
        // still a whole multiple of it.
        b(i, j) = x(i, j) * ((side == 'L' ? i : j) % 4 ? T(1) : tiny);
      }
    }
    orvo_blas_xtrsm(side, 'U', 'N', 'N', 13, 13, T(1), a.ptr(), a.ld, b.ptr(), b.ld);
    EXPECT_TRUE(near(b, x, 1)) << side;
  }
}

TYPED_TEST(triangular, blocks_along_the_diagonal) {
  with_threads team(4);
  this->core_->cpu_code = 6;
  for (const int64_t depth : {82, 83, 41, 40}) {  // one short of the order, the order, and blocks with a rest
    this->blas_->panel_k = depth;
    // On the left the order is 83: a depth of 82 leaves a last block of 1, 41 gives 41 + 41 + 1
    // and 40 gives 40 + 40 + 3. On the right the order is 100, where 83 leaves a rest of 17.
    this->check_all_options(83, 100);
  }
}

TYPED_TEST(triangular, solve_that_halves_a_large_triangle) {
  using T = TypeParam;
  with_threads team(4);
  // The odd order has no equal halves, only 801 and 802, so a mistake about which part is longer
  // would show.
  const int64_t order = 1603, rhs = 70;
  for (const char side : {'L', 'R'})
    for (const char uplo : {'U', 'L'})
      this->check(side, uplo, 'N', 'N', triangle<T>(uplo, order),
                  side == 'L' ? matrix<T>::random(order, rhs, 1, 2) : matrix<T>::random(rhs, order, 1, 2));
}

TYPED_TEST(triangular, threads_without_memory_for_a_copy_solve_in_place) {
  using T = TypeParam;
  with_threads team(3);
  const auto a = triangle<T>('U', 90), b = matrix<T>::random(90, 40, 1, 2);
  matrix<T> expected = b, result = b;
  orvo_blas_xtrsm('L', 'U', 'N', 'N', b.rows, b.cols, T(2), a.ptr(), a.ld, expected.ptr(), b.ld);
  // The first function runs again for each lost allocation and must therefore restore result
  // itself, since the solve overwrites it. The reference is computed beforehand, where no
  // allocation is made to fail.
  with_failing_allocations(
      [&] {
        result = b;
        orvo_blas_trsm('L', 'U', 'N', 'N', b.rows, b.cols, T(2), a.ptr(), a.ld, result.ptr(), b.ld);
      },
      [&](int64_t lost) { ASSERT_TRUE(near(result, expected, 80)) << "without block " << lost; });
}

TYPED_TEST(triangular, multiply_with_shared_panels) {
  using T = TypeParam;
  with_threads team(3);
  this->blas_->packed_modes = true;
  this->blas_->panel_k = 1100;
  this->blas_->panel_m = 300;
  this->blas_->panel_n = 60;
  // Neither size is a multiple of the limits above: 2501 is 2 * 1100 + 301 and also 8 * 300 + 101,
  // and 257 is 4 * 60 + 17, so there is a rest in each direction.
  const int64_t m = 2501, n = 257;
  const auto b = matrix<T>::random(m, n, 2, 2);
  for (const char uplo : {'U', 'L'})
    for (const char diag : {'U', 'N'}) {
      const auto a = triangle<T>(uplo, m, diag == 'U');
      for (const char trans : {'N', 'C'}) {
        matrix<T> expected = b, result = b;
        orvo_blas_xtrmm('L', uplo, trans, diag, m, n, T(2), a.ptr(), a.ld, expected.ptr(), b.ld);
        orvo_blas_trmm('L', uplo, trans, diag, m, n, T(2), a.ptr(), a.ld, result.ptr(), b.ld);
        ASSERT_TRUE(near(result, expected, 400)) << uplo << trans << diag;
        // The runs with failing allocations repeat a large product many times, so they are made
        // for one of the eight combinations: upper, not transposed, with a stored diagonal.
        if (uplo == 'L' || diag == 'U' || trans == 'C') continue;
        with_failing_allocations(
            [&] {
              result = b;
              orvo_blas_trmm('L', uplo, trans, diag, m, n, T(2), a.ptr(), a.ld, result.ptr(), b.ld);
            },
            [&](int64_t lost) { ASSERT_TRUE(near(result, expected, 400)) << "without block " << lost; });
      }
    }
}

TYPED_TEST(triangular, special_values) {
  using T = TypeParam;
  with_threads team(4);
  auto a = triangle<T>('L', 100);
  auto b = matrix<T>::random(100, 80, 2, 2), zero = b;
  // With alpha 0 the result must be plain zeros. Multiplying b by 0 would keep this NaN, so b has
  // to be overwritten without being read.
  b(3, 4) = nan_value<T>();
  zero.fill(T(0));
  for (const auto operation : {orvo_blas_trmm<T>, orvo_blas_trsm<T>}) {
    auto x = b;
    operation('L', 'U', 'N', 'N', 100, 80, T(0), a.ptr(), a.ld, x.ptr(), x.ld);
    EXPECT_EQ(x.data, zero.data);
    // An extent below or equal to zero must end the call before b is touched; with a null pointer
    // any access would crash.
    operation('L', 'L', 'N', 'N', -1, 80, T(1), a.ptr(), a.ld, nullptr, 1);
    operation('R', 'L', 'N', 'N', 100, 0, T(1), a.ptr(), a.ld, nullptr, 100);
  }
  // The lower solve runs from the top down, so the last unknown alone is divided by this zero. Row
  // 98 stays finite and row 99 becomes infinite or NaN: a singular matrix is not reported or
  // refused.
  a(99, 99) = T(0);
  auto x = matrix<T>::random(100, 80, 0, 2);
  orvo_blas_trsm('L', 'L', 'N', 'N', 100, 80, T(1), a.ptr(), a.ld, x.ptr(), x.ld);
  for (int64_t j = 0; j < 80; ++j) {
    EXPECT_TRUE(std::isfinite(std::abs(x(98, j))));
    EXPECT_FALSE(std::isfinite(std::abs(x(99, j))));
  }
}

TYPED_TEST(triangular, refused_arguments_touch_nothing) {
  using T = TypeParam;
  with_threads team(4);
  const auto a = matrix<T>::random(100, 100);
  auto b = matrix<T>::random(100, 100, 0, 2);
  const auto before = b.data;
  for (const auto operation : {orvo_blas_trmm<T>, orvo_blas_trsm<T>}) {
    // Each string has one bad letter, at side, uplo, trans and diag in turn. The two calls after
    // the loop have valid letters and a leading dimension of 99 for 100 rows, first for A and then
    // for b.
    for (const char* letters : {"XUNN", "LXNN", "LURN", "LUNX"})
      operation(letters[0], letters[1], letters[2], letters[3], 100, 100, T(1), a.ptr(), 100, b.ptr(), 100);
    operation('L', 'U', 'N', 'N', 100, 100, T(1), a.ptr(), 99, b.ptr(), 100);
    operation('L', 'U', 'N', 'N', 100, 100, T(1), a.ptr(), 100, b.ptr(), 99);
  }
  EXPECT_EQ(b.data, before);
}

TEST(triangular_plan, threads) {
  using c = std::complex<float>;
  using z = std::complex<double>;
  EXPECT_EQ(triangular_num_threads<double>(true, 8, 16, 16), 1);
  EXPECT_EQ(triangular_num_threads<double>(true, 8, 17, 1), 1);
  EXPECT_EQ(triangular_num_threads<double>(true, 8, 600, 50), 8);
  // The plan can also answer with part of the team: 100 by 10 gets five of eight threads, while
  // 600 by 50 gets them all.
  EXPECT_EQ(triangular_num_threads<double>(true, 8, 100, 10), 5);
  EXPECT_EQ(triangular_num_threads<double>(true, 4, 10, 100), 1);
  EXPECT_EQ(triangular_num_threads<double>(true, 8, 10, 1000), 8);
  EXPECT_EQ(triangular_num_threads<double>(false, 8, 17, 40), 1);
  EXPECT_EQ(triangular_num_threads<double>(false, 8, 300, 30), 8);
  EXPECT_EQ(triangular_num_threads<float>(true, 8, 100, 3), 1);
  EXPECT_EQ(triangular_num_threads<float>(false, 8, 100, 40), 1);
  EXPECT_EQ(triangular_num_threads<float>(false, 8, 256, 60), 8);
  EXPECT_EQ(triangular_num_threads<float>(false, 8, 256, 17), 1);
  EXPECT_EQ(triangular_num_threads<c>(true, 4, 15, 100), 4);
  EXPECT_EQ(triangular_num_threads<c>(true, 4, 15, 60), 1);
  EXPECT_EQ(triangular_num_threads<c>(false, 8, 17, 1000), 1);
  EXPECT_EQ(triangular_num_threads<z>(true, 8, 12, 17), 8);
}

TEST(triangular_offload, only_large_calls_are_offered_to_cards) {
  with_answers cards(orvo_offload_seam);
  std::vector<double> a(513 * 513), b(513 * 513, 1);
  // With a leading dimension of 513, a step of 514 runs along the diagonal. A is twice the
  // identity, so each solve that is carried out halves b.
  for (int64_t i = 0; i < 513; ++i) a[i * 514] = 2;
  const auto solve = [&](int64_t n) {
    const int64_t before = orvo_offload_counted.offers;
    orvo_blas_trsm('L', 'L', 'N', 'N', n, n, 1.0, a.data(), 513, b.data(), 513);
    return orvo_offload_counted.offers - before;
  };
  EXPECT_EQ(solve(512), 0);
  EXPECT_EQ(solve(513), 1);
  EXPECT_EQ(b[0], 0.25);
  // By now b[0] has gone from 1 to 0.5 on the host and to 0.25 in the offered call. If the host
  // solved after the failure below, it would be 0.125.
  cards->status = -1;  // the cards are in trouble, and the host is not to step in
  EXPECT_EQ(solve(513), 1);
  EXPECT_EQ(b[0], 0.25);

  using c = std::complex<float>;
  using z = std::complex<double>;
  EXPECT_FALSE(one_sided_wants_cards<c>(blas_op::trsm, true, 520, 1024));
  EXPECT_TRUE(one_sided_wants_cards<c>(blas_op::trsm, true, 528, 1024));
  // Asks the rule without making a call. The size is not enough to decide: the same 4096 by 4096
  // product is refused with true and wanted with false.
  EXPECT_FALSE(one_sided_wants_cards<double>(blas_op::trmm, true, 4096, 4096));
  EXPECT_TRUE(one_sided_wants_cards<double>(blas_op::trmm, false, 4096, 4096));
  EXPECT_FALSE(one_sided_wants_cards<float>(blas_op::trmm, false, 6655, 10000));
  EXPECT_FALSE(one_sided_wants_cards<z>(blas_op::trmm, false, 4100, 4096));
  EXPECT_TRUE(one_sided_wants_cards<z>(blas_op::symm, true, 513, 513));
}
