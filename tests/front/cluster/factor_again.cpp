// Factorizations that fail, and those that follow on the same analysis
#include "front/cluster/layer_calls.hpp"
#include "tests/support/solver/cluster_factor.hpp"

namespace orvo::cluster {
namespace {

using namespace orvo::test;
using by_store = factored_on_ranks<store_road, double>;
using by_structure = factored_on_ranks<structure_road, double>;

template <class Factored>
class ClusterFactorAgain : public testing::Test {};
using roads = testing::Types<by_store, by_structure>;
// Builds the typed tests once for each road. Where the roads differ, a test asks
// TypeParam::with_store.
TYPED_TEST_SUITE(ClusterFactorAgain, roads);

TYPED_TEST(ClusterFactorAgain, ABadPivotAnywhereEndsAllWithItsRow) {
  on_ranks({-1, 3, 4}, [](const communicator& comm) {
    TypeParam factored(comm, random_grid<double>(ORVO_SOLVER_POSITIVE_DEFINITE, 6), {.threads = 2});
    EXPECT_TRUE(factored.factors_right());
    // The first column of every piece
    const auto mine = factored.share();
    for (int owner = 0; owner < comm.size(); ++owner)
      for (int64_t level = 0; level < mine.levels; ++level) {
        // Starts as this rank's own columns and is replaced by the owner's, so that all ranks
        // spoil the same row. An empty piece is skipped only after the broadcast, in which all
        // must take part.
        range columns = columns_in(mine.structure, mine.pieces[level]);
        comm.bcast_record(columns, owner);
        if (columns.empty()) continue;
        // The order leads from a position in the factor back to the caller's row, which is what
        // failed_row reports.
        const int64_t row = factored.road.order[columns.first];
        // Elimination only lowers a diagonal entry of this kind, so -1 can't become a positive
        // pivot. The rows before it still form a definite matrix, so none of them fails first.
        const double good = std::exchange(factored.a.rows[row][row], -1);
        EXPECT_EQ(factored.factor(), ORVO_SOLVER_NOT_POSITIVE_DEFINITE);
        EXPECT_EQ(factored.statistics().failed_row, row);
        factored.a.rows[row][row] = good;
      }
    EXPECT_TRUE(factored.factors_right());
    EXPECT_EQ(factored.statistics().failed_row, -1);
  });
}

TYPED_TEST(ClusterFactorAgain, AZeroPivotIsSingularOrRaised) {
  on_ranks({-1, 3}, [](const communicator& comm) {
    for (const orvo_solver_kind kind : {ORVO_SOLVER_HERMITIAN, ORVO_SOLVER_GENERAL}) {
      const sparse_system<double> good = dominant_grid<double>(kind, 5);
      TypeParam factored(comm, good, {.threads = 2, .no_matching = true});
      // The first, a late and the last of the 125 positions, so that the zero pivot meets
      // different levels of the tree.
      for (const int64_t position : {0, 110, 124}) {
        const int64_t row = factored.road.order[position];
        // Clears the row and the column but keeps their entries in the pattern, so the analysis
        // still fits. Elimination then adds nothing to the diagonal entry, and the pivot is
        // exactly zero.
        for (int64_t i = 0; i < good.n(); ++i)
          for (auto& [j, value] : factored.a.rows[i])
            if (i == row || j == row) value = 0;
        // With -1 a zero pivot ends the factorization as singular. With 0, below, it is raised and
        // counted as perturbed.
        factored.job.options.small_pivot = -1;
        EXPECT_EQ(factored.factor(), ORVO_SOLVER_SINGULAR);
        factored.job.options.small_pivot = 0;
        EXPECT_EQ(factored.factor(), ORVO_SOLVER_OK);
        EXPECT_EQ(factored.statistics().perturbed_pivots, 1);
        factored.a = good;
      }
      EXPECT_TRUE(factored.factors_right());
    }
  });
}

TYPED_TEST(ClusterFactorAgain, AStopEndsAll) {
  struct listener {
    // reports is raised before it is compared, so stop_at = 0 never stops.
    int64_t reports = 0, stop_at = 0;
    int percent = 0;
  };
  on_ranks({2, 4}, [](const communicator& comm) {
    TypeParam factored(comm, random_grid<double>(ORVO_SOLVER_POSITIVE_DEFINITE, 5));
    listener heard;
    factored.job.options.context = &heard;
    factored.job.options.progress = [](void* context, int percent) {
      listener& self = *static_cast<listener*>(context);
      // exchange returns the percentage of the previous report, below which this one must not
      // fall.
      EXPECT_GE(percent, std::exchange(self.percent, percent));
      return ++self.reports == self.stop_at ? 1 : 0;
    };
    EXPECT_TRUE(factored.factors_right());
    // Only rank 0 hears reports; on the others percent stays at its initial 0.
    EXPECT_EQ(heard.percent, comm.rank() == 0 ? 100 : 0);
    // The first and the last report. Since only rank 0 counts any, the total is its count, made
    // known to all ranks. It is taken before the loop resets heard.
    for (const int64_t stop_at : {int64_t{1}, comm.total(heard.reports)}) {
      // Also puts percent back to 0. Otherwise the first report would fall below the 100 of the
      // run before.
      heard = {0, stop_at};
      EXPECT_EQ(factored.factor(), ORVO_SOLVER_STOPPED);
    }
    heard = {};
    EXPECT_TRUE(factored.factors_right());
  });
}

TYPED_TEST(ClusterFactorAgain, RankZeroPrintsOneWholeLine) {
  on_ranks({-1, 3}, [](const communicator& comm) {
    TypeParam factored(comm, dominant_grid<double>(ORVO_SOLVER_POSITIVE_DEFINITE, 5), {.threads = 2});
    factored.job.options.print_progress = 1;
    testing::internal::CaptureStdout();
    const orvo_solver_status status = factored.factor();
    // Capturing ends before the first check, so that a message from a failed check can't get into
    // the line.
    const std::string line = testing::internal::GetCapturedStdout();
    EXPECT_EQ(status, ORVO_SOLVER_OK);
    const bool whole = line.starts_with("Factored: 0% ") && line.ends_with(" 100%\n");
    EXPECT_TRUE(comm.rank() == 0 ? whole && std::ranges::count(line, '\n') == 1 : line.empty()) << line;
  });
}

TYPED_TEST(ClusterFactorAgain, TooLittleStorageOrARecordOfBlocksIsRefused) {
  on_ranks({-1, 2}, [](const communicator& comm) {
    TypeParam factored(comm, dominant_grid<double>(ORVO_SOLVER_GENERAL, 4));
    EXPECT_TRUE(factored.factors_right());
    auto& road = factored.road;
    if constexpr (TypeParam::with_store) {
      // Rank 0 sizes its storage by this copy of the map.
      if (comm.rank() == 0) --road.panel_bounds[1];
      EXPECT_EQ(factored.factor(), ORVO_SOLVER_NO_MEMORY);
      if (comm.rank() == 0) ++road.panel_bounds[1];
    } else {
      // Takes one value off the storage for L and then off that for U, on the last rank only.
      // Unlike panel_bounds above, the size isn't put back by hand: a later load has to do that
      // for the final factorization to succeed.
      for (int64_t* size : {&road.record.l_size, &road.record.u_size}) {
        road.take_values(caller_matrix<double>(factored.a).values.data());
        road.load();
        if (comm.rank() == comm.size() - 1) --*size;
        EXPECT_EQ((layer_calls<double, int32_t>::factor_with_record(&road.record)), status_no_memory);
      }
      road.take_values(caller_matrix<double>(factored.a).values.data());
      road.load();
      road.record.block_size = 2;
      EXPECT_EQ((layer_calls<double, int32_t>::factor_with_record(&road.record)), status_no_memory)
          << "a matrix of blocks";
      // Put back for the factorization that follows.
      road.record.block_size = 1;
    }
    EXPECT_TRUE(factored.factors_right());
  });
}

TYPED_TEST(ClusterFactorAgain, EveryAllocationMayFail) {
  const auto check = [](const communicator& comm, const sparse_system<double>& a, road_settings settings) {
    with_core core;
    for (const int victim : {0, comm.size() - 1}) {
      bool failed = true;
      // Fails the allocations one after another until the victim needs fewer. If a factorization
      // makes 5, the runs with n = 0 to 4 fail, and the run with n = 5 succeeds and ends the loop.
      for (int64_t n = 0; failed; ++n) {
        SCOPED_TRACE(testing::Message() << "allocation " << n << " of rank " << victim);
        const int64_t blocks = core->live_blocks, communicators = orvo_cluster_seam.live_communicators;
        {
          // A new object for each n, as one that has factored already could keep its work space
          // and allocate less. The inner scope destroys it before the blocks are counted.
          TypeParam factored(comm, a, settings);
          core->allocations = 0;
          if (comm.rank() == victim) core->fail_allocation = n;
          const orvo_solver_status status = factored.factor();
          // Switched off before anything else allocates, including agree and the factorization
          // that must succeed afterwards.
          core->fail_allocation = -1;
          // Only the victim knows whether its allocation was reached. All ranks need the answer,
          // or they would leave the loop at different times.
          failed = comm.agree(comm.rank() == victim && core->allocations > n);
          EXPECT_EQ(status, failed ? ORVO_SOLVER_NO_MEMORY : ORVO_SOLVER_OK);
          EXPECT_TRUE(factored.factors_right());
        }
        EXPECT_EQ(core->live_blocks, blocks);
        EXPECT_EQ(orvo_cluster_seam.live_communicators, communicators);
      }
    }
  };
  on_ranks({-1, 2}, [&](const communicator& comm) {
    check(comm, dominant_grid<double>(ORVO_SOLVER_GENERAL, 3), {});
    if (TypeParam::with_store)
      check(comm, dominant_grid<double>(ORVO_SOLVER_HERMITIAN, 2, {2, 3}), {.merge_percent = 100});
  });
}

TYPED_TEST(ClusterFactorAgain, FiftyKeepNoMoreThanOne) {
  on_ranks({3}, [](const communicator& comm) {
    with_core core;
    TypeParam factored(comm, dominant_grid<double>(ORVO_SOLVER_GENERAL, 4), {.threads = 3});
    // Rows of very different size need scale factors, and others need new ones.
    const auto change_sizes = [&](int64_t period) {
      for (int64_t i = 0; i < factored.a.n(); ++i)
        for (auto& [j, value] : factored.a.rows[i]) value = std::ldexp(value, i % period * 8);
    };
    change_sizes(4);
    EXPECT_TRUE(factored.factors_right(1));
    // Counted after the first factorization, so that work space and scales that are meant to stay
    // are included.
    const int64_t blocks = core->live_blocks, communicators = orvo_cluster_seam.live_communicators;
    for (int k = 0; k < 50; ++k) EXPECT_EQ(factored.factor(1), ORVO_SOLVER_OK);
    change_sizes(5);
    EXPECT_TRUE(factored.factors_right(3));
    EXPECT_EQ(core->live_blocks, blocks);
    EXPECT_EQ(orvo_cluster_seam.live_communicators, communicators);
  });
}

TEST(ClusterStructure, ScalesOfMixedUnitsStayWhileTheySuit) {
  on_ranks({2}, [](const communicator& comm) {
    by_structure factored(comm, dominant_grid<double>(ORVO_SOLVER_GENERAL, 4));
    // Changes the rows in place, so the factors of successive calls multiply. The result is a
    // copy, since the next factorization may overwrite the scales behind the span.
    const auto scales_after = [&](std::vector<double> factors) {
      for (int64_t i = 0; i < factored.a.n(); ++i)
        for (auto& [j, value] : factored.a.rows[i]) value *= factors[i % factors.size()];
      EXPECT_TRUE(factored.factors_right());
      const std::span<const double> scales = factored.road.row_scales();
      return std::vector(scales.begin(), scales.end());
    };
    const std::vector<double> first = scales_after({1, 0x1p10, 0x1p20});
    // Only rank 0 keeps row scales. On rank 1 both sides of the comparisons below are empty and
    // therefore equal.
    EXPECT_EQ(first.empty(), comm.rank() != 0);
    EXPECT_EQ(scales_after({1, 3}), first);
    // Together with the 3 from before, odd rows are now 300 times as large as when the scales were
    // made. That is too far off, so rank 0 makes new ones.
    EXPECT_EQ(scales_after({1, 100}) == first, comm.rank() != 0);
  });
}

TEST(ClusterStore, ServesSeveralFactorsAndIsRefilled) {
  on_ranks({3}, [](const communicator& comm) {
    // The store will point to these arrays, so they are declared before factored and outlive it.
    // Each has a slot for each of two factors.
    double *l_factors[2] = {}, *u_factors[2] = {};
    by_store factored(comm, random_grid<double>(ORVO_SOLVER_GENERAL, 5));
    rank_store<double, int32_t>& store = factored.road.store;
    store.l_factors = l_factors;
    store.u_factors = u_factors;
    EXPECT_TRUE(factored.factors_right());

    const with_threads budget(1);
    EXPECT_EQ(factored.road.run_driver(0, 2).status, 0);
    // The second factor must have storage of its own and not share that of the first. Rank 0
    // leaves this slot empty.
    EXPECT_EQ(l_factors[1] != nullptr && l_factors[1] != l_factors[0], comm.rank() != 0);
    // is_right looks at the first slot, so the swap brings the second factor there to be judged
    // without factoring again.
    std::swap(l_factors[0], l_factors[1]);
    std::swap(u_factors[0], u_factors[1]);
    EXPECT_TRUE(factored.is_right());

    // One rank alone loses its storage; the next factorization must provide it again while the
    // others reuse theirs.
    if (comm.rank() == 1) release_store(store);
    EXPECT_TRUE(factored.factors_right());

    // Neither 0 nor 3, which isn't a power of two, is accepted as a number of leaves.
    for (const int64_t leaves : {0, 3}) {
      factored.road.leaves = leaves;
      EXPECT_EQ(factored.road.run_driver(0, 1).status, status_no_memory);
    }
  });
}

}  // namespace
}  // namespace orvo::cluster
