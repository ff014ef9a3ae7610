// Conversions are exact, and the same for every team.
#include "core/sparse_handle/sort.hpp"
#include "tests/sparse_handle/support.hpp"

namespace orvo::test {
namespace {

// Tests conversions between sparse formats, through handles and through the routines that work on
// the caller's arrays. For handles, a random matrix is wrapped in one storage and converted, and
// expect_exact reads the result back and compares elements, order and format for teams of 1, 3 and
// 8. The tests on the caller's arrays run the jobs for counts, patterns and values one after
// another on the same arrays, so each step relies on what the earlier ones left there. Comparisons
// are exact, without tolerance.
template <class Variant>
struct Convert : ::testing::Test {};
TYPED_TEST_SUITE(Convert, all_variants);

// The sizes are multiples of 12 so that blocks of 2, 3 and 6 fit, and either side may be empty.
constexpr std::pair<int, int> shapes[] = {{24, 24}, {12, 60}, {60, 12}, {0, 12}, {12, 0}};

template <class T>
sparse_matrix<T> without_repeats(const sparse_matrix<T>& m) {
  sparse_matrix<T> once{m.rows, m.cols, {}};
  // nonzeros yields one value per place, so the copy has the same elements but no place twice.
  // They are shuffled afterwards because conversions must not depend on sorted input.
  for (const auto& [place, value] : nonzeros(m)) once.entries.push_back({place.first, place.second, value});
  std::shuffle(once.entries.begin(), once.entries.end(), std::mt19937(1));
  return once;
}

/// make(&made) gives the expected elements, in the same arrays for every team.
template <class T, class I, class Make>
void expect_exact(const sparse_matrix<T>& expected, uint32_t format, bool sorted, Make&& make) {
  std::vector<std::tuple<int64_t, int64_t, T>> first;
  // The single thread has to come first, as its arrays are what the larger teams are compared
  // with.
  for (const int threads : {1, 3, 8}) {
    const with_team team(threads);
    const owned_handle made = made_by(make);
    ASSERT_TRUE(made);
    const sparse_matrix<T> m = read_back<T, I>(made.get());
    EXPECT_EQ(record_of<I>(made.get())->format, format);
    EXPECT_TRUE(m.rows == expected.rows && m.cols == expected.cols);
    EXPECT_TRUE(nonzeros(m) == nonzeros(expected));
    EXPECT_TRUE(!sorted || rows_sorted<I>(made.get()));
    decltype(first) stored;
    for (const auto& e : m.entries) stored.emplace_back(e.row, e.col, e.value);
    if (threads == 1) first = stored;
    // Stricter than the comparison of nonzeros: the entries must also be stored in the same order
    // and be split in the same way.
    EXPECT_TRUE(stored == first);
  }
}

/// With and without memory for a copy; entries of one column keep their order.
TYPED_TEST(Convert, LongRowsAreSorted) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  constexpr int64_t n = 3000;
  std::mt19937 random(1);
  std::vector<std::pair<I, T>> entries;
  // 3000 entries share at most 700 columns, so many repeat. The value is the original position,
  // which makes a swap of equal columns visible; the largest column, 1000000 + 699 * 977 =
  // 1682923, fits 32 bits.
  for (int64_t p = 0; p < n; ++p) entries.emplace_back(static_cast<I>(1000000 + random() % 700 * 977), T(p));
  std::vector<I> columns;
  std::vector<T> values;
  with_failing_allocations(
      [&] {
        // The sort works in place and this lambda may run more than once, so the arrays are filled
        // afresh from entries.
        columns.clear();
        values.clear();
        for (const auto& [column, value] : entries) {
          columns.push_back(column);
          values.push_back(value);
        }
        sort_row(columns.data(), values.data(), n, 1);
      },
      [&](int64_t) {
        auto expected = entries;
        // Compares columns alone, so equal ones keep their original order; comparing whole pairs
        // would order them by value as well.
        std::stable_sort(expected.begin(), expected.end(), [](auto& a, auto& b) { return a.first < b.first; });
        bool same = true;
        for (int64_t p = 0; p < n; ++p) same = same && expected[p] == std::pair(columns[p], values[p]);
        EXPECT_TRUE(same);
      });
}

TYPED_TEST(Convert, FormatsAndBlockSizes) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const struct {
    storage from;
    uint32_t format;
    int64_t block;
    // Whether the source may hold a place more than once.
    bool repeats;
  } steps[] = {{{ORVO_SPARSE_COO, 1}, ORVO_SPARSE_CSR, 0, true},
               {{ORVO_SPARSE_CSC, 0}, ORVO_SPARSE_CSR, 0, true},
               {{ORVO_SPARSE_CSR, 1}, ORVO_SPARSE_CSC, 0, true},
               {{ORVO_SPARSE_CSR, 1}, ORVO_SPARSE_BSR, 3, false},
               {{ORVO_SPARSE_BSR, 1, 3, true}, ORVO_SPARSE_CSR, 0, true},
               {{ORVO_SPARSE_BSR, 0, 6, false}, ORVO_SPARSE_BSR, 2, true},
               {{ORVO_SPARSE_BSR, 0, 2, false, false}, ORVO_SPARSE_BSR, 6, false},
               {{ORVO_SPARSE_BSR, 1, 2, true, false}, ORVO_SPARSE_BSR, 2, false}};
  for (const auto& [rows, cols] : shapes)
    for (const auto& step : steps) {
      SCOPED_TRACE(::testing::Message() << "step " << &step - steps << ", " << rows << " x " << cols);
      const auto random = sparse_matrix<T>::random(rows, cols, 1, 0.2);
      const wrapped<T, I> a(step.repeats ? random : without_repeats(random), step.from);
      // The expectation comes from random in either case, as removing the repeats does not change
      // its nonzeros.
      expect_exact<T, I>(random, step.format, true,
                         [&](orvo_sparse** made) { return orvo_sparse_store_as(a, step.format, step.block, made); });
    }
}

TYPED_TEST(Convert, TransposesAndCopies) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  for (const auto& [rows, cols] : shapes)
    for (const storage s : {storage{ORVO_SPARSE_CSR, 1}, {ORVO_SPARSE_BSR, 0, 3, false}, {ORVO_SPARSE_BSR, 1, 2, true}})
      for (const uint32_t op : operations) {
        const wrapped<T, I> a(sparse_matrix<T>::random(rows, cols), s);
        // Only transposed results must have sorted rows; a plain copy is not held to that.
        expect_exact<T, I>(with_op(op, a.matrix), s.format, op != ORVO_SPARSE_PLAIN,
                           [&](orvo_sparse** made) { return orvo_sparse_transposed(a, op, made); });
      }
}

TYPED_TEST(Convert, BetweenTheCallersRowsAndColumns) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const with_team team(3);
  const I n = 40;
  const auto m = sparse_matrix<T>::random(n, n);
  // The way back will conjugate, so by_row is the conjugate of m: the conjugate transpose of its
  // transpose.
  auto by_column = m, by_row = with_op(ORVO_SPARSE_CONJUGATE_TRANSPOSED, transpose(m));
  // Walking the rows in order leaves each column sorted by row, so the expected entries are put in
  // that order first. The next line does the same for the way back.
  sort_by(by_column.entries, &sparse_matrix<T>::entry::row);
  sort_by(by_row.entries, &sparse_matrix<T>::entry::col);
  // csc just lends arrays of the right length. Its values equal those of csr, and its base of 7
  // differs from the 0 that the conversion has to write.
  auto csr = to_csr<I>(m, 1), csc = to_csr<I>(m, 7);
  const auto convert = [&](I direction, I job, I conjugate) {
    const I control[] = {direction, 1, 0, 0, 0, job};
    return layer<T, I>::csc_csr(control, &n, csr.val.data(), csr.indx.data(), csr.pntrb.data(), csc.val.data(),
                                csc.indx.data(), csc.pntrb.data(), conjugate);
  };
  const auto same = [](const auto& x, const auto& y) {
    return x.pntrb == y.pntrb && x.indx == y.indx && x.val == y.val;
  };

  ASSERT_EQ(convert(ORVO_SPARSE_FROM_CSR, ORVO_SPARSE_JOB_PATTERN, 0), ORVO_SPARSE_OK);
  // The pattern job must leave the values alone, so they are still those that csc started with.
  EXPECT_TRUE(csc.val == csr.val && csc.indx == to_csc<I>(by_column, 0).indx);
  ASSERT_EQ(convert(ORVO_SPARSE_FROM_CSR, ORVO_SPARSE_JOB_VALUES, 0), ORVO_SPARSE_OK);
  EXPECT_TRUE(same(csc, to_csc<I>(by_column, 0)));
  // Reads the csc arrays that the step before filled in and overwrites csr, so the order of the
  // three calls matters.
  ASSERT_EQ(convert(ORVO_SPARSE_TO_CSR, ORVO_SPARSE_JOB_VALUES, 1), ORVO_SPARSE_OK);
  EXPECT_TRUE(same(csr, to_csr<I>(by_row, 1)));
}

TYPED_TEST(Convert, BetweenTheCallersRowsAndBlocks) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using indices = std::vector<I>;
  const with_team team(3);
  // 3 x 8, wider than its block rows; (0, 7) is stored twice:   . 2 . . . . . 3
  //                                                             4 . . . . . . .
  //                                                             . . 5 . . . . .
  for (const I base : {0, 1}) {
    // Indices count from one in both rounds. Place (0, 7) holds first 1 and then 3, and the 3 is
    // expected: the later entry replaces the earlier one, they are not added.
    csr_storage<T, I> csr{{1, 2, 3, 4, 5}, {8, 2, 8, 1, 3}, {1, 4, 5, 6}, {}};
    // Three blocks at a stride of 5. A block of 2 x 2 fills four elements, so the fifth must still
    // be 9 at the end.
    csr_storage<T, I> bsr{std::vector<T>(15, T(9)), indices(3), indices(3), {}};
    const auto convert = [&](I direction, I job, I rows, I stride, I drop_zeros = 0) {
      const I control[] = {direction, 1, base, drop_zeros, 0, job}, block = 2;
      return layer<T, I>::csr_bsr(control, &rows, &block, &stride, csr.val.data(), csr.indx.data(), csr.pntrb.data(),
                                  bsr.val.data(), bsr.indx.data(), bsr.pntrb.data());
    };
    // A stride of 3 cannot hold the 4 elements of a block.
    EXPECT_EQ(convert(ORVO_SPARSE_FROM_CSR, ORVO_SPARSE_JOB_COUNT, 3, 3), ORVO_SPARSE_INVALID_VALUE);
    ASSERT_EQ(convert(ORVO_SPARSE_FROM_CSR, ORVO_SPARSE_JOB_COUNT, 3, 5), ORVO_SPARSE_OK);
    // Three rows make two block rows, the second padded. The first element holds the number of
    // blocks, 3, where the start of the first row would be; the others are ordinary pointers.
    EXPECT_EQ(bsr.pntrb, (indices{3, 2 + base, 3 + base}));
    ASSERT_EQ(convert(ORVO_SPARSE_FROM_CSR, ORVO_SPARSE_JOB_PATTERN, 3, 5), ORVO_SPARSE_OK);
    // Columns 0 and 1 fall into block column 0, column 7 into 3, and column 2 of the second block
    // row into 1.
    EXPECT_EQ(bsr.indx, (indices{base, 3 + base, 1 + base}));
    EXPECT_EQ(bsr.val, std::vector<T>(15, T(9)));
    ASSERT_EQ(convert(ORVO_SPARSE_FROM_CSR, ORVO_SPARSE_JOB_VALUES, 3, 5), ORVO_SPARSE_OK);
    const std::vector<T> by_rows{0, 2, 4, 0, 9, 0, 3, 0, 0, 9, 5, 0, 0, 0, 9};
    const std::vector<T> by_columns{0, 4, 2, 0, 9, 0, 0, 3, 0, 9, 5, 0, 0, 0, 9};
    // The base also settles the layout inside a block: by rows from zero, by columns from one. The
    // first block thus reads 0 2 4 0 or 0 4 2 0.
    EXPECT_EQ(bsr.val, base == 0 ? by_rows : by_columns);

    // Room for everything the blocks can hold: 3 blocks of 4 elements, and pointers for 4 rows.
    csr = {std::vector<T>(12), indices(12), indices(5), {}};
    // In this direction the size counts block rows, so 2 stands for 4 rows. Zeros are dropped,
    // which leaves 4 of the 12 elements and an empty last row.
    ASSERT_EQ(convert(ORVO_SPARSE_TO_CSR, ORVO_SPARSE_JOB_VALUES, 2, 5, 1), ORVO_SPARSE_OK);
    EXPECT_EQ(csr.pntrb, (indices{1, 3, 4, 5, 5}));
    EXPECT_EQ(csr.val, (std::vector<T>{2, 3, 4, 5, 0, 0, 0, 0, 0, 0, 0, 0}));
    ASSERT_EQ(convert(ORVO_SPARSE_TO_CSR, ORVO_SPARSE_JOB_PATTERN, 2, 5), ORVO_SPARSE_OK);
    // Without dropping zeros each block contributes all its places, also those that were never
    // stored.
    EXPECT_EQ(csr.indx, (indices{1, 2, 7, 8, 1, 2, 7, 8, 3, 4, 3, 4}));
  }
}

/// Sums of three in single precision tell their order.
TEST(Coordinates, ALongRowIsSortedStablyAndMerged) {
  constexpr int64_t n = 100000;
  sparse_matrix<float> m{2, n, {}};
  random_numbers<float> next;
  // The columns run backwards, so the first row arrives in exactly the wrong order.
  for (int64_t j = n - 1; j >= 0; --j) m.entries.push_back({0, j, next()});
  std::mt19937 draw(1);
  // 5000 entries over 300 columns repeat each about 17 times. Rounding makes their sums depend on
  // the order of adding, so equal results need a stable sort.
  for (int64_t k = 0; k < 5000; ++k) m.entries.push_back({1, static_cast<int64_t>(draw() % 300), next()});
  const wrapped<float, int32_t> a(m, {ORVO_SPARSE_COO});
  const auto convert = [&](orvo_sparse** made) { return orvo_sparse_store_as(a, ORVO_SPARSE_CSR, 0, made); };
  expect_exact<float, int32_t>(m, ORVO_SPARSE_CSR, true, convert);
  // Repeats are merged into one element per column. The count relies on the fixed seed drawing
  // each of the 300 columns at least once.
  EXPECT_EQ(record_of<int32_t>(made_by(convert).get())->nonzeros, n + 300);
}

}  // namespace
}  // namespace orvo::test
