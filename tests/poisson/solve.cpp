// Poisson solves through the front: choose u, apply the differences here, and get u back.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <functional>
#include <numbers>
#include <random>

#include "orvo/poisson.h"
#include "tests/support/settings.hpp"

using namespace orvo::test;

namespace {

constexpr double pi = std::numbers::pi;
constexpr auto value = ORVO_END_VALUE, slope = ORVO_END_SLOPE, periodic = ORVO_END_PERIODIC, pole = ORVO_END_POLE;
// The pairs allowed on a box: periodic goes only with itself. EveryPairOfEndsOnABox picks them by
// base-5 digits.
constexpr std::pair<orvo_poisson_end, orvo_poisson_end> pairs[] = {
    {value, value}, {value, slope}, {slope, value}, {slope, slope}, {periodic, periodic}};

orvo_poisson_status solve(const orvo_poisson_problem& p, void* grid, const void* const* slopes = nullptr) {
  orvo_poisson* solver;
  orvo_poisson_status status = orvo_poisson_prepare(&p, &solver);
  if (status == ORVO_POISSON_OK) status = orvo_poisson_solve(solver, grid, slopes);
  // The solver is freed after a failed prepare as well, so this relies on prepare to set the
  // pointer even then.
  orvo_poisson_free(solver);
  return status;
}

// Chooses u at random, and solve derives the right-hand side from it by differences written out
// here, independently of the library. The library then overwrites grid_, which is_right compares
// with u_. solve builds grid_ anew, so it can be repeated on one object.
template <class R>
class discrete_problem {
 public:
  explicit discrete_problem(const orvo_poisson_problem& problem) : p_(problem) {
    p_.single = std::is_same_v<R, float>;
    for (int d = 0; d < p_.rank; ++d) n_[d] = p_.axis[d].intervals;
    // A fixed seed, so a failure can be repeated.
    std::mt19937 random(1);
    std::uniform_real_distribution<float> uniform(-1, 1);
    // Repeated points copy the value of their origin. Its coordinates are never larger, so it has
    // already been pushed when it is read.
    for_all([&](point x) { u_.push_back(x == origin_of(x) ? uniform(random) : u(origin_of(x))); });
    // Without q and without a given value, u is determined only up to a constant.
    singular_ = p_.q == 0;
    for (int face = 0; face < 2 * p_.rank; ++face) {
      if (end(face / 2, face % 2) == value) singular_ = false;
      // The points of a face: for 14 by 10 by 13 intervals, a face across the first axis has 15 *
      // 11 * 14 / 15 = 154.
      slopes_[face].resize(u_.size() / (n_[face / 2] + 1));
      for (R& s : slopes_[face]) s = uniform(random);
    }
    // The solver is expected to return the solution of weighted mean 0, so u is shifted to it.
    // With q = 0 the shift leaves the differences as they were.
    if (singular_) {
      double sum = 0, weights = 0;
      for_all([&](point x) {
        sum += weight(x) * u(x);
        weights += weight(x);
      });
      for (double& v : u_) v -= sum / weights;
    }
  }

  orvo_poisson_status solve() {
    // A constant in the right-hand side makes the singular problem unsolvable; the solver has to
    // drop it, and u must come back as if it were not there.
    const double ignored_mean = singular_ ? 3 : 0;
    grid_.clear();
    for_all([&](point x) {
      // On ends with given values the grid carries u itself instead of the right-hand side.
      const double f = is_given(x) ? u(x) : differences(x) + ignored_mean;
      // Repeated points hold NaN: the solver must not read them, yet has to fill them, since
      // is_right looks at the whole grid.
      grid_.push_back(x == origin_of(x) ? static_cast<R>(f) : std::numeric_limits<R>::quiet_NaN());
    });
    const void* slopes[6];
    for (int face = 0; face < 6; ++face) slopes[face] = slopes_[face].data();
    // The qualification is needed, as the member of the same name hides the free function.
    return ::solve(p_, grid_.data(), slopes);
  }

  testing::AssertionResult is_right() const {
    // The bound grows with the square of the longest axis, as the conditioning of second
    // differences does: 14 intervals allow 1960 epsilon.
    const double n = static_cast<double>(std::ranges::max(n_));
    // The comparison is negated so that NaN counts as wrong.
    for (size_t i = 0; i < u_.size(); ++i)
      if (!(std::abs(grid_[i] - u_[i]) <= 10 * std::numeric_limits<R>::epsilon() * n * n))
        return testing::AssertionFailure() << "point " << i << ": " << grid_[i] << " for " << u_[i] << ", q " << p_.q;
    return testing::AssertionSuccess();
  }

 private:
  using point = std::array<int64_t, 3>;

  // The first axis runs fastest. The index in u and the layout of the grid depend on this order;
  // an axis beyond the rank has 0 intervals and is visited once.
  void for_all(const std::function<void(point)>& visit) const {
    for (int64_t k = 0; k <= n_[2]; ++k)
      for (int64_t j = 0; j <= n_[1]; ++j)
        for (int64_t i = 0; i <= n_[0]; ++i) visit({i, j, k});
  }
  double u(point x) const { return u_[x[0] + (n_[0] + 1) * (x[1] + (n_[1] + 1) * x[2])]; }
  double step(int d) const { return (p_.axis[d].to - p_.axis[d].from) / static_cast<double>(n_[d]); }
  double sine(int64_t j) const { return std::sin(p_.axis[1].from + static_cast<double>(j) * step(1)); }
  orvo_poisson_end end(int d, bool high) const { return high ? p_.axis[d].high : p_.axis[d].low; }
  // Tells whether x lies on an end of axis d that has this kind. The test of the rank comes first
  // because an unused axis has 0 intervals, and its coordinate 0 would pass for an end.
  bool on(orvo_poisson_end kind, int d, point x) const {
    return d < p_.rank && (x[d] == 0 || x[d] == n_[d]) && end(d, x[d] > 0) == kind;
  }
  bool is_given(point x) const { return on(value, 0, x) || on(value, 1, x) || on(value, 2, x); }

  /// The point that this one repeats
  point origin_of(point x) const {
    // The far end of a periodic axis is its start, and a whole row at a pole is a single point,
    // represented by its first entry.
    for (int d = 0; d < p_.rank; ++d)
      if (on(periodic, d, x)) x[d] = 0;
    if (on(pole, 1, x)) x[0] = 0;
    return x;
  }

  // The point's share in the mean: half on slope and periodic ends, as in the trapezoidal rule,
  // and the sine of the row on a sphere.
  double weight(point x) const {
    double w = 1;
    for (int d = 0; d < p_.rank; ++d)
      if (on(slope, d, x) || on(periodic, d, x)) w /= 2;
    // At a pole, sine(1) / 8 makes the flows balance: times the 4 in differences it gives sine(1)
    // / 2, which is what the next row has towards the pole, where the sine is 0.
    if (p_.sphere) w *= on(pole, 1, x) ? sine(1) / 8 : sine(x[1]);
    return w;
  }

  // The value one step from x along axis d, also beyond an end. Points with given values and poles
  // never ask for it, so past the end only periodic and slope remain.
  double neighbour(point x, int d, bool high) const {
    point y = x;
    y[d] += high ? 1 : -1;
    if (y[d] >= 0 && y[d] <= n_[d]) return u(y);
    if (end(d, high) == periodic) {
      // Points 0 and n are the same, so the step from n leads to 1 and the step from 0 to n - 1.
      y[d] = high ? 1 : n_[d] - 1;
      return u(y);
    }
    // The slope is taken outwards at both ends: (outside - mirror) / (2 step) = slope gives the
    // value outside.
    y[d] = high ? n_[d] - 1 : 1;
    // The two other axes in rising order; the lower one runs fastest within a face.
    const int first = d == 0 ? 1 : 0, second = d == 2 ? 1 : 2;
    return u(y) + 2 * step(d) * slopes_[2 * d + (high ? 1 : 0)][x[first] + (n_[first] + 1) * x[second]];
  }

  // Minus the Laplacian of u plus q u at a point without a given value.
  double differences(point x) const {
    double f = p_.q * u(x);
    if (on(pole, 1, x)) {
      double ring = 0;
      // The mean over the row next to the pole; the loop stops before n_[0], which repeats point
      // 0.
      for (int64_t i = 0; i < n_[0]; ++i) ring += u({i, x[1] == 0 ? 1 : n_[1] - 1, 0}) / static_cast<double>(n_[0]);
      return f + 4 * (u(x) - ring) / (step(1) * step(1));
    }
    for (int d = 0; d < p_.rank; ++d) {
      for (const bool high : {false, true}) {
        // The two sides together give (2 u - left - right) / step^2.
        double factor = 1 / (step(d) * step(d));
        if (p_.sphere && d == 0) factor /= sine(x[1]) * sine(x[1]);
        // The mean sine of the two rows stands for the sine halfway between them. Multiplied by
        // the row's weight it is the same seen from either row, so the flows cancel in the
        // weighted sum.
        if (p_.sphere && d == 1) factor *= (sine(x[1]) + sine(x[1] + (high ? 1 : -1))) / 2 / sine(x[1]);
        f += factor * (u(x) - neighbour(x, d, high));
      }
    }
    return f;
  }

  orvo_poisson_problem p_;
  // Axes beyond the rank stay at 0.
  point n_ = {};
  bool singular_;
  std::vector<double> u_;
  std::vector<R> slopes_[6], grid_;
};

template <class R>
struct Poisson : testing::Test {
  static void check(orvo_poisson_problem p, int team) {
    const with_threads threads(team);
    // With q = 0 the ends decide whether the problem is singular; with 2.5 it never is.
    for (const double q : {0.0, 2.5}) {
      p.q = q;
      discrete_problem<R> problem(p);
      ASSERT_EQ(problem.solve(), ORVO_POISSON_OK);
      EXPECT_TRUE(problem.is_right());
    }
  }
};
using reals = testing::Types<float, double>;
TYPED_TEST_SUITE(Poisson, reals);

TYPED_TEST(Poisson, EveryPairOfEndsOnABox) {
  constexpr int teams[] = {1, 3, 8};
  const std::vector<int64_t> shapes[] = {{14, 10}, {2, 2}, {71, 13}, {14, 10, 13}, {2, 3, 2}, {35, 13, 4}};
  for (const auto& intervals : shapes) {
    orvo_poisson_problem p{};
    p.rank = static_cast<int>(intervals.size());
    // The code's base-5 digits choose a pair for each axis: 5^2 or 5^3 combinations.
    for (int code = 0; code < (p.rank == 2 ? 25 : 125); ++code) {
      for (int d = 0, rest = code; d < p.rank; ++d, rest /= 5) {
        const auto [low, high] = pairs[rest % 5];
        // Periodic axes other than the last need an even number of intervals, so 71 becomes 72.
        // The last may stay odd.
        const int64_t n = intervals[d] + (low == periodic && d < p.rank - 1 ? intervals[d] % 2 : 0);
        // The lengths differ, 1, 1.3 and 1.6, so a mix-up of axes shows.
        p.axis[d] = {n, -0.25, 0.75 + 0.3 * d, low, high};
      }
      SCOPED_TRACE(testing::PrintToString(intervals) + ", ends " + std::to_string(code));
      this->check(p, teams[code % 3]);
    }
  }
}

TYPED_TEST(Poisson, BandsAndWholeSpheres) {
  for (const int64_t nx : {2, 14, 72}) {
    for (const auto& [low, high] : pairs) {
      // The first member, single, is set again by discrete_problem, and the last, q, by check.
      this->check({false, true, 2, {{nx, 0, 2, low, high}, {11, 0.4, 2.2, value, value}}, 0}, 3);
      // The rows at 0 and pi have sine 0, but their values are given, so nothing is divided by it.
      this->check({false, true, 2, {{nx, 0, 2, low, high}, {11, 0, pi, value, value}}, 0}, 1);
    }
    this->check({false, true, 2, {{nx, 0, 2 * pi, periodic, periodic}, {11, 0, pi, pole, pole}}, 0}, 8);
  }
}

TYPED_TEST(Poisson, ReportsEveryLackOfMemory) {
  const with_threads threads(3);
  discrete_problem<TypeParam> problem(
      {false, false, 3, {{4, 0, 1, periodic, periodic}, {19, 0, 1, value, slope}, {19, 0, 1, periodic, periodic}}, 0});
  orvo_poisson_status status;
  with_failing_allocations(
      [&] { status = problem.solve(); },
      [&](int64_t n) {
        // A failing allocation may be reported or be got over, but a solve that claims success has
        // to be right.
        EXPECT_TRUE(status == ORVO_POISSON_NO_MEMORY || (status == ORVO_POISSON_OK && problem.is_right())) << n;
      });
  EXPECT_EQ(status, ORVO_POISSON_OK);
}

/// The greatest error for a solution u of -Laplace(u) = eigenvalue u
double smooth_error(const orvo_poisson_problem& p, double eigenvalue, double (*u)(double, double)) {
  std::vector<double> exact, grid;
  const auto at = [&](int d, int64_t i) {
    return p.axis[d].to * static_cast<double>(i) / static_cast<double>(p.axis[d].intervals);
  };
  for (int64_t j = 0; j <= p.axis[1].intervals; ++j)
    for (int64_t i = 0; i <= p.axis[0].intervals; ++i) exact.push_back(u(at(0, i), at(1, j)));
  // The same grid serves as right-hand side and as given values, which works because u is 0 on the
  // value end used here.
  for (const double v : exact) grid.push_back(eigenvalue * v);
  EXPECT_EQ(solve(p, grid.data()), ORVO_POISSON_OK);
  double error = 0;
  for (size_t i = 0; i < grid.size(); ++i) error = std::max(error, std::abs(grid[i] - exact[i]));
  return error;
}

TEST(Poisson, IsOfSecondOrder) {
  // cos(2x) sin(3y) has eigenvalue 4 + 9 = 13, is 0 at y = 0 and has slope 0 on the other ends, so
  // no slopes are passed.
  const auto box = [](int64_t n) {
    return smooth_error({false, false, 2, {{n, 0, pi, slope, slope}, {n, 0, pi / 2, value, slope}}, 0}, 13,
                        [](double x, double y) { return std::cos(2 * x) * std::sin(3 * y); });
  };
  const auto sphere = [](int64_t n) {
    // A spherical harmonic of degree 1, with eigenvalue 1 * 2 = 2 and mean 0, as the singular
    // problem requires.
    return smooth_error({false, true, 2, {{2 * n, 0, 2 * pi, periodic, periodic}, {n, 0, pi, pole, pole}}, 0}, 2,
                        [](double x, double y) { return std::cos(y) + std::sin(y) * std::cos(x); });
  };
  // Halving the step divides a second-order error by 4.
  EXPECT_NEAR(box(32) / box(64), 4, 0.1);
  EXPECT_NEAR(sphere(32) / sphere(64), 4, 0.3);
}

TEST(Poisson, FailsWhereThePrecisionLosesQOrAMode) {
  const auto failed = [](const orvo_poisson_problem& p) {
    // Sized for rank 3. For rank 2 only the first 81 entries belong to the grid, and the
    // right-hand side is 0.
    std::vector<float> grid(9 * 9 * 9);
    grid[3 * 81 + 30] = 1;  // these cancel, so that the last pivot's right-hand side is 0 too
    grid[5 * 81 + 30] = -1;
    return solve(p, grid.data()) == ORVO_POISSON_FAILED;
  };
  for (const orvo_poisson_end end : {slope, periodic})
    for (const int rank : {2, 3}) {
      const orvo_poisson_axis side{8, 0, 1, end, end};
      // The step is 1/8, so q enters as q / 64 next to 2, where floats are 2.4e-7 apart: 1e-12
      // vanishes entirely.
      EXPECT_TRUE(failed({true, false, rank, {side, side, side}, 1e-12}));
      EXPECT_TRUE(failed({true, false, rank, {side, side, side}, 1e-5}));  // 2 + q / 64 is off by half of that
      // 1e-3 / 64 = 1.6e-5 is some 65 of those gaps, enough to go on.
      EXPECT_FALSE(failed({true, false, rank, {side, side, side}, 1e-3}));
      orvo_poisson_problem p{true, false, rank, {side, side, side}, 0};
      for (int long_axis = 0; long_axis < rank - 1; ++long_axis) {
        // The steps are now 75 against 1/8, so differences along the long axis weigh only (0.125 /
        // 75)^2 = 2.8e-6 of those along the last one.
        p.axis[long_axis].to = 600;  // some of the mode would be left, but not most of it
        EXPECT_TRUE(failed(p)) << long_axis;
        p.axis[long_axis].to = 1;
      }
    }
  for (const orvo_poisson_end high : {value, slope}) {
    const orvo_poisson_axis across{4, 0, 1, slope, slope};
    std::vector<float> grid(5 * 4001);
    const auto loses = [&](int64_t n) {
      return solve({true, false, 2, {across, {n, 0, 1, value, high}}, 0}, grid.data()) == ORVO_POISSON_FAILED;
    };
    // Between two given values the longest wave adds (pi / 4000)^2 = 6.2e-7 to the pivots, less
    // than three gaps between floats near 2. With 900 intervals it is 1.2e-5.
    EXPECT_TRUE(loses(4000));  // the longest wave along the last axis would be off by a fifth
    EXPECT_FALSE(loses(900));
  }
  for (const orvo_poisson_end end : {periodic, slope}) {  // nothing given, and the other axis is short
    const orvo_poisson_axis across{4, 0, 0.01, end, end};
    std::vector<float> grid(5 * 8001);
    const auto loses = [&](int64_t n) {
      return solve({true, false, 2, {across, {n, 0, 1, end, end}}, 0}, grid.data()) == ORVO_POISSON_FAILED;
    };
    // One line for both kinds of end: periodic has to fail, slope to succeed. The longest periodic
    // wave, (2 pi / 8000)^2, is as small as the one above at 4000.
    EXPECT_EQ(loses(8000), end == periodic);  // by a fifth; between slopes nothing is lost
    EXPECT_FALSE(loses(3000));
  }
  const orvo_poisson_axis ring{8, 0, 2 * pi, periodic, periodic}, poles{8, 0, pi, pole, pole};
  // The step pi / 8 has the square 0.154, so q counts for 1.5e-8 here and for 1.5e-6 in the next
  // line, below and above the gap of 2.4e-7.
  EXPECT_TRUE(failed({true, true, 2, {ring, poles}, 1e-7}));
  EXPECT_FALSE(failed({true, true, 2, {ring, poles}, 1e-5}));
}

TEST(Poisson, RefusesBadProblems) {
  constexpr orvo_poisson_axis plain{4, 0, 1, value, value}, ring{4, 0, 2 * pi, periodic, periodic},
      poles{4, 0, pi, pole, pole};
  // Two such axes have about 2^80 points, more than 64 bits can count.
  constexpr orvo_poisson_axis huge{int64_t{1} << 40, 0, 1, value, value};
  // In order: rank 1, q negative or NaN, one interval, an empty axis, periodic without its
  // partner, an odd periodic first axis, too many points, steps whose squares leave the range of
  // float on either side, and poles off a sphere. Then spheres: a first axis not periodic beside
  // poles, a pole not at pi, a band reaching past pi, a slope along the second axis, and rank 3.
  const orvo_poisson_problem bad[] = {{false, false, 1, {plain}, 0},
                                      {false, false, 2, {plain, plain}, -1},
                                      {false, false, 2, {plain, plain}, NAN},
                                      {false, false, 2, {plain, {1, 0, 1, value, value}}, 0},
                                      {false, false, 2, {plain, {4, 1, 1, value, value}}, 0},
                                      {false, false, 2, {plain, {4, 0, 1, value, periodic}}, 0},
                                      {false, false, 2, {{5, 0, 1, periodic, periodic}, plain}, 0},
                                      {false, false, 2, {huge, huge}, 0},
                                      {true, false, 2, {plain, {4, 0, 1e-25, value, value}}, 0},
                                      {true, false, 2, {plain, {4, 0, 1e25, value, value}}, 0},
                                      {false, false, 2, {ring, poles}, 0},
                                      {false, true, 2, {plain, poles}, 0},
                                      {false, true, 2, {ring, {4, 0, 3, pole, pole}}, 0},
                                      {false, true, 2, {ring, {4, 0, 4, value, value}}, 0},
                                      {false, true, 2, {ring, {4, 0, 1, value, slope}}, 0},
                                      {false, true, 3, {ring, plain, plain}, 0}};
  for (const auto& p : bad) {
    orvo_poisson* solver;
    EXPECT_EQ(orvo_poisson_prepare(&p, &solver), ORVO_POISSON_BAD_ARGUMENT) << &p - bad;
    // The general sentence is not enough: the text after a refusal has to be another one.
    EXPECT_STRNE(orvo_poisson_status_text(ORVO_POISSON_BAD_ARGUMENT), "an argument is missing or out of range");
  }
}

}  // namespace
