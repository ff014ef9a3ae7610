// The store and the memory plan of the factor on disk, without any arithmetic.
#include "core/direct_solver/ooc/store.hpp"

#include <numeric>

#include "core/direct_solver/ooc/plan.hpp"
#include "tests/support/solver/on_disk.hpp"

using namespace orvo;
using namespace orvo::pds;
using namespace orvo::test;

namespace {

/// Six panels of two columns in the streams of rows and of L; each element holds its own position.
class Store : public ::testing::TestWithParam<int64_t> {
 protected:
  void SetUp() override {
    seam->file_chunk = GetParam();
    // Values equal one-based positions, so a block that lands in the wrong place shows by its
    // numbers.
    std::iota(all.begin(), all.end(), 1);
    store.panels = 6;
    store.block_bytes = 64;
    for (const stream_code code : {row_stream, l_stream}) {
      store.streams[code].element_bytes = sizeof(int32_t);
      store.streams[code].start = start;
      store.streams[code].capacity = std::ssize(buffer);
    }
    ASSERT_TRUE(allocate_store(store));
    ASSERT_TRUE(open_store(store, directory.name()));
  }

  // Panels and positions count from 1. As the panels lie one after another, panel(s + 1) is also
  // the end of panel s.
  const int32_t* panel(int64_t s) const { return all.data() + start[s - 1] - 1; }
  // The look-up gives a one-based position in the buffer, and 0 for a panel that is not there;
  // call this only for panels that have a place.
  int32_t* place(int64_t s) { return buffer.data() + orvo_pds_ooc_look_kpanel(store, l_stream, s) - 1; }

  // The panels have 10, 0, 14, 80, 6 and 20 elements. Panel 2 is empty on purpose, and all 130
  // together exceed the buffer of 100, so the tests must choose what to hold.
  const int64_t start[7] = {1, 11, 11, 25, 105, 111, 131};
  std::vector<int32_t> all = std::vector<int32_t>(130), buffer = std::vector<int32_t>(100);
  const scratch_directory directory;
  with_answers<orvo_pds_ooc_answers> seam{orvo_pds_ooc_seam};
  panel_store store;
};
INSTANTIATE_TEST_SUITE_P(WholeAndShortTransfers, Store, ::testing::Values(0, 7));

TEST_P(Store, PanelsComeBackWholeAndTrailingAndInRuns) {
  ASSERT_TRUE(write_panels(store, row_stream, {1, 7}, all.data()));
  // Written out of order, so a panel's place in the stream has to follow from its number and not
  // from the order of the calls.
  for (const int64_t s : {4, 1, 6, 2, 5, 3})
    ASSERT_TRUE(orvo_pds_zovuvod_write_jpanel_ooc(store, l_stream, s, panel(s)));
  for (const stream_code code : {row_stream, l_stream})
    for (const int64_t s : {6, 1, 3, 5, 4}) {
      const int64_t ld = (start[s] - start[s - 1]) / 2;
      // Reads whole panels, then only the last two rows of both columns. For panel 5, ld = 3 and m
      // = 2: k = 3 is in column 1, and 3 + 1 + 1 = 5 is the last of its six elements.
      for (const int64_t m : {ld, int64_t{2}}) {
        ASSERT_TRUE(orvo_pds_zovuvod_read_kpanel_ooc(store, code, s, m, ld, 2, buffer.data()));
        for (int64_t k = 0; k < 2 * m; ++k) ASSERT_EQ(buffer[k], panel(s)[k / m * ld + ld - m + k % m]) << s;
      }
    }

  // From the front, panels 1 to 3 take 24 elements and panel 4 would make it 104. From the back, 6
  // and 5 take 26 and panel 4 would make it 106. Without panel 6, panels 5 down to 2 take 6 + 80 +
  // 14 + 0 = 100, which just fits.
  EXPECT_EQ(orvo_pds_ooc_look_set_fb(store, l_stream, {1, 7}, false), (range{1, 4}));
  EXPECT_EQ(orvo_pds_ooc_look_set_fb(store, l_stream, {1, 7}, true), (range{5, 7}));
  EXPECT_EQ(orvo_pds_ooc_look_set_fb(store, l_stream, {1, 6}, true), (range{2, 6}));
  ASSERT_TRUE(orvo_pds_zovuvod_read_npanels_ooc(store, l_stream, {2, 6}, buffer.data()));
  EXPECT_TRUE(std::equal(buffer.begin(), buffer.end(), panel(2)));
  EXPECT_EQ(*place(5), start[4]);
  EXPECT_EQ(orvo_pds_ooc_look_kpanel(store, l_stream, 6), 0);
}

TEST_P(Store, ABranchGoesOutWithItsLastPanelAndKeepsItsTop) {
  const range first[] = {{1, 4}, {6, 7}}, second[] = {{5, 6}, {6, 7}}, too_large[] = {{3, 5}, {6, 7}};
  ASSERT_TRUE(orvo_pds_ooc_set_branch(store, l_stream, first));
  const int32_t* const top = place(6);
  for (const int64_t s : {3, 1, 2}) {
    // Nothing may reach the disk before the third panel of the branch arrives, even though that
    // one is empty and the order is 3, 1, 2.
    EXPECT_EQ(store.bytes_written, 0);
    std::copy(panel(s), panel(s + 1), place(s));
    ASSERT_TRUE(orvo_pds_zovuvod_write_jpanel_ooc(store, l_stream, s, place(s)));
  }
  ASSERT_TRUE(orvo_pds_ooc_set_branch(store, l_stream, second));
  // Panel 6 belongs to both branches and must not move, since its values stay in use at the old
  // address.
  EXPECT_EQ(place(6), top);
  // The branch now takes 6 + 20 = 26 of the 100 elements. Panels 1 to 3 need 24 more and fit;
  // panel 4 needs 80 and does not.
  EXPECT_EQ(orvo_pds_ooc_look_set_pnls(store, l_stream, {1, 5}), (range{1, 4}));
  EXPECT_TRUE(orvo_pds_ooc_look_set_pnls(store, l_stream, {4, 5}).empty());
  ASSERT_TRUE(orvo_pds_zovuvod_read_npanels_ooc(store, l_stream, {1, 4}, buffer.data()));
  EXPECT_TRUE(std::equal(panel(1), panel(4), place(1)));
  // 14 + 80 + 20 = 114 elements are more than the buffer has.
  EXPECT_FALSE(orvo_pds_ooc_set_branch(store, l_stream, too_large));
}

TEST_P(Store, TheFirstFailureStays) {
  EXPECT_FALSE(orvo_pds_zovuvod_read_npanels_ooc(store, l_stream, {1, 2}, buffer.data()));
  EXPECT_EQ(orvo_pds_ooc_look_kpanel(store, l_stream, 1), 0);
  // This write would be valid, but the store still carries the failed read: it is refused, and
  // ioerr keeps the first cause until clear_failure.
  EXPECT_FALSE(orvo_pds_zovuvod_write_jpanel_ooc(store, l_stream, 1, panel(1)));
  EXPECT_EQ(store.ioerr, never_written);

  store.clear_failure();
  // The count of calls so far is the index of the next one, so the very next file call fails. As
  // it leaves errno at 0, the store has to report EIO of its own.
  seam->fail_file_call = seam->file_calls;
  seam->file_errno = 0;  // the call moves nothing
  EXPECT_FALSE(orvo_pds_zovuvod_write_jpanel_ooc(store, l_stream, 1, panel(1)));
  EXPECT_EQ(store.ioerr, write_failed);
  EXPECT_EQ(store.system_error, EIO);
}

TEST(MemoryPlan, StepsDownFromTheTeamToOneThreadToRefusal) {
  for (const bool has_u : {false, true}) {
    const ooc_sizes sizes = {8, 4, has_u, 1, 262144, 59000, 400000, 2500000, 120000000, 6000, 128, 240000, 600};
    std::vector<int64_t> teams;  // 0 stands for the one-thread loop
    int64_t budget = int64_t{1} << 32;
    // Lowers the budget by 2% a step until no plan is left; budget then holds the first amount
    // that was refused.
    for (; const auto plan = plan_memory(sizes, budget, 8); budget -= budget / 50) {
      EXPECT_LE(plan->bytes, budget);
      EXPECT_LE(plan->value_capacity, sizes.l_entries);
      teams.push_back(plan->scheme == one_thread_scheme ? 0 : plan->threads);
      // The space checks below concern a buffer split into a branch part and a rest, each of which
      // must take the largest panel. They are skipped for the one-thread loop and where all of L
      // fits.
      if (plan->scheme == one_thread_scheme || plan->value_capacity == sizes.l_entries) continue;
      EXPECT_GE(plan->branch_values, sizes.largest);
      EXPECT_GE(plan->value_capacity - plan->branch_values, sizes.largest);
      if (plan->row_capacity < sizes.row_entries) {
        EXPECT_GE(plan->row_capacity - plan->branch_rows, sizes.tallest);
      }
    }
    // Only neighbours that are equal are merged, so a team that grew again at a smaller budget
    // would remain in the list and fail the comparison.
    teams.erase(std::unique(teams.begin(), teams.end()), teams.end());
    EXPECT_EQ(teams, (std::vector<int64_t>{8, 4, 2, 1, 0}));
    EXPECT_TRUE(plan_memory(sizes, least_budget(sizes, 1), 8));
    EXPECT_LT(least_budget(sizes, 1), budget + budget / 8);
  }
}

}  // namespace
