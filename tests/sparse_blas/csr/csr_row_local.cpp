// General products on the roads that only certain matrices take: shifted rows, strips, long rows in a sweep, a window
// on B, a result that is written past the caches.
#include "sparse_blas/csr/csr_sweep_plan.hpp"
#include "tests/sparse_blas/csr/csr_product.hpp"
#include "tests/support/settings.hpp"

namespace orvo::test {

using namespace spblas;

constexpr orvo_spblas_kernel_code general{operation::n, matrix_type::g};

template <class P>
class csr_row_local : public csr_product<P> {
 public:
  using T = typename P::value;
  using I = typename P::index;
  static constexpr int64_t columns = group_width<T> + 3;  // a group, and a few that fill no register

  static orvo_spblas_csr_arrays<T, I> arrays(const sparse_matrix<T>& m, const csr_storage<T, I>& s) {
    return {m.rows, m.cols, 0, s.val.data(), s.indx.data(), s.pntrb.data(), s.pntre()};
  }
  static auto view(auto& x) { return dense_matrix(x.ptr(), x.memory.ld, x.by_rows ? layout::rows : layout::columns); }
  static source_of_b source_for(const sparse_matrix<T>& m) {
    return choose_source(general, arrays(m, to_csr<I>(m, 0)), columns);
  }

  /// Short rows of up to three entries near the diagonal, or with `scattered` anywhere, and long ones of all kinds
  static sparse_matrix<T> uneven(int64_t rows, int64_t cols, bool scattered = false) {
    sparse_matrix<T> m{rows, cols, {}};
    random_numbers<T> next(1);
    std::mt19937 random(1);
    const auto add = [&](int64_t i, int64_t j) {
      if (j >= 0 && j < cols) m.entries.push_back({i, j, next()});
    };
    const auto add_long = [&](int64_t i, range span, int64_t distance) {
      const int64_t first = std::ssize(m.entries);
      for (int64_t j = span.first; j < span.last; j += distance) add(i, j);
      return m.entries.begin() + first;
    };
    for (int64_t i = 0; i < rows; ++i) {
      if (i == 0 || i == rows - 1) {
        add_long(i, {0, cols}, 1);
      } else if (i == 127 || i == 128) {  // neighbours, one with few entries in each step
        add_long(i, {cols / 3, cols}, i == 127 ? 3 : 19);
      } else if (i == rows / 2) {  // in order wherever the plan looks, but not in between
        const auto first = add_long(i, {0, cols}, 2);
        const int64_t length = m.entries.end() - first;
        for (int64_t k = 10; k < length / 5; ++k) std::swap(first[k], first[length - k]);
      } else if (i == rows / 2 + 1) {  // plainly not in order
        const auto first = add_long(i, {0, cols}, 20);
        std::reverse(first, m.entries.end());
      } else {
        for (int k = random() % 4; k > 0; --k) add(i, scattered ? random() % cols : i + random() % 2001 - 1000);
        if (i % 9000 == 77) add(i, cols - 1 - i % cols);  // beyond any window
      }
    }
    return m;
  }
  /// Gives a row that many entries, in order, repeated as often as it takes.
  static void fill_row(sparse_matrix<T>& m, int64_t i, int64_t entries) {
    std::erase_if(m.entries, [&](const auto& e) { return e.row == i; });
    random_numbers<T> next(2);
    for (int64_t k = 0; k < entries; ++k) m.entries.push_back({i, k * m.cols / entries, next()});
  }
};
TYPED_TEST_SUITE(csr_row_local, value_and_index_types);

// Lines of a grid, whose ends break the groups, and rows that look like their neighbours in all but one entry
TYPED_TEST(csr_row_local, shifted_rows) {
  using T = typename TypeParam::value;
  auto stored = sparse_matrix<T>::banded(2100, {-37, -1, 0, 1, 2, 3, 37, 40, 41});
  std::erase_if(stored.entries, [](const auto& e) { return e.row % 37 == 0 && e.col == e.row - 1; });
  for (size_t p = 300; p < 3000; p += 301) stored.entries[p].col += 5;
  ASSERT_EQ(this->source_for(stored), source_of_b::in_place);
  const auto storage = to_csr<typename TypeParam::index>(stored, 0);
  EXPECT_EQ(shifted_rows<pack<T>::size>(this->arrays(stored, storage), 27 * 37 + 1), pack<T>::size > 1);
  EXPECT_FALSE(shifted_rows<pack<T>::size>(this->arrays(stored, storage), 27 * 37));
  std::vector<int64_t> many(20);  // entries enough for a copy of B, were the rows not shifted
  std::iota(many.begin(), many.end(), 0);
  EXPECT_EQ(this->source_for(sparse_matrix<T>::banded(2100, many)) == source_of_b::in_place, pack<T>::size > 1);
  const with_threads budget(3);
  for (const int64_t n : {2, 15, 35}) {
    EXPECT_TRUE(this->check(stored, {'N', "GLNF"}, n, T(2), T(0))) << n;
    EXPECT_TRUE(this->check(transpose(stored), {'C', "GLNF"}, n, random_numbers<T>(3)(), T(3), true)) << n;
  }
  EXPECT_TRUE(this->check(stored, {'N', "GLNF"}, 8, T(2), T(3), false, row_ends::separate));
  const auto two_entries = sparse_matrix<T>::banded(50, {0, 3});
  EXPECT_TRUE(this->check(two_entries, {'N', "GLNF"}, 8, T(2), T(3)));
}

// Blocks end when their diagonals fill them, and a tile with too many for any block stays where it lies.
TYPED_TEST(csr_row_local, tiles_with_many_diagonals) {
  using T = typename TypeParam::value;
  for (const int64_t diagonals : {500, 1280, 1281}) {
    sparse_matrix<T> stored{70, 1400, {}};
    random_numbers<T> next(1);
    for (int64_t i = 0; i < stored.rows; ++i)
      for (int64_t k = i == 40; k < diagonals; ++k) stored.entries.push_back({i, i + k, next()});
    EXPECT_TRUE(this->check(transpose(stored), {'C', "GLNF"}, 5, T(2), T(3), true)) << diagonals;
  }
}

// A tile multiplies whole diagonals, also where a row has no entry on them.
TYPED_TEST(csr_row_local, an_infinity_that_meets_a_hole) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  constexpr int64_t m = 100, unused = 50;
  auto stored = sparse_matrix<T>::banded(m, {-1, 0, 1, 2});
  std::erase_if(stored.entries, [](const auto& e) { return e.col == unused; });
  const auto storage = to_csr<I>(stored, 0);
  auto b = operand<T>::random(m, 3, false, 5);
  const auto finite = b;
  for (int64_t j = 0; j < 3; ++j) b(unused, j) = std::numeric_limits<real_of<T>>::infinity();
  operand<T> c(m, 3, false);
  orvo_spblas_csr_mmout_par<T>(general, this->arrays(stored, storage), {0, m}, T(1), this->view(b), T(0), this->view(c),
                               3);
  EXPECT_TRUE(is_product(c, stored, {'N', "GLNC"}, T(1), finite, T(0), c));
}

TYPED_TEST(csr_row_local, long_rows_in_a_sweep) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  const struct {
    int64_t rows, cols;
    bool scattered;
    row_ends ends;
    T beta;
  } cases[] = {{36000, 33000, false, row_ends::shared, T(0)},
               {3000, 33000, false, row_ends::separate, T(3)},
               {300, 33000, true, row_ends::shared, T(1)}};
  const with_threads budget(3);
  for (const auto& [rows, cols, scattered, ends, beta] : cases) {
    const auto stored = this->uneven(rows, cols, scattered);
    const auto storage = to_csr<I>(stored, 0, ends);
    const auto plan = sweep_plan::of(this->arrays(stored, storage), sweep_scale::of<T>(this->columns), 3);
    ASSERT_EQ(plan->long_rows().size(), 5u);
    ASSERT_GT(plan->segments, 15);
    ASSERT_TRUE(
        (long_rows_want_sweep<T, I>({general, this->arrays(stored, storage), T(1), {}, beta, {}, this->columns})));
    ASSERT_EQ(this->source_for(stored), scattered ? source_of_b::in_place : source_of_b::window);
    const T alpha = random_numbers<T>(3)();
    EXPECT_TRUE(this->check(stored, {'N', "GLNC"}, this->columns, alpha, beta, false, ends)) << rows;
    EXPECT_TRUE(this->check(transpose(stored), {'C', "GLNF"}, this->columns, alpha, beta, true, ends)) << rows;
  }
}

// Kernels read beyond a row's end, and must not use what they find there.
TYPED_TEST(csr_row_local, what_isnt_finite_stays_in_its_row) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  constexpr I m = 24;
  sparse_matrix<T> stored{m, 2, {}};
  for (int64_t i = 0; i < m; ++i)  // rows of 0 to 11 ones, each followed by a NaN that meets an infinity
    for (int64_t k = 0; k < (i % 2 ? 1 : i / 2); ++k)
      stored.entries.push_back({i, i % 2, i % 2 ? nan_value<T>() : T(1)});
  const auto a = to_csr<I>(stored, 1);
  const T x[] = {T(1), T(std::numeric_limits<real_of<T>>::infinity())};
  T y[m];
  csrgemv("N", &m, a.val.data(), a.pntrb.data(), a.indx.data(), x, y);
  for (int i = 0; i < m; i += 2) EXPECT_EQ(y[i], T(i / 2)) << i;
}

// A window holds no more of B than the rows at hand need.
TYPED_TEST(csr_row_local, columns_of_other_rows_are_not_read) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  sparse_matrix<T> stored{20, 1 << 30, {}};
  for (int64_t i = 0; i < 20; ++i) stored.entries.push_back({i, i < 10 ? 0 : stored.cols - 1, T(i)});
  const auto storage = to_csr<I>(stored, 0);
  const T x(2);
  T y[10];
  orvo_spblas_csr_mmout_par(general, this->arrays(stored, storage), {0, 10}, T(1), dense_vector(&x), T(0),
                            dense_vector(y), 1);
  for (int i = 0; i < 10; ++i) EXPECT_EQ(y[i], T(2 * i));
}

// From a B by rows or by columns, through a block or by the kernels themselves, to lines that begin anywhere
TYPED_TEST(csr_row_local, streamed_results) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  for (const auto& stored : {sparse_matrix<T>::random(301, 40, 1, 0.1), sparse_matrix<T>::banded(301, {-9, 0, 1})}) {
    const auto storage = to_csr<I>(stored, 0);
    for (const auto& [b_by_rows, c_by_rows] : {std::pair{true, true}, {true, false}, {false, false}})
      for (const int64_t n : {this->columns, pack<T>::size, 2 * pack<T>::size, 8 * pack<T>::size})
        for (const int64_t padding : {0, 3}) {
          const auto b = operand<T>::random(stored.cols, n, b_by_rows, 5);
          operand<T> c(301, n, c_by_rows, padding);
          c.memory.fill(nan_value<T>());
          const row_local_product<T, I> product{
              general, this->arrays(stored, storage), T(2), this->view(b), T(0), this->view(c), n, true};
          product.compute({0, 5});
          product.compute({5, 301});
          orvo_spblas_end_streams();
          EXPECT_TRUE(is_product(c, stored, {'N', "GLNC"}, T(2), b, T(0), c))
              << stored.cols << ' ' << b_by_rows << c_by_rows << ' ' << n << ' ' << padding;
        }
  }
}

// Where a piece ends, rows leave their tile, or the loop that stores a block turned round.
TYPED_TEST(csr_row_local, a_row_is_rounded_the_same_in_any_piece) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  auto stored = sparse_matrix<T>::banded(100, {-9, -1, 0, 1, 9});
  std::erase_if(stored.entries, [](const auto& e) { return e.row == 50 && e.col == 49; });
  const auto storage = to_csr<I>(stored, 0);
  random_numbers<T> next(3);
  const T alpha = next(), beta = next();
  for (const bool b_by_rows : {false, true}) {
    const auto b = operand<T>::random(100, 15, b_by_rows, 5);
    auto at_once = operand<T>::random(100, 15, false, 6), one_by_one = at_once;
    const auto product = [&](auto& c) {
      return row_local_product<T, I>{general, this->arrays(stored, storage), alpha, this->view(b), beta, this->view(c),
                                     15};
    };
    product(at_once).compute({0, 100});
    for (int64_t i = 0; i < 100; ++i) {
      product(one_by_one).compute({i, i + 1});
      for (int64_t j = 0; j < 15; ++j) ASSERT_EQ(one_by_one(i, j), at_once(i, j)) << b_by_rows << ' ' << i << ' ' << j;
    }
  }
}

TEST(strips, every_row_lies_in_one_piece) {
  for (const strips order : {strips{25, 10, 2}, {1003, 31, 4}, {1003, 31, 4, 8, 3}, {5000, 40, 7, 16, 15}})
    for (const int64_t team : {1, 3, 64}) {
      std::vector<int> met(order.rows);
      for (int64_t k = 0; k < order.pieces(team); ++k)
        for (range rows = order.piece(team, k); !rows.empty(); ++rows.first) ++met.at(rows.first);
      EXPECT_EQ(std::ranges::count(met, 1), order.rows) << order.rows << ' ' << order.granule << ' ' << team;
    }
}

// What follows doesn't depend on the type, and takes long.
using csr_row_local_complex = csr_row_local<types<std::complex<double>, int32_t>>;

// With a vector, a row that outweighs the others goes first; with a group of columns it is cut.
TEST_F(csr_row_local_complex, the_result_doesnt_depend_on_the_team) {
  auto long_rows = uneven(33000, 33000);
  fill_row(long_rows, 20000, 200000);
  const auto band = sparse_matrix<T>::banded(3001, {-37, -1, 0, 1, 37});
  for (const auto* stored : {&std::as_const(long_rows), &band})
    for (const auto& [matdescra, n] : {std::pair{"GLNF", 0}, {"GLNF", 8}, {"GLNC", 8}}) {
      std::optional<operand<T>> first;
      for (const int threads : {1, 3, 7}) {
        const with_threads budget(threads);
        operand<T> result(0, 0, false);
        ASSERT_TRUE(check(*stored, {'N', matdescra}, n, T(0.3, 2), T(3, 0.7), false, row_ends::shared, &result))
            << matdescra << n << threads;
        if (!first) first = result;
        for (int64_t j = 0; j < result.cols(); ++j)
          for (int64_t i = 0; i < result.rows(); ++i)
            ASSERT_EQ(result(i, j), (*first)(i, j)) << matdescra << n << threads;
      }
    }
}

TEST_F(csr_row_local_complex, a_grid_in_strips) {
  const auto stored = sparse_matrix<T>::banded(81001, {-3001, -1, 0, 3001});
  const auto storage = to_csr<I>(stored, 0);
  const auto order = choose_strips<T, I>({general, arrays(stored, storage), T(2), {}, T(3), {}, columns});
  ASSERT_TRUE(order && order->plane == 3001);
  const with_threads budget(3);
  EXPECT_TRUE(check(stored, {'N', "GLNF"}, columns, T(2), T(3)));
  EXPECT_TRUE(check(stored, {'N', "GLNC"}, columns, T(2), T(3)));
}

TEST_F(csr_row_local_complex, without_memory_and_inside_a_region) {
  auto copied = uneven(300, 33000, true);  // so many entries that all of B is turned round, and then swept
  fill_row(copied, 10, 16 * copied.cols);
  const auto windowed = uneven(3000, 33000);
  ASSERT_EQ(source_for(copied), source_of_b::copy);
  const with_threads budget(4);
  for (const auto* stored : {&std::as_const(copied), &windowed}) {
    ::testing::AssertionResult right = ::testing::AssertionSuccess();
    with_failing_allocations(
        [&] {
          right = check(*stored, {'N', "GLNF"}, 8, T(2), T(3));
        },
        [&](int64_t n) { EXPECT_TRUE(right) << "allocation " << n; });
  }
  open_region(2, [&](int64_t t, int64_t) { EXPECT_TRUE(t == 0 || check(windowed, {'N', "GLNF"}, 8, T(2), T(3))); });
}

TEST_F(csr_row_local_complex, results_larger_than_the_caches) {
  const auto stored = uneven(200000, 200000);
  ASSERT_TRUE(
      (streams_result<T, I>({general, {stored.rows, 0, 0, 0, 0, 0, 0}, T(2), {}, T(0), {0, 1, stored.rows}, columns})));
  const with_threads budget(3);
  EXPECT_TRUE(check(stored, {'N', "GLNF"}, columns, T(2), T(0)));
  EXPECT_TRUE(check(stored, {'N', "TLUF"}, columns, T(2), T(0)));
}

}  // namespace orvo::test
