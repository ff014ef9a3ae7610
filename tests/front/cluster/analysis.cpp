// orvo_cluster_analyse as a caller sees it
#include "tests/support/solver/cluster_system.hpp"
#include "tests/support/solver/grid_matrix.hpp"

namespace orvo::cluster {
namespace {

using namespace orvo::test;

// Runs the cluster solver's analysis on groups of ranks and checks what a caller can observe: the
// order, the size of the factor and its shares, and the status. A test builds a matrix, whole or
// in pieces, opens a cluster_handle on the communicator, and reads its results, at times after a
// factorisation and a solve. Single-machine solvers serve as the yardstick for quality and counts.
// Results and errors must agree on the ranks, so many checks compare values across the
// communicator.
constexpr orvo_cluster_analysis both_analyses[] = {ORVO_CLUSTER_CENTRAL, ORVO_CLUSTER_DISTRIBUTED};

std::vector<int64_t> order_of(const cluster_handle& solver, int64_t n) {
  // Starts from -1, which is no row, so an entry left unwritten cannot pass for part of a
  // permutation.
  std::vector<int64_t> order(n, -1);
  EXPECT_EQ(orvo_cluster_get_order(solver.get(), order.data()), ORVO_SOLVER_OK);
  return order;
}

TEST(cluster_analysis, gives_a_good_order_and_fair_shares) {
  const grid_matrix<double> grid(ORVO_SOLVER_POSITIVE_DEFINITE, {22, 22, 22});  // large enough for a shared ordering
  const solver_handle alone(grid.description());
  // The yardstick for the order: the work that a solver on one machine needs for the same matrix.
  const double flops_alone = alone.statistics().factor_flops;
  on_ranks({-1, 2, 3, 4}, [&](const communicator& comm) {
    for (const orvo_cluster_analysis how : both_analyses) {
      const cluster_handle solver(comm, grid.description(), nullptr, cluster_options(how));
      ASSERT_EQ(solver.status, ORVO_SOLVER_OK);
      const std::vector<int64_t> order = order_of(solver, grid.n);
      EXPECT_TRUE(is_permutation(order));
      EXPECT_TRUE(same_on_all(comm, order));
      const auto [whole, own] = solver.statistics();
      // The ranks' own parts must add up to the whole, with nothing missing or counted twice.
      EXPECT_EQ(comm.total(own), whole.factor_entries);
      // A rank may hold half as much again as an even share. Three ranks are measured as two, so
      // the limit is 0.75 of the whole for two or three ranks and 0.375 for four.
      EXPECT_LE(own, whole.factor_entries * 1.5 / (comm.size() == 3 ? 2 : comm.size()));
      // The order may cost up to a tenth more work than on one machine. The lower bound catches a
      // count that is far too small.
      EXPECT_GT(whole.factor_flops, 0.5 * flops_alone);
      EXPECT_LE(whole.factor_flops, 1.1 * flops_alone);
    }
  });
}

/// The rows of the diagonal have the same neighbours, but must not be eliminated as if they were one.
TEST(cluster_analysis, leaves_a_bordered_diagonal_sparse) {
  constexpr int64_t n = 600;
  on_ranks({-1, 2}, [](const communicator& comm) {
    // The full rows lie at the start, in the middle and scattered, so the result must not hang on
    // where they are.
    for (const std::vector<int64_t>& border : {std::vector<int64_t>{0}, {n / 2}, {7, 100, 333, 420}}) {
      sparse_system<double> a(ORVO_SOLVER_SYMMETRIC, n);
      for (const int64_t row : border)
        for (int64_t j = 0; j < n; ++j) a.set(row, j, 1);
      const caller_matrix<double> given(a);
      const cluster_handle solver(comm, given.description(), nullptr, cluster_options(ORVO_CLUSTER_DISTRIBUTED));
      EXPECT_EQ(solver.status, ORVO_SOLVER_OK);
      // One border row allows 2 * 600 * 2 = 2400 entries and four allow 6000. Eliminating a border
      // row first would fill the whole triangle, 600 * 601 / 2 = 180300 entries.
      EXPECT_LE(solver.statistics().whole.factor_entries, 2 * n * (std::ssize(border) + 1));
    }
  });
}

/// The counts that the ranks share must give the factor that one machine finds for as many leaves.
TEST(cluster_analysis, is_that_of_one_machine_however_the_rows_lie) {
  on_ranks({2, 3}, [](const communicator& comm) {
    const auto a = random_grid<double>(ORVO_SOLVER_GENERAL, 6, {2});
    for (const auto& [format, merge_percent] :
         {std::pair<row_format, int>{{1, false, 0}, 0}, {{2, true, 1}, 0}, {{1, false, 1}, 90}}) {
      const caller_matrix<double> whole(a, format);
      orvo_cluster_options options = cluster_options(ORVO_CLUSTER_CENTRAL, 4);
      options.solver.merge_percent = merge_percent;
      // No rows are passed here: the matrix is given whole, and its order is what the spread
      // pieces must reproduce.
      const cluster_handle on_root(comm, whole.description(), nullptr, options);
      const int64_t n = whole.description().n;
      for (const matrix_piece<double>& piece :
           {matrix_piece(whole, comm), matrix_piece(whole, {0, n}, comm.rank() == 0 ? 1 : 0)}) {
        const cluster_handle spread(comm, piece.description(), &piece.rows, options);
        // The order must be the very same, not just equally good, whichever way the rows were
        // handed in.
        EXPECT_EQ(order_of(spread, n), order_of(on_root, n));
      }
      // Changed only after the cluster solvers have been made, so it concerns the single-machine
      // solver alone. The merge setting stays the same for both, as the counts could not be
      // compared otherwise.
      options.solver.threads = comm.size() == 2 ? 8 : 4;
      const solver_handle alone(whole.description(), options.solver);
      EXPECT_EQ(on_root.statistics().whole.factor_entries, alone.statistics().factor_entries);
      // Counts are compared exactly: the whole that is reported and the sum over the ranks must
      // both match.
      EXPECT_EQ(comm.total(on_root.statistics().own_factor_entries), alone.statistics().factor_entries);
    }
  });
}

TEST(cluster_analysis, on_one_rank_solves_in_every_block_layout) {
  on_ranks({-1, 1}, [](const communicator& comm) {
    const auto a = dominant_grid<double>(ORVO_SOLVER_GENERAL, 3, {2});
    // Blocks of two, with both settings of each of the other two format fields.
    for (const row_format format : {row_format{2, false, 0}, {2, true, 0}, {2, false, 1}, {2, true, 1}}) {
      const matrix_piece<double> piece({a, format}, comm);
      // The piece's rows are described only where the format has blocks by rows; otherwise a null
      // pointer goes in.
      const cluster_handle solver(comm, piece.description(), format.blocks_by_rows ? &piece.rows : nullptr);
      const std::vector<double> b = random_values<double>(2 * a.n());
      // The solves work in place, so b is kept to measure the error afterwards.
      std::vector<double> x = b;
      // Solving before factoring must be refused and must leave x alone: the same x is the
      // right-hand side of the solve below, and a change would show in the error.
      EXPECT_EQ(orvo_cluster_solve(solver.get(), 2, x.data(), x.data(), nullptr), ORVO_SOLVER_NOT_FACTORED);
      EXPECT_EQ(orvo_cluster_factor(solver.get(), piece.values.data()), ORVO_SOLVER_OK);
      EXPECT_EQ(orvo_cluster_solve(solver.get(), 2, x.data(), x.data(), nullptr), ORVO_SOLVER_OK);
      EXPECT_LT(a.backward_error(b, x), 50);
    }
  });
}

/// New values, for which the rows have to move: the first solve notices.
TEST(cluster_analysis, on_one_rank_tells_a_new_order) {
  on_ranks({-1}, [](const communicator& comm) {
    sparse_system<double> a(ORVO_SOLVER_GENERAL, 200);
    a.set_ring(1, 0.1);
    for (int64_t j = 2; j < a.n(); ++j) a.set(0, j, 0.01);
    // The matrix is a temporary that is gone after this line, so nothing later may depend on its
    // arrays.
    const cluster_handle solver(comm, caller_matrix<double>(a).description(), nullptr);
    const std::vector<int64_t> first = order_of(solver, a.n());
    // Exchanges the two ring values. The pattern stays as it was, and only the sizes of the
    // entries call for another order.
    a.set_ring(0.1, 1);
    std::vector<double> x = random_values<double>(a.n());
    EXPECT_EQ(orvo_cluster_factor(solver.get(), caller_matrix<double>(a).values.data()), ORVO_SOLVER_OK);
    EXPECT_EQ(orvo_cluster_solve(solver.get(), 1, x.data(), x.data(), nullptr), ORVO_SOLVER_OK);
    // Read after the solve, since the factorisation alone need not have changed the order yet.
    const std::vector<int64_t> second = order_of(solver, a.n());
    EXPECT_TRUE(is_permutation(second));
    EXPECT_NE(second, first);
  });
}

// What one rank passes in, ready to be spoiled. The members are initialised in the order written,
// and those below are made from piece, so it has to come first.
struct arguments {
  matrix_piece<double> piece;
  orvo_solver_matrix a = piece.description();
  // Points into this very object: a copy would still refer to the rows of the one it was copied
  // from.
  const orvo_cluster_rows* rows = &piece.rows;
  orvo_cluster_options options = cluster_options(ORVO_CLUSTER_DISTRIBUTED);
};

TEST(cluster_analysis, tells_all_ranks_what_one_has_done_wrong) {
  // The rank is the one that spoils its arguments, but the status is expected on all three.
  // Spoilers that change the piece do so after its description was made, so they write into the
  // existing arrays and must not resize them.
  const struct {
    int rank;
    void (*spoil)(arguments&);
    orvo_solver_status expected;
  } cases[] = {
      {2, [](arguments& x) { x.piece.columns[0] = 0; }, ORVO_SOLVER_BAD_MATRIX},  // in the lower triangle
      {1, [](arguments& x) { x.piece.columns.back() = 27; }, ORVO_SOLVER_BAD_MATRIX},
      {1, [](arguments& x) { x.piece.values[1] = NAN; }, ORVO_SOLVER_BAD_MATRIX},
      {2, [](arguments& x) { ++x.piece.rows.first; }, ORVO_SOLVER_BAD_ARGUMENT},
      {1, [](arguments& x) { x.rows = nullptr; }, ORVO_SOLVER_BAD_ARGUMENT},
      {2, [](arguments& x) { x.a.value_type = ORVO_SOLVER_FLOAT; }, ORVO_SOLVER_BAD_ARGUMENT},
      {0, [](arguments& x) { x.options.solver.keep_diagonals = 1; }, ORVO_SOLVER_NOT_SUPPORTED},
      {0, [](arguments& x) { x.options.solver.merge_percent = 80; }, ORVO_SOLVER_NOT_SUPPORTED},
      {1, [](arguments& x) { x.options.solver.threads = -1; }, ORVO_SOLVER_OK},  // only those of rank 0 are read
      {1, [](arguments& x) { x.a.values = nullptr; }, ORVO_SOLVER_OK}};
  on_ranks({3}, [&](const communicator& comm) {
    for (const auto& [rank, spoil, expected] : cases) {
      arguments given{{{random_grid<double>(ORVO_SOLVER_SYMMETRIC, 3)}, comm}};
      // The other ranks pass good arguments and can learn of the fault only through the
      // communicator.
      if (comm.rank() == rank) spoil(given);
      const cluster_handle solver(comm, given.a, given.rows, given.options);
      EXPECT_EQ(solver.status, expected);
      const std::string_view text = orvo_solver_status_text(solver.status);
      // Texts are compared through their hashes, as same_on_all takes numbers here. The ranks must
      // agree on the wording and not just on the code.
      EXPECT_TRUE(same_on_all<int64_t>(comm, {static_cast<int64_t>(std::hash<std::string_view>()(text))})) << text;
      // A handle exists exactly when the analysis succeeded.
      EXPECT_EQ(solver.get() != nullptr, expected == ORVO_SOLVER_OK);
    }
    // A matrix without rows is valid: it has no values or right-hand sides, so null pointers are
    // accepted for them.
    const caller_matrix<double> nothing(sparse_system<double>(ORVO_SOLVER_GENERAL, 0));
    const cluster_handle empty(comm, nothing.description(), nullptr);
    EXPECT_EQ(orvo_cluster_factor(empty.get(), nullptr), ORVO_SOLVER_OK);
    EXPECT_EQ(orvo_cluster_solve(empty.get(), 1, nullptr, nullptr, nullptr), ORVO_SOLVER_OK);
  });
}

TEST(cluster_analysis, fails_on_all_ranks_without_memory) {
  on_ranks({3}, [](const communicator& comm) {
    for (const orvo_cluster_analysis how : both_analyses) {
      for (const int victim : {0, 1}) {
        // The victim also picks the matrix type: general when rank 0 runs short, symmetric when
        // rank 1 does.
        const auto a = random_grid<double>(victim == 0 ? ORVO_SOLVER_GENERAL : ORVO_SOLVER_SYMMETRIC, 3);
        const matrix_piece<double> piece({a}, comm);
        orvo_solver_status status;
        // Goes through analysis and, if that gave a handle, factorisation; status is that of the
        // last step reached. The handle is destroyed before the call returns, so each repetition
        // starts anew.
        const auto call = [&] {
          const cluster_handle solver(comm, piece.description(), &piece.rows, cluster_options(how));
          status = solver.get() ? orvo_cluster_factor(solver.get(), piece.values.data()) : solver.status;
        };
        // Once without failures, to learn the status that a run with enough memory gives.
        call();
        const orvo_solver_status with_memory = status;
        // Some steps have a slower way that needs no memory.
        with_failing_allocations_on(comm, victim, {}, call, [&](bool failed) {
          // Lack of memory may be reported only if an allocation did fail; otherwise the status
          // must be the one from the undisturbed run.
          EXPECT_TRUE(status == with_memory || (failed && status == ORVO_SOLVER_NO_MEMORY)) << status;
          // Ranks that had memory enough must report the same status as the victim.
          EXPECT_TRUE(same_on_all<int32_t>(comm, {status}));
        });
      }
    }
  });
}

}  // namespace
}  // namespace orvo::cluster
