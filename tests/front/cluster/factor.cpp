// The factor on real ranks, collected and multiplied out
// ranks: 6
#include "front/cluster/layer_calls.hpp"
#include "tests/support/solver/cluster_factor.hpp"

namespace orvo::cluster {
namespace {

using namespace orvo::test;

template <class T, class I = int32_t>
using by_store = factored_on_ranks<store_road, T, I>;
template <class T, class I = int32_t>
using by_structure = factored_on_ranks<structure_road, T, I>;

constexpr orvo_solver_kind definite = ORVO_SOLVER_POSITIVE_DEFINITE;

// Levels count up from the leaves on level 0, so the root lies on levels() - 1. The plan is the
// calling rank's: supernodes is the range of the whole root, piece the part that this rank holds.
template <class Factored>
level_plan root_of(const Factored& factored) {
  return plan_level(factored.map(), factored.job.comm.rank(), factored.map().levels() - 1);
}

/// Random values, so that the indefinite kinds must pivot
template <class Factored>
void check_kinds(const communicator& comm, int threads) {
  for (const orvo_solver_kind kind : all_kinds) {
    SCOPED_TRACE(testing::Message() << "kind " << kind << ", store " << Factored::with_store);
    Factored factored(comm, random_grid<orvo_complex16>(kind, 5), {.threads = threads});
    EXPECT_TRUE(factored.factors_right());
    // Only these two kinds have an inertia, and for the others both counts must stay 0. A grid of
    // side 5 has 5 * 5 * 5 = 125 unknowns, and each must count as one positive or one negative
    // pivot.
    const bool has_inertia = kind == definite || kind == ORVO_SOLVER_HERMITIAN;
    EXPECT_EQ(factored.statistics().positive_pivots + factored.statistics().negative_pivots, has_inertia ? 125 : 0);
    if (comm.size() == 2) {
      EXPECT_EQ(root_of(factored).form, level_form::exchange);
      EXPECT_GT(root_of(factored).piece.size(), 1);
    }
  }
}

TEST(ClusterFactor, EveryKindOnBothRoads) {
  on_ranks({-1, 2, 3, 4}, [](const communicator& comm) {
    for (const int threads : {1, 3}) {
      check_kinds<by_store<orvo_complex16>>(comm, threads);
      check_kinds<by_structure<orvo_complex16>>(comm, threads);
    }
  });
}

TEST(ClusterFactor, PivotsOfTwoColumnsTravelAndInertiaAddsUp) {
  sparse_system<double> a = random_grid<double>(ORVO_SOLVER_HERMITIAN, 5, {2});
  // Couples the two unknowns of a point strongly. The block with diagonal a, b and 20 beside it
  // has the determinant a * b - 400, so while a * b is below 400 it has one positive and one
  // negative eigenvalue and suits a pivot of two columns.
  for (int64_t i = 0; i < a.n(); i += 2) a.set(i, i + 1, 20);
  // The solver without ranks gives the reference. Inertia depends neither on the order of
  // elimination nor on the pivot sizes, so the counts must agree exactly, also with single_pivots.
  const solver_handle alone(caller_matrix<double>(a).description());
  EXPECT_EQ(alone.factor(caller_matrix<double>(a).values), ORVO_SOLVER_OK);
  const auto check = [&](auto&& factored) {
    EXPECT_TRUE(factored.factors_right());
    EXPECT_EQ(factored.statistics().negative_pivots, alone.statistics().negative_pivots);
    EXPECT_EQ(factored.statistics().positive_pivots, alone.statistics().positive_pivots);
    // Only after the checks that need all ranks may some of them leave. With single_pivots there
    // is no pivot of two columns to look for.
    if (!factored.job.is_root() || factored.job.options.single_pivots) return;
    const auto mine = factored.share();
    const range root = columns_in(mine.structure, root_of(factored).supernodes);
    // A negative entry of col_factor_data is the trace of a pivot of two columns, and one must lie
    // in the root. min_element is dereferenced, so the root's range of columns must not be empty.
    EXPECT_LT(*std::min_element(mine.values.col_factor_data + root.first, mine.values.col_factor_data + root.last), 0);
  };
  on_ranks({3}, [&](const communicator& comm) {
    for (const bool single_pivots : {false, true}) {
      check(by_store<double>(comm, a, {.single_pivots = single_pivots}));
      check(by_structure<double>(comm, a, {.single_pivots = single_pivots}));
    }
  });
}

TEST(ClusterFactor, EveryStorage) {
  const struct {
    const char* name;
    std::vector<int64_t> unknowns;
    road_settings settings;
  } storages[] = {{"unscaled", {1}, {.no_matching = true}},
                  {"blocks by columns", {3}, {.threads = 2, .format = {3, false}}},
                  {"blocks by rows", {3}, {.format = {3, true}}},
                  {"variable blocks", {2, 1, 5, 3, 4}, {.threads = 2, .merge_percent = 100}},
                  {"unknowns of one point, ordered together", {3}, {.threads = 2, .order_together = true}}};
  on_ranks({2, 3}, [&](const communicator& comm) {
    for (const auto& storage : storages)
      for (const orvo_solver_kind kind : all_kinds) {
        SCOPED_TRACE(testing::Message() << storage.name << ", kind " << kind);
        by_store<orvo_complex16> factored(comm, random_grid<orvo_complex16>(kind, 4, storage.unknowns),
                                          storage.settings);
        EXPECT_TRUE(factored.factors_right());
        // Merging is the one setting that leads to variable blocks, so the count must be nonzero
        // for that storage and zero for the others.
        EXPECT_EQ(factored.road.sizes.variable_blocks != 0, storage.settings.merge_percent > 0);
      }
  });
}

TEST(ClusterFactor, EveryCopy) {
  on_ranks({2}, [](const communicator& comm) {
// The calls stand in a second pair of parentheses because the commas between template arguments
// would otherwise split them into several macro arguments.
#define CHECK(T, I)                                                                                             \
  EXPECT_TRUE((by_structure<T, I>(comm, dominant_grid<T>(ORVO_SOLVER_GENERAL, 4)).factors_right()));            \
  EXPECT_TRUE((by_store<T, I>(comm, dominant_grid<T>(ORVO_SOLVER_GENERAL, 4)).factors_right()));                \
  EXPECT_TRUE((by_store<T, I>(comm, dominant_grid<T>(ORVO_SOLVER_HERMITIAN, 3, {2, 3}), {.merge_percent = 100}) \
                   .factors_right()));
    ORVO_PDS_FOR_EACH_TYPE(CHECK)
#undef CHECK
  });
}

/// The ordering doesn't divide a part of up to 200 nodes, so a small grid leaves the lower levels of a tree empty.
TEST(ClusterFactor, OddTrees) {
  // 5 * 5 * 5 = 125 nodes stay under the limit of 200, so such a grid isn't divided even once.
  // Side 6 gives 216, just enough for a division, and the usual side 11 gives 1331.
  constexpr int64_t undivided_halves = 5;
  const struct {
    const char* name;
    int ranks;
    road_settings settings;
    int64_t side = 11;
  } trees[] = {{"quarters", 2, {.threads = 4}},
               {"empty quarters", 2, {.threads = 4}, undivided_halves},
               {"quarters of two, and an idle thread", 2, {.threads = 9}},
               {"a local piece on level 2", 2, {.threads = 2, .leaves = 8}},
               {"eight leaves a rank", 2, {.threads = 4, .leaves = 16}, 14},
               {"too few leaves for quarters", 2, {.threads = 4, .leaves = 4}, 9},
               {"one shared leaf", 2, {.threads = 2, .leaves = 1}, 6},
               {"a shared leaf and a lone one", 3, {.leaves = 2}, 6},
               {"one rank", 1, {.threads = 2, .leaves = 4}, 9},
               {"five ranks", 5, {}},
               {"five ranks without leaves", 5, {}, undivided_halves},
               {"six ranks", 6, {.threads = 2}}};
  const with_awkward_messages awkward;
  for (const auto& tree : trees)
    on_ranks({tree.ranks}, [&](const communicator& comm) {
      SCOPED_TRACE(tree.name);
      for (const orvo_solver_kind kind : {ORVO_SOLVER_HERMITIAN, ORVO_SOLVER_GENERAL}) {
        road_settings settings = tree.settings;
        settings.no_matching = kind == ORVO_SOLVER_HERMITIAN;  // a matched pair would be one node
        by_store<double> factored(comm, random_grid<double>(kind, tree.side), settings);
        EXPECT_TRUE(factored.factors_right());
        const level_plan leaves = plan_level(factored.map(), comm.rank(), 0);
        // Compares both ways: the small grids must skip level 0, and the larger ones must have
        // work there on this rank.
        EXPECT_EQ(leaves.form == level_form::skipped, tree.side == undivided_halves);
      }
      road_settings settings = tree.settings;
      settings.order_together = true;
      EXPECT_TRUE(by_store<double>(comm, random_grid<double>(definite, tree.side), settings).factors_right());
    });
}

TEST(ClusterFactor, WithoutMemoryForAnOrderAllRanksFail) {
  on_ranks({3}, [](const communicator& comm) {
    for (const int victim : {0, 1}) {
      orvo_solver_status status;
      const auto analyse = [&] {
        // An exception for lack of memory becomes a status here, so that the check below can
        // compare it between the ranks.
        status = solver::status_of(
            [&] { by_store<double>(comm, random_grid<double>(definite, 4), {.order_together = true}); });
      };
      with_failing_allocations_on(comm, victim, {}, analyse, [&](bool failed) {
        // A failed allocation may still end in success, as some can be done without. But lack of
        // memory may be reported only if one did fail.
        EXPECT_TRUE(status == ORVO_SOLVER_OK || (failed && status == ORVO_SOLVER_NO_MEMORY)) << status;
        EXPECT_TRUE(same_on_all<int32_t>(comm, {status}));
      });
    }
  });
}

template <class Factored>
void check_odd_calls(const communicator& comm) {
  // With 1 or 3 rows and up to 6 ranks, some ranks have nothing to factor. For n = 3 the single
  // coupling joins rows 0 and 2 and leaves row 1 alone.
  for (const int64_t n : {1, 3, 20}) {
    sparse_system<double> a(definite, n);
    if (n == 3) a.set(0, 2, 1);
    a.make_dominant();
    EXPECT_TRUE(Factored(comm, a, {.threads = 2}).factors_right()) << n << " rows, next to no couplings";
  }
  Factored factored(comm, random_grid<double>(ORVO_SOLVER_GENERAL, 5), {.threads = 4});
  // The analysis was made for 4 threads, but ranks 0 to 5 factor with 1, 2, 3, 4, 1 and 2.
  EXPECT_TRUE(factored.factors_right(1 + comm.rank() % 4)) << "different teams";
  orvo_solver_status status = ORVO_SOLVER_OK;
#pragma omp parallel num_threads(2)
#pragma omp master
  // Only the master thread of a team of two makes the call, so parallel regions within it are
  // nested. It alone writes the shared status, which is read after the barrier that ends the
  // region.
  status = factored.factor();
  EXPECT_EQ(status, ORVO_SOLVER_OK);
  EXPECT_TRUE(factored.is_right()) << "inside a region";
}

TEST(ClusterFactor, OddCalls) {
  on_ranks({-1, 2, 4, 6}, [](const communicator& comm) {
    check_odd_calls<by_store<double>>(comm);
    check_odd_calls<by_structure<double>>(comm);
  });
}

/// No analysis gives a record a shared leaf. So every rank analyses and loads alone, and then keeps a third.
TEST(ClusterFactor, ARecordWithASharedLeaf) {
  on_ranks({3}, [](const communicator& comm) {
    for (const orvo_solver_kind kind : {definite, ORVO_SOLVER_HERMITIAN, ORVO_SOLVER_GENERAL}) {
      // The default communicator has one rank. The three ranks therefore have to build the same
      // matrix and reach the same record, or their thirds below wouldn't fit together.
      by_structure<double> factored(communicator(), random_grid<double>(kind, 5));
      EXPECT_EQ(factored.factor(), ORVO_SOLVER_OK);  // for the work space
      // The factorization has overwritten the values in the record, so those of the matrix are
      // loaded again.
      factored.road.take_values(caller_matrix<double>(factored.a).values.data());
      factored.road.load();

      structure<int32_t>& record = factored.road.record;
      array<int32_t>& map = factored.road.tables.map;
      // One level only, with a pair of bounds for each rank.
      map.resize(2 * comm.size());
      provide(record.panel_bounds, std::ssize(map));
      for (int r = 0; r < comm.size(); ++r) {
        const range piece = split_even(record.nsuper, comm.size(), r);
        pds::store_pair(record.panel_bounds, r, piece);
        // The map takes the same piece as panel_bounds, moved up by one. With 9 supernodes, rank 1
        // has the piece {3, 6} and passes {4, 7} here.
        pds::store_pair(map.data(), r, {piece.first + 1, piece.last + 1});
      }
      // The only node of the tree belongs to the whole range of ranks, which makes it a shared
      // leaf.
      pds::store_pair(record.tree_rank_ranges, 0, {0, comm.size()});
      // Finds where this rank's piece begins in the values of the whole matrix. It reads the map,
      // so the loop above must come first.
      const value_counts start = start_of(structure_of(record), record.full_rows != 0, map[2 * comm.rank()]);
      // A rank's values must begin with its own piece. With first = 100 and size = 250, the 150
      // values from 100 on move to 0 to 149; what lies behind them no longer counts.
      const auto move_to_front = [](void* values, int64_t first, int64_t size) {
        std::shift_left(static_cast<double*>(values), static_cast<double*>(values) + size, first);
      };
      move_to_front(record.l_values, start.l, record.l_size);
      move_to_front(record.u_values, start.u, record.u_size);
      record.level_comms[0] = record.comm = comm.handle();
      // Until here the job ran on one rank. Collecting the factor in is_right needs all three.
      factored.job.comm = comm;

      EXPECT_EQ((layer_calls<double, int32_t>::factor_with_record(&record)), 0);
      EXPECT_EQ(root_of(factored).form, level_form::pipeline);
      // Not factors_right, which would factor anew instead of judging the result of the direct
      // call.
      EXPECT_TRUE(factored.is_right()) << "kind " << kind;
    }
  });
}

TEST(ClusterFactor, MapsMadeByHand) {
  on_ranks({3}, [](const communicator& comm) {
    for (const int64_t idle : {0, 1, 2}) {
      SCOPED_TRACE(testing::Message() << "no piece of the root on rank " << idle);
      by_structure<double> factored(comm, random_grid<double>(ORVO_SOLVER_HERMITIAN, 5), {.threads = 2});
      const range root = root_of(factored).supernodes;
      const int64_t levels = factored.map().levels();
      // Writes the root's pair for the three ranks. exchange hands out first and then second, and
      // the idle rank takes neither: with idle = 1, rank 0 gets first and rank 2 gets second.
      // Ranks deal alike, so their copies of the map agree.
      const auto deal = [&](range first, range second) {
        for (int64_t r = 0; r < 3; ++r)
          pds::store_pair(factored.road.tables.map.data(), r * levels + levels - 1,
                          r == idle ? range{0, 0} : std::exchange(first, second));
      };
      // Supernode root.first + 2 has no owner, which must be noticed on all ranks before any waits
      // for it. The second piece holds something only if the root has at least four supernodes.
      deal({root.first, root.first + 2}, {root.first + 3, root.last});
      EXPECT_EQ(factored.factor(), ORVO_SOLVER_NO_MEMORY) << "a gap";
      deal({root.first, root.first + 2}, {root.first + 2, root.last});
      EXPECT_TRUE(factored.factors_right());
    }
  });
}

}  // namespace
}  // namespace orvo::cluster
