// Sums and products of two sparse matrices, against the same in dense form.
#include <gtest/gtest.h>

#include "core/spblas/sparse_rows.hpp"
#include "tests/sparse_blas/dense_reference.hpp"
#include "tests/sparse_blas/overloads.hpp"
#include "tests/support/settings.hpp"

namespace orvo::test {

// Expected results are built as dense row-major arrays in long double, and the sparse results are
// subtracted from them row by row. The fixture's check() calls a routine with request 1 to count,
// 2 to fill in after counting and 0 to do both, each time on a fresh `room` whose marks reveal
// stray writes. The tests for sums and products supply the call as a lambda. Further tests cover
// products with a dense result, failing allocations and the overflow of row pointers.
ORVO_SPBLAS_CSR_SUMS(ORVO_SPBLAS_OVERLOAD_FORM)

template <class P>
class csr_sum_product : public ::testing::Test {
 public:
  using T = typename P::value;
  using I = typename P::index;
  using stored = sparse_matrix<T>;

  static std::vector<wide> dense_of(const stored& m, char op = 'N') {
    const letters l{op, "GLNF"};
    const int64_t rows = op == 'N' ? m.rows : m.cols, cols = op == 'N' ? m.cols : m.rows;
    std::vector<wide> d(rows * cols);
    // elements() has already swapped row and column for a transposed op, so e.row counts rows of
    // op(A). Doubled entries add up.
    for (const element& e : elements(m, l)) d[e.row * cols + e.col] += e.value;
    return d;
  }
  static std::vector<wide> multiplied(const std::vector<wide>& a, const std::vector<wide>& b, int64_t rows,
                                      int64_t inner, int64_t cols) {
    // Starts at zero, which is the whole answer if inner is 0: the shape with m = 0 gives a 4 x 3
    // matrix of zeros when A is transposed.
    std::vector<wide> c(rows * cols);
    for (int64_t i = 0; i < rows; ++i)
      for (int64_t l = 0; l < inner; ++l)
        for (int64_t j = 0; j < cols; ++j) c[i * cols + j] += a[i * inner + l] * b[l * cols + j];
    return c;
  }

  /// The caller's arrays for C, with room for `room` entries and marks behind them
  struct room {
    std::vector<T> c;
    std::vector<I> jc, ic;
    // info starts at a value that holds() rejects, so a routine that never sets it fails.
    I nzmax, info = 77;
    // In these parentheses nzmax is the parameter, as the member is set after the vectors. ic has
    // rows + 1 pointers and one element more, hence the - 2 in holds().
    room(int64_t rows, int64_t nzmax) : c(nzmax + 3, T(7)), jc(nzmax + 3, 7), ic(rows + 2, 7), nzmax(nzmax) {}

    ::testing::AssertionResult holds(const std::vector<wide>& expected, int64_t cols, bool sorted) const {
      const int64_t rows = std::ssize(ic) - 2, used = ic[rows] - 1;
      if (info != 0 || ic[0] != 1) return ::testing::AssertionFailure() << "info " << info;
      // Starts at the first unused place, so unused room counts as well as the three marks.
      for (int64_t p = used; p < std::ssize(c); ++p)
        if (c[p] != T(7) || jc[p] != 7) return ::testing::AssertionFailure() << "written behind the result";
      for (int64_t i = 0; i < rows; ++i) {
        std::vector<wide> row(expected.begin() + i * cols, expected.begin() + (i + 1) * cols);
        for (int64_t p = ic[i] - 1; p < ic[i + 1] - 1; ++p) {
          // Equal neighbours fail too: a sorted row must have its doubled entries merged.
          if (sorted && p > ic[i] - 1 && jc[p - 1] >= jc[p])
            return ::testing::AssertionFailure() << "row " << i << " is not sorted";
          row[jc[p] - 1] -= wide(c[p]);
        }
        // A missing, wrong or surplus entry leaves a rest. The negated comparison also catches
        // NaN.
        for (const wide& rest : row)
          if (!(std::abs(rest) <= 100 * epsilon<T>)) return ::testing::AssertionFailure() << "row " << i;
      }
      return ::testing::AssertionSuccess();
    }
  };

  /// Runs call(request, room) in one step and in two, and once with too little room.
  template <class Call>
  void check(int64_t rows, int64_t cols, const std::vector<wide>& expected, bool sorted, Call&& call) {
    room counted(rows, 0);
    call(1, counted);
    const int64_t entries = counted.ic[rows] - 1;
    EXPECT_EQ(counted.c[0], T(7));
    room one(rows, entries), two(rows, entries), small(rows, std::max<int64_t>(entries - 1, 0));
    // Request 2 works from the pointers that request 1 left in ic, so they are carried over to the
    // new room.
    std::copy(counted.ic.begin(), counted.ic.end(), two.ic.begin());
    call(2, two);
    call(0, one);
    EXPECT_TRUE(one.holds(expected, cols, sorted));
    EXPECT_TRUE(two.holds(expected, cols, sorted));
    if (entries == 0) return;
    call(0, small);
    EXPECT_GT(small.info, 0);
    // Room is one entry short. With 10 entries, 9 fit and pointers up to 10 are fine, so info must
    // lead to the pointer that is 11.
    EXPECT_EQ(small.ic[small.info], entries + 1);
    EXPECT_EQ(small.c[0], T(7));
  }
};
TYPED_TEST_SUITE(csr_sum_product, value_and_index_types);

constexpr struct {
  int64_t m, n, k;
  int threads;
  bool dynamic;
} shapes[] = {
    {9, 9, 9, 1, false}, {23, 8, 600, 3, false}, {6, 40, 11, 8, false}, {1, 3, 2, 8, true}, {0, 4, 4, 3, false}};

TYPED_TEST(csr_sum_product, sums) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  for (const auto& s : shapes)
    for (const char trans : {'N', 't', 'C', 'x'}) {
      SCOPED_TRACE(testing::Message() << trans << s.m << "x" << s.k);
      // The routine must take 'x' as a plain transpose, whereas elements() would conjugate for an
      // unknown letter.
      const char op = trans == 'x' ? 'T' : upper(trans);
      const auto a = sparse_matrix<T>::random(s.m, s.k, 1),
                 b = op == 'N' ? sparse_matrix<T>::random(s.m, s.k, 2) : sparse_matrix<T>::random(s.k, s.m, 2);
      const auto sa = to_csr<I>(a, 1), sb = to_csr<I>(b, 1);
      const T beta = random_numbers<T>(5)();
      auto expected = this->dense_of(a);
      const auto other = this->dense_of(b, op);
      for (size_t i = 0; i < expected.size(); ++i) expected[i] += wide(beta) * other[i];

      const I m = s.m, n = s.k, sort = 0;
      const with_threads budget(s.threads, s.dynamic);
      const auto add = [&](I request, auto& r) {
        csradd(&trans, &request, &sort, &m, &n, sa.val.data(), sa.indx.data(), sa.pntrb.data(), &beta, sb.val.data(),
               sb.indx.data(), sb.pntrb.data(), r.c.data(), r.jc.data(), r.ic.data(), &r.nzmax, &r.info);
      };
      // The sum must ascend strictly, although the rows of both operands are shuffled and may hold
      // doubled entries.
      this->check(s.m, s.k, expected, true, add);
    }
}

TYPED_TEST(csr_sum_product, products) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  I sort = 0;
  for (const auto& s : shapes)
    for (const char trans : {'N', 'T', 'c'}) {
      SCOPED_TRACE(testing::Message() << trans << s.m << "x" << s.n << "x" << s.k);
      const char op = upper(trans);
      const int64_t rows = op == 'N' ? s.m : s.n, inner = op == 'N' ? s.n : s.m;
      const auto a = sparse_matrix<T>::random(s.m, s.n, 1), b = sparse_matrix<T>::random(inner, s.k, 2);
      const auto expected = this->multiplied(this->dense_of(a, op), this->dense_of(b), rows, inner, s.k);
      const I m = s.m, n = s.n, k = s.k;
      const with_threads budget(s.threads, s.dynamic);
      // 5 shapes times 3 letters make 15 rounds, so each value from 0 to 8 comes up at least once.
      sort = (sort + 1) % 9;
      const auto multiply = [&](I request, auto& r) {
        // Built anew for each request, because the routine may sort its operands in place and the
        // next call must find them unsorted.
        auto sa = to_csr<I>(a, 1), sb = to_csr<I>(b, 1);
        csrmultcsr(&trans, &request, &sort, &m, &n, &k, sa.val.data(), sa.indx.data(), sa.pntrb.data(), sb.val.data(),
                   sb.indx.data(), sb.pntrb.data(), r.c.data(), r.jc.data(), r.ic.data(), &r.nzmax, &r.info);
        const auto in_order = [](const auto& x) {
          for (size_t i = 0; i + 1 < x.pntrb.size(); ++i)
            if (!std::is_sorted(&x.indx[0] + x.pntrb[i] - 1, &x.indx[0] + x.pntrb[i + 1] - 1)) return false;
          return true;
        };
        // 1 and 4 sort A, 2 and 5 sort B, 3 and 6 both; 0, 7 and 8 neither. If A isn't to be
        // sorted, its columns must come back as they were.
        const bool sorts_a = sort == 1 || sort == 3 || sort == 4 || sort == 6;
        const bool sorts_b = sort == 2 || sort == 3 || sort == 5 || sort == 6;
        EXPECT_TRUE(in_order(sa) || !sorts_a);
        EXPECT_TRUE(in_order(sb) || !sorts_b);
        EXPECT_TRUE(sorts_a || sa.indx == to_csr<I>(a, 1).indx);
      };
      // From 4 to 7 the order within the rows of the result is left open.
      this->check(rows, s.k, expected, sort < 4 || sort > 7, multiply);

      const auto sa = to_csr<I>(a, 1), sb = to_csr<I>(b, 1);
      for (const int repeatable : {1, 2}) {
        with_core core;
        core->cbwr = repeatable;
        with_failing_allocations(
            [&] {
              operand<T> c(rows, s.k, false);
              // Places that no product reaches must be set to zero, or the NaN fails the
              // comparison below.
              c.memory.fill(nan_value<T>());
              const I ldc = c.memory.ld;
              csrmultd(&trans, &m, &n, &k, sa.val.data(), sa.indx.data(), sa.pntrb.data(), sb.val.data(),
                       sb.indx.data(), sb.pntrb.data(), c.ptr(), &ldc);
              ASSERT_TRUE(c.memory.padding_intact());
              for (int64_t i = 0; i < rows; ++i)
                for (int64_t j = 0; j < s.k; ++j)
                  ASSERT_LE(std::abs(wide(c(i, j)) - expected[i * s.k + j]), 100 * epsilon<T>) << i << "," << j;
            },
            [](int64_t) {});
      }
    }
}

// A matrix may be multiplied by itself. Where memory for the marks fails, rows are made in pieces.
TYPED_TEST(csr_sum_product, square_of_a_matrix_without_memory) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  const int64_t order = 1300;
  auto m = sparse_matrix<T>::banded(order, {-1200, -600, -1, 0, 1, 600, 1200});
  auto s = to_csr<I>(m, 1);
  const I n = order, request = 0;
  I sort = 3;
  const with_threads budget(3);
  // No row of m has more than 5 entries, as the far bands lie partly outside, so a row of the
  // square has at most 25 and 40 per row suffice.
  typename csr_sum_product<TypeParam>::room whole(order, 40 * order), pieces = whole;
  const auto square = [&](auto& r) {
    csrmultcsr("N", &request, &sort, &n, &n, &n, s.val.data(), s.indx.data(), s.pntrb.data(), s.val.data(),
               s.indx.data(), s.pntrb.data(), r.c.data(), r.jc.data(), r.ic.data(), &r.nzmax, &r.info);
  };
  square(whole);
  ASSERT_EQ(whole.info, 0);
  with_failing_allocations(
      [&] {
        // Fresh marks, so that nothing from an earlier run can pass for a result.
        pieces = {order, 40 * order};
        square(pieces);
      },
      [&](int64_t) {
        EXPECT_EQ(pieces.ic, whole.ic);
        EXPECT_EQ(pieces.jc, whole.jc);
        // Compared exactly: making rows in pieces must not change even the rounding.
        EXPECT_EQ(pieces.c, whole.c);
      });
  {
    with_core core;
    core->allocations = 0;
    core->fail_allocation = 0;
    csrmultcsr("T", &request, &sort, &n, &n, &n, s.val.data(), s.indx.data(), s.pntrb.data(), s.val.data(),
               s.indx.data(), s.pntrb.data(), pieces.c.data(), pieces.jc.data(), pieces.ic.data(), &pieces.nzmax,
               &pieces.info);
    EXPECT_EQ(pieces.info, -2);
  }
}

TEST(counts_to_pointers, refuses_what_the_integers_cannot_count) {
  // As one-based pointers the third would be 2^31 + 1, beyond int32_t. The refused call must leave
  // the counts alone, since the second call, for one row, goes on with them.
  int32_t counts[] = {0, 1 << 30, 1 << 30, 5};
  EXPECT_FALSE(spblas::counts_to_pointers(counts, 3));
  EXPECT_EQ(counts[2], 1 << 30);
  EXPECT_TRUE(spblas::counts_to_pointers(counts, 1));
  EXPECT_EQ(counts[1], (1 << 30) + 1);
}

}  // namespace orvo::test
