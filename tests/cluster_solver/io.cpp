// Matrices and vectors from pieces, and the product and the count that all ranks share. Values are small integers, so
// sums are exact.
#include <numeric>

#include "cluster_solver/io/product_plan.hpp"
#include "front/cluster/input.hpp"
#include "front/cluster/layer_calls.hpp"
#include "tests/support/solver/cluster_system.hpp"

namespace orvo::cluster {
namespace {

using namespace orvo::test;

// The real part runs from 1 to 7 and is never 0, so a lost entry can't pass for a stored zero. The
// imaginary part runs from -2 to 2.
template <class T>
T small_integer(int64_t seed) {
  if constexpr (is_complex<T>)
    return {static_cast<real_of<T>>(seed % 7 + 1), static_cast<real_of<T>>(seed % 5 - 2)};
  else
    return static_cast<T>(seed % 7 + 1);
}

/// Every rank has a matrix of its own pattern, of which it holds some rows.
template <class T>
sparse_system<T> matrix_of_rank(int64_t n, int rank, orvo_solver_kind kind = ORVO_SOLVER_GENERAL) {
  sparse_system<T> a(kind, n);
  // The pattern shifts with the rank, so rows held by several ranks agree in some columns and
  // differ in others. Adding them has to merge patterns as well as sum values.
  for (int64_t i = 0; i < n; ++i)
    for (int64_t j = 0; j < n; ++j)
      if ((3 * i + 5 * j + i * j + 2 * rank) % 7 < 2) a.set(i, j, small_integer<T>(11 * i + 3 * j + rank));
  return a;
}

// A layout gives each of four ranks a half-open range of rows; a run with fewer ranks uses the
// first entries.
constexpr int64_t order = 12;
const std::vector<range> layouts[] = {{{0, 3}, {3, 7}, {7, 8}, {8, 12}},  // tiles; fewer ranks leave a gap at the end
                                      {{9, 12}, {0, 0}, {5, 8}, {1, 5}},  // reversed, with gaps and an empty piece
                                      {{0, 12}, {0, 12}, {0, 12}, {0, 12}},   // whole copies
                                      {{2, 9}, {0, 5}, {0, 0}, {4, 11}},      // any other overlap
                                      {{0, 0}, {0, 12}, {11, 12}, {0, 12}}};  // rank 0 has nothing

// Holds the arguments one rank passes to the layer calls. error starts at 7, a value the tests
// don't expect, so a call that fails to set it is noticed.
template <class T, class I>
struct piece_call {
  I n, mtype = is_complex<T> ? 13 : 11, iparm[64] = {}, error = 7;
  int32_t number;

  piece_call(const communicator& comm, int64_t rows, range mine, row_format format) : n(rows), number(comm.number()) {
    iparm[34] = format.base == 0 ? 1 : 0;
    iparm[36] = format.block_size;
    // The bounds count from 1 and include the last row: {3, 7} becomes 4 and 7, and the empty {0,
    // 0} becomes 1 and 0.
    iparm[40] = mine.first + 1;
    iparm[41] = mine.last;
  }
  /// The arrays of the result, as rank 0 gets them
  caller_matrix<T, I> assemble(caller_matrix<T, I> piece, I phase = 12) {
    I *start = nullptr, *columns = nullptr;
    void* values = nullptr;
    layer_calls<T, I>::assemble_matrix(nullptr, &n, &mtype, iparm, piece.start.data(), piece.columns.data(),
                                       piece.values.data(), &start, &columns, &values, nullptr, nullptr, nullptr,
                                       &phase, &number, &error);
    // The owners take the three arrays at once, so they are released on the early return too; the
    // results are copied out before.
    const layer_array<void> owners[] = {layer_array<void>(start), layer_array<void>(columns),
                                        layer_array<void>(values)};
    // Ranks other than 0 get no arrays and return their own piece unchanged, as does a failed
    // call.
    if (!start || error != 0) return piece;
    piece.start.assign(start, start + n + 1);
    piece.columns.assign(columns, columns + start[n] - 1);
    // start counts from 1, so start[n] - 1 is the number of blocks, and each has the square of the
    // block size in values. A call without values leaves this empty.
    piece.values.assign(static_cast<T*>(values),
                        static_cast<T*>(values) + (values ? (start[n] - 1) * iparm[36] * iparm[36] : 0));
    return piece;
  }
};

// Adds the rows each rank holds in a plain loop and expects rank 0 to get the same matrix. n
// counts rows of blocks, so with blocks of 2 the scalar order is 2 * n. All ranks must take part
// in the call, though rank 0 alone compares.
template <class T, class I>
void check_matrix(const communicator& comm, const std::vector<range>& layout, row_format format, int64_t n = order) {
  const int64_t size = format.block_size;
  sparse_system<T> sum(ORVO_SOLVER_GENERAL, n * size);
  for (int r = 0; r < comm.size(); ++r) {
    const sparse_system<T> theirs = matrix_of_rank<T>(n * size, r);
    for (int64_t i = layout[r].first * size; i < layout[r].last * size; ++i)
      for (const auto& [j, value] : theirs.rows[i]) sum.rows[i][j] += value;
  }
  const range mine = layout[comm.rank()];
  piece_call<T, I> call(comm, n, mine, format);
  const auto whole = call.assemble(matrix_piece<T, I>({matrix_of_rank<T>(n * size, comm.rank()), format}, mine));
  EXPECT_EQ(call.error, 0);
  if (comm.rank() != 0) return;
  // The result counts from 1 whatever the base of the pieces; a piece that counts from 0 with
  // blocks by rows is converted on the way.
  const caller_matrix<T, I> expected(sum, {format.block_size, false, 1});
  EXPECT_EQ(whole.start, expected.start);
  EXPECT_EQ(whole.columns, expected.columns);
  EXPECT_EQ(whole.values, expected.values);
}

// Sends pieces of right sides to rank 0, where shared rows are added, and hands the sums back. b
// serves both ways: first the rank's own values, then the sums of its rows, which overwrite them.
// A row held by three ranks thus returns to all three with the same total.
template <class T, class I>
void check_vectors(const communicator& comm, const std::vector<range>& layout, int size) {
  const I nrhs = 2;
  const int64_t length = order * size;
  const range mine = layout[comm.rank()];
  std::vector<T> sum(length * nrhs), b, expected;
  for (int r = 0; r < comm.size(); ++r)
    for (int64_t k = 0; k < nrhs; ++k)
      for (int64_t i = layout[r].first * size; i < layout[r].last * size; ++i) {
        // The value depends on the rank, so a sum that takes one holder twice and misses another
        // comes out wrong.
        sum[k * length + i] += small_integer<T>(i + 2 * k + r);
        if (r == comm.rank()) b.push_back(small_integer<T>(i + 2 * k + r));
      }
  for (int64_t k = 0; k < nrhs; ++k)
    for (int64_t i = mine.first * size; i < mine.last * size; ++i) expected.push_back(sum[k * length + i]);

  piece_call<T, I> c(comm, order, mine, {size});
  void* whole = nullptr;
  layer_calls<T, I>::assemble_vectors(nullptr, &c.n, &nrhs, &c.mtype, c.iparm, nullptr, b.data(), &whole, &c.number,
                                      &c.error);
  const layer_array<void> owner(whole);
  EXPECT_EQ(c.error, 0);
  // Rank 0 alone owns an assembled array; elsewhere the pointer stays null and is passed on like
  // that.
  EXPECT_TRUE(comm.rank() != 0 ? !whole : std::equal(sum.begin(), sum.end(), static_cast<T*>(whole)));
  layer_calls<T, I>::distribute_vectors(nullptr, &c.n, &nrhs, &c.mtype, c.iparm, whole, b.data(), &c.number, &c.error);
  EXPECT_EQ(b, expected);
}

template <class T, class I>
void check_pieces(const communicator& comm) {
  for (const std::vector<range>& layout : layouts) {
    // Blocks of a piece that counts from 0 lie by rows.
    for (const row_format format : {row_format{1, false, 0}, {1, false, 1}, {2, true, 0}, {2, false, 1}})
      check_matrix<T, I>(comm, layout, format);
    // Odd numbers of ranks use two values for each row, even ones use one.
    check_vectors<T, I>(comm, layout, comm.size() % 2 + 1);
  }
  // Four identical ranges are prepared, and every rank holds the full matrix of 3 rows, so all
  // entries meet on each row.
  check_matrix<T, I>(comm, std::vector<range>(4, {0, 3}), {}, 3);  // as many rows as ranks, or fewer
}

TEST(pieces, add_up_on_rank_0) {
  on_ranks({-1, 2, 4}, check_pieces<double, int32_t>);
  on_ranks({3}, check_pieces<std::complex<float>, int64_t>);
  on_ranks({1}, check_pieces<float, int32_t>);
  with_awkward_messages awkward;
  on_ranks({4}, check_pieces<std::complex<double>, int64_t>);
}

// The row of rank 0 isn't sorted and has column 5 twice, and both stay in place. Rank 1 brings 3,
// 1, 4, 5 with value 2: column 1 goes before the first 5, columns 3 and 4 before the second, and
// its 5 is added to the second one, giving 1 + 2 = 3.
TEST(pieces, keep_the_order_of_rank_0_and_may_leave_out_values) {
  on_ranks({2}, [](const communicator& comm) {
    caller_matrix<double> piece(sparse_system<double>(ORVO_SOLVER_GENERAL, 1), {1, false, 1});
    piece.columns = comm.rank() == 0 ? std::vector{5, 2, 5} : std::vector{3, 1, 4, 5};
    // The matrix was made with a single row, so one bound closes it: 4 on rank 0 and 5 on rank 1.
    // Rows 2 to 5 of the call belong to nobody and come out empty.
    piece.start[1] = 1 + piece.columns.size();
    piece.values.assign(piece.columns.size(), comm.rank() + 1);
    piece_call<double, int32_t> call(comm, 5, {0, 1}, piece.format);
    // The second call differs in its phase alone. It must give the same columns, but no values.
    const auto whole = call.assemble(piece, 33), pattern = call.assemble(piece, 11);
    if (comm.rank() != 0) return;
    EXPECT_EQ(whole.columns, (std::vector{1, 5, 2, 3, 4, 5}));
    EXPECT_EQ(whole.values, (std::vector<double>{2, 1, 1, 2, 2, 3}));
    EXPECT_EQ(pattern.columns, whole.columns);
    EXPECT_TRUE(pattern.values.empty());
  });
}

TEST(pieces, fail_on_all_ranks) {
  on_ranks({3}, [](const communicator& comm) {
    const caller_matrix<double> own(matrix_of_rank<double>(order, comm.rank()));
    // One rank alone names a row behind the end, 13 of 12, yet every rank must return -1;
    // otherwise the others would go on waiting in a later exchange.
    piece_call<double, int32_t> outside(comm, order, {0, comm.rank() == 1 ? order + 1 : order}, {});
    outside.assemble(own);
    EXPECT_EQ(outside.error, -1);
    for (const int layout : {0, 2, 3}) {
      const range mine = layouts[layout][comm.rank()];
      piece_call<double, int32_t> call(comm, order, mine, {});
      // A run without failures supplies the values to compare with. On ranks other than 0 that is
      // the piece itself.
      const std::vector<double> sums = call.assemble(matrix_piece<double>(own, mine)).values;
      std::vector<double> got;
      for (const int victim : {0, 2}) {
        const auto assemble = [&] { got = call.assemble(matrix_piece<double>(own, mine)).values; };
        // The victim reports 1 for its own lack of memory and the others -2. agree counts the
        // ranks with an error, so all take the same branch even if just one failed.
        with_failing_allocations_on(comm, victim, {}, assemble, [&](bool failed) {
          // The sparse sum has a slower way that needs no memory.
          if (comm.agree(call.error != 0))
            EXPECT_TRUE(failed && call.error == (comm.rank() == victim ? 1 : -2));
          else
            EXPECT_EQ(got, sums);
        });
      }
    }
  });
}

// Multiplies on all ranks a matrix that rank 0 describes and compares with a plain product on rank
// 0. y starts as NaN, so an element that isn't written is noticed, and the values are small
// integers, so the comparison can be exact.
template <class T, class I>
void check_products(const communicator& comm) {
  const int32_t number = comm.number();
  for (const orvo_solver_kind kind : {ORVO_SOLVER_GENERAL, ORVO_SOLVER_HERMITIAN, ORVO_SOLVER_SYMMETRIC}) {
    // Many rows have no diagonal entry; the small matrix has fewer rows than there are ranks.
    for (const auto& [n, nrhs] : {std::pair<I, I>{23, 1}, {23, 3}, {23, 10}, {2, 1}}) {
      const sparse_system<T> system = matrix_of_rank<T>(n, 0, kind);
      const caller_matrix<T, I> a(system, {1, false, 1});
      std::vector<T> x(n * nrhs), y(n * nrhs, nan_value<T>()), work(n);
      // Only rank 0 has the vectors; the others pass zeros, which must not enter the result.
      for (int64_t i = 0; i < n * nrhs && comm.rank() == 0; ++i) x[i] = small_integer<T>(i * i);
      const I mtype = solver::matrix_type(kind, is_complex<T>), ranks = comm.size();
      I word = 1, error = 7;
      // Rank 0 broadcasts one word inside its product call before the shared work starts. The
      // other ranks have to receive it here first, or their collective calls would be out of step.
      if (comm.rank() != 0) comm.bcast(&word, 1);
      layer_calls<T, I>::product(&error, &n, &nrhs, &mtype, &ranks, nullptr, a.start.data(), a.columns.data(),
                                 a.values.data(), x.data(), y.data(), work.data(), &number);
      EXPECT_TRUE(word == 1 && error == 0);
      EXPECT_TRUE(comm.rank() != 0 || y == system.times(x)) << "kind " << kind << ", " << nrhs << " columns";
    }
  }
}

TEST(product, equals_a_plain_loop) {
  on_ranks({-1, 2, 3, 4}, check_products<std::complex<double>, int32_t>);
  on_ranks({4}, [](const communicator& comm) {
    check_products<double, int32_t>(comm);
    check_products<float, int32_t>(comm);
    check_products<std::complex<float>, int32_t>(comm);
    with_awkward_messages awkward;
    check_products<double, int64_t>(comm);
    check_products<float, int64_t>(comm);
    check_products<std::complex<float>, int64_t>(comm);
    check_products<std::complex<double>, int64_t>(comm);
  });
}

TEST(product, fails_on_all_ranks_without_memory) {
  on_ranks({3}, [](const communicator& comm) {
    const sparse_system<double> system = matrix_of_rank<double>(order, 0);
    const caller_matrix<double> a(system, {1, false, 1});
    const int32_t n = order, one = 1, mtype = 11, ranks = comm.size(), number = comm.number();
    std::vector<double> x(n, 1), y;
    int32_t error, word, failures = 0;
    const auto multiply = [&] {
      // y is cleared before each run, so a correct result from an earlier one can't hide a
      // failure.
      y.assign(n, 0);
      if (comm.rank() != 0) comm.bcast(&word, 1);
      layer_calls<double, int32_t>::product(&error, &n, &one, &mtype, &ranks, nullptr, a.start.data(), a.columns.data(),
                                            a.values.data(), x.data(), y.data(), nullptr, &number);
    };
    with_failing_allocations_on(comm, 1, {}, multiply, [&](bool failed) {
      // A failure on rank 1 must reach the others as the same code. Ranks that disagree would take
      // different paths in the caller.
      EXPECT_TRUE(same_on_all<int32_t>(comm, {error}));
      EXPECT_TRUE(error == 0 ? comm.rank() != 0 || y == system.times(x) : failed && error == -2);
      if (error != 0) ++failures;
    });
    // At least one failing allocation must have led to an error; without this the test could pass
    // although the error path was not entered.
    EXPECT_GT(failures, 0);
  });
}

// Four ranks need five bounds, from 0 to the number of rows. In the first case they give the ranks
// 8, 8, 6 and 3 entries. Equal bounds are allowed: with two rows the first two ranks have nothing
// and the others one row each.
TEST(product, has_row_bounds_that_ascend) {
  const struct {
    std::vector<int> lengths;
    std::vector<int64_t> bounds;
  } cases[] = {{{4, 4, 4, 4, 4, 1, 1, 1, 1, 1}, {0, 2, 4, 7, 10}},
               {{10, 10, 0, 0, 0, 0, 0, 0, 0, 0}, {0, 0, 1, 9, 10}},
               {{1, 1, 1, 1, 1, 1, 1, 1, 1, 1}, {0, 2, 4, 6, 10}},
               {{31, 1, 1, 1, 1, 1, 1, 1, 1, 1}, {0, 0, 8, 9, 10}},
               {{5, 0}, {0, 0, 0, 1, 2}}};
  for (const auto& [lengths, expected] : cases) {
    std::vector<int> starts(lengths.size() + 1);
    // The running sum begins behind a leading 0, so starts holds row starts that count from 0.
    std::partial_sum(lengths.begin(), lengths.end(), starts.begin() + 1);
    std::vector<int64_t> bounds(5);
    product_row_bounds(starts.data(), std::ssize(lengths), 4, bounds.data());
    EXPECT_EQ(bounds, expected);
  }
}

/// A ring in reverse order: every row reaches back one column, the last one all the way.
template <class I>
void check_count(const communicator& comm, I n) {
  std::vector<I> start{1}, columns, perm(n), parent(n), rows(n, 7), counts(n, 7);
  for (I i = 0; i < n; ++i) {
    columns.insert(columns.end(), {(i + n - 1) % n + 1, (i + 1) % n + 1});
    start.push_back(start.back() + 2);
    // Reversing is its own inverse, so the same array can be passed below for the permutation and
    // for its inverse.
    perm[i] = n - i;
    // The parent of each column is the next one, counting from 1; the remainder turns the last
    // into 0, the root.
    parent[i] = (i + 2) % (n + 1);
  }
  const int32_t number = comm.number();
  // Other ranks join through their own entry and hold no results to compare.
  if (comm.rank() != 0) return count_calls<I>::on_others(&n, &number);
  int64_t total = 7;
  I error = 0;
  count_calls<I>::on_root(&n, start.data(), columns.data(), perm.data(), perm.data(), parent.data(), &total,
                          rows.data(), counts.data(), nullptr, &error, &number);
  EXPECT_EQ(error, 0);
  // Columns have 3 entries except the last two, with 2 and 1: 3 * (n - 2) + 3 = 3 * n - 3, or 747
  // for n = 250. The maximum covers n = 0 and n = 1.
  EXPECT_EQ(total, std::max<int64_t>(3 * n - 3, n));
  for (I k = 0; k < n; ++k) {
    EXPECT_EQ(counts[k], std::min<I>(3, n - k));
    // Left of the diagonal a row has its predecessor alone, while the last row fills up
    // completely. For n = 250 this is 0, then 1 in 248 rows, then 249; with the 250 diagonal
    // entries it adds up to 747 again.
    EXPECT_EQ(rows[k], k == n - 1 ? k : std::min<I>(k, 1));
  }
}

TEST(count, does_not_depend_on_the_ranks) {
  const with_threads threads(2);
  on_ranks({-1, 3, 4}, [](const communicator& comm) {
    for (const int n : {0, 1, 250, 777}) {
      check_count<int32_t>(comm, n);
      check_count<int64_t>(comm, n);
    }
  });
}

}  // namespace
}  // namespace orvo::cluster
