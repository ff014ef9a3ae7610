// The exported solves on a made-up factor that is dealt out to real ranks. Every send waits for its receive.

#include "cluster_solver/solve/plan.hpp"
#include "services/team.hpp"
#include "tests/support/solver/dealt_factor.hpp"

namespace orvo::test {
namespace {

using cluster::communicator;
using enum pds::factor_shape;
constexpr border borders[] = {border::arguments, border::record};

// The switch for synchronous sends is global, so it is set before each test and taken back after
// it. With it on, two ranks that both send before they receive would hang instead of passing by
// luck.
class ClusterSolve : public ::testing::Test {
  void SetUp() override { orvo_cluster_seam.synchronous_sends = true; }
  void TearDown() override { orvo_cluster_seam.synchronous_sends = false; }
};

// Picks a solution, multiplies it by the matrix for the right side, and expects the solve to bring
// it back. All ranks must make this call with equal arguments, but only rank 0 compares.
template <class T, class I>
void expect_solution(const communicator& comm, const made_up_factor<T, I>& whole, const dealt_factor<T, I>& dealt,
                     const solve_call& call) {
  SCOPED_TRACE(whole.recipe.text() + ", " + call.text());
  // x starts as the right side and is overwritten in place by the solve.
  std::vector<T> expected = whole.random_columns(call.nrhs), x = whole.times(call.mode, expected);
  // With first_only the solve may touch only the first column, so the later ones are expected to
  // remain the right side.
  if (call.first_only) std::copy(x.begin() + whole.scalar_rows, x.end(), expected.begin() + whole.scalar_rows);
  EXPECT_EQ(dealt.solve(call, x), 0);
  if (comm.rank() == 0) {
    EXPECT_TRUE(same_vector(x, expected));
  }
}

template <class Types>
class EveryType : public ClusterSolve {};
TYPED_TEST_SUITE(EveryType, all_solver_types);

TYPED_TEST(EveryType, EveryKindAndStorageGivesX) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  on_ranks({-1, 1, 2, 3, 4}, [](const communicator& comm) {
    // The seed depends on the types and the number of ranks but not on the rank itself. All ranks
    // thus draw the same factor, number of columns and mode; otherwise their solves would not fit
    // together.
    std::mt19937 dice(sizeof(T) + sizeof(I) + 100 * comm.size());
    for (const pds::factor_form form : all_factor_forms<T>()) {
      for (const storage kept : all_storages) {
        const made_up_factor<T, I> whole({.form = form, .kept = kept, .leaves = 4, .seed = unsigned(dice() % 1000)});
        const dealt_factor<T, I> dealt(comm, whole);
        for (const border through : borders) {
          if (through == border::record && whole.variable()) continue;
          // The list is built once, so each pass tries one column and then either 2 or 5.
          for (const int64_t nrhs : {1, dice() % 2 == 0 ? 2 : 5}) {
            const with_threads threads(dice() % 2 == 0 ? 1 : 3);
            expect_solution(comm, whole, dealt, {through, nrhs, int64_t(dice() % 3)});
          }
        }
      }
    }
  });
}

/// Gives a rank's piece of a level to its neighbour in the node.
struct gift {
  int64_t level, from, to;
};

TEST_F(ClusterSolve, OddMapsAndTeams) {
  struct odd_case {
    const char* what;
    int ranks;
    int64_t leaves;
    int threads;
    std::vector<gift> gifts = {};
    int empty_percent = 0;
  };
  const odd_case cases[] = {
      {"an empty first piece", 4, 4, 1, {{2, 0, 1}, {1, 2, 3}}},
      {"an empty middle piece", 4, 4, 2, {{2, 2, 1}}},
      {"an empty last piece", 4, 4, 1, {{2, 3, 2}, {1, 1, 0}}},
      {"empty leaves and separators", 4, 4, 2, {}, 45},
      {"a rank without anything", 3, 1, 2, {{0, 1, 0}}},
      {"one shared leaf", 4, 1, 3},
      {"a shared leaf beside a local one", 3, 2, 3},
      {"quarters", 2, 8, 4},
      {"quarters with joined separators, of a larger budget", 2, 8, 7, {{2, 0, 0}, {2, 1, 1}}},
      {"quarters with empty leaves", 2, 8, 4, {}, 40},
      {"too few leaves for quarters", 2, 2, 4},
      {"too many", 2, 16, 4},
      {"every second thread idles", 2, 8, 65},
      {"three of four threads idle", 2, 8, 128},
  };
  for (const odd_case& odd : cases) {
    SCOPED_TRACE(odd.what);
    on_ranks({odd.ranks}, [&](const communicator& comm) {
      const int64_t levels = pds::level_count(odd.leaves);
      const auto edit = [&](int32_t* bounds) {
        // Pairs are stored rank after rank with one for each level, so a piece is found at rank *
        // levels + level. The gift {2, 0, 0} moves pair 2 to pair 1 of the same rank.
        for (const gift g : odd.gifts) {
          // A gift to the rank itself goes a level down.
          const int64_t from = g.from * levels + g.level, to = g.from == g.to ? from - 1 : g.to * levels + g.level;
          // The hull also spans whatever lies between the two pieces, which is why gifts go to
          // neighbours. The receiver has to be widened before the giver's pair is emptied.
          pds::store_pair(bounds, to, hull(pds::load_pair(bounds, to), pds::load_pair(bounds, from)));
          pds::store_pair(bounds, from, {});
        }
      };
      const with_threads threads(odd.threads);
      for (const pds::factor_shape shape : {bunch_kaufman, lu}) {
        // Emptiness arises in two ways: empty_percent goes into the factor itself, while the gifts
        // leave the factor alone and only change which rank holds what.
        const made_up_factor<double, int32_t> whole(
            {.form = {shape}, .leaves = odd.leaves, .separator_panels = 7, .empty_percent = odd.empty_percent});
        const dealt_factor<double, int32_t> dealt(comm, whole, edit);
        for (const border through : borders)
          for (const int64_t nrhs : {1, 3}) expect_solution(comm, whole, dealt, {through, nrhs});
      }
    });
  }
}

TEST_F(ClusterSolve, OddCalls) {
  on_ranks({2, 3}, [](const communicator& comm) {
    const made_up_factor<double, int32_t> whole({.form = {single_pivots}, .leaves = 8, .widths = {1, 2, 4, 5}});
    const dealt_factor<double, int32_t> dealt(comm, whole);
    for (const border through : borders) {
      const auto one_and_many = [&] {
        for (const int64_t nrhs : {1, 4}) expect_solution(comm, whole, dealt, {through, nrhs});
      };
      // Rank 1 has one thread and the others four, so the ranks must agree on the exchange
      // although their teams differ. This holds for the rest of the loop body.
      const with_threads unequal(comm.rank() == 1 ? 1 : 4);
      // The same solves run once from outside any parallel region and once from the master thread
      // of one, so that a single thread per rank makes the calls.
      one_and_many();
      // The teams come short inside the caller's region.
#pragma omp parallel num_threads(2)
#pragma omp master
      one_and_many();
      expect_solution(comm, whole, dealt, {.through = through, .nrhs = 2, .first_only = true});

      const std::vector<double> b = whole.random_columns(2);
      // One call has no columns and the other a phase that is none of the three steps. Both must
      // succeed and leave b as it was. x keeps two columns even where none is asked for, so a
      // stray write would show.
      for (const solve_call& idle : {solve_call{through, 0}, solve_call{through, 2, 0, 7}}) {
        std::vector<double> x = b;
        EXPECT_EQ(dealt.solve(idle, x), 0);
        EXPECT_TRUE(comm.rank() != 0 || x == b);
      }
      // Declared last, so that only the final solve of each pass runs with these messages.
      const with_awkward_messages in_chunks;
      expect_solution(comm, whole, dealt, {through, 2});
    }
  });
}

TEST_F(ClusterSolve, SingleStepsCompose) {
  using T = orvo_complex16;
  on_ranks({3}, [](const communicator& comm) {
    const with_threads threads(2);
    for (const pds::factor_shape shape : {single_pivots, bunch_kaufman}) {
      const made_up_factor<T, int64_t> whole({.form = {shape, true}, .kept = storage::blocks, .leaves = 4});
      const dealt_factor<T, int64_t> dealt(comm, whole);
      for (const border through : borders) {
        for (const int64_t nrhs : {1, 3}) {
          const std::vector<T> expected = whole.random_columns(nrhs);
          std::vector<T> x = whole.times(pds::transposed, expected);
          // Each phase continues from what the previous one left in x, so the order matters.
          // Together the three must equal a full solve.
          for (const int64_t phase : {pds::forward_phase, pds::diagonal_phase, pds::backward_phase}) {
            EXPECT_EQ(dealt.solve({through, nrhs, pds::transposed, phase}, x), 0);
            // The result between the steps is compared after the forward phase only, and for one
            // column.
            if (comm.rank() == 0 && nrhs == 1 && phase == pds::forward_phase) {
              EXPECT_TRUE(same_vector(x, whole.forward_result(pds::transposed, expected)));
            }
          }
          EXPECT_TRUE(comm.rank() != 0 || same_vector(x, expected));
        }
      }
    }
  });
}

TEST_F(ClusterSolve, FailuresReachAllRanksAndLeaveB) {
  on_ranks({1, 3}, [](const communicator& comm) {
    const with_threads threads(2);
    const made_up_factor<double, int32_t> whole({.form = {bunch_kaufman}, .leaves = 4});
    // Not const, because the map is damaged and mended below.
    dealt_factor<double, int32_t> dealt(comm, whole);
    for (const solve_call call :
         {solve_call{border::arguments, 1}, {border::arguments, 3}, {border::record, 1}, {border::record, 3}}) {
      SCOPED_TRACE(call.text());
      const std::vector<double> expected = whole.random_columns(call.nrhs), b = whole.times(0, expected);
      std::vector<double> x;
      int64_t status;
      // x is reset to b on each attempt, so that neither an earlier solution nor a half-done one
      // can pass for this result.
      const auto solve = [&] { status = dealt.solve(call, x = b); };
      const auto check = [&](bool failed) {
        EXPECT_EQ(status, failed ? pds::status_no_memory : 0);
        // After a failure rank 0 must find b unchanged bit for bit in value, while a success is
        // compared within rounding. The cast gives both branches the type bool.
        EXPECT_TRUE(comm.rank() != 0 || (failed ? x == b : bool(same_vector(x, expected))));
      };
      for (const int victim : {0, comm.size() - 1}) with_failing_allocations_on(comm, victim, {}, solve, check);

      if (comm.size() == 1) continue;
      --dealt.panel_bounds[1];  // nobody has the last supernode of rank 0's leaf
      // No allocation fails here, but the gap in the map is reported with the same status, on all
      // ranks and with b intact.
      solve();
      check(true);
      // The map is shared by all four calls, so it is mended before the next one.
      ++dealt.panel_bounds[1];
    }
  });
}

TYPED_TEST(EveryType, Permutations) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  using calls = cluster::solve_calls<T, I>;
  on_ranks({-1, 3}, [](const communicator& comm) {
    std::vector<I> perm = {3, 0, 6, 1, 2, 4, 5};
    const int64_t n = std::ssize(perm);
    for (const auto& [nrhs, team] : {std::pair{1, 1}, {1, 3}, {4, 3}}) {
      std::vector<T> b(n * nrhs), w = b, x = b;
      // Every rank draws the same b, though only rank 0 passes it on. The others can therefore
      // check their results without having given the permutation or the right side.
      std::generate(b.begin(), b.end(), random_numbers<T>(3));
      cluster::structure<I> s = {};
      s.comm = comm.handle();
      s.n = n;
      s.nrhs = nrhs;
      s.perm = comm.rank() == 0 ? perm.data() : nullptr;
      s.rhs = comm.rank() == 0 ? b.data() : nullptr;
      s.perm_rhs = w.data();
      s.solution = x.data();
      // The second call undoes the first, so x has to end as b on each rank. Both w and x started
      // as zeros, so the values must have come from the calls.
      run_foreign(team - comm.rank(), [&](int64_t, int64_t) {
        EXPECT_EQ(calls::to_factor_order(&s), 0);
        EXPECT_EQ(calls::to_given_order(&s), 0);
      });
      // at - at % n is the start of the column. With n = 7, w[0] is b[3], and w[8] in the second
      // column is b[7 + perm[1]] = b[7].
      for (int64_t at = 0; at < n * nrhs; ++at) EXPECT_EQ(w[at], b[at - at % n + perm[at % n]]);
      EXPECT_EQ(x, b);
    }
  });
}

TEST(ClusterSolvePlan, TeamForOneColumn) {
  using cluster::column_team;
  using cluster::plan_one_column;
  // The smaller of the first two arguments bounds the team: 63 of 1000 stays 63, and 200 against
  // 70 gives 70.
  EXPECT_EQ(plan_one_column(63, 1000, false), (column_team{63, 1}));
  EXPECT_EQ(plan_one_column(200, 70, false), (column_team{70, 2}));
  EXPECT_EQ(plan_one_column(3, 1000, true), (column_team{3, 1}));
  EXPECT_EQ(plan_one_column(100, 1000, true), (column_team{8, 2}));
  EXPECT_EQ(plan_one_column(128, 1000, true), (column_team{16, 4}));
  // Half of 65 rounded up is 33.
  EXPECT_EQ(plan_one_column(65, 1000, false).workers(65), 33);
}

}  // namespace
}  // namespace orvo::test
