// The dense LU factorizations on every road
#include <omp.h>

#include "core/blas/test_seam.h"
#include "lapack/lu/lookahead_plan.hpp"
#include "lapack/lu/lu.hpp"
#include "orvo/lapack.h"
#include "tests/support/lapack/lapack.hpp"
#include "tests/support/long_sides.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

// Factors a in place. The pivot vector is one entry longer than min(m, n), and the -7 in that
// entry must survive; it is removed before the caller sees ipiv.
template <class T>
int64_t getrf(matrix<T>& a, std::vector<int64_t>& ipiv) {
  int64_t info = 77;
  ipiv.assign(std::min(a.rows, a.cols) + 1, -7);
  ORVO_LAPACK_OF(T, getrf)(&a.rows, &a.cols, a.ptr(), &a.ld, ipiv.data(), &info);
  EXPECT_EQ(ipiv.back(), -7);
  ipiv.pop_back();
  return info;
}

// Works on a copy and drops factors and pivots, for tests that ask for info alone.
template <class T>
int64_t getrf(matrix<T> a) {
  std::vector<int64_t> ipiv;
  return getrf(a, ipiv);
}

/// Whether the first k columns and rows of the factors, and the Schur complement after them, restore A
template <class T>
::testing::AssertionResult restores(const matrix<T>& factors, int64_t k, const matrix<T>& a) {
  if (!factors.padding_intact()) return ::testing::AssertionFailure() << "wrote beside A";
  matrix<T> product = times(trapezoid('L', factors, a.rows, k, true), trapezoid('U', factors, k, a.cols));
  // What isn't factored yet stands in the trailing block and is added as it is. With k = min(m, n)
  // one of the two loops is empty, so complete factorizations pass through here as well.
  for (int64_t j = k; j < a.cols; ++j)
    for (int64_t i = k; i < a.rows; ++i) product(i, j) += factors(i, j);
  return small_residual(product, a);
}

/// P A = L U, with multipliers as small as partial pivoting makes them
template <class T>
void check_getrf(matrix<T> a, int64_t expected_info = 0) {
  SCOPED_TRACE(std::to_string(a.rows) + " x " + std::to_string(a.cols));
  matrix<T> factors = a;
  std::vector<int64_t> ipiv;
  ASSERT_EQ(getrf(factors, ipiv), expected_info);
  const int64_t k = std::min(a.rows, a.cols);
  double largest = 0;
  for (int64_t j = 0; j < k; ++j) {
    // Pivots count from 1, and step j may choose only row j or a row below it. The bound is
    // asserted before the entry serves as an index in the swap.
    ASSERT_TRUE(j < ipiv[j] && ipiv[j] <= a.rows);
    for (int64_t c = 0; c < a.cols; ++c) std::swap(a(j, c), a(ipiv[j] - 1, c));
    for (int64_t i = j + 1; i < a.rows; ++i) largest = std::max<double>(largest, std::norm(factors(i, j)));
  }
  // The norm is the squared modulus. Real multipliers stay within 1, but complex pivots are
  // compared by |re| + |im|: 1 over the pivot 0.5 + 0.5i is allowed, and its squared modulus is 1
  // / 0.5 = 2.
  EXPECT_LE(largest, is_complex<T> ? 2.001 : 1.001);
  EXPECT_TRUE(restores(factors, k, a));
}

template <class T>
matrix<T> with_zero_columns(matrix<T> a, std::initializer_list<int64_t> columns) {
  for (const int64_t j : columns) std::fill_n(&a(0, j), a.rows, T(0));
  return a;
}

// Raises the diagonal by m + n, so that elimination without row interchanges has large pivots to
// divide by.
template <class T>
matrix<T> dominant(int64_t m, int64_t n) {
  auto a = matrix<T>::random(m, n, 3);
  for (int64_t i = 0; i < std::min(m, n); ++i) a(i, i) += real_of<T>(m + n);
  return a;
}

// One setting of threads, tuner and kernels. A row of the table names just what differs from these
// defaults.
struct road {
  const char* name;
  int threads;
  int64_t team_size = 1;
  int cbwr = 1, api_version = 2;
  bool lookahead = false;
};

const road roads[] = {
    {.name = "one thread", .threads = 1},
    {.name = "teams of one", .threads = 8},
    {.name = "teams of 2, 2 and 3", .threads = 7, .team_size = 2},
    {.name = "fewer threads than a team", .threads = 3, .team_size = 4},
    {.name = "reproducible", .threads = 3, .cbwr = 3},
    {.name = "older kernels", .threads = 3, .api_version = 1},
    {.name = "look-ahead", .threads = 3, .lookahead = true},
};

/// Runs check() on every road, with panels of 4 columns.
template <class Check>
void on_every_road(Check&& check) {
  for (const road& r : roads) {
    SCOPED_TRACE(r.name);
    with_threads budget(r.threads);
    omp_set_num_threads(r.threads);
    // The guards live for one turn of the loop, so each road starts from fresh settings. The
    // tuning function refers to r and must not outlive that turn.
    with_core core;
    with_answers blas(orvo_blas_seam);
    with_tuning tuning;
    core->cbwr = r.cbwr;
    blas->api_version = r.api_version;
    tuning->tuning = [&](const tuning_query& q) -> tuning_answer {
      if (q.ispec == ispec::crossover) return r.lookahead && q.n3 > 0 ? q.n2 : 0;
      // On the look-ahead road a question about 40 columns gets 12, while one about 12 columns
      // gets 4, so a wide panel can be divided again. Elsewhere the answer is 4.
      if (q.ispec == ispec::block_size && q.routine == "GETRF") return r.lookahead && q.n2 > 12 ? 12 : 4;
      return q.ispec == ispec::team_size ? tuning_answer(r.team_size) : std::nullopt;
    };
    check(r);
  }
}

}  // namespace

template <class T>
struct lu : ::testing::Test {};
TYPED_TEST_SUITE(lu, precisions);

TYPED_TEST(lu, every_road_and_shape) {
  using T = TypeParam;
  on_every_road([](const road&) {
    for (const auto& [m, n] :
         {std::pair{0, 20}, {1, 1}, {16, 9}, {20, 5}, {5, 20}, {64, 64}, {75, 42}, {41, 150}, {160, 150}})
      check_getrf(matrix<T>::random(m, n, 3));
    // Info counts from 1 and keeps the first zero pivot: columns 21, 22 and 49 give 22. Column 49
    // alone is the last pivot of order 50 and gives 50.
    check_getrf(with_zero_columns(matrix<T>::random(50, 50), {1, 30}), 2);
    check_getrf(with_zero_columns(matrix<T>::random(50, 50), {21, 22, 49}), 22);
    check_getrf(with_zero_columns(matrix<T>::random(50, 50), {49}), 50);
  });
}

TYPED_TEST(lu, default_answers) {
  using T = TypeParam;
  // No tuning is fixed here, so the panel widths and the road are the library's own choice.
  with_threads budget(8);
  for (const auto& [m, n] : {std::pair{100, 100}, {330, 330}, {60, 2000}}) check_getrf(matrix<T>::random(m, n, 1));
}

TYPED_TEST(lu, long_sides) {
  using T = TypeParam;
  for_long_sides<T>([](int64_t length, int64_t x, int64_t) {
    check_getrf(matrix<T>::random(length, x, 1));
    check_getrf(matrix<T>::random(x, length, 1));
  });
}

TYPED_TEST(lu, teams_divide_the_rows_of_long_panels) {
  using T = TypeParam;
  with_tuning tuning(
      {{"GETRF", ispec::crossover, 0}, {"GETRF", ispec::block_size, 20}, {"GETRF", ispec::team_size, 2}});
  with_threads budget(5);
  check_getrf(with_zero_columns(matrix<T>::random(2600, 37, 1), {11}), 12);  // as one panel
  check_getrf(matrix<T>::random(1100, 70, 1));
}

TYPED_TEST(lu, a_tiny_pivot_has_no_reciprocal) {
  using T = TypeParam;
  matrix<T> a(2, 1);
  // The reciprocal of this subnormal overflows: in single precision the pivot is 2^-132, and 2^132
  // is infinite. Multiplying by it would give infinity, whereas dividing gives exactly 0.5.
  a(0, 0) = std::numeric_limits<real_of<T>>::min() / 64;
  a(1, 0) = a(0, 0) / T(2);
  std::vector<int64_t> ipiv;
  EXPECT_EQ(getrf(a, ipiv), 0);
  EXPECT_EQ(a(1, 0), T(0.5));
}

// The row of y is the one expected in each pair, with 1 thread as with 4. Row 700 wins because no
// comparison finds the NaN at 512 larger, row 600 because it is the earlier of two equal sizes,
// and row 0 because nothing compares larger than the NaN the search starts from.
TEST(lu, a_team_chooses_the_pivot_of_one_thread) {
  with_tuning tuning({{"GETRF", ispec::crossover, 0}});
  const double nan = nan_value<double>();
  struct entry {
    int64_t row;
    double value;
  };
  // a NaN where a member's rows begin, equal candidates of two members, a NaN on the diagonal
  for (const auto& [x, y] :
       {std::pair<entry, entry>{{512, nan}, {700, 5}}, {{1500, 5}, {600, -5}}, {{900, 5}, {0, nan}}})
    for (const int threads : {1, 4}) {
      with_threads budget(threads);
      auto a = matrix<double>::random(2048, 6);
      a(x.row, 0) = x.value;
      a(y.row, 0) = y.value;
      std::vector<int64_t> ipiv;
      EXPECT_EQ(getrf(a, ipiv), 0);
      EXPECT_EQ(ipiv[0], y.row + 1);
    }
}

TYPED_TEST(lu, without_pivoting) {
  using T = TypeParam;
  for (const auto& [m, n, nfact] :
       {std::array<int64_t, 3>{61, 61, 61}, {70, 45, 45}, {45, 70, 45}, {60, 50, 21}, {13, 13, 11}}) {
    const auto a = dominant<T>(m, n);
    auto factors = a;
    int64_t info = 77;
    ORVO_LAPACK_OF(T, getrfnpi)(&m, &n, &nfact, factors.ptr(), &factors.ld, &info);
    EXPECT_EQ(info, 0);
    EXPECT_TRUE(restores(factors, nfact, a));

    for (const int64_t team_size : {1, 2, 4}) {
      // The plan is built by hand to reach teams at these small orders. The null argument in the
      // calls below stands in the place of the pivots.
      const lu_plan plan = {.threads = 7, .team_size = team_size, .nb = 2, .first_panel_by_team = false};
      factors = a;
      EXPECT_EQ(factor_in_teams<T>(plan, {factors.ptr(), m, n, factors.ld}, nfact, nullptr)->zero_pivot, 0);
      EXPECT_TRUE(restores(factors, nfact, a));
      if (team_size != 2) continue;
      for (const int64_t column : {int64_t{1}, nfact / 2, nfact - 1}) {
        // Unless column is the last one, two pivots are zero and the earlier must be reported.
        // With nfact = 61 the three rounds expect 2, 31 and 61.
        factors = with_zero_columns(a, {column, nfact - 1});
        EXPECT_EQ(factor_in_teams<T>(plan, {factors.ptr(), m, n, factors.ld}, nfact, nullptr)->zero_pivot, column + 1);
      }
    }
  }
}

TEST(lu, without_pivoting_takes_threads_from_1000_columns) {
  with_threads budget(3);
  with_core core;
  const int64_t n = 1010, nfact = 1000;
  const auto a = dominant<float>(n, n);
  for (const int64_t failing : {-1, 1}) {
    auto factors = a;
    int64_t info = 77;
    // The count starts again so that fail_allocation selects an allocation of this very call; -1
    // matches none. Refusing one must change neither the number of allocations nor the correctness
    // of the factors.
    core->allocations = 0;
    core->fail_allocation = failing;
    orvo_lapack_sgetrfnpi(&n, &n, &nfact, factors.ptr(), &factors.ld, &info);
    EXPECT_EQ(core->allocations, 3);
    EXPECT_EQ(info, 0);
    EXPECT_TRUE(restores(factors, nfact, a));
  }
}

TYPED_TEST(lu, refuses_illegal_arguments) {
  using T = TypeParam;
  with_reports reports;
  with_threads budget(8);
  struct call {
    int64_t m, n, nfact, lda, position;
  };
  int64_t info;
  T* const a = nullptr;
  // Where several arguments are illegal, the first position counts. An empty matrix still needs
  // lda of at least 1, hence position 4 for the call of zeros.
  for (const call c : {call{-1, -1, 0, 1, 1}, {2000, -1, 0, 2000, 2}, {0, 0, 0, 0, 4}, {2000, 2000, 0, 1999, 4}}) {
    ORVO_LAPACK_OF(T, getrf)(&c.m, &c.n, a, &c.lda, nullptr, &info);
    EXPECT_EQ(info, -c.position);
    EXPECT_EQ(reports.take(), report_of<T>("GETRF", c.position));
  }
  // The limit of nfact is min(m, n): 1501 is refused for 2000 x 1500.
  for (const call c : {call{-1, 0, 0, 1, 1},
                       {0, -1, 0, 1, 2},
                       {5, 5, -1, 5, 3},
                       {2000, 1500, 1501, 2000, 3},
                       {2000, 2000, 2000, 1999, 5}}) {
    ORVO_LAPACK_OF(T, getrfnpi)(&c.m, &c.n, &c.nfact, a, &c.lda, &info);
    EXPECT_EQ(info, -c.position);
    EXPECT_EQ(reports.take(), report_of<T>("GETRFNPI", c.position));
  }
}

TEST(lu, endings) {
  const auto a = matrix<double>::random(80, 80, 1);
  const auto z = matrix<std::complex<float>>::random(40, 40, 1);
  on_every_road([&](const road& r) {
    with_failing_allocations([&] { check_getrf(a); }, [](int64_t) {});
    inside_a_region([&] {
      check_getrf(a);
      check_getrf(z);
    });
    // Roads with one thread are left out. The steps end at 40, the full order of z but half that
    // of a.
    for (int step = 4; r.threads > 1 && step <= 40; step += 4) {
      with_stop_at stop(step);
      EXPECT_EQ(getrf(a), ORVO_LAPACK_STOPPED) << step;
      EXPECT_EQ(getrf(z), ORVO_LAPACK_STOPPED) << step;
    }
  });
  with_threads budget(8);
  // Here the stop comes at step 0, on a tall matrix and with the tuner's own answers.
  with_stop_at stop(0);
  EXPECT_EQ(getrf(matrix<double>::random(5000, 40)), ORVO_LAPACK_STOPPED);
}

static_assert(first_panel_team(1) == 1 && first_panel_team(4) == 3 && first_panel_team(8) == 4 &&
              first_panel_team(80) == 72);
// Ranges exclude their end: panels 19 and 20 form a group, while 21 stands alone. At order 500 the
// group size is 0.
static_assert(group_panels(1000, 1000, 24, 8).of(21) == range{21, 22} &&
              group_panels(1000, 1000, 24, 8).of(20) == range{19, 21} && group_panels(500, 500, 24, 8).size == 0);
// The team size doesn't simply grow with the order: for 9 threads it is 2 at 4500, 4 at 4501 and 2
// again at 16500.
static_assert(getrfnpi_team_size(2499, 9) == 1 && getrfnpi_team_size(4500, 9) == 2 && getrfnpi_team_size(4501, 9) == 4);
static_assert(getrfnpi_team_size(4501, 8) == 2 && getrfnpi_team_size(16500, 9) == 2);
static_assert(ladder_width(8) == 0 && ladder_width(1024) == 128 && ladder_width(8193) == 8192);
// The second share is what the first leaves, divided by three and rounded down: (800 - 192) / 3
// gives 202. The variant in fours lowers that to 200, and 4 / 3 to 0.
static_assert(share_columns(800, 32, 8, 4) == lookahead_shares{192, 202, true});
static_assert(share_columns(100, 32, 8, 4) == lookahead_shares{25, 25, false});
static_assert(share_columns_in_fours(800, 32, 8, 4) == lookahead_shares{192, 200, true});
static_assert(share_columns_in_fours(12, 8, 2, 4) == lookahead_shares{8, 0, true});
