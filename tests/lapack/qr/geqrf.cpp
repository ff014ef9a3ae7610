// The QR factorization on every road
#include "lapack/qr/factor.hpp"
#include "orvo/lapack.h"
#include "tests/support/lapack/reflectors.hpp"
#include "tests/support/long_sides.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

enum class work_size { least, queried };

// Asks for the work size first, with null arrays since a query needs only the sizes, and then
// factors. With an expected_info other than 0 the factors aren't judged, but the guards and the
// size in work(0, 0) still are.
template <class T>
void check_geqrf(const matrix<T>& a, work_size size, int64_t expected_info = 0) {
  SCOPED_TRACE(std::to_string(a.rows) + " x " + std::to_string(a.cols));
  const auto geqrf = ORVO_LAPACK_OF(T, geqrf);
  int64_t info = 77;
  T wanted;
  geqrf(&a.rows, &a.cols, nullptr, &a.ld, nullptr, &wanted, &work_query, &info);
  ASSERT_EQ(info, 0);

  const int64_t lwork =
      size == work_size::least ? std::max<int64_t>(a.cols, 1) : static_cast<int64_t>(std::real(wanted));
  matrix<T> factors = a, tau(std::min(a.rows, a.cols), 1), work(lwork, 1);
  work.fill(nan_value<T>());
  geqrf(&a.rows, &a.cols, factors.ptr(), &a.ld, tau.ptr(), work.ptr(), &lwork, &info);
  ASSERT_EQ(info, expected_info);
  EXPECT_EQ(work(0, 0), wanted);
  EXPECT_TRUE(factors.padding_intact() && tau.padding_intact() && work.padding_intact());
  if (info == 0) {
    EXPECT_TRUE(is_qr_of(a, factors, tau.ptr()));
  }
}

// The settings that lead to one path through the factorization. Dividing threads by team_size
// gives the teams: 6 and 2 make three, 4 and 4 make one.
struct road {
  const char* name;
  int threads;
  int64_t team_size = 1, processor_class = 5;
  int cbwr = 1;
};

/// Runs check() on every road, with panels of 3 and then 10 columns, or all of 4 on older processors.
template <class Check>
void on_every_road(Check&& check) {
  for (const road& r : {road{"one thread", 1},
                        {"teams of one", 8},
                        {"three teams", 6, 2},
                        {"one team", 4, 4},
                        {"runs of panels", 3, 1, 4},
                        {"reproducible", 3, 1, 4, 3}}) {
    SCOPED_TRACE(r.name);
    with_threads budget(r.threads);
    with_core core;
    core->cbwr = r.cbwr;
    // With the crossover at 0 even a small matrix such as 50 x 11 takes the blocked code. The
    // with_ objects live for one pass of the loop, so the settings of one road end before the next
    // begins.
    std::vector<forced_answer> answers = {{"CPU", 1, r.processor_class},
                                          {"GEQRF", ispec::crossover, 0},
                                          {"GEQRF", ispec::block_size, 4},
                                          {"GEQRF_LUT", geqrf_code::widest_panel, 10},
                                          {"GEQRF_LUT", geqrf_code::first_panel, 3}};
    // Each team-size code gets the same answer, so the road doesn't depend on which of them is
    // asked for.
    for (const int64_t code : geqrf_code::team_sizes) answers.push_back({"GEQRF_LUT", code, r.team_size});
    with_tuning tuning(answers);
    check(r);
  }
}

}  // namespace

template <class T>
struct qr : ::testing::Test {};
TYPED_TEST_SUITE(qr, precisions);

TYPED_TEST(qr, every_road_and_shape) {
  using T = TypeParam;
  on_every_road([](const road&) {
    for (const auto& [m, n] :
         {std::pair{0, 3}, {1, 1}, {50, 11}, {20, 40}, {60, 4}, {4, 60}, {63, 63}, {36, 90}, {1100, 35}})
      check_geqrf(matrix<T>::random(m, n, 3), work_size::queried);
    check_geqrf(with_hard_columns(matrix<T>::random(70, 54, 1)), work_size::least);
  });
}

TYPED_TEST(qr, default_answers) {
  using T = TypeParam;
  with_threads budget(8);
  for (const auto& [m, n] : {std::pair{55, 40}, {150, 150}, {40, 700}, {60, 3100}, {4000, 45}})
    check_geqrf(matrix<T>::random(m, n, 1), work_size::queried);
  const auto wide = matrix<T>::random(60, 3100, 1);
  // The callback has nothing to add: check_geqrf() already expects info 0 and right factors.
  with_failing_allocations([&] { check_geqrf(wide, work_size::least); }, [](int64_t) {});
  with_threads alone(1);
  check_geqrf(matrix<T>::random(40, 700, 1), work_size::least);
}

TYPED_TEST(qr, long_sides) {
  using T = TypeParam;
  for_long_sides<T>([](int64_t length, int64_t x, int64_t) {
    check_geqrf(matrix<T>::random(length, x, 1), work_size::queried);
    check_geqrf(matrix<T>::random(x, length, 1), work_size::queried);
  });
}

// Calls factor_qr_in_teams() with a plan written by hand, so no tuning answer decides the road.
// Four threads in teams of two make two teams, and tau needs min(50, 70) = 50 elements.
TEST(qr, runs_of_two_panels) {
  const qr_plan plan = {.threads = 4, .team_size = 2, .first_width = 4, .width = 8, .widest_run = 2};
  const auto a = matrix<double>::random(50, 70, 1);
  auto factors = a;
  std::vector<double> tau(50), work(plan.work(50));
  EXPECT_EQ(factor_qr_in_teams<double>(plan, {factors.ptr(), 50, 70, a.ld}, tau.data(), work.data()), qr_outcome::done);
  EXPECT_TRUE(is_qr_of(a, factors, tau.data()));
}

TEST(qr, endings) {
  const auto a = matrix<double>::random(60, 55, 1);
  on_every_road([&](const road& r) {
    // Failed allocations may change how the work is done but not the outcome, which stays info 0
    // and a right factorization.
    for (const int64_t in_a_row : {1, 10}) {
      with_core core;
      core->fail_count = in_a_row;
      with_failing_allocations([&] { check_geqrf(a, work_size::least); }, [](int64_t) {});
    }
    inside_a_region([&] { check_geqrf(a, work_size::queried); });
    // Stops at 4, 12 and so on up to 52. The loop's condition leaves out the road with one thread.
    for (int step = 4; r.threads > 1 && step < 55; step += 8) {
      with_stop_at stop(step);
      check_geqrf(a, work_size::least, ORVO_LAPACK_STOPPED);
    }
  });
}

TYPED_TEST(qr, refuses_illegal_arguments) {
  using T = TypeParam;
  with_reports reports;
  with_threads budget(8);
  // The last number is the position of the bad argument. The shapes with a bad lda or lwork are
  // square, so the same position holds for gelqf, whose least work is m instead of n.
  for (const auto& [m, n, lda, lwork, position] : {std::array<int64_t, 5>{-1, 0, 1, 1, 1},
                                                   {0, -1, 1, 1, 2},
                                                   {900, 900, 899, 900, 4},
                                                   {20, 20, 20, 19, 7},
                                                   {900, 900, 900, 899, 7}}) {
    int64_t info;
    T work = 5;
    ORVO_LAPACK_OF(T, geqrf)(&m, &n, nullptr, &lda, nullptr, &work, &lwork, &info);
    EXPECT_EQ(info, -position);
    EXPECT_EQ(work, T(5));
    EXPECT_EQ(reports.take(), report_of<T>("GEQRF", position));
    ORVO_LAPACK_OF(T, gelqf)(&m, &n, nullptr, &lda, nullptr, &work, &lwork, &info);
    EXPECT_EQ(reports.take(), report_of<T>("GELQF", position));
  }
}

// The least work accepted is max(m, 1), so a query that answered 0 for m = 0 would have its own
// answer refused.
TEST(qr, the_queried_size_of_an_empty_lq_is_accepted) {
  const int64_t m = 0, n = 9, lda = 1;
  int64_t info = 77;
  double work;
  orvo_lapack_dgelqf(&m, &n, nullptr, &lda, nullptr, &work, &work_query, &info);
  const auto lwork = static_cast<int64_t>(work);
  orvo_lapack_dgelqf(&m, &n, nullptr, &lda, nullptr, &work, &lwork, &info);
  EXPECT_EQ(info, 0);
}

TEST(qr, the_queried_work_is_enough_below_the_crossover) {
  const with_threads budget(2);
  const int64_t m = 55, n = 40;
  auto a = matrix<double>::random(m, n);
  double tau[40], wanted;
  int64_t info;
  orvo_lapack_dgeqrf(&m, &n, nullptr, &m, nullptr, &wanted, &work_query, &info);
  const auto lwork = static_cast<int64_t>(wanted);
  std::vector<double> work(lwork);
  // Read after the query, so the comparison covers the factorization alone: with the queried size
  // it must not allocate.
  const int64_t before = orvo_core_seam.allocations;
  orvo_lapack_dgeqrf(&m, &n, a.ptr(), &m, tau, work.data(), &lwork, &info);
  EXPECT_EQ(orvo_core_seam.allocations, before);
}

// A float has 24 bits of precision, so 2^24 + 1 = 16777217 falls between two floats. Rounding to
// nearest would give 16777216, one element too few; the next float up is 16777218.
TEST(qr, a_work_size_is_never_rounded_down) {
  float size;
  store_work_size(&size, (1 << 24) + 1);
  EXPECT_EQ(size, (1 << 24) + 2);
}
