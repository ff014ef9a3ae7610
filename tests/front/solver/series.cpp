// Series of factorizations from one analysis, with values that go to and fro
#include "tests/support/solver/on_disk.hpp"
#include "tests/support/solver/solved.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

/// Resistors on a grid, and relays between neighbouring nodes: v_i = v_j where one is closed, else its current is 0.
class relays {
 public:
  relays() : a(ORVO_SOLVER_GENERAL, nodes + count) {
    // The conductance to ground keeps the grid's part regular, as the links alone give rows that
    // sum to 0.
    for (int64_t i = 0; i < nodes; ++i) add(i, i, 0.1);
    for (int64_t i = 0; i < nodes; ++i)
      for (const int64_t step : {int64_t{1}, side}) {
        // Skips a link that would leave the grid. For i = 39, step 1 gives 39 % 20 = 19 and is
        // skipped, while step 20 gives 39 / 20 % 20 = 1 and links 39 with 59.
        if (i / step % side == side - 1) continue;
        add(i, i, 1);
        add(i + step, i + step, 1);
        add(i, i + step, -1);
        add(i + step, i, -1);
      }
    // Each relay's current leaves one node and enters the next, whatever its state, so these
    // columns stay as they are in turn(). As 6 k is even, 6 k and 6 k + 1 lie in the same line of
    // 20 nodes. The last pair is 354 and 355, and no two relays share a node.
    for (int64_t k = 0; k < count; ++k) {
      a.set(first_node(k), nodes + k, 1);
      a.set(first_node(k) + 1, nodes + k, -1);
    }
    turn();
  }

  /// Closes some of them, and opens the others.
  void turn() {
    // Row nodes + k is v_i - v_j = 0 for a closed relay, with a 0 on the diagonal, and current = 0
    // for an open one. All three entries are set in both states, zeros included, because later
    // factorizations hand over only values for the pattern that was analysed.
    for (int64_t k = 0; k < count; ++k) {
      const bool closed = next_() > 0.4;
      a.set(nodes + k, first_node(k), closed ? 1 : 0);
      a.set(nodes + k, first_node(k) + 1, closed ? -1 : 0);
      a.set(nodes + k, nodes + k, closed ? 0 : 1);
    }
  }

  sparse_system<double> a;

 private:
  static constexpr int64_t side = 20, nodes = side * side, count = 60;
  static int64_t first_node(int64_t k) { return 6 * k; }
  // Adds to what is there, so an inner node with four links ends up with 4.1 on its diagonal and a
  // corner with 2.1.
  void add(int64_t i, int64_t j, double value) { a.set(i, j, a.at(i, j) + value); }

  random_numbers<double> next_{3};
};

TEST(Relays, KeepTheirOrderMostOfTheTime) {
  constexpr int steps = 40;
  relays circuit;
  const solver_handle solver(caller_matrix<double>(circuit.a).description());
  std::vector<int64_t> order(circuit.a.n()), last;
  int changes = 0;
  for (int step = 0; step < steps; ++step) {
    // The constructor has turned the relays once already, so even the first factorization has
    // other states than the matrix that was analysed.
    circuit.turn();
    ASSERT_EQ(solver.factor(caller_matrix<double>(circuit.a).values), ORVO_SOLVER_OK);
    EXPECT_TRUE(solved(solver, circuit.a)) << step;
    ASSERT_EQ(orvo_solver_get_order(solver.get(), order.data()), ORVO_SOLVER_OK);
    // `last` is empty at first, so step 0 counts as a change. Of the 10 that are allowed, 9 are
    // left for the other 39 steps.
    if (order != last) ++changes;
    last = order;
  }
  EXPECT_LE(changes, steps / 4);
}

/// Corrections take longer than a new order in the end.
TEST(Relays, ManySolvesOfAFactorAreCorrectedForAWhile) {
  relays circuit;
  const solver_handle solver(caller_matrix<double>(circuit.a).description());
  for (int step = 0; step < 3; ++step) {
    circuit.turn();
    ASSERT_EQ(solver.factor(caller_matrix<double>(circuit.a).values), ORVO_SOLVER_OK);
    int64_t corrections = 0;
    for (int k = 0; k < 200; ++k) {
      ASSERT_TRUE(solved(solver, circuit.a)) << step;
      corrections += solver.statistics().iterations;
    }
    // One correction in each of the 200 solves would already be too many, so the solver has to
    // stop relying on them at some point.
    EXPECT_LE(corrections, 150) << step;
  }
}

TEST(Relays, ASolveOfManyColumnsHasAnOrderOfItsOwn) {
  relays circuit;
  const solver_handle solver(caller_matrix<double>(circuit.a).description());
  for (int step = 0; step < 2; ++step) {
    circuit.turn();
    ASSERT_EQ(solver.factor(caller_matrix<double>(circuit.a).values), ORVO_SOLVER_OK);
  }
  std::vector<int64_t> former(circuit.a.n()), order(former);
  ASSERT_EQ(orvo_solver_get_order(solver.get(), former.data()), ORVO_SOLVER_OK);
  // The single column comes first: it must leave the order as the factorization left it, whereas
  // the 200 columns are expected to replace it, and both are compared with `former`.
  for (const int64_t nrhs : {1, 200}) {
    EXPECT_TRUE(solved(solver, circuit.a, nrhs));
    ASSERT_EQ(orvo_solver_get_order(solver.get(), order.data()), ORVO_SOLVER_OK);
    EXPECT_EQ(order == former, nrhs == 1);
  }
}

TEST(Relays, SolvesThatNothingCorrectsHaveAnOrderOfTheirOwn) {
  relays circuit;
  const solver_handle solver(caller_matrix<double>(circuit.a).description());
  for (int step = 0; step < 10; ++step) {
    circuit.turn();
    const caller_matrix<double> stored(circuit.a);
    const std::vector<double> b = circuit.a.times(random_values<double>(circuit.a.n()));
    std::vector<double> x(b.size());
    // Even steps factor and solve in two calls, odd ones in a single call, so both ways in must
    // find an order that does without corrections.
    if (step % 2 == 0) {
      ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
      ASSERT_EQ(solver.solve(b, x, 1, unrefined()), ORVO_SOLVER_OK);
    } else {
      const orvo_solve_options unchecked = unrefined();
      ASSERT_EQ(orvo_solver_factor_and_solve(solver.get(), stored.values.data(), b.data(), x.data(), &unchecked),
                ORVO_SOLVER_OK);
    }
    // The error is counted in units of epsilon, so 1e4 is about 2e-12.
    EXPECT_LE(circuit.a.backward_error(b, x), 1e4) << step;  // after a small pivot it is 1e7
  }
}

TEST(Relays, ShownPivotsAreThoseOfAnOrderOfTheirOwn) {
  for (const bool solving : {false, true}) {
    relays circuit;
    orvo_solver_options options = {};
    options.keep_diagonals = 1;
    const solver_handle solver(caller_matrix<double>(circuit.a).description(), options);
    std::vector<double> b(circuit.a.n(), 1), x(b.size()), of_matrix(b.size()), pivots(b.size());
    for (int step = 0; step < 10; ++step) {
      circuit.turn();
      const std::vector<double> values = caller_matrix<double>(circuit.a).values;
      const orvo_solver_status status =
          solving ? orvo_solver_factor_and_solve(solver.get(), values.data(), b.data(), x.data(), nullptr)
                  : solver.factor(values);
      ASSERT_EQ(status, ORVO_SOLVER_OK);
      ASSERT_EQ(orvo_solver_get_diagonals(solver.get(), of_matrix.data(), pivots.data()), ORVO_SOLVER_OK);
      // The matrix's nonzero entries are between 1 and 4.1 in modulus, so a pivot below 1e-6 would
      // point to cancellation in a poor order.
      for (const double pivot : pivots) EXPECT_GT(std::abs(pivot), 1e-6) << step;
    }
  }
}

/// Options with which a call that factors shows in `reports`
orvo_solver_options counting(int& reports) {
  orvo_solver_options options = {};
  // The options keep only the address, so the counter has to outlive the solver that is made with
  // them.
  options.context = &reports;
  // The lambda captures nothing, as it has to convert to a plain function pointer. The counter
  // reaches it through the context.
  options.progress = [](void* context, int) {
    ++*static_cast<int*>(context);
    return 0;
  };
  return options;
}

/// Each pair of regularized constraints that say the same leaves a small pivot in every order. Once that has shown, no
/// solve seeks another one.
TEST(Constraints, ThatAreRedundantKeepTheirOrder) {
  int reports = 0;
  const orvo_solver_options options = counting(reports);
  constexpr int64_t nodes = 300, pairs = 10;
  sparse_system<double> a(ORVO_SOLVER_SYMMETRIC, nodes + 2 * pairs);
  for (int64_t i = 0; i < nodes; ++i) {
    a.set(i, i, 2);
    if (i > 0) a.set(i - 1, i, -1);
  }
  for (int64_t k = 0; k < 2 * pairs; ++k) {
    // Constraints 2 p and 2 p + 1 both join nodes 30 p, 30 p + 1 and 30 p + 3, the second with
    // entries of 2 instead of 1, so it is twice the first.
    for (const int64_t i : {0, 1, 3}) a.set(k / 2 * 30 + i, nodes + k, 1 + k % 2);
    // This alone keeps the matrix regular. Once the nodes and the first constraint of a pair are
    // eliminated, about -5e-13 is left as the pivot of the second, hence one perturbed pivot for
    // each pair.
    a.set(nodes + k, nodes + k, -1e-13);
  }
  const solver_handle solver(caller_matrix<double>(a).description(), options);
  const std::vector<double> b(a.n(), 1);
  std::vector<double> x(a.n());
  for (int step = 0; step < 5; ++step) {
    // The diagonal moves between 2 and 2.6, which never falls below the sum of its neighbours'
    // moduli, so the nodes themselves add no small pivots.
    for (int64_t i = 0; i < nodes; ++i) a.set(i, i, 2 + 0.1 * ((i + step) % 7));
    ASSERT_EQ(solver.factor(caller_matrix<double>(a).values), ORVO_SOLVER_OK);
    EXPECT_EQ(solver.statistics().perturbed_pivots, pairs);
    // Forgets the reports of the factorization, so that only those made during the solve are
    // counted.
    reports = 0;
    ASSERT_EQ(solver.solve(b, x, 1, unrefined()), ORVO_SOLVER_OK);
    EXPECT_EQ(reports, 0) << step << ": the solve has factored";
  }
}

/// Nodes in a row, with groups of two constraints that may say the same, and a relay each
template <class Redundant>
sparse_system<double> constrained_nodes(Redundant&& redundant, bool closed) {
  constexpr int64_t groups = 10, nodes = 12 * groups;
  sparse_system<double> a(ORVO_SOLVER_SYMMETRIC, nodes + 3 * groups);
  for (int64_t i = 0; i < nodes; ++i) {
    a.set(i, i, 2);
    if (i > 0) a.set(i - 1, i, -1);
  }
  for (int64_t k = 0; k < groups; ++k) {
    const int64_t node = 12 * k, constraint = nodes + 3 * k, relay = constraint + 2;
    for (const int64_t c : {constraint, constraint + 1}) {
      a.set(node, c, 1);
      // The first constraint is on the sum of two nodes. The second is on their difference, or on
      // the same sum if the group is redundant.
      a.set(node + 2, c, c == constraint || redundant(k) ? 1 : -1);
      a.set(c, c, -1e-13);
    }
    a.set(node + 6, relay, closed ? 1 : 0);
    // The relay leads from place 6 of its group to place 9 of the next, and from the last group
    // round to node 129 % 120 = 9. It touches no node that a constraint has.
    a.set((node + 21) % nodes, relay, closed ? -1 : 0);
    a.set(relay, relay, closed ? 0 : 1);
  }
  return a;
}

/// Small pivots that no order avoids hide no others, even if these are fewer.
TEST(Constraints, ThatAreRedundantHideNoAvoidablePivots) {
  const sparse_system<double> a = constrained_nodes([](int64_t) { return false; }, true);
  const caller_matrix<double> stored(a), redundant(constrained_nodes([](int64_t) { return true; }, false));
  // Without values, the analysis cannot know that the closed relays have zeros on the diagonal.
  orvo_solver_matrix description = stored.description();
  description.values = nullptr;
  const solver_handle solver(description);
  ASSERT_EQ(solver.factor(redundant.values), ORVO_SOLVER_OK);
  const int64_t unavoidable = solver.statistics().perturbed_pivots;
  ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  // These two checks secure the case that is meant: there are small pivots again, but no more than
  // the redundant constraints had left, so their number alone gives no hint that a better order
  // exists.
  EXPECT_GT(solver.statistics().perturbed_pivots, 0);
  EXPECT_LE(solver.statistics().perturbed_pivots, unavoidable);
  const std::vector<double> b = a.times(random_values<double>(a.n()));
  std::vector<double> x(b.size());
  ASSERT_EQ(solver.solve(b, x, 1, unrefined()), ORVO_SOLVER_OK);
  EXPECT_LE(a.backward_error(b, x), 1e4);
}

TEST(Constraints, ThatAreRedundantInTurnKeepTheirOrder) {
  int reports = 0;
  const caller_matrix<double> analysed(constrained_nodes([](int64_t) { return false; }, false));
  const solver_handle solver(analysed.description(), counting(reports));
  const std::vector<double> b(analysed.description().n, 1);
  std::vector<double> x;
  for (int64_t step = 0; step < 9; ++step) {
    // Step 0 makes groups 0, 3, 6 and 9 redundant, step 1 groups 1, 4 and 7, and step 2 groups 2,
    // 5 and 8.
    const auto has_its_turn = [=](int64_t group) { return group % 3 == step % 3; };
    ASSERT_EQ(solver.factor(caller_matrix<double>(constrained_nodes(has_its_turn, false)).values), ORVO_SOLVER_OK);
    EXPECT_GT(solver.statistics().perturbed_pivots, 0);
    reports = 0;
    ASSERT_EQ(solver.solve(b, x, 1, unrefined()), ORVO_SOLVER_OK);
    // By now each group has been redundant once. Until then, a solve may still factor to look for
    // a better order.
    if (step >= 3) {
      EXPECT_EQ(reports, 0) << step << ": the solve has factored";
    }
  }
}

}  // namespace
