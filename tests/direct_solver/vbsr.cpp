/*
 * Checks the conversion of a symmetric sparse matrix to blocks of varying size, where neighbouring
 * rows join a block if they share a large enough percentage of their columns. A small wrapper
 * feeds the library numbered values and owns the arrays it gets back. The tests look at where the
 * blocks are cut, then at every stored value, at a second conversion into the same arrays, and at
 * failures. Starts, rows and columns count from 1.
 */
#include <gtest/gtest.h>

#include <numeric>

#include "core/serv/services.hpp"
#include "orvo/pds_analysis.h"
#include "tests/support/settings.hpp"
#include "tests/support/solver/graphs.hpp"

namespace orvo::test {
namespace {

using numbers = std::vector<int32_t>;

/// A conversion of the pattern with the reals 1, 2, 3, ...
template <class R>
struct converted {
  int32_t blocks = 0, largest = 0, value_count = 0;
  int32_t *row_ptr = nullptr, *columns = nullptr, *start = nullptr;
  R* values = nullptr;

  // The array pointers are handed over as they stand, so a second run on the same object offers
  // the library its earlier arrays to refill.
  void run(const graph_lists<int32_t>& a, int percent, int reals = 1) {
    const int32_t n = static_cast<int32_t>(a.start.size() - 1);
    std::vector<R> given(a.index.size() * reals);
    std::iota(given.begin(), given.end(), 1);
    const auto call = [&](auto convert) {
      convert(&n, given.data(), a.start.data(), a.index.data(), &blocks, &values, &row_ptr, &columns, &start, &largest,
              percent, &value_count, reals);
    };
    if constexpr (sizeof(R) == 8)
      call(orvo_pds_lp64_convert_to_vbsr);
    else
      call(orvo_pds_lp64_sp_convert_to_vbsr);
  }
  // Needs a successful run, since start is null before that.
  numbers starts() const { return {start, start + blocks + 1}; }
  ~converted() {
    for (void* array : std::initializer_list<void*>{row_ptr, columns, start, values}) orvo_serv_free(array);
  }
};

template <class R = double>
numbers cuts_of(const graph& g, int percent) {
  converted<R> c;
  c.run({g, 1, listed::upper_triangle}, percent);
  return c.starts();
}

TEST(vbsr, cuts_where_neighbouring_rows_differ) {
  EXPECT_EQ(cuts_of(graph(4), 100), (numbers{1, 2, 3, 4, 5}));
  EXPECT_EQ(cuts_of(graph(4), 0), (numbers{1, 5}));
  // In a chain, rows 2 and 3 have columns 1, 2, 3 and 2, 3, 4. They share 2 of 3, about 67 per
  // cent, which passes 50 but not 70. The comparison uses full rows although only the upper
  // triangle is given.
  EXPECT_EQ(cuts_of(grid_graph(5, 1), 50), (numbers{1, 6}));
  EXPECT_EQ(cuts_of(grid_graph(5, 1), 70), (numbers{1, 2, 3, 4, 5, 6}));
  EXPECT_EQ(cuts_of(graph(1), 80), (numbers{1, 2}));
  EXPECT_EQ(cuts_of(grid_graph(2, 1), 100), (numbers{1, 3}));
  // Three points with three unknowns each: the rows of one point are alike, so cuts fall only
  // between points.
  EXPECT_EQ(cuts_of(grid_graph(3, 1, 1, 3), 100), (numbers{1, 4, 7, 10}));

  // Rows 1 and 2 share 9 of their 10 columns, which is 90 per cent only in single precision.
  graph g = side_by_side(grid_graph(1, 1, 1, 9), graph(2));
  g.join(0, 9);
  g.join(1, 10);
  // A second block starting at 2 means that row 1 stands alone; a later start means that row 2 has
  // joined it.
  EXPECT_EQ(cuts_of<double>(g, 90)[1], 2);
  EXPECT_GT(cuts_of<float>(g, 90)[1], 2);
}

TEST(vbsr, holds_every_entry_in_its_block_and_refills) {
  const graph_lists<int32_t> a(side_by_side(grid_graph(4, 3, 1, 3), random_graph(40, 90)), 1, listed::upper_triangle);
  for (const int threads : {1, 7}) {
    const with_threads team(threads);
    converted<double> c;
    c.run(a, 40, 2);
    const double* const first = c.values;
    // Overwriting the values shows that the second run writes each of them again, zeros included,
    // while the pointer stays the same.
    std::fill_n(c.values, 2 * c.value_count, -1);
    c.run(a, 40, 2);
    ASSERT_EQ(c.values, first);
    EXPECT_GE(c.largest, 3);

    const double* value = c.values;
    size_t found = 0;
    for (int b = 0; b < c.blocks; ++b) {
      ASSERT_TRUE(std::is_sorted(c.columns + c.row_ptr[b] - 1, c.columns + c.row_ptr[b + 1] - 1));
      for (int k = c.row_ptr[b] - 1; k < c.row_ptr[b + 1] - 1; ++k) {
        const size_t found_before = found;
        // The values of a block lie column by column, with two reals per entry here.
        for (int j = c.start[c.columns[k] - 1]; j < c.start[c.columns[k]]; ++j) {
          for (int i = c.start[b]; i < c.start[b + 1]; ++i) {
            const auto end = a.index.begin() + a.start[i] - 1;
            const auto entry = std::find(a.index.begin() + a.start[i - 1] - 1, end, j);
            if (entry != end) ++found;
            // The given reals count up from 1, so the entry at position 2 from 0 holds 5 and 6.
            // Places in a block without an entry, such as those below the diagonal, must hold 0.
            for (const int part : {1, 2}) ASSERT_EQ(*value++, entry == end ? 0 : 2 * (entry - a.index.begin()) + part);
          }
        }
        // A block without a single entry of the matrix shouldn't have been stored.
        EXPECT_GT(found, found_before);
      }
    }
    EXPECT_EQ(found, a.index.size());
    EXPECT_EQ(value - c.values, 2 * c.value_count);
  }
}

TEST(vbsr, writes_nothing_when_it_fails) {
  const graph_lists<int32_t> a(grid_graph(4, 3, 1, 2), 1, listed::with_diagonal);
  bool untouched = false;
  with_failing_allocations(
      [&] {
        // A fresh object for each run keeps arrays of an earlier success from hiding what a
        // failure leaves behind.
        converted<float> c;
        c.run(a, 100);
        untouched = c.blocks == 0 && !c.values && !c.start;
      },
      [&](int64_t n) { EXPECT_EQ(untouched, orvo_core_seam.allocations > n); });

  // That makes 2,500,000,000 values, more than a 32-bit count can hold.
  converted<float> too_many;  // one block of 50,000^2 values
  too_many.run({graph(50'000), 1, listed::upper_triangle}, 0);
  EXPECT_EQ(too_many.blocks, 0);
}

}  // namespace
}  // namespace orvo::test
