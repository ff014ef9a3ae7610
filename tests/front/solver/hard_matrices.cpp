// Matrices that are not grids, through the C interface, judged by their backward error.
#include <numeric>

#include "tests/support/solver/on_disk.hpp"
#include "tests/support/solver/solved.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

// Matrices that are awkward to scale, order or pivot are built entry by entry, factored through a
// solver handle and solved, mostly with a bound on the backward error. In most tests a
// sparse_system is filled first, a caller_matrix made from it supplies the description and the
// values, and the handle takes the description when it is made and the values in factor. The
// statistics belong to the handle's latest work: perturbed pivots are read after factor,
// iterations after a solve. The typed tests run for each type in precisions, the others fix their
// own type. Each test makes its own matrices and handles, and random ones have fixed seeds or
// generators made afresh.
template <class T>
class HardMatrices : public ::testing::Test {};
TYPED_TEST_SUITE(HardMatrices, precisions);

// Every third row is a row of the identity, so its equation reads x[i] = b[i] and the solution
// must repeat b there to the last bit. The other rows hold entries of 1 or -1, as large as the
// boundary ones.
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
    // The five columns are distinct and wrap around: row 59 gets 59, 0, 1, 6 and 30. Of these 0, 6
    // and 30 belong to boundary unknowns, so the boundary columns do hold rivals for the pivot.
    for (const int64_t j : {i, (i + 1) % n, (i + 2) % n, (i + 7) % n, (i + 31) % n})
      a.set(i, j, std::real(next()) > 0 ? T(1) : T(-1));
  }
  const sparse_system<T> transposed = a.with_operation(ORVO_SOLVER_TRANSPOSED);
  for (const auto operation : {ORVO_SOLVER_PLAIN, ORVO_SOLVER_TRANSPOSED}) {
    // For the transposed solve it is A^T that is stored, and transposing it again gives A. The
    // equations, and with them the boundary rows, are therefore the same in both rounds.
    const caller_matrix<T> stored(operation == ORVO_SOLVER_PLAIN ? a : transposed);
    const solver_handle solver(stored.description());
    ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
    orvo_solve_options unchecked = {};
    unchecked.operation = operation;
    unchecked.max_iterations = -1;
    const std::vector<T> b = random_values<T>(n);
    std::vector<T> x;
    ASSERT_EQ(solver.solve(b, x, 1, unchecked), ORVO_SOLVER_OK);
    // The comparison is exact on purpose. A tolerance would hide the one rounding that the test is
    // about.
    for (int64_t i = 0; i < n; i += 3) EXPECT_EQ(x[i], b[i]) << operation << " " << i;
  }
}

// The rows of a well-behaved grid are shuffled and its rows and columns multiplied by widely
// spread powers of ten. Both can be undone by a row permutation and by scales, so the factor must
// get by without a perturbed pivot.
TYPED_TEST(HardMatrices, PermutedAndBadlyScaled) {
  using T = TypeParam;
  const sparse_system<T> grid = dominant_grid<T>(ORVO_SOLVER_GENERAL, 7);
  std::vector<int64_t> place(grid.n());
  std::iota(place.begin(), place.end(), 0);
  std::shuffle(place.begin(), place.end(), std::mt19937(1));
  // The first n numbers are exponents for the rows, the next n for the columns.
  const auto powers = random_values<double>(2 * grid.n());
  sparse_system<T> a(ORVO_SOLVER_GENERAL, grid.n());
  // Row i moves to place[i] while the columns stay, which takes the large entries off the
  // diagonal. Each factor is a product of a row part and a column part: exponents of 0.5 for the
  // row and -1 for the column give 10^(3 - 3) = 1.
  for (int64_t i = 0; i < a.n(); ++i)
    for (const auto& [j, value] : grid.rows[i])
      a.set(place[i], j, value * real_of<T>(std::pow(10, 6 * powers[i] + 3 * powers[a.n() + j])));

  const caller_matrix<T> stored(a);
  const solver_handle solver(stored.description());
  ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  EXPECT_EQ(solver.statistics().perturbed_pivots, 0);
  // One factor serves all three operations, so the row permutation and the scales have to be
  // applied the right way round in each.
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
  // This still fits in single precision, whose largest value is about 3.4e38, but its square does
  // not.
  const T large = real_of<T>(1e30);
  for (const T coupling : {T(1), large}) {
    sparse_system<T> a(ORVO_SOLVER_GENERAL, 3);
    // All nine entries start as 1, and the lines below replace four of them. With a coupling of 1
    // the rows are (1e30, 1, 1), (-1, 1e30, 1) and (1, 1, 1).
    for (int64_t i = 0; i < 3; ++i)
      for (int64_t j = 0; j < 3; ++j) a.set(i, j, 1);
    a.set(0, 0, large);
    a.set(1, 1, large);
    a.set(0, 1, coupling);
    // The sign keeps the leading 2 by 2 block regular when all four of its entries are large. Its
    // determinant is then 1e60 + 1e60, whereas equal signs would make it 0.
    a.set(1, 0, -coupling);
    const caller_matrix<T> stored(a);
    const solver_handle solver(stored.description());
    ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
    for (const auto operation : {ORVO_SOLVER_PLAIN, ORVO_SOLVER_TRANSPOSED, ORVO_SOLVER_CONJUGATE_TRANSPOSED}) {
      orvo_solve_options options = {};
      options.operation = operation;
      EXPECT_TRUE(solved(solver, a, 1, options)) << coupling << " " << operation;
      // The count is that of the solve on the line before. Zero means that the sweeps alone have
      // to be accurate enough, with no refinement to repair them.
      EXPECT_EQ(solver.statistics().iterations, 0) << coupling << " " << operation;
    }
  }
}

// Patterns at the extremes of what an ordering meets: no coupling, full coupling, one dense row
// and column, and many separate pieces. Each is tried for all kinds of matrix and under two
// schemes.
TYPED_TEST(HardMatrices, OddPatterns) {
  using T = TypeParam;
  const struct {
    const char* name;
    int64_t n;
    // Tells whether entry (i, j) is set. For "components" there are 233 separate dense pieces: 700
    // = 3 * 233 + 1, so remainder 0 has the four members 0, 233, 466 and 699, and each other
    // remainder has three.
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
      // This has to come after the loop, as it depends on the entries set there. Where the
      // predicate is false throughout, the loop sets nothing and the diagonal is left to this
      // call.
      a.make_dominant();
      for (const orvo_solver_scheme scheme : {ORVO_SOLVER_QUEUE, ORVO_SOLVER_TREE_LEVELS}) {
        orvo_solver_options options = {};
        options.threads = 4;
        options.scheme = scheme;
        EXPECT_TRUE(solves(a, options)) << pattern.name << ", scheme " << scheme;
      }
    }
}

// Each entry below the diagonal is three times its mirror image above. To make the two equal, the
// ratio of column scale to row scale would have to triple with each row, and 3^2999 is about
// 10^1431, while a double ends near 1.8e308.
TYPED_TEST(HardMatrices, BandWhoseScalesWouldOverflow) {
  sparse_system<TypeParam> a(ORVO_SOLVER_GENERAL, 3000);
  for (int64_t i = 0; i < a.n(); ++i) {
    if (i > 0) a.set(i, i - 1, 3);
    a.set(i, i, -4);
    if (i + 1 < a.n()) a.set(i, i + 1, 1);
  }
  EXPECT_TRUE(solves(a));
}

TYPED_TEST(HardMatrices, IsolatedUnknownWithATinyEntry) {
  // Its scale is near the end of the range, and without scales the zero on the diagonal would have no pivot.
  using T = TypeParam;
  sparse_system<T> a(ORVO_SOLVER_GENERAL, 4);
  // The reciprocals, 1e306 and 2e37, are still finite in their precision but leave little room for
  // a further factor. The entries themselves are still normal numbers.
  a.set(0, 0, sizeof(real_of<T>) == sizeof(double) ? real_of<T>(1e-306) : real_of<T>(5e-38));
  // Unknowns 1 and 2 have no diagonal entry, and the row and column of unknown 1 hold nothing but
  // the coupling to unknown 2. The block of unknowns 1 to 3 is regular all the same, with
  // determinant -1.
  a.set(1, 2, 1);
  a.set(2, 1, 1);
  a.set(2, 3, 1);
  a.set(3, 2, 1);
  a.set(3, 3, 1);
  const caller_matrix<T> stored(a);
  const solver_handle solver(stored.description());
  ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  EXPECT_EQ(solver.statistics().perturbed_pivots, 0);
  EXPECT_TRUE(solved(solver, a));
}

TYPED_TEST(HardMatrices, CycleWithHardlyAnyMirrorImages) {
  // The pattern is symmetric, but only with its rows moved does the matrix have pivots.
  using T = TypeParam;
  sparse_system<T> a(ORVO_SOLVER_GENERAL, 500);
  for (int64_t i = 0; i < a.n(); ++i) {
    const int64_t next = (i + 1) % a.n();
    // The ones lie at (0, 1), (1, 2) and so on to (499, 0), one in each row and each column.
    // Taking row i for unknown next puts them all on the diagonal, where otherwise there is just
    // epsilon.
    a.set(i, next, 1);
    a.set(i, i, epsilon<T>);
    a.set(next, i, epsilon<T>);
  }
  EXPECT_TRUE(solves(a));
}

// A pivot of 1e-3 between two entries of 1 makes an update of 1 * 1 / 1e-3 = 1000, and later
// pivots can build on that.
TYPED_TEST(HardMatrices, RingWithASmallDiagonal) {
  // No diagonal entry is tiny, but the growth that each brings as a pivot multiplies.
  using T = TypeParam;
  sparse_system<T> a(ORVO_SOLVER_GENERAL, 40);
  std::minstd_rand random(24);
  // Gives a number from 0 to count - 1. A draw of 700, for instance, becomes 100 and then, for a
  // count of 40, 20.
  const auto below = [&](int64_t count) { return static_cast<int64_t>(random() / 7 % count); };
  for (int64_t i = 0; i < a.n(); ++i) a.set(i, i, 1e-3);
  for (int64_t i = 0; i < a.n(); ++i) {
    const int64_t next = (i + 1) % a.n(), other = below(a.n());
    a.set(i, next, 1);
    a.set(next, i, below(2) == 0 ? -1 : 1);
    // A draw of i itself is skipped, or it would replace the small diagonal entry by 1. If other
    // is the node before i, the 1 replaces the sign drawn for that entry in the step before.
    if (other != i) a.set(i, other, 1);  // one way only
  }
  orvo_solver_options options = {};
  options.threads = 1;  // the order depends on them
  EXPECT_TRUE(solves(a, options));
}

// Unknowns 0 to 19 are the nodes, 20 to 29 the currents of the sources. Wires between random nodes
// have conductances spread over many powers of ten, and no pivot may be perturbed for any of the
// 20 seeds.
TEST(Circuit, SourcesFollowTheVoltageOfOtherNodes) {
  // A source has a diagonal entry of 0, and its row has entries that its column lacks.
  constexpr int64_t nodes = 20, sources = 10;
  for (unsigned seed = 1; seed <= 20; ++seed) {
    sparse_system<double> a(ORVO_SOLVER_GENERAL, nodes + sources);
    random_numbers<double> next(seed);
    // Maps a random number from [-1, 1] to a node: 0.5 gives 0.75 * 19 = 14.25 and so node 14.
    const auto any_node = [&] { return std::lround((next() + 1) / 2 * (nodes - 1)); };
    // Entries add up because set replaces. Two wires between the same nodes then act as the sum of
    // their conductances.
    const auto add = [&](int64_t i, int64_t j, double value) { a.set(i, j, a.at(i, j) + value); };
    for (int64_t i = 0; i < nodes; ++i) {
      // A small conductance to ground at each node. Without it the wires alone would leave the
      // node block singular, as their contributions to each row sum to 0.
      add(i, i, 1e-3);
      for (int wire = 0; wire < 2; ++wire) {
        // The draw may be i itself. The four contributions then cancel, up to rounding, and the
        // wire has no effect.
        const int64_t j = any_node();
        const double conductance = std::pow(10, 6 * next());
        add(i, i, conductance);
        add(j, j, conductance);
        add(i, j, -conductance);
        add(j, i, -conductance);
      }
    }
    for (int64_t k = 0; k < sources; ++k) {
      // Source k feeds its current into node k. Its row ties the voltage of node k to that of a
      // random node, and this last entry has no counterpart in the column unless the draw is k
      // again.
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

/// Each output is tied to two nodes that only have a small load, relative to the tie. Without them its pivot is 0, and
/// only the next stage's output, on the other side of the elimination tree, has another one for it.
static sparse_system<double> ring_of_power_stages(int64_t stages, double drive, double load) {
  // The outputs come first, as unknowns 0 to stages - 1, followed by two inner nodes for each
  // stage. There must be at least two stages, because with one next equals inner and the drive
  // would replace the ties.
  sparse_system<double> a(ORVO_SOLVER_GENERAL, 3 * stages);
  for (int64_t k = 0; k < stages; ++k) {
    // The last stage closes the ring: with 9 stages, stage 8 has its inner nodes at 25 and 26 and
    // drives those at 9 and 10.
    const int64_t inner = stages + 2 * k, next = stages + 2 * ((k + 1) % stages);
    // This is the sum of the two ties, 0.1 + 0.2. Eliminating the inner nodes leaves 0.3 * load /
    // (1 + load), which is 0 without a load and about 0.003 for a load of 0.01.
    a.set(k, k, 0.3);
    for (const int64_t side : {0, 1}) {
      const double tie = 0.1 * (side + 1);
      a.set(k, inner + side, -tie);
      a.set(inner + side, k, -tie);
      a.set(inner + side, inner + side, tie * (1 + load));
      // One way only, from row k to the inner nodes of the next stage. Without loads, and with b
      // zero at the inner nodes, these equal their output, so equation k shrinks to (3 + 4) *
      // drive * x[next output] = b[k].
      a.set(k, next + side, drive * (3 + side));
    }
  }
  return a;
}

TEST(Circuit, RingsOfPowerStages) {
  const struct {
    double drive, load;
  } rings[] = {{1e-5, 0}, {1e-2, 1e-2}, {1e-4, 1e-3}};  // with loads no pivot is tiny, but they multiply
  for (const auto& ring : rings)
    for (const int64_t stages : {9, 101, 201})
      for (const int threads : {1, 8}) {
        const sparse_system<double> a = ring_of_power_stages(stages, ring.drive, ring.load);
        const caller_matrix<double> stored(a);
        orvo_solver_options options = {};
        options.threads = threads;
        const solver_handle solver(stored.description(), options);
        // The second round factors the same values on a handle that has already solved, so
        // whatever the first round left behind must still give a good factor.
        for (int step = 0; step < 2; ++step) {
          SCOPED_TRACE(::testing::Message()
                       << stages << " stages, load " << ring.load << ", " << threads << " threads");
          ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
          EXPECT_TRUE(solved(solver, a));
          EXPECT_LE(solver.statistics().iterations, 10);
        }
      }
}

/// No order avoids all of their small pivots, and one for the present values may have more than a former one.
TEST(Circuit, ANewOrderIsKeptOnlyIfItIsNoWorse) {
  // Every pair of former and present drive is tried, equal ones included.
  constexpr double drives[] = {1, 0.3, 0.1, 0.03};
  for (const int64_t stages : {100, 150, 200})
    for (const double former : drives)
      for (const double present : drives) {
        // The drive changes values but not the pattern, so one handle can take the values of all
        // these rings.
        const auto ring = [&](double drive) { return caller_matrix<double>(ring_of_power_stages(stages, drive, 0)); };
        const solver_handle solver(ring(1).description());
        ASSERT_EQ(solver.factor(ring(former).values), ORVO_SOLVER_OK);
        ASSERT_EQ(solver.factor(ring(present).values), ORVO_SOLVER_OK);
        // Read before the solve, because the count after it is compared with this one. A solve
        // that exchanges the factor for one in another order must not end up with more small
        // pivots.
        const int64_t small_pivots = solver.statistics().perturbed_pivots;
        std::vector<double> x(3 * stages, 1);
        ASSERT_EQ(solver.solve(x, x, 1, unrefined()), ORVO_SOLVER_OK);
        EXPECT_LE(solver.statistics().perturbed_pivots, small_pivots)
            << stages << " stages, first " << former << ", then " << present;
      }
}

TEST(Circuit, ARefusedSolveLeavesTheFactorToTheNext) {
  const sparse_system<double> a = ring_of_power_stages(30, 1e-3, 0);
  const caller_matrix<double> stored(a);
  orvo_solver_options options = {};
  options.no_matching = 1;  // then only raised pivots make it usable
  const solver_handle solver(stored.description(), options);
  ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  // Made from a known solution, so the system has one of moderate size although the ring is nearly
  // singular.
  const std::vector<double> b = a.times(random_values<double>(a.n()));
  std::vector<double> x;
  // The same solve is asked for twice. Either may be refused as inaccurate, but any other error
  // fails the test.
  for (int step = 0; step < 2; ++step) {
    const orvo_solver_status status = solver.solve(b, x);
    EXPECT_TRUE(status == ORVO_SOLVER_OK || status == ORVO_SOLVER_INACCURATE) << step << ": " << status;
  }
}

TEST(Circuit, AnOverflowingSolutionSaysNothingOfTheNext) {
  const sparse_system<double> a = ring_of_power_stages(9, 1e-5, 0);
  const caller_matrix<double> stored(a);
  const solver_handle solver(stored.description());
  ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  std::vector<double> b(a.n()), x;
  // The first equation reduces to 7 * 1e-5 * x[1] = b[0], so x[1] would be about 1.4e312, beyond
  // the range of a double, although b itself is finite.
  b[0] = 1e308;
  EXPECT_EQ(solver.solve(b, x), ORVO_SOLVER_INACCURATE);
  // The factor is not renewed in between, so the failed solve must have left nothing in the handle
  // that spoils this one.
  EXPECT_TRUE(solved(solver, a));
}

TEST(OptimalControl, CostsNoMoreForASmallWeightOfTheControl) {
  // [I 0 K; 0 w I -I; K -I 0] for the states, the controls and the adjoint states of a grid
  constexpr int64_t side = 40, n = side * side;
  double operations[2];
  for (const double weight : {1e-2, 1e-10}) {
    sparse_system<double> a(ORVO_SOLVER_GENERAL, 3 * n);
    // Writes both mirror images, which keeps the matrix symmetric although it is passed as a
    // general one.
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
        // The last node of a grid line has no neighbour in this direction. Node 39 is skipped for
        // step 1, as 39 % 40 = 39, but for step 40 it gets node 79, as 39 / 40 = 0.
        if (i / step % side == side - 1) continue;
        set(2 * n + i, i + step, -1);
        set(2 * n + i + step, i, -1);
      }
    }
    const caller_matrix<double> stored(a);
    const solver_handle solver(stored.description());
    ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
    EXPECT_TRUE(solved(solver, a)) << weight;
    // Slot 0 belongs to the weight 1e-2 and slot 1 to 1e-10. Both are filled before the comparison
    // after the loop.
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
    // The sizes swing between 2^682 and 2^-682 in double precision, and between 2^85 and 2^-85 in
    // single. From one to the next the values change by a factor that the type itself cannot hold.
    // The handle sees each direction of the change, and returns to a size it has met before.
    for (const real_of<T> size : {huge, 1 / huge, huge, 1 / huge}) {
      sparse_system<T> a = grid;
      for (auto& row : a.rows)
        for (auto& entry : row) entry.second *= size;
      ASSERT_EQ(solver.factor(caller_matrix<T>(a).values), ORVO_SOLVER_OK) << size;
      EXPECT_TRUE(solved(solver, a)) << size;
    }
  }
}

// The same matrix is passed in as scalar rows and as blocks of 3 in two layouts. Whatever the
// storage, the plain and the transposed solve are judged against the one sparse_system.
TYPED_TEST(HardMatrices, BlocksAndMergedRows) {
  using T = TypeParam;
  for (const orvo_solver_kind kind : all_kinds) {
    const sparse_system<T> a = dominant_grid<T>(kind, 4, {3});
    for (const row_format format : {row_format{1}, row_format{3, false}, row_format{3, true, 1}}) {
      const caller_matrix<T> stored(a, format);
      orvo_solver_options options = {};
      // Merging is asked for with scalar rows alone, as the other formats already come in blocks.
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

TEST(NewValues, MoveTheRowsWithTheLargeEntries) {
  // First the diagonal has them, then the entries beside it, then the diagonal again.
  const struct {
    int64_t n;
    // The value of the entries that are not the large ones. With 0 the diagonal vanishes in the
    // second round, so the factor cannot do without moved rows.
    double small;
  } rings[] = {{200, 0},
               {200, 0.3},    // the old scales still suit the new values
               {1000, 0.3}};  // with the rows out of place the factor overflows
  const scratch_directory directory;
  // Runs in memory and then on disk. The options are a copy, since the body changes them.
  for (orvo_solver_options options : {orvo_solver_options{}, directory.options(0, 2)})
    for (const auto& ring : rings) {
      options.keep_diagonals = 1;
      sparse_system<double> a(ORVO_SOLVER_GENERAL, ring.n);
      a.set_ring(1, ring.small);
      const solver_handle solver(caller_matrix<double>(a).description(), options);
      for (const bool on_diagonal : {true, false, true}) {
        SCOPED_TRACE(::testing::Message() << ring.n << ", " << ring.small << ", " << on_diagonal);
        // For 0.3 the diagonal and the entries beside it go from (1, 0.3) to (0.3, 1) and back.
        // The handle stays the same, so its order has to follow the values both ways.
        a.set_ring(on_diagonal ? 1 : ring.small, on_diagonal ? ring.small : 1);
        ASSERT_EQ(solver.factor(caller_matrix<double>(a).values), ORVO_SOLVER_OK);
        EXPECT_TRUE(solved(solver, a, 3));
        std::vector<int64_t> order(a.n());
        std::vector<double> diagonal(a.n()), pivots(a.n());
        ASSERT_EQ(orvo_solver_get_order(solver.get(), order.data()), ORVO_SOLVER_OK);
        ASSERT_EQ(orvo_solver_get_diagonals(solver.get(), diagonal.data(), pivots.data()), ORVO_SOLVER_OK);
        // The diagonal must be that of the caller's matrix, exactly, whatever rows and scales the
        // factor uses. The order counts from 0 here.
        for (int64_t k = 0; k < a.n(); ++k) ASSERT_EQ(diagonal[k], a.at(order[k], order[k]));
      }
    }
}

TEST(SinglePrecision, EntriesWhoseModulusOverflows) {
  using T = std::complex<float>;
  sparse_system<T> a(ORVO_SOLVER_GENERAL, 2);
  a.set(0, 0, 1e38F);
  a.set(1, 0, 1);
  // Each part fits in a float, but the modulus is about 4.2e38, above the largest float of 3.4e38.
  a.set(1, 1, {3e38F, 3e38F});
  const caller_matrix<T> stored(a);
  const solver_handle solver(stored.description());
  ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  const std::vector<T> b = {1, 1e30F};
  std::vector<T> x;
  const orvo_solver_status status = solver.solve(b, x);
  // Refusing is allowed, and so is a good solution. What fails is a bad solution reported as a
  // success.
  EXPECT_TRUE(status == ORVO_SOLVER_INACCURATE || a.backward_error(b, x) <= most_eps) << status;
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
        // Both runs share one stored matrix, so a difference between them comes from where the
        // factor is kept.
        for (const orvo_solver_options& options : {orvo_solver_options{}, directory.options(0, 2)}) {
          SCOPED_TRACE(::testing::Message() << side << "^2, Peclet " << peclet << (rotating ? ", rotating" : "")
                                            << (options.directory ? ", on disk" : ""));
          const solver_handle solver(stored.description(), options);
          ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
          EXPECT_TRUE(solved(solver, a));
          // Growth during elimination would show up here as extra refinement steps, even where
          // refinement still rescues the solution.
          EXPECT_LE(solver.statistics().iterations, 2);
        }
      }
}

}  // namespace
