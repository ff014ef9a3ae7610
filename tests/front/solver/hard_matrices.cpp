// Matrices that are not grids, through the C interface, judged by their backward error.
#include <numeric>

#include "tests/support/solver/on_disk.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

constexpr double most_eps = 100;

template <class T>
::testing::AssertionResult solved(const solver_handle& solver, const sparse_system<T>& a, int64_t nrhs = 1,
                                  const orvo_solve_options& options = {}) {
  const sparse_system<T> applied = a.with_operation(options.operation);
  const std::vector<T> b = applied.times(random_values<T>(a.n() * nrhs));
  std::vector<T> x;
  const orvo_solver_status status = solver.solve(b, x, nrhs, options);
  const double error = applied.backward_error(b, x);
  if (status == ORVO_SOLVER_OK && error <= most_eps) return ::testing::AssertionSuccess();
  return ::testing::AssertionFailure() << orvo_solver_status_text(status) << ", " << error << " eps, kind " << a.kind;
}

template <class T>
::testing::AssertionResult solves(const sparse_system<T>& a, const orvo_solver_options& options = {}) {
  const caller_matrix<T> stored(a);
  const solver_handle solver(stored.description(), options);
  const orvo_solver_status status = solver.status == ORVO_SOLVER_OK ? solver.factor(stored.values) : solver.status;
  if (status != ORVO_SOLVER_OK)
    return ::testing::AssertionFailure() << orvo_solver_status_text(status) << ", kind " << a.kind;
  return solved(solver, a);
}

template <class T>
class HardMatrices : public ::testing::Test {};
TYPED_TEST_SUITE(HardMatrices, precisions);

TYPED_TEST(HardMatrices, SaddlePointWithItsInertia) {
  using T = TypeParam;
  const sparse_system<T> a = saddle_point<T>(8, 200);
  const caller_matrix<T, int64_t> stored(a, {.base = 1});
  const solver_handle solver(stored.description());
  ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  EXPECT_TRUE(solved(solver, a));
  const orvo_solver_statistics figures = solver.statistics();
  EXPECT_EQ(figures.perturbed_pivots, 0);
  EXPECT_EQ(figures.positive_pivots, 512);
  EXPECT_EQ(figures.negative_pivots, 200);
}

TYPED_TEST(HardMatrices, SaddlePointAnalysedWithOtherValuesOrNone) {
  using T = TypeParam;
  const caller_matrix<T> stored(saddle_point<T>(8, 200));
  const std::vector<T> ones(stored.values.size(), 1);
  for (const T* known : {ones.data(), static_cast<const T*>(nullptr)}) {
    orvo_solver_matrix description = stored.description();
    description.values = known;
    const solver_handle solver(description);
    ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
    EXPECT_EQ(solver.statistics().perturbed_pivots, 0);
    EXPECT_EQ(solver.statistics().negative_pivots, 200);
  }
}

TYPED_TEST(HardMatrices, BoundaryValuesStayAsTheyAreGiven) {
  // In their columns other entries are as large. Rounding would blur the values if one of those became the pivot.
  using T = TypeParam;
  constexpr int64_t n = 60;
  sparse_system<T> a(ORVO_SOLVER_GENERAL, n);
  random_numbers<T> next;
  for (int64_t i = 0; i < n; ++i) {
    if (i % 3 == 0) {
      a.set(i, i, 1);
      continue;
    }
    for (const int64_t j : {i, (i + 1) % n, (i + 2) % n, (i + 7) % n, (i + 31) % n})
      a.set(i, j, std::real(next()) > 0 ? T(1) : T(-1));
  }
  const sparse_system<T> transposed = a.with_operation(ORVO_SOLVER_TRANSPOSED);
  for (const auto operation : {ORVO_SOLVER_PLAIN, ORVO_SOLVER_TRANSPOSED}) {
    const caller_matrix<T> stored(operation == ORVO_SOLVER_PLAIN ? a : transposed);
    const solver_handle solver(stored.description());
    ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
    orvo_solve_options unchecked = {};
    unchecked.operation = operation;
    unchecked.max_iterations = -1;
    const std::vector<T> b = random_values<T>(n);
    std::vector<T> x;
    ASSERT_EQ(solver.solve(b, x, 1, unchecked), ORVO_SOLVER_OK);
    for (int64_t i = 0; i < n; i += 3) EXPECT_EQ(x[i], b[i]) << operation << " " << i;
  }
}

TYPED_TEST(HardMatrices, SaddlePointGivenAsGeneral) {
  sparse_system<TypeParam> a = saddle_point<TypeParam>(8, 200);
  a.kind = ORVO_SOLVER_GENERAL;
  const caller_matrix<TypeParam> stored(a);
  const solver_handle solver(stored.description());
  ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  EXPECT_EQ(solver.statistics().perturbed_pivots, 0);
  EXPECT_TRUE(solved(solver, a));
}

TYPED_TEST(HardMatrices, PermutedAndBadlyScaled) {
  using T = TypeParam;
  const sparse_system<T> grid = dominant_grid<T>(ORVO_SOLVER_GENERAL, 7);
  std::vector<int64_t> place(grid.n());
  std::iota(place.begin(), place.end(), 0);
  std::shuffle(place.begin(), place.end(), std::mt19937(1));
  const auto powers = random_values<double>(2 * grid.n());
  sparse_system<T> a(ORVO_SOLVER_GENERAL, grid.n());
  for (int64_t i = 0; i < a.n(); ++i)
    for (const auto& [j, value] : grid.rows[i])
      a.set(place[i], j, value * real_of<T>(std::pow(10, 6 * powers[i] + 3 * powers[a.n() + j])));

  const caller_matrix<T> stored(a);
  const solver_handle solver(stored.description());
  ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  EXPECT_EQ(solver.statistics().perturbed_pivots, 0);
  for (const auto operation : {ORVO_SOLVER_PLAIN, ORVO_SOLVER_TRANSPOSED, ORVO_SOLVER_CONJUGATE_TRANSPOSED}) {
    orvo_solve_options options = {};
    options.operation = operation;
    EXPECT_TRUE(solved(solver, a, 3, options)) << operation;
  }
}

TYPED_TEST(HardMatrices, GivenValuesByLargeEntries) {
  // Two unknowns, each with a large entry of its own, or coupled by large entries. The rest of their rows matters to
  // A^T x = b, and the rest of their columns to A x = b.
  using T = TypeParam;
  const T large = real_of<T>(1e30);
  for (const T coupling : {T(1), large}) {
    sparse_system<T> a(ORVO_SOLVER_GENERAL, 3);
    for (int64_t i = 0; i < 3; ++i)
      for (int64_t j = 0; j < 3; ++j) a.set(i, j, 1);
    a.set(0, 0, large);
    a.set(1, 1, large);
    a.set(0, 1, coupling);
    a.set(1, 0, -coupling);
    const caller_matrix<T> stored(a);
    const solver_handle solver(stored.description());
    ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
    for (const auto operation : {ORVO_SOLVER_PLAIN, ORVO_SOLVER_TRANSPOSED, ORVO_SOLVER_CONJUGATE_TRANSPOSED}) {
      orvo_solve_options options = {};
      options.operation = operation;
      EXPECT_TRUE(solved(solver, a, 1, options)) << coupling << " " << operation;
      EXPECT_EQ(solver.statistics().iterations, 0) << coupling << " " << operation;
    }
  }
}

TYPED_TEST(HardMatrices, OddPatterns) {
  using T = TypeParam;
  const struct {
    const char* name;
    int64_t n;
    bool (*coupled)(int64_t i, int64_t j);
  } patterns[] = {{"one", 1, [](int64_t, int64_t) { return false; }},
                  {"two", 2, [](int64_t, int64_t) { return true; }},
                  {"diagonal", 700, [](int64_t, int64_t) { return false; }},
                  {"arrow", 700, [](int64_t i, int64_t j) { return i == 5 || j == 5; }},
                  {"components", 700, [](int64_t i, int64_t j) { return i % 233 == j % 233; }},
                  {"full", 150, [](int64_t, int64_t) { return true; }}};
  for (const auto& pattern : patterns)
    for (const orvo_solver_kind kind : all_kinds) {
      sparse_system<T> a(kind, pattern.n);
      random_numbers<T> next;
      for (int64_t i = 0; i < a.n(); ++i)
        for (int64_t j = 0; j < a.n(); ++j)
          if (pattern.coupled(i, j)) a.set(i, j, next());
      a.make_dominant();
      for (const orvo_solver_scheme scheme : {ORVO_SOLVER_QUEUE, ORVO_SOLVER_TREE_LEVELS}) {
        orvo_solver_options options = {};
        options.threads = 4;
        options.scheme = scheme;
        EXPECT_TRUE(solves(a, options)) << pattern.name << ", scheme " << scheme;
      }
    }
}

TYPED_TEST(HardMatrices, BandWhoseScalesWouldOverflow) {
  sparse_system<TypeParam> a(ORVO_SOLVER_GENERAL, 3000);
  for (int64_t i = 0; i < a.n(); ++i) {
    if (i > 0) a.set(i, i - 1, 3);
    a.set(i, i, -4);
    if (i + 1 < a.n()) a.set(i, i + 1, 1);
  }
  EXPECT_TRUE(solves(a));
}

TYPED_TEST(HardMatrices, CycleWithHardlyAnyMirrorImages) {
  // The pattern is symmetric, but only with its rows moved does the matrix have pivots.
  using T = TypeParam;
  sparse_system<T> a(ORVO_SOLVER_GENERAL, 500);
  for (int64_t i = 0; i < a.n(); ++i) {
    const int64_t next = (i + 1) % a.n();
    a.set(i, next, 1);
    a.set(i, i, epsilon<T>);
    a.set(next, i, epsilon<T>);
  }
  EXPECT_TRUE(solves(a));
}

TYPED_TEST(HardMatrices, RingWithASmallDiagonal) {
  // No diagonal entry is tiny, but the growth that each brings as a pivot multiplies.
  using T = TypeParam;
  sparse_system<T> a(ORVO_SOLVER_GENERAL, 40);
  std::minstd_rand random(24);
  const auto below = [&](int64_t count) { return static_cast<int64_t>(random() / 7 % count); };
  for (int64_t i = 0; i < a.n(); ++i) a.set(i, i, 1e-3);
  for (int64_t i = 0; i < a.n(); ++i) {
    const int64_t next = (i + 1) % a.n(), other = below(a.n());
    a.set(i, next, 1);
    a.set(next, i, below(2) == 0 ? -1 : 1);
    if (other != i) a.set(i, other, 1);  // one way only
  }
  orvo_solver_options options = {};
  options.threads = 1;  // the order depends on them
  EXPECT_TRUE(solves(a, options));
}

TEST(Circuit, SourcesFollowTheVoltageOfOtherNodes) {
  // A source has a diagonal entry of 0, and its row has entries that its column lacks.
  constexpr int64_t nodes = 20, sources = 10;
  for (unsigned seed = 1; seed <= 20; ++seed) {
    sparse_system<double> a(ORVO_SOLVER_GENERAL, nodes + sources);
    random_numbers<double> next(seed);
    const auto any_node = [&] { return std::lround((next() + 1) / 2 * (nodes - 1)); };
    const auto add = [&](int64_t i, int64_t j, double value) { a.set(i, j, a.at(i, j) + value); };
    for (int64_t i = 0; i < nodes; ++i) {
      add(i, i, 1e-3);
      for (int wire = 0; wire < 2; ++wire) {
        const int64_t j = any_node();
        const double conductance = std::pow(10, 6 * next());
        add(i, i, conductance);
        add(j, j, conductance);
        add(i, j, -conductance);
        add(j, i, -conductance);
      }
    }
    for (int64_t k = 0; k < sources; ++k) {
      add(k, nodes + k, 1);
      add(nodes + k, k, 1);
      add(nodes + k, any_node(), 10 * next());
    }
    const caller_matrix<double> stored(a);
    const solver_handle solver(stored.description());
    ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
    EXPECT_EQ(solver.statistics().perturbed_pivots, 0) << seed;
    EXPECT_TRUE(solved(solver, a)) << seed;
  }
}

TEST(Circuit, RingOfPowerStages) {
  // Each output is tied to two nodes that nothing else holds. Without them its pivot is 0, and only the next stage's
  // output, on the other side of the elimination tree, has another one for it.
  for (const int64_t stages : {9, 101, 201})
    for (const int threads : {1, 8}) {
      sparse_system<double> a(ORVO_SOLVER_GENERAL, 3 * stages);
      for (int64_t k = 0; k < stages; ++k) {
        const int64_t inner = stages + 2 * k, next = stages + 2 * ((k + 1) % stages);
        a.set(k, k, 0.3);
        for (const int64_t side : {0, 1}) {
          const double tie = 0.1 * (side + 1);
          a.set(k, inner + side, -tie);
          a.set(inner + side, k, -tie);
          a.set(inner + side, inner + side, tie);
          a.set(k, next + side, 3e-5 + 1e-5 * side);
        }
      }
      const caller_matrix<double> stored(a);
      orvo_solver_options options = {};
      options.threads = threads;
      const solver_handle solver(stored.description(), options);
      for (int step = 0; step < 2; ++step) {
        ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
        EXPECT_TRUE(solved(solver, a)) << stages << " stages, " << threads << " threads";
        EXPECT_LE(solver.statistics().iterations, 5);
      }
    }
}

TEST(OptimalControl, CostsNoMoreForASmallWeightOfTheControl) {
  // [I 0 K; 0 w I -I; K -I 0] for the states, the controls and the adjoint states of a grid
  constexpr int64_t side = 40, n = side * side;
  double operations[2];
  for (const double weight : {1e-2, 1e-10}) {
    sparse_system<double> a(ORVO_SOLVER_GENERAL, 3 * n);
    const auto set = [&](int64_t i, int64_t j, double value) {
      a.set(i, j, value);
      a.set(j, i, value);
    };
    for (int64_t i = 0; i < n; ++i) {
      set(i, i, 1);
      set(n + i, n + i, weight);
      set(2 * n + i, n + i, -1);
      set(2 * n + i, i, 4);
      for (const int64_t step : {int64_t{1}, side}) {
        if (i / step % side == side - 1) continue;
        set(2 * n + i, i + step, -1);
        set(2 * n + i + step, i, -1);
      }
    }
    const caller_matrix<double> stored(a);
    const solver_handle solver(stored.description());
    ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
    EXPECT_TRUE(solved(solver, a)) << weight;
    operations[weight < 1e-5 ? 1 : 0] = solver.statistics().factor_flops;
  }
  EXPECT_LT(operations[1], 3 * operations[0]);
}

TYPED_TEST(HardMatrices, ValuesThatAllChangeTheirSize) {
  using T = TypeParam;
  // Under the scales of one size, the values of the next would vanish or overflow.
  const real_of<T> huge = std::ldexp(real_of<T>(1), std::numeric_limits<real_of<T>>::max_exponent * 2 / 3);
  for (const orvo_solver_kind kind : {ORVO_SOLVER_GENERAL, ORVO_SOLVER_HERMITIAN}) {
    const sparse_system<T> grid = dominant_grid<T>(kind, 3);
    const solver_handle solver(caller_matrix<T>(grid).description());
    for (const real_of<T> size : {huge, 1 / huge, huge, 1 / huge}) {
      sparse_system<T> a = grid;
      for (auto& row : a.rows)
        for (auto& entry : row) entry.second *= size;
      ASSERT_EQ(solver.factor(caller_matrix<T>(a).values), ORVO_SOLVER_OK) << size;
      EXPECT_TRUE(solved(solver, a)) << size;
    }
  }
}

TYPED_TEST(HardMatrices, BlocksAndMergedRows) {
  using T = TypeParam;
  for (const orvo_solver_kind kind : all_kinds) {
    const sparse_system<T> a = dominant_grid<T>(kind, 4, {3});
    for (const row_format format : {row_format{1}, row_format{3, false}, row_format{3, true, 1}}) {
      const caller_matrix<T> stored(a, format);
      orvo_solver_options options = {};
      options.merge_percent = format.block_size == 1 ? 70 : 0;
      const solver_handle solver(stored.description(), options);
      ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
      orvo_solve_options transposed = {};
      transposed.operation = ORVO_SOLVER_TRANSPOSED;
      EXPECT_TRUE(solved(solver, a)) << format.block_size << " " << format.blocks_by_rows;
      EXPECT_TRUE(solved(solver, a, 2, transposed)) << format.block_size << " " << format.blocks_by_rows;
    }
  }
}

TYPED_TEST(HardMatrices, LongCantileversBendAsTheyShould) {
  // Their small pivots are sound: a force F at the free end bends them by F L^3 / 3 E I.
  using T = TypeParam;
  constexpr int64_t beams = 20;
  const int64_t elements = std::cbrt(2 / std::sqrt(epsilon<T>));
  for (const orvo_solver_kind kind : {ORVO_SOLVER_SYMMETRIC, ORVO_SOLVER_GENERAL}) {
    const sparse_system<T> a = cantilevers<T>(kind, beams, elements);
    const caller_matrix<T> stored(a);
    std::vector<T> b(a.n()), x;
    const auto free_end = [&](int64_t beam) { return 2 * (beam + 1) * elements - 2; };
    for (int64_t k = 0; k < beams; ++k) b[free_end(k)] = 3 * bending_stiffness(k) / std::pow(elements, 3);
    for (const int threads : {1, 8}) {
      SCOPED_TRACE(::testing::Message() << "kind " << kind << ", threads " << threads);
      orvo_solver_options options = {};
      options.threads = threads;
      const solver_handle solver(stored.description(), options);
      ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
      if (threads == 8) {
        EXPECT_GE(solver.statistics().perturbed_pivots, beams);
      }
      EXPECT_EQ(solver.solve(b, x), ORVO_SOLVER_OK);
      EXPECT_EQ(solver.statistics().iterations, 0);
      for (int64_t k = 0; k < beams; ++k) EXPECT_LT(std::abs(x[free_end(k)] - T(1)), 0.01);
    }
  }
}

TEST(LongCantilever, SwingsAsItShould) {
  // Inverse iteration finds the lowest frequency, (1.875 / L)^4. Rounding x alone leaves a residual as large as b.
  constexpr int64_t elements = 4000;
  const sparse_system<double> a = cantilevers<double>(ORVO_SOLVER_SYMMETRIC, 1, elements);
  orvo_solver_options options = {};
  options.threads = 8;
  const solver_handle solver(caller_matrix<double>(a).description(), options);
  ASSERT_EQ(solver.factor(caller_matrix<double>(a).values), ORVO_SOLVER_OK);
  ASSERT_GT(solver.statistics().perturbed_pivots, 0);
  std::vector<double> b = random_values<double>(a.n()), x;
  double largest = 0;
  for (int step = 0; step < 5; ++step) {
    EXPECT_EQ(solver.solve(b, x), ORVO_SOLVER_OK) << step;
    largest = std::abs(*std::ranges::max_element(x, {}, [](double value) { return std::abs(value); }));
    std::ranges::transform(x, b.begin(), [=](double value) { return value / largest; });
  }
  EXPECT_NEAR(std::pow(elements, 4) / largest, 12.36, 0.1);
}

TYPED_TEST(HardMatrices, NetworkWithHardlyAnyGround) {
  using T = TypeParam;
  // The last pivot is small but sound. Without any ground the matrix is singular.
  constexpr int64_t side = 8;
  for (const orvo_solver_kind kind : {ORVO_SOLVER_GENERAL, ORVO_SOLVER_SYMMETRIC})
    for (const real_of<T> ground : {std::pow(epsilon<T>, real_of<T>(0.65)), real_of<T>(0)}) {
      sparse_system<T> a(kind, side * side * side);
      a.set(0, 0, ground);
      for (int64_t i = 0; i < a.n(); ++i)
        for (const int64_t step : {int64_t{1}, side, side * side}) {
          if (i / step % side == side - 1) continue;
          a.set(i, i + step, -1);
          a.set(i + step, i, -1);
          for (const int64_t k : {i, i + step}) a.set(k, k, a.at(k, k) + T(1));
        }
      const caller_matrix<T> stored(a);
      orvo_solve_options changed = {};
      changed.changed_values = stored.values.data();
      changed.tolerance = most_eps * epsilon<T>;
      for (const int threads : {1, 2, 4}) {
        SCOPED_TRACE(::testing::Message() << "kind " << kind << ", ground " << ground << ", threads " << threads);
        orvo_solver_options options = {};
        options.threads = threads;
        const solver_handle solver(stored.description(), options);
        ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
        EXPECT_EQ(solver.statistics().perturbed_pivots, 1);
        for (const orvo_solve_options& how : {orvo_solve_options{}, changed}) {
          EXPECT_TRUE(solved(solver, a, 1, how));
          if (ground != 0) continue;
          std::vector<T> x;
          EXPECT_EQ(solver.solve(random_values<T>(a.n()), x, 1, how), ORVO_SOLVER_INACCURATE);
        }
      }
    }
}

TYPED_TEST(HardMatrices, TinyPairOfPivots) {
  using T = TypeParam;
  sparse_system<T> a(ORVO_SOLVER_SYMMETRIC, 3);
  a.set(0, 0, T(1));
  a.set(1, 2, T(100 * epsilon<T>));
  orvo_solver_options options = {};
  options.no_matching = 1;
  const caller_matrix<T> stored(a);
  const solver_handle solver(stored.description(), options);
  ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  EXPECT_EQ(solver.statistics().perturbed_pivots, 2) << "rounding may have made it";
  EXPECT_TRUE(solved(solver, a));
}

TEST(NewValues, MoveTheRowsWithTheLargeEntries) {
  // First the diagonal has them, then the entries beside it, then the diagonal again.
  const struct {
    int64_t n;
    double small;
  } rings[] = {{200, 0},
               {200, 0.3},    // the old scales still suit the new values
               {1000, 0.3}};  // with the rows out of place the factor overflows
  const scratch_directory directory;
  for (orvo_solver_options options : {orvo_solver_options{}, directory.options(0, 2)})
    for (const auto& ring : rings) {
      options.keep_diagonals = 1;
      sparse_system<double> a(ORVO_SOLVER_GENERAL, ring.n);
      a.set_ring(1, ring.small);
      const solver_handle solver(caller_matrix<double>(a).description(), options);
      for (const bool on_diagonal : {true, false, true}) {
        SCOPED_TRACE(::testing::Message() << ring.n << ", " << ring.small << ", " << on_diagonal);
        a.set_ring(on_diagonal ? 1 : ring.small, on_diagonal ? ring.small : 1);
        ASSERT_EQ(solver.factor(caller_matrix<double>(a).values), ORVO_SOLVER_OK);
        EXPECT_TRUE(solved(solver, a, 3));
        std::vector<int64_t> order(a.n());
        std::vector<double> diagonal(a.n()), pivots(a.n());
        ASSERT_EQ(orvo_solver_get_order(solver.get(), order.data()), ORVO_SOLVER_OK);
        ASSERT_EQ(orvo_solver_get_diagonals(solver.get(), diagonal.data(), pivots.data()), ORVO_SOLVER_OK);
        for (int64_t k = 0; k < a.n(); ++k) ASSERT_EQ(diagonal[k], a.at(order[k], order[k]));
      }
    }
}

TEST(SinglePrecision, NearlyAccurateAfterARaisedPivot) {
  // The corrections stall at 70 eps: too much to be accepted, and little enough to tempt one not to iterate.
  sparse_system<float> a(ORVO_SOLVER_GENERAL, 2);
  a.set(0, 0, 1);
  a.set(0, 1, 1);
  a.set(1, 0, 1);
  a.set(1, 1, 1 + 0x1p-15F);
  orvo_solver_options options = {};
  options.small_pivot = std::sqrt(epsilon<float>);
  const solver_handle solver(caller_matrix<float>(a).description(), options);
  ASSERT_EQ(solver.factor(caller_matrix<float>(a).values), ORVO_SOLVER_OK);
  ASSERT_EQ(solver.statistics().perturbed_pivots, 1);
  const std::vector<float> b = a.times({1, 0.5F});
  std::vector<float> x;
  EXPECT_EQ(solver.solve(b, x), ORVO_SOLVER_OK);
  EXPECT_LE(a.backward_error(b, x), most_eps) << solver.statistics().backward_error / epsilon<float>;
}

TEST(SinglePrecision, EntriesWhoseModulusOverflows) {
  using T = std::complex<float>;
  sparse_system<T> a(ORVO_SOLVER_GENERAL, 2);
  a.set(0, 0, 1e38F);
  a.set(1, 0, 1);
  a.set(1, 1, {3e38F, 3e38F});
  const caller_matrix<T> stored(a);
  const solver_handle solver(stored.description());
  ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  const std::vector<T> b = {1, 1e30F};
  std::vector<T> x;
  const orvo_solver_status status = solver.solve(b, x);
  EXPECT_TRUE(status == ORVO_SOLVER_INACCURATE || a.backward_error(b, x) <= most_eps) << status;
}

TYPED_TEST(HardMatrices, ProductsThatVanishOrOverflow) {
  // A raised pivot makes the first x wrong, and in the caller's units its residual looks fine.
  using T = TypeParam;
  using limits = std::numeric_limits<real_of<T>>;
  const real_of<T> tiny = std::ldexp(real_of<T>(1), limits::min_exponent * 2 / 3);
  const real_of<T> huge = std::ldexp(real_of<T>(1), limits::max_exponent - 15);
  const real_of<T> nearly = 1 + std::sqrt(limits::epsilon());
  const struct {
    real_of<T> a[4], x;
    bool may_be_refused;
  } systems[] = {{{tiny, tiny, 0, 1}, tiny, true}, {{huge, huge, huge, huge * nearly}, 20000, false}};
  for (const auto& system : systems) {
    sparse_system<T> a(ORVO_SOLVER_GENERAL, 2);
    for (int64_t k = 0; k < 4; ++k)
      if (system.a[k] != 0) a.set(k / 2, k % 2, system.a[k]);
    const caller_matrix<T> stored(a);
    orvo_solver_options options = {};
    options.no_matching = 1;  // scaled, the first one would have sound pivots
    const solver_handle solver(stored.description(), options);
    ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
    std::vector<T> b = a.times({-system.x, system.x, system.x, -system.x}), x;
    const orvo_solver_status status = solver.solve(b, x, 2);
    if (status == ORVO_SOLVER_INACCURATE && system.may_be_refused) continue;
    EXPECT_EQ(status, ORVO_SOLVER_OK);
    EXPECT_LE(a.backward_error(b, x), most_eps);
  }
}

TYPED_TEST(HardMatrices, NoSolutionIsNeverOk) {
  using T = TypeParam;
  // Two rows that are the same, or only so in exact arithmetic, with different right-hand sides
  for (const real_of<T> ratio : {1.0, 0.3})
    for (const double small_pivot : {0.0, -1.0}) {
      sparse_system<T> a = dominant_grid<T>(ORVO_SOLVER_GENERAL, 5);
      a.rows[72] = a.rows[73];
      for (auto& entry : a.rows[72]) entry.second *= ratio;
      const caller_matrix<T> stored(a);
      orvo_solver_options options = {};
      options.small_pivot = small_pivot;
      const solver_handle solver(stored.description(), options);
      const std::vector<T> b = random_values<T>(a.n());
      std::vector<T> x(a.n());
      const orvo_solver_status status =
          orvo_solver_factor_and_solve(solver.get(), stored.values.data(), b.data(), x.data(), nullptr);
      EXPECT_TRUE(status == ORVO_SOLVER_INACCURATE || status == ORVO_SOLVER_SINGULAR)
          << status << " " << ratio << " " << small_pivot;
    }
}

TEST(NoSolution, IsNoticedInAFreeBody) {
  // Its last pivot is rounding. If that is raised too little, x is so huge that b - A x rounds to 0.
  const double stiffness[3][3] = {{7, -3, -4}, {-3, 6, -3}, {-4, -3, 7}};
  sparse_system<double> a(ORVO_SOLVER_GENERAL, 3);
  for (int64_t i = 0; i < 3; ++i)
    for (int64_t j = 0; j < 3; ++j) a.set(i, j, stiffness[i][j]);
  const caller_matrix<double> stored(a);
  const solver_handle solver(stored.description());
  ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  std::vector<double> x;
  EXPECT_EQ(solver.solve({1, -3, 1}, x), ORVO_SOLVER_INACCURATE);
}

TEST(NoSolution, IsNoticedInAPartWithSmallLoads) {
  // Two chains of springs: one is held and has large loads, the other is free.
  constexpr int64_t length = 20;
  for (const orvo_solver_kind kind : {ORVO_SOLVER_GENERAL, ORVO_SOLVER_SYMMETRIC}) {
    sparse_system<double> a(kind, 2 * length);
    for (int64_t i = 0; i < a.n(); ++i) {
      const int64_t place = i % length;
      a.set(i, i, i == 0 || (0 < place && place < length - 1) ? 2 : 1);
      if (place > 0) a.set(i, i - 1, -1);
      if (place < length - 1) a.set(i, i + 1, -1);
    }
    const caller_matrix<double> stored(a);
    const solver_handle solver(stored.description());
    ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
    std::vector<double> b = random_values<double>(a.n()), x;
    for (int64_t i = 0; i < length; ++i) b[i] *= 1e10;
    EXPECT_EQ(solver.solve(b, x), ORVO_SOLVER_INACCURATE) << kind;
  }
}

TEST(ConvectionDiffusion, KeepsItsRows) {
  // The large entries lie beside the diagonal. With rows moved to them, elimination would be a recurrence that grows
  // exponentially.
  const scratch_directory directory;
  for (const int64_t side : {150, 151})
    for (const double peclet : {10, 100, 10'000})
      for (const bool rotating : {false, true}) {
        const sparse_system<double> a = convection_diffusion(side, peclet, rotating);
        const caller_matrix<double> stored(a);
        for (const orvo_solver_options& options : {orvo_solver_options{}, directory.options(0, 2)}) {
          SCOPED_TRACE(::testing::Message() << side << "^2, Peclet " << peclet << (rotating ? ", rotating" : "")
                                            << (options.directory ? ", on disk" : ""));
          const solver_handle solver(stored.description(), options);
          ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
          EXPECT_TRUE(solved(solver, a));
          EXPECT_LE(solver.statistics().iterations, 2);
        }
      }
}

TEST(SaddlePoint, ScalesFollowTheValues) {
  // As in an interior-point method: the diagonal spreads from one factorization to the next.
  sparse_system<double> a = saddle_point<double>(8, 200);
  for (int64_t i = 0; i < 512; ++i)
    for (auto& [j, value] : a.rows[i])
      if (j < 512 && j != i) value = 0;
  const solver_handle solver(caller_matrix<double>(a).description());
  const auto powers = random_values<double>(512);
  for (const double spread : {0, 3, 6}) {
    for (int64_t i = 0; i < 512; ++i) a.set(i, i, std::pow(10, spread * powers[i]));
    ASSERT_EQ(solver.factor(caller_matrix<double>(a).values), ORVO_SOLVER_OK);
    EXPECT_TRUE(solved(solver, a)) << spread;
  }
}

TEST(SaddlePoint, StrongConstraintsNeedLargerPivots) {
  // Unmatched, their pivots are rounding errors with large entries below them. Only in the second factor are they
  // raised by enough.
  const sparse_system<double> a = saddle_point<double>(5, 50, 1e5);
  const scratch_directory directory;
  for (orvo_solver_options options : {orvo_solver_options{}, directory.options(0, 2)}) {
    options.no_matching = 1;
    const solver_handle solver(caller_matrix<double>(a).description(), options);
    ASSERT_EQ(solver.factor(caller_matrix<double>(a).values), ORVO_SOLVER_OK);
    for (const int64_t nrhs : {1, 3}) {
      EXPECT_TRUE(solved(solver, a, nrhs)) << (options.directory ? "on disk" : "in memory");
      EXPECT_LE(solver.statistics().iterations, 5);
    }
  }
}

TEST(SaddlePoint, RefinementMakesRaisedPivotsGood) {
  // Unmatched, the constraints that are eliminated early have pivots of 0. Columns differ in the steps that they need,
  // and there are more of them than are refined at a time.
  const sparse_system<double> a = saddle_point<double>(5, 40);
  const caller_matrix<double> stored(a);
  orvo_solver_options options = {};
  options.no_matching = 1;
  const solver_handle solver(stored.description(), options);
  ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  ASSERT_GT(solver.statistics().perturbed_pivots, 0);

  constexpr int64_t nrhs = 70;
  std::vector<double> b = random_values<double>(a.n() * nrhs);
  std::fill_n(b.begin() + a.n(), a.n(), 0);
  std::vector<double> x = b;
  EXPECT_EQ(solver.solve(x, x, nrhs), ORVO_SOLVER_OK);
  EXPECT_LE(a.backward_error(b, x), most_eps);
  EXPECT_GT(solver.statistics().iterations, 0);
  EXPECT_LE(solver.statistics().backward_error, most_eps * epsilon<double>);

  orvo_solve_options unrefined = {};
  unrefined.max_iterations = -1;
  EXPECT_EQ(solver.solve(b, x, nrhs, unrefined), ORVO_SOLVER_OK);
  EXPECT_GT(a.backward_error(b, x), 1e4);
  EXPECT_LT(a.backward_error(b, x), 1e12);  // of 4e15
  EXPECT_EQ(solver.statistics().backward_error, -1);
}

}  // namespace
