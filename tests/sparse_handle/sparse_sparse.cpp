// Sums and products of two sparse matrices against plain loops over their entries.
#include "sparse_handle/sparse_sparse/row_chunks.hpp"
#include "tests/sparse_handle/support.hpp"

namespace orvo::test {
namespace {

// Sums and Products wrap random matrices in handles, call the library, read the result back as
// entries and compare its dense form with a reference built from the same entries. Both go through
// for_each_pairing, which sets the team and the two storages, and leave the comparison to
// expect_matrix. ShortAndLongRowsOfArrays passes plain arrays to the layer instead, and the last
// test gives row_chunks fixed row starts.
template <class Variant>
struct SparseSparse : ::testing::Test {};
TYPED_TEST_SUITE(SparseSparse, all_variants);

// Adds instead of assigning, because a reference sum or product lists a place once for each of its
// terms.
template <class T>
matrix<T> as_dense(const sparse_matrix<T>& m) {
  matrix<T> d(m.rows, m.cols);
  d.fill(T(0));
  for (const auto& e : m.entries) d(e.row, e.col) += e.value;
  return d;
}

// Appends one entry per matching pair and merges nothing, so a place can occur several times;
// as_dense and nonzeros add such entries up.
template <class T>
sparse_matrix<T> product_of(const sparse_matrix<T>& a, const sparse_matrix<T>& b) {
  sparse_matrix<T> c{a.rows, b.cols, {}};
  for (const auto& e : a.entries)
    for (const auto& f : b.entries)
      if (e.col == f.row) c.entries.push_back({e.row, f.col, e.value * f.value});
  return c;
}

template <class T, class I>
void expect_matrix(const owned_handle& made, const sparse_matrix<T>& expected) {
  ASSERT_TRUE(made);
  const sparse_matrix<T> m = read_back<T, I>(made.get());
  ASSERT_TRUE(m.rows == expected.rows && m.cols == expected.cols);
  EXPECT_TRUE(near(as_dense(m), as_dense(expected), 30));
}

/// body(storage of A, storage of B) with bases and block layouts mixed, each on another team
template <class Body>
void for_each_pairing(Body&& body) {
  // Both matrices of a pairing share the block size, and the callers' sizes 0, 6, 18, 24 and 30
  // divide by 2 and by 3. With 3 x 3 blocks, 18 rows make 6 block rows, fewer than the 8 threads.
  const std::tuple<storage, storage, int> pairings[] = {
      {{ORVO_SPARSE_CSR, 0}, {ORVO_SPARSE_CSR, 1}, 3},
      {{ORVO_SPARSE_CSR, 1}, {ORVO_SPARSE_CSR, 0}, 1},
      {{ORVO_SPARSE_BSR, 0, 3, false}, {ORVO_SPARSE_BSR, 1, 3, true}, 8},
      {{ORVO_SPARSE_BSR, 1, 2, true}, {ORVO_SPARSE_BSR, 1, 2, false}, 3}};
  for (const auto& [a, b, threads] : pairings) {
    const with_team team(threads);
    body(a, b);
  }
}

TYPED_TEST(SparseSparse, Sums) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const T alpha = scalar<T>(0.5, -2);
  for_each_pairing([&](storage left, storage right) {
    for (const uint32_t op : operations)
      for (const auto& [rows, sorted] : {std::pair{18, false}, {18, true}, {0, true}}) {
        // with_op gives y the shape of op(x): for a transposed 18 x 30 matrix both are 30 x 18.
        auto x = sparse_matrix<T>::random(rows, 30, 1, 0.2),
             y = with_op(op, sparse_matrix<T>::random(rows, 30, 2, 0.2));
        if (sorted) {
          sort_by(x.entries, &sparse_matrix<T>::entry::col);
          sort_by(y.entries, &sparse_matrix<T>::entry::col);
        }
        const wrapped<T, I> a(x, left), b(y, right);
        const owned_handle c = made_by([&](orvo_sparse** made) { return orvo_sparse_sum(a, op, &alpha, b, made); });
        sparse_matrix<T> expected = with_op(op, x);
        // Taken before the entries of y are appended, since otherwise each of them would count as
        // shared below.
        const element_map<T> of_a = nonzeros(expected);
        for (auto& e : expected.entries) e.value *= alpha;
        expected.entries.insert(expected.entries.end(), y.entries.begin(), y.entries.end());
        expect_matrix<T, I>(c, expected);
        EXPECT_TRUE(!sorted || rows_sorted<I>(c.get()));
        const int64_t shared = std::ranges::count_if(y.entries, [&](const auto& e) {
          return of_a.contains({e.row, e.col});
        });
        // Counts places, not values: 100 entries in op(A) and 90 in B with 20 places in common
        // must give 170 elements, even where two values cancel. Larger blocks store zeros too, so
        // they are exempt.
        EXPECT_TRUE(left.block > 1 || record_of<I>(c.get())->nonzeros == std::ssize(expected.entries) - shared);
      }
  });
}

TYPED_TEST(SparseSparse, Products) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  for_each_pairing([&](storage left, storage right) {
    // The parameters are copies, so the table of pairings stays as it is. For BSR, wrapped does
    // not read ends.
    if (left.base == 1) left.ends = right.ends = row_ends::separate;
    for (const uint32_t op : operations)
      for (const auto& [rows, inner] : {std::pair{18, 24}, {0, 6}, {6, 0}}) {
        // with_op undoes itself when applied twice, so op(A) is rows x inner for every op: for a
        // transposed 18 x 24 the handle holds 24 x 18.
        const wrapped<T, I> a(with_op(op, sparse_matrix<T>::random(rows, inner, 1, 0.15)), left);
        const wrapped<T, I> b(sparse_matrix<T>::random(inner, 30, 2, 0.15), right);
        const sparse_matrix<T> expected = product_of(with_op(op, a.matrix), b.matrix);
        const owned_handle c = made_by([&](orvo_sparse** made) { return orvo_sparse_product(a, op, b, made); });
        expect_matrix<T, I>(c, expected);
        // Unlike in Sums, places whose terms cancel to exactly zero are left out of the expected
        // count.
        EXPECT_TRUE(left.block > 1 || record_of<I>(c.get())->nonzeros == std::ssize(nonzeros(expected)));
        if (op != ORVO_SPARSE_PLAIN) continue;

        for (const uint32_t layout : {ORVO_SPARSE_BY_ROWS, ORVO_SPARSE_BY_COLUMNS}) {
          const bool by_rows = layout == ORVO_SPARSE_BY_ROWS;
          auto d = operand<T>::random(rows, 30, by_rows, 1);
          ASSERT_EQ(orvo_sparse_dense_product(a, b, layout, dense_of(d)), ORVO_SPARSE_OK);
          // By rows, element (i, j) of the product lies at (j, i) of the memory, hence the
          // transposed reference.
          EXPECT_TRUE(near(d.memory, as_dense(by_rows ? transpose(expected) : expected), 30));
          EXPECT_TRUE(d.memory.padding_intact());
        }
      }
  });
}

/// A full 8 x 1 matrix times a full 1 x n one, by the entries for plain arrays: both ways of dealing out the rows
TYPED_TEST(SparseSparse, ShortAndLongRowsOfArrays) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const with_team team(3);
  // For 8 rows, 1200 elements are not filled in chunks and 1208 are. The assertion ends the test
  // if that limit moves, as both ways would no longer be covered.
  for (const I n : {150, 151}) {
    ASSERT_EQ(fills_in_chunks(8, 8 * n), n == 151);
    sparse_matrix<T> x{8, 1, {}}, y{1, n, {}};
    for (int i = 0; i < 8; ++i) x.entries.push_back({i, 0, T(i + 1)});
    for (int j = n - 1; j >= 0; --j) y.entries.push_back({0, j, T(j)});
    const auto a = to_csr<I>(x, 0), b = to_csr<I>(y, 1);
    I *start, *index;
    T* values;
    // The extra parentheses keep the macro from splitting its arguments at the comma in the
    // template arguments.
    ASSERT_EQ((layer<T, I>::csr_product(ORVO_SPARSE_PLAIN, 8, 1, n, 0, a.val.data(), a.indx.data(), a.pntrb.data(),
                                        a.pntre(), 5, b.val.data(), b.indx.data(), b.pntrb.data(), b.pntre(), 5,
                                        &values, &index, &start)),
              ORVO_SPARSE_OK);
    const owned_handle c = made_by([&](orvo_sparse** made) {
      return own_arrays<T, I>(ORVO_SPARSE_CSR, {8, n, 1}, start, index, values, made);
    });
    const auto expected = to_csr<I>(product_of(x, y), 1);
    // Both arrays must agree position by position and exactly. The largest value is 8 * 150 =
    // 1200, which even float holds without rounding.
    EXPECT_TRUE(std::equal(expected.indx.begin(), expected.indx.end(), index));
    EXPECT_TRUE(std::equal(expected.val.begin(), expected.val.end(), values));

    matrix<T> d(8, n, 1);
    layer<T, I>::csr_dense_product(8, 0, a.val.data(), a.indx.data(), a.pntrb.data(), a.pntre(), n, 1, b.val.data(),
                                   b.indx.data(), b.pntrb.data(), b.pntre(), d.ptr(), ORVO_SPARSE_BY_COLUMNS, d.ld);
    EXPECT_TRUE(near(d, as_dense(product_of(x, y)), 1));
  }
}

TEST(RowChunks, ARowEndsAtMostOneChunk) {
  using five = std::array<int32_t, 5>;
  // Row starts, then the expected borders. In the first case rows 0 to 2 with 20 elements form one
  // chunk, row 3 with 20 the next, and two stay empty. The second case starts at 1, and its long
  // row 1 ends the first chunk.
  const std::pair<five, five> cases[] = {{{0, 10, 10, 20, 40}, {0, 3, 4, 4, 4}},
                                         {{1, 2, 101, 102, 103}, {0, 2, 3, 4, 4}},
                                         {{0, 0, 0, 0, 0}, {0, 4, 4, 4, 4}}};
  for (const auto& [start, expected] : cases) {
    // Has no initial values, so row_chunks must write all five borders, those of empty chunks
    // included.
    five border;
    row_chunks(4, start.data(), 4, border.data());
    EXPECT_EQ(border, expected);
  }
}

}  // namespace
}  // namespace orvo::test
