// The cluster solver from end to end, judged by the backward error.
// ranks: 5
#include "tests/support/solver/cluster_system.hpp"

namespace orvo::test {
namespace {

using cluster::communicator;
constexpr orvo_cluster_analysis analyses[] = {ORVO_CLUSTER_CENTRAL, ORVO_CLUSTER_DISTRIBUTED};
// backward_error of the test matrices counts in units of eps and is compared with this directly.
// The statistics of the solver hold the plain number, so there the bound is multiplied by epsilon.
constexpr double tolerance = 50;  // eps

orvo_solve_options unrefined(orvo_solver_operation operation = ORVO_SOLVER_PLAIN) {
  orvo_solve_options options = {};
  options.operation = operation;
  // Options left at 0 allow refinement. -1 turns it off, so that the result shows the bare factor.
  options.max_iterations = -1;
  return options;
}

/// A factored system that lies on rank 0
template <class T, class I = int32_t>
struct factored_system {
  // The members are initialized in the order of their declaration, which puts solver last: it
  // needs the description of matrix.
  factored_system(const communicator& ranks, const sparse_system<T>& a, const orvo_cluster_options& options,
                  row_format format = {})
      : comm(ranks), system(a), matrix(a, format), solver(comm, matrix.description(), nullptr, options) {
    EXPECT_EQ(solver.status, ORVO_SOLVER_OK);
    EXPECT_EQ(orvo_cluster_factor(solver.get(), matrix.values.data()), ORVO_SOLVER_OK);
  }

  // The new system must have the pattern of the first, as the analysis stays. system is replaced
  // too, since expect_solution judges by it, while matrix keeps the first values.
  void factor(const sparse_system<T>& other) {
    system = other;
    EXPECT_EQ(orvo_cluster_factor(solver.get(), caller_matrix<T, I>(system).values.data()), ORVO_SOLVER_OK);
  }

  /// In place
  orvo_solver_status solve(std::vector<T>& x, const orvo_solve_options& options = {}) const {
    // The system lies on rank 0, so the other ranks pass null. Their x must still have the full
    // size, because the number of right-hand sides is computed from it.
    T* on_root = comm.rank() == 0 ? x.data() : nullptr;
    return orvo_cluster_solve(solver.get(), std::ssize(x) / system.n(), on_root, on_root, &options);
  }

  void expect_solution(int64_t nrhs, const orvo_solve_options& options = {}) const {
    SCOPED_TRACE(testing::Message() << "kind " << system.kind << ", nrhs " << nrhs << ", operation "
                                    << options.operation);
    // Kept apart from x, which the solve overwrites, for the backward error.
    const std::vector<T> b = random_values<T>(nrhs * system.n());
    std::vector<T> x = b;
    EXPECT_EQ(solve(x, options), ORVO_SOLVER_OK);
    if (comm.rank() == 0) {
      EXPECT_LT(system.with_operation(options.operation).backward_error(b, x), tolerance);
    }
  }

  communicator comm;
  sparse_system<T> system;
  caller_matrix<T, I> matrix;
  cluster_handle solver;
};

template <class T, class I>
void expect_every_kind(const communicator& comm) {
  for (const orvo_cluster_analysis how : analyses) {
    SCOPED_TRACE(testing::Message() << "analysis " << how);
    for (const orvo_solver_kind kind : all_kinds) {
      const factored_system<T, I> s(comm, dominant_grid<T>(kind, 6), cluster_options(how, 1 + comm.size() % 2));
      // Spreads the three operations over the cases instead of trying each one everywhere. The two
      // values of nrhs differ by 2, so they get different operations: a sum of 3 gives operation
      // 0, and the sum of 5 gives 2.
      for (const int64_t nrhs : {1, 3})
        s.expect_solution(nrhs, unrefined(orvo_solver_operation((kind + nrhs + comm.size()) % 3)));
    }
  }
}

TEST(ClusterFront, EveryKindWithoutRefinement) {
  on_ranks({-1, 2, 5}, expect_every_kind<double, int32_t>);
  on_ranks({1, 3}, expect_every_kind<orvo_complex16, int64_t>);
  on_ranks({4}, expect_every_kind<orvo_complex8, int32_t>);
  on_ranks({2}, expect_every_kind<float, int64_t>);
}

TEST(ClusterFront, ConvectionDiffusionKeepsItsRows) {
  on_ranks({2}, [](const communicator& comm) {
    // The larger the Peclet number, the more the unsymmetric convection terms outweigh diffusion.
    // Two corrections must be enough even at 10'000.
    for (const double peclet : {10, 100, 10'000})
      for (const bool rotating : {false, true}) {
        const auto options = cluster_options(ORVO_CLUSTER_CENTRAL, 1);
        const factored_system<double> s(comm, convection_diffusion(150, peclet, rotating), options);
        s.expect_solution(1);
        EXPECT_LE(s.solver.statistics().whole.iterations, 2);
      }
  });
}

TEST(ClusterFront, BlocksMergedRowsAndQuarters) {
  on_ranks({2, 3}, [](const communicator& comm) {
    using T = orvo_complex16;
    for (const orvo_solver_kind kind : {ORVO_SOLVER_SYMMETRIC_PATTERN, ORVO_SOLVER_SYMMETRIC}) {
      orvo_cluster_options options = cluster_options(ORVO_CLUSTER_CENTRAL, comm.size() == 2 ? 4 : 1);
      options.solver.single_pivots = comm.size() == 3;
      const factored_system<T> blocks(comm, dominant_grid<T>(kind, 5, {3}), options, {3});
      // Set only after blocks has been built, so that merging concerns the second system alone.
      options.solver.merge_percent = 80;
      const factored_system<T> merged(comm, dominant_grid<T>(kind, 5, {1, 3, 2}), options);
      for (const factored_system<T>* s : {&blocks, &merged}) {
        // For complex values this differs from a plain solve even if the matrix is symmetric,
        // since the entries must be conjugated.
        s->expect_solution(1, unrefined(ORVO_SOLVER_CONJUGATE_TRANSPOSED));
        s->expect_solution(2, unrefined());
        s->expect_solution(2);
        // Speaks of the latest solve, the only refined one of the three.
        EXPECT_LE(s->solver.statistics().whole.iterations, 1);
      }
    }
  });
}

/// Random values need pivoting, and refinement after it; the second matrix brings new scales and a new product.
TEST(ClusterFront, RefinementAlsoAfterNewValues) {
  on_ranks({3}, [](const communicator& comm) {
    using T = orvo_complex16;
    for (const orvo_cluster_analysis how : analyses) {
      for (const orvo_solver_kind kind : {ORVO_SOLVER_GENERAL, ORVO_SOLVER_HERMITIAN}) {
        factored_system<T> s(comm, random_grid<T>(kind, 6), cluster_options(how));
        for (const int64_t nrhs : {1, 10}) s.expect_solution(nrhs);
        const orvo_solver_statistics statistics = s.solver.statistics().whole;
        // Stems from the solve with 10 right-hand sides. Without at least one correction the test
        // would say nothing about refinement.
        EXPECT_GE(statistics.iterations, 1);
        EXPECT_LT(statistics.backward_error, tolerance * epsilon<T>);
        // b and x lie on rank 0 only, yet the statistics must be the same on all ranks.
        EXPECT_TRUE(same_on_all(comm, std::vector{statistics.backward_error}));

        // Rows and columns get the same factors, so a Hermitian matrix stays Hermitian. The entry
        // in row 8 and column 13 is multiplied by 2 * 7 = 14.
        for (int64_t i = 0; i < s.system.n(); ++i)
          for (auto& [j, value] : s.system.rows[i]) value *= (1.0 + i % 7) * (1.0 + j % 7);
        EXPECT_EQ(orvo_cluster_factor(s.solver.get(), caller_matrix<T>(s.system).values.data()), ORVO_SOLVER_OK);
        for (const int operation : {0, 1, 2}) {
          orvo_solve_options options = {};
          options.operation = orvo_solver_operation(operation);
          s.expect_solution(2, options);
        }
      }
    }
  });
}

/// Every row and column has units of its own, and those of the second matrix are others.
TEST(ClusterFront, MixedUnits) {
  on_ranks({-1, 2, 3}, [](const communicator& comm) {
    using T = orvo_complex16;
    for (const orvo_solver_kind kind : all_kinds) {
      const sparse_system<T> grid = dominant_grid<T>(kind, 5);
      factored_system<T> s(comm, grid, cluster_options(ORVO_CLUSTER_DISTRIBUTED));
      for (const int64_t others : {0, 1}) {
        for (int64_t i = 0; i < grid.n(); ++i)
          for (auto& [j, value] : s.system.rows[i]) {
            // Where only one triangle is stored, rows and columns need the same units to keep the
            // symmetry, so both have period 3. Otherwise the columns have period 4. With others =
            // 0, entry (4, 7) of a general matrix gets the units 1 and 3 and thus the factor 2^60.
            const int64_t row_unit = (i + others) % 3, column_unit = (j + others) % (grid.one_triangle() ? 3 : 4);
            // Computed from grid and not from the current value, so the second set of units
            // replaces the first instead of adding to it.
            value = grid.at(i, j) * std::ldexp(1.0, static_cast<int>(15 * (row_unit + column_unit)));
          }
        EXPECT_EQ(orvo_cluster_factor(s.solver.get(), caller_matrix<T>(s.system).values.data()), ORVO_SOLVER_OK);
        // Entries differ by many powers of two only because of their units. Without scales that
        // suit them, sound pivots could pass for small ones.
        EXPECT_EQ(s.solver.statistics().whole.perturbed_pivots, 0) << "kind " << kind;
        for (const int operation : {0, 1, 2}) {
          orvo_solve_options options = {};
          options.operation = orvo_solver_operation(operation);
          s.expect_solution(2, options);
        }
      }
    }
  });
}

TEST(ClusterFront, AnalysedWithOtherValuesOrNone) {
  on_ranks({2, 3}, [](const communicator& comm) {
    const sparse_system<double> a = saddle_point<double>(10, 400);
    const caller_matrix<double> stored(a);
    const std::vector<double> ones(stored.values.size(), 1), b = random_values<double>(a.n());
    // The analysis sees either misleading values or none, so the first factorization has to find
    // out that its order doesn't suit the real ones.
    for (const double* known : {ones.data(), static_cast<const double*>(nullptr)}) {
      orvo_solver_matrix description = stored.description();
      description.values = known;
      // Stops the second factorization, which is that in the better order.
      struct listener {
        bool stops = true;
        int percent = 0;
      } heard;
      orvo_cluster_options options = {};
      options.solver.context = &heard;
      options.solver.progress = [](void* context, int percent) {
        listener& self = *static_cast<listener*>(context);
        // A percentage below the previous one means that another factorization has begun. After
        // reports up to 100, a new 0 is less than 100 and returns 1.
        return percent < std::exchange(self.percent, percent) && self.stops ? 1 : 0;
      };
      const cluster_handle solver(comm, description, nullptr, options);
      EXPECT_EQ(orvo_cluster_factor(solver.get(), stored.values.data()), ORVO_SOLVER_STOPPED);
      // Also sets percent back to 0, so that the first report of the next call isn't taken for a
      // restart.
      heard = {.stops = false};
      EXPECT_EQ(orvo_cluster_factor(solver.get(), stored.values.data()), ORVO_SOLVER_OK);
      EXPECT_EQ(solver.statistics().whole.perturbed_pivots, 0);
      // One negative pivot for each of the 400 constraints of the saddle point.
      EXPECT_EQ(solver.statistics().whole.negative_pivots, 400);
      std::vector<double> x = b;
      EXPECT_EQ(orvo_cluster_solve(solver.get(), 1, x.data(), x.data(), nullptr), ORVO_SOLVER_OK);
      EXPECT_TRUE(comm.rank() != 0 || a.backward_error(b, x) < tolerance);
    }
  });
}

TEST(ClusterFront, WithoutMemoryForABetterOrderTheFirstOneServes) {
  on_ranks({2}, [](const communicator& comm) {
    const sparse_system<double> a = saddle_point<double>(3, 9);
    const caller_matrix<double> stored(a);
    const std::vector<double> b = random_values<double>(a.n());
    orvo_solver_matrix description = stored.description();
    // Without values the first order can't avoid small pivots, so the factorization looks for a
    // better one. That is the step which may lack memory here.
    description.values = nullptr;
    for (const int victim : {0, 1}) {
      int served = 0;
      int64_t small_pivots;
      orvo_solver_status status;
      const auto call = [&] {
        // Built within the call, so that each run starts with an analysis and not with the order
        // found by the run before.
        const cluster_handle solver(comm, description, nullptr, cluster_options(ORVO_CLUSTER_CENTRAL));
        // Cleared first because the call can return early, and the check reads the number in that
        // case too.
        small_pivots = 0;
        status = solver.status;
        if (status == ORVO_SOLVER_OK) status = orvo_cluster_factor(solver.get(), stored.values.data());
        if (status != ORVO_SOLVER_OK) return;
        small_pivots = solver.statistics().whole.perturbed_pivots;
        std::vector<double> x = b;
        status = orvo_cluster_solve(solver.get(), 1, x.data(), x.data(), nullptr);
        EXPECT_TRUE(status != ORVO_SOLVER_OK || comm.rank() != 0 || a.backward_error(b, x) < tolerance);
      };
      with_failing_allocations_on(comm, victim, {}, call, [&](bool failed) {
        EXPECT_TRUE(status == ORVO_SOLVER_OK || (failed && status == ORVO_SOLVER_NO_MEMORY)) << status;
        EXPECT_TRUE(same_on_all<int32_t>(comm, {status}));
        // If no allocation failed, the better order must be in use, and it has no small pivots.
        EXPECT_TRUE(failed || small_pivots == 0);
        // Counts the runs that ended well in the first order. At least one is needed, or the
        // fallback was never tried.
        if (small_pivots > 0) ++served;
      });
      EXPECT_GT(served, 0);
    }
  });
}

/// Pairs of unknowns whose large entries lie on the diagonal or, crossed, beside it. In an order for one state the
/// other one has small pivots.
sparse_system<double> coupled_pairs(int64_t n, bool crossed) {
  // n must be even: for an odd n the partner i ^ 1 of the last row would lie outside the matrix.
  sparse_system<double> a(ORVO_SOLVER_GENERAL, n);
  random_numbers<double> next;
  for (int64_t i = 0; i < n; ++i) {
    a.set(i, (7 * i + 5) % n, next() / 2);
    a.set(i, (i + 2) % n, next() / 2);
    // Both states set the same places, with explicit zeros, so they share one pattern and one
    // analysis. Row 4 has 2 on the diagonal and 0 in column 5, or, crossed, 0 on the diagonal and
    // 5 in column 5.
    a.set(i, i, crossed ? 0 : 1 + i % 3);
    // The entries of the pair are set last and replace a random coupling in the same place. With n
    // = 40, row 6 has one in column 47 % 40 = 7, which is also 6 ^ 1.
    a.set(i, i ^ 1, crossed ? 1 + i % 5 : 0);
  }
  return a;
}

std::vector<int64_t> order_of(const cluster_handle& solver, int64_t n) {
  std::vector<int64_t> order(n);
  EXPECT_EQ(orvo_cluster_get_order(solver.get(), order.data()), ORVO_SOLVER_OK);
  return order;
}

TEST(ClusterFront, ValuesThatGoToAndFroKeepTheirOrder) {
  on_ranks({2, 3}, [](const communicator& comm) {
    factored_system<double> s(comm, coupled_pairs(40, false), cluster_options(ORVO_CLUSTER_CENTRAL));
    int new_orders = 0;
    for (int step = 0; step < 12; ++step) {
      const std::vector<int64_t> before = order_of(s.solver, 40);
      // The system starts uncrossed and step 0 brings the crossed state, so the values change
      // sides in all 12 steps.
      s.factor(coupled_pairs(40, step % 2 == 0));
      s.expect_solution(1);
      // Compared after the solve, since a solve can bring a new order as well. With an order for
      // each change there would be 12 instead of at most 4.
      if (order_of(s.solver, 40) != before) ++new_orders;
    }
    EXPECT_LE(new_orders, 4);
  });
}

/// Corrections take longer than a new order in the end.
TEST(ClusterFront, ManySolvesOfAFactorAreCorrectedForAWhile) {
  on_ranks({2}, [](const communicator& comm) {
    factored_system<double> s(comm, coupled_pairs(40, false), cluster_options(ORVO_CLUSTER_CENTRAL));
    for (const bool crossed : {true, false}) {
      s.factor(coupled_pairs(40, crossed));
      int64_t corrections = 0;
      for (int k = 0; k < 200; ++k) {
        s.expect_solution(1);
        corrections += s.solver.statistics().whole.iterations;
      }
      // Fewer than one correction per solve. If each of the 200 solves went on being corrected,
      // the sum would be at least 200, so the solver must change to a better factor on the way.
      EXPECT_LE(corrections, 150);
    }
  });
}

/// The first factorization with small pivots brings a new order. The next one keeps that, but has too many of them for
/// x to be refined.
TEST(ClusterFront, ASolveFindsANewOrderWhereXWouldBeInaccurate) {
  struct listener {
    int64_t reports = 0, stop_at = 0;
  };
  struct trouble {
    int64_t stop_at, failing_allocation;
    orvo_solver_status status, next_status;
  };
  // Undisturbed, the solve finds a new order. A stop at the second report costs the factor, so the
  // next solve has none. After a failed allocation the next solve succeeds.
  constexpr trouble cases[] = {{0, -1, ORVO_SOLVER_OK, ORVO_SOLVER_OK},
                               {2, -1, ORVO_SOLVER_STOPPED, ORVO_SOLVER_NOT_FACTORED},
                               {0, 100, ORVO_SOLVER_NO_MEMORY, ORVO_SOLVER_OK}};
  on_ranks({2, 3}, [&](const communicator& comm) {
    const int64_t n = 200;
    const std::vector<double> b = random_values<double>(n);
    listener heard;
    orvo_cluster_options options = cluster_options(ORVO_CLUSTER_CENTRAL);
    options.solver.context = &heard;
    options.solver.progress = [](void* context, int) {
      listener& self = *static_cast<listener*>(context);
      return ++self.reports == self.stop_at ? 1 : 0;
    };
    with_core core;
    for (const auto& [stop_at, failing_allocation, status, next_status] : cases) {
      SCOPED_TRACE(testing::Message() << "status " << status);
      factored_system<double> s(comm, coupled_pairs(n, false), options);
      // The crossed values bring a new order, and the return to the first values keeps it. This
      // leaves the factor with many small pivots that the solve below has to deal with.
      s.factor(coupled_pairs(n, true));
      const std::vector<int64_t> kept = order_of(s.solver, n);
      s.factor(coupled_pairs(n, false));
      EXPECT_EQ(order_of(s.solver, n), kept);

      // Counting starts here, so that reports and allocations of the factorizations above don't
      // use up the limits meant for the solve.
      heard = {0, stop_at};
      core->allocations = 0;
      if (comm.rank() == 1) core->fail_allocation = failing_allocation;
      std::vector<double> x = b;
      EXPECT_EQ(s.solve(x), status);
      core->fail_allocation = -1;
      // The order may change only if the solve succeeds. fail_allocation is already off, so asking
      // for the order can't fail because of it.
      EXPECT_EQ(order_of(s.solver, n) == kept, status != ORVO_SOLVER_OK);
      if (status != ORVO_SOLVER_OK) {
        // The solve works in place, so after an error the caller must find b untouched in order to
        // try again.
        EXPECT_EQ(x, b);
        EXPECT_EQ(s.solve(x), next_status);
      }
      if (next_status == ORVO_SOLVER_NOT_FACTORED) {
        EXPECT_EQ(x, b);
        // This one isn't stopped: reports has already gone past stop_at, and only equality stops.
        s.factor(coupled_pairs(n, false));
      }
      s.expect_solution(1);
    }
  });
}

TEST(ClusterFront, ASolveThatNothingCorrectsHasAnOrderOfItsOwn) {
  on_ranks({2}, [](const communicator& comm) {
    const int64_t n = 200;
    factored_system<double> s(comm, coupled_pairs(n, false), cluster_options(ORVO_CLUSTER_CENTRAL));
    // The same two steps as in the test above: the second factorization keeps the order made for
    // the crossed values.
    for (const bool crossed : {true, false}) s.factor(coupled_pairs(n, crossed));
    orvo_solve_options unchecked = {};
    unchecked.max_iterations = -1;
    // b is made from a solution of moderate size, so that a poor x can't be blamed on b.
    const std::vector<double> b = s.system.times(random_values<double>(n));
    std::vector<double> x = b;
    EXPECT_EQ(s.solve(x, unchecked), ORVO_SOLVER_OK);
    if (comm.rank() == 0) {
      // Far looser than tolerance, because nothing corrects x: 1e4 eps is about 2e-12 in double
      // precision.
      EXPECT_LE(s.system.backward_error(b, x), 1e4);
    }
  });
}

/// Two regularized constraints that say the same leave a small pivot in every order.
TEST(ClusterFront, RedundantConstraintsKeepTheirOrder) {
  on_ranks({2}, [](const communicator& comm) {
    constexpr int64_t nodes = 100;
    int reports = 0;
    orvo_cluster_options options = cluster_options(ORVO_CLUSTER_CENTRAL);
    options.solver.context = &reports;
    options.solver.progress = [](void* context, int) {
      ++*static_cast<int*>(context);
      return 0;
    };
    sparse_system<double> a(ORVO_SOLVER_SYMMETRIC, nodes + 2);
    for (int64_t i = 0; i < nodes; ++i) a.set(i, i, 2);
    for (const int64_t constraint : {nodes, nodes + 1}) {
      // Both constraints have the same coefficients on nodes 0 to 2. Once those nodes, with 2 on
      // the diagonal, are eliminated, the first constraint has the pivot -1.5, and about -2e-13 is
      // left for the second. Exchanging the two changes nothing.
      for (int64_t i = 0; i < 3; ++i) a.set(i, constraint, 1);
      a.set(constraint, constraint, -1e-13);
    }
    factored_system<double> s(comm, a, options);
    for (int step = 0; step < 5; ++step) {
      // New values between 2 and 2.6 in the same pattern, so that each step is a factorization
      // with other numbers.
      for (int64_t i = 0; i < nodes; ++i) a.set(i, i, 2 + 0.1 * ((i + step) % 7));
      s.factor(a);
      // Forgets the reports of s.factor. Whatever is counted from here on comes from a
      // factorization within the solve.
      reports = 0;
      std::vector<double> x(a.n(), 1);
      EXPECT_EQ(s.solve(x, unrefined()), ORVO_SOLVER_OK);
      EXPECT_EQ(reports, 0) << step << ": the solve has factored";
    }
  });
}

/// That x overflows for one b says nothing about the other factor, which the next b needs.
TEST(ClusterFront, AGoodRightHandSideAfterAHopelessOne) {
  on_ranks({2}, [](const communicator& comm) {
    orvo_cluster_options options = cluster_options(ORVO_CLUSTER_CENTRAL);
    options.solver.no_matching = 1;
    const factored_system<double> s(comm, saddle_point<double>(7, 150, 1e7), options);
    // Close to the largest double, about 1.8e308, so x overflows with any factor.
    std::vector<double> x(s.system.n(), 1e308);
    EXPECT_EQ(s.solve(x), ORVO_SOLVER_INACCURATE);
    // Without factoring again in between: the failure above must leave a factor that still serves
    // an ordinary b.
    s.expect_solution(1);
  });
}

TEST(ClusterFront, SingleStepsCompose) {
  on_ranks({3}, [](const communicator& comm) {
    for (const orvo_cluster_analysis how : analyses) {
      for (const orvo_solver_kind kind : {ORVO_SOLVER_GENERAL, ORVO_SOLVER_HERMITIAN}) {
        const factored_system<double> s(comm, random_grid<double>(kind, 5), cluster_options(how));
        for (const int64_t nrhs : {1, 2}) {
          // whole and x start as the same b. Refinement is off for whole, as the single steps have
          // none either.
          std::vector<double> whole = random_values<double>(nrhs * s.system.n()), x = whole;
          EXPECT_EQ(s.solve(whole, unrefined()), ORVO_SOLVER_OK);
          // The steps work in place, each on the result of the one before, so they must run in
          // this order.
          for (const auto step : {ORVO_SOLVER_FORWARD, ORVO_SOLVER_MIDDLE, ORVO_SOLVER_BACKWARD}) {
            orvo_solve_options options = {};
            options.step = step;
            EXPECT_EQ(s.solve(x, options), ORVO_SOLVER_OK);
          }
          for (size_t i = 0; i < x.size(); ++i) EXPECT_NEAR(x[i], whole[i], 1e-7);
        }
      }
    }
  });
}

/// The small pivots of the first system are sound. Those of the second one are rounding errors with large entries below
/// them, so it takes another factor.
TEST(ClusterFront, RaisesSmallPivotsOnlyWhereThatHelps) {
  on_ranks({2, 3}, [](const communicator& comm) {
    for (const sparse_system<double>& a :
         {cantilevers<double>(ORVO_SOLVER_SYMMETRIC, 20, 500), saddle_point<double>(5, 50, 1e5)})
      for (const orvo_cluster_analysis how : analyses) {
        orvo_cluster_options options = cluster_options(how, 4);
        options.solver.no_matching = 1;
        const factored_system<double> s(comm, a, options);
        for (const int64_t nrhs : {1, 3}) {
          s.expect_solution(nrhs);
          // Read after the solve, which may have factored again: small pivots remain in both
          // systems, and few corrections must be enough in spite of them.
          EXPECT_GT(s.solver.statistics().whole.perturbed_pivots, 0);
          EXPECT_LE(s.solver.statistics().whole.iterations, 5);
        }
      }
  });
}

TEST(ClusterFront, AStopInASolveLeavesB) {
  on_ranks({-1, 2}, [](const communicator& comm) {
    const sparse_system<double> a = saddle_point<double>(5, 50, 1e9);  // it takes another factor
    // Off while the system is built, since the constructor expects its factorization to succeed.
    // The callback reads it through the pointer, so setting it later reaches the solver.
    bool stops = false;
    orvo_cluster_options options = cluster_options(ORVO_CLUSTER_CENTRAL);
    options.solver.no_matching = 1;
    options.solver.context = &stops;
    options.solver.progress = [](void* context, int) { return *static_cast<bool*>(context) ? 1 : 0; };
    const factored_system<double> s(comm, a, options);
    stops = true;
    const std::vector<double> b = random_values<double>(a.n());
    std::vector<double> x = b;
    EXPECT_EQ(s.solve(x), ORVO_SOLVER_STOPPED);
    EXPECT_EQ(x, b);
  });
}

/// The last pivot is raised by so much that x is wrong, yet b - A x is small: only the iteration sees it.
TEST(ClusterFront, RaisedPivotOfANearlySingularMatrix) {
  on_ranks({2}, [](const communicator& comm) {
    // The second pivot is 1 + gap - 1 = 2^-38, about 3.6e-12. The limit sqrt(eps) is 2^-26, about
    // 1.5e-8, so this pivot is raised. The sum 1 + gap is exact in double precision.
    const double gap = std::ldexp(1.0, -38);
    sparse_system<double> a(ORVO_SOLVER_GENERAL, 2);
    a.set(0, 0, 1);
    a.set(0, 1, 1);
    a.set(1, 0, 1);
    a.set(1, 1, 1 + gap);
    const std::vector<double> expected = {1, 0.5};
    for (const orvo_cluster_analysis how : analyses) {
      SCOPED_TRACE(testing::Message() << "analysis " << how);
      orvo_cluster_options options = cluster_options(how);
      options.solver.small_pivot = std::sqrt(epsilon<double>);
      const factored_system<double> s(comm, a, options);
      EXPECT_EQ(s.solver.statistics().whole.perturbed_pivots, 1);
      std::vector<double> x = a.times(expected);
      EXPECT_EQ(s.solve(x), ORVO_SOLVER_OK);
      // The condition number is about 4 / gap, or 1.1e12. Multiplied by eps this gives an error of
      // about 2.4e-4 even for a very good x, so 1e-3 is as much as can be asked.
      for (size_t i = 0; i < x.size() && comm.rank() == 0; ++i) EXPECT_NEAR(x[i], expected[i], 1e-3);
    }
  });
}

/// Ranks 0 and 1 both hold the first rows, and half of their entries; rank 3 holds none.
TEST(ClusterFront, OverlappingRows) {
  on_ranks({4}, [](const communicator& comm) {
    const sparse_system<double> a = dominant_grid<double>(ORVO_SOLVER_GENERAL, 5);
    const int64_t n = a.n(), nrhs = 2;
    const range rows = std::array<range, 4>{{{0, 50}, {0, 50}, {50, n}, {0, 0}}}[comm.rank()];
    // Entries given by several ranks are added up, so two halves make the whole value for rows 0
    // to 49. The same holds for b.
    const double share = comm.rank() < 2 ? 0.5 : 1;
    const matrix_piece<double> piece(caller_matrix<double>(a), rows, share);
    const std::vector<double> expected = random_values<double>(n * nrhs), whole_b = a.times(expected);
    std::vector<double> b, x(rows.size() * nrhs);
    // The columns of whole_b lie one after another, so at % n is the row. Each rank keeps its own
    // rows, column by column.
    for (int64_t at = 0; at < n * nrhs; ++at)
      if (rows.holds(at % n)) b.push_back(share * whole_b[at]);
    for (const orvo_cluster_analysis how : analyses) {
      const cluster_handle solver(comm, piece.description(), &piece.rows, cluster_options(how));
      EXPECT_EQ(orvo_cluster_solve(solver.get(), nrhs, b.data(), x.data(), nullptr), ORVO_SOLVER_NOT_FACTORED);
      EXPECT_EQ(orvo_cluster_factor(solver.get(), piece.values.data()), ORVO_SOLVER_OK);
      // Clears the solution of the first analysis, which would otherwise hide a second solve that
      // writes nothing.
      std::ranges::fill(x, 0.0);
      EXPECT_EQ(orvo_cluster_solve(solver.get(), nrhs, b.data(), x.data(), nullptr), ORVO_SOLVER_OK);
      // Column at / rows.size(), row rows.first + at % rows.size(). Rank 2 holds the 75 rows from
      // 50 on, so at = 80 is row 55 of column 1, or expected[180]. On rank 3 x is empty, and the
      // division by its 0 rows isn't reached.
      for (int64_t at = 0; at < std::ssize(x); ++at)
        EXPECT_NEAR(x[at], expected[at / rows.size() * n + rows.first + at % rows.size()], 1e-13);
    }
  });
}

TEST(ClusterFront, TinySystemsAndOneWithoutASolution) {
  on_ranks({4}, [](const communicator& comm) {
    for (const orvo_cluster_analysis how : analyses) {
      // Up to three of the four ranks may have no row at all, and nothing couples the rows.
      for (const int64_t n : {1, 3, 9}) {
        sparse_system<double> diagonal(ORVO_SOLVER_HERMITIAN, n);
        diagonal.make_dominant();
        const factored_system<double> s(comm, diagonal, cluster_options(how));
        for (const int64_t nrhs : {1, 5}) s.expect_solution(nrhs);
      }
      sparse_system<double> singular = dominant_grid<double>(ORVO_SOLVER_GENERAL, 4);
      // The entries stay in the pattern. Row 17 now says 0 = 1 for the b of ones below, so no x
      // can be accurate although the factorization succeeds with a raised pivot.
      for (auto& [j, value] : singular.rows[17]) value = 0;
      orvo_cluster_options options = cluster_options(how);
      options.solver.no_matching = how == ORVO_CLUSTER_CENTRAL;  // which would find it singular
      const factored_system<double> s(comm, singular, options);
      std::vector<double> x(singular.n(), 1.0);
      EXPECT_EQ(s.solve(x), ORVO_SOLVER_INACCURATE);
    }
  });
}

TEST(ClusterFront, LackOfMemoryReachesAllRanksAndLeavesB) {
  on_ranks({-1, 2}, [](const communicator& comm) {
    const sparse_system<double> a = random_grid<double>(ORVO_SOLVER_HERMITIAN, 4);
    with_core core;
    const std::pair<orvo_cluster_analysis, int64_t> cases[] = {{ORVO_CLUSTER_CENTRAL, 3},
                                                               {ORVO_CLUSTER_DISTRIBUTED, 1}};
    for (const auto& [how, nrhs] : cases) {
      const std::vector<double> b = random_values<double>(nrhs * a.n());
      for (int victim = 0; victim < comm.size(); ++victim) {
        // Counted before any system of the loop exists, and again when all of them are gone.
        const int64_t blocks = core->live_blocks;
        bool failed = true;
        for (int64_t n = 0; failed; ++n) {
          SCOPED_TRACE(testing::Message() << nrhs << " columns, allocation " << n << " of rank " << victim);
          const factored_system<double> s(comm, a, cluster_options(how));  // a new one has no work space yet
          std::vector<double> x = b;
          core->allocations = 0;
          if (comm.rank() == victim) core->fail_allocation = n;
          const orvo_solver_status status = s.solve(x);
          core->fail_allocation = -1;
          // The victim reports whether allocation n was reached, and all ranks take over its
          // answer so that they repeat or end the loop together.
          failed = comm.agree(comm.rank() == victim && core->allocations > n);
          EXPECT_TRUE(same_on_all(comm, std::vector<int32_t>{status}));
          if (status == ORVO_SOLVER_OK) {  // the sparse products can do without their work space
            EXPECT_TRUE(comm.rank() != 0 || a.backward_error(b, x) < tolerance);
            // Goes on to the next n if an allocation failed but wasn't needed, and ends the loop
            // if none failed.
            continue;
          }
          EXPECT_TRUE(failed);
          EXPECT_EQ(status, ORVO_SOLVER_NO_MEMORY);
          EXPECT_EQ(x, b);
          // The factor has outlived the failed solve and must serve without a new factorization by
          // the caller.
          s.expect_solution(nrhs);
        }
        EXPECT_EQ(core->live_blocks, blocks);
      }
    }
  });
}

}  // namespace
}  // namespace orvo::test
