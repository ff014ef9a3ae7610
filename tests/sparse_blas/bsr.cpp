// Products and solves with matrices in compressed rows of blocks, against the definition.
#include <gtest/gtest.h>

#include "core/spblas/bsr.hpp"
#include "core/spblas/turned_blocks.hpp"
#include "tests/sparse_blas/dense_reference.hpp"
#include "tests/sparse_blas/overloads.hpp"
#include "tests/support/settings.hpp"

namespace orvo::test {

// Checks products, solves and short forms by turning a generated sparse matrix into blocks,
// calling the routine and comparing its output with the definition applied to the same matrix. The
// fixture picks the vector or the matrix routine by n, passes the caller's letters on unchanged,
// and only then rewrites them to the meaning the comparison needs. Results whose old content must
// not matter start as NaN, so that a stray read shows. The tests on infinities and streamed stores
// go round the fixture and use raw arrays, with exact comparisons.
ORVO_SPBLAS_BSR_PRODUCTS(ORVO_SPBLAS_OVERLOAD_FORM)
ORVO_SPBLAS_BSR_SOLVES(ORVO_SPBLAS_OVERLOAD_FORM)

constexpr int64_t block_sizes[] = {1, 2, 3, 4, 7}, column_counts[] = {0, 1, 3, 45};

template <class P>
class bsr : public ::testing::Test {
 public:
  using T = typename P::value;
  using I = typename P::index;

  /// mv for n = 0, else mm
  ::testing::AssertionResult check_product(sparse_matrix<T> stored, letters l, int64_t lb, int64_t n, T alpha, T beta) {
    // A Hermitian matrix has a real diagonal by definition. The matrix is taken by value, so the
    // caller's copy keeps its own for the next letters.
    if (upper(l.matdescra[0]) == 'H') stored.make_diagonal_real();
    const auto a = to_bsr<I>(stored, l.base(), lb);
    const bool transposed = upper(l.transa) != 'N';
    // Lengths in elements: a transposed product reads as many rows of B as A has rows, and writes
    // as many rows of C as A has columns.
    const int64_t in = transposed ? stored.rows : stored.cols, out = transposed ? stored.cols : stored.rows;
    const int64_t columns = std::max<int64_t>(n, 1);
    const auto b = operand<T>::random(in, columns, n > 0 && l.by_rows(), 5);
    auto c = operand<T>::random(out, columns, n > 0 && l.by_rows(), 6);
    // With beta = 0 the old C must not be read: 0 * NaN is NaN and would spoil the result.
    if (beta == T(0)) c.memory.fill(nan_value<T>());
    const auto before = c;
    // The routines count m and k in blocks but leading dimensions in elements: 21 rows in blocks
    // of 3 give m = 7. The divisions must leave no remainder, so sizes have to be multiples of lb.
    const I m = stored.rows / lb, k = stored.cols / lb, order = lb, nn = n, ldb = b.memory.ld, ldc = c.memory.ld;
    if (n == 0)
      bsrmv(&l.transa, &m, &k, &order, &alpha, l.matdescra.data(), a.val.data(), a.indx.data(), a.pntrb.data(),
            a.pntre(), b.ptr(), &beta, c.ptr());
    else
      bsrmm(&l.transa, &m, &nn, &k, &order, &alpha, l.matdescra.data(), a.val.data(), a.indx.data(), a.pntrb.data(),
            a.pntre(), b.ptr(), &ldb, &beta, c.ptr(), &ldc);

    // what other letters mean in this format
    if (l.transa == 'x') l.transa = 'T';
    // Only the first three letters change; the fourth, which gives index base and layout, stays as
    // the routine saw it.
    if (l.matdescra[0] == 'X') l.matdescra.replace(0, 3, "SLN");
    // Anything but U in either case means the lower triangle, and in the next line a diagonal that
    // is stored.
    if (upper(l.matdescra[1]) != 'U') l.matdescra[1] = 'L';
    if (upper(l.matdescra[2]) != 'U') l.matdescra[2] = 'N';
    return is_product(c, stored, l, alpha, b, beta, before);
  }

  /// sv for n = 0, else sm
  ::testing::AssertionResult check_solve(const sparse_matrix<T>& stored, letters l, int64_t lb, int64_t n, T alpha) {
    const auto a = to_bsr<I>(stored, l.base(), lb);
    const int64_t columns = std::max<int64_t>(n, 1);
    const auto b = operand<T>::random(stored.rows, columns, n > 0 && l.by_rows(), 5);
    auto c = b;
    // C was copied from B for its shape only; the solve has to write every element.
    c.memory.fill(nan_value<T>());
    const I m = stored.rows / lb, order = lb, nn = n, ldb = b.memory.ld, ldc = c.memory.ld;
    if (n == 0)
      bsrsv(&l.transa, &m, &order, &alpha, l.matdescra.data(), a.val.data(), a.indx.data(), a.pntrb.data(), a.pntre(),
            b.ptr(), c.ptr());
    else
      bsrsm(&l.transa, &m, &nn, &order, &alpha, l.matdescra.data(), a.val.data(), a.indx.data(), a.pntrb.data(),
            a.pntre(), b.ptr(), &ldb, c.ptr(), &ldc);
    // A solve treats every matrix but a diagonal one as a triangle, so G is compared as T.
    if (l.matdescra[0] != 'D') l.matdescra[0] = 'T';
    return is_solution(c, stored, l, alpha, b);
  }
};
TYPED_TEST_SUITE(bsr, value_and_index_types);

// What op(A) lacks of a block is no factor: an infinity in B stays where the other elements take it.
TYPED_TEST(bsr, infinity_meets_no_missing_element) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  // The block lies by rows: 7 is above the diagonal and 3 below it. Transposing the upper triangle
  // leaves 5 alone in row 0, or 1 with a unit diagonal. The antisymmetric case has 3 in row 1 and
  // nothing on the diagonal, so 3 * 1 is all that may arrive there.
  const T block[] = {T(5), T(7), T(3), T(5)}, one(1), zero(0);
  const I size = 1, order = 2, start[] = {0, 1}, column = 0;
  struct {
    const char *transa, *matdescra;
    int64_t row;
    T expected;
  } const cases[] = {{"T", "TUNC", 0, T(5)}, {"T", "TUUC", 0, T(1)}, {"N", "ALNC", 1, T(3)}};
  for (const auto& [transa, matdescra, row, expected] : cases)
    for (const I n : {1, 4}) {
      std::vector<T> b(n, T(1)), c(2 * n);
      // B lies by rows with leading dimension n, so its first row is all ones and its second all
      // infinities.
      b.resize(2 * n, T(std::numeric_limits<real_of<T>>::infinity()));
      bsrmm(transa, &size, &n, &size, &order, &one, matdescra, block, &column, start, start + 1, b.data(), &n, &zero,
            c.data(), &n);
      EXPECT_EQ(c[row * n], expected) << transa << matdescra << " " << n;
    }
}

TYPED_TEST(bsr, products) {
  using T = typename TypeParam::value;
  const T alphas[] = {T(1), random_numbers<T>(7)(), T(0)}, betas[] = {T(0), random_numbers<T>(8)(), T(1)};
  unsigned turn = 0;
  for (const int64_t lb : block_sizes) {
    // Gives 1, 8 or 15 threads, depending on where the turn stands when a block size begins.
    const with_threads budget(1 + turn % 3 * 7);
    const auto square = sparse_matrix<T>::random(7 * lb, 7 * lb), tall = sparse_matrix<T>::random(8 * lb, 5 * lb),
               wide = sparse_matrix<T>::random(5 * lb, 8 * lb);
    const auto check = [&](const sparse_matrix<T>& stored, const letters& l) {
      ++turn;
      // Different divisors let the arguments change at different paces: turn 5 gives n = 1, the
      // random alpha and beta = 1.
      const int64_t n = column_counts[turn % 4];
      ASSERT_TRUE(this->check_product(stored, l, lb, n, alphas[turn / 4 % 3], betas[turn / 2 % 3]))
          << l.transa << l.matdescra << ", blocks of " << lb << ", " << n << " columns";
    };
    for_each_letters("GSHTADgX", [&](const letters& l) { check(square, l), ++turn; });
    // Unequal sides reveal a mix-up of m and k, which square matrices would hide.
    for_each_letters("G", [&](const letters& l) { check(tall, l), check(wide, l); });
  }
}

TYPED_TEST(bsr, solves) {
  using T = typename TypeParam::value;
  const T alphas[] = {T(1), random_numbers<T>(7)(), T(0)};
  unsigned turn = 0;
  for (const int64_t lb : block_sizes) {
    auto stored = sparse_matrix<T>::random(7 * lb, 7 * lb);
    // Random triangles can be so badly conditioned that rounding errors swamp the comparison; a
    // dominant diagonal prevents this.
    stored.dominate_diagonal();
    for_each_letters("TDG", [&](const letters& l) {
      const int64_t n = column_counts[++turn % 4];
      ASSERT_TRUE(this->check_solve(stored, l, lb, n, alphas[turn / 4 % 3]))
          << l.transa << l.matdescra << ", blocks of " << lb << ", " << n << " columns";
    });
  }
}

// The short forms: the transpose is never conjugated in gemv. A team of several threads shares many block rows.
TYPED_TEST(bsr, short_forms) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  const I lb = 2, m = 350;
  // The outer diagonals lie 300 elements, or 150 block rows, away, more than an even share of 350
  // block rows among three threads.
  auto stored = sparse_matrix<T>::banded(m * lb, {-300, -2, -1, 0, 1, 2, 300});
  stored.dominate_diagonal();
  const auto x = operand<T>::random(m * lb, 1, false, 5);
  const with_threads budget(3);
  for (const int base : {0, 1})
    for (const char letter : {'N', 'T', 'c', 'L', 'U'}) {
      const auto a = to_bsr<I>(stored, base, lb);
      // Takes the routines wrapped in generic lambdas, because an overloaded name can't be passed
      // as an argument itself. The leading letters differ between routines and come last here, as
      // a pack.
      const auto run = [&](auto one_based, auto zero_based, auto... first) {
        operand<T> y(m * lb, 1, false);
        y.memory.fill(nan_value<T>());
        const auto call = [&](auto routine) {
          routine(first..., &m, &lb, a.val.data(), a.pntrb.data(), a.indx.data(), x.ptr(), y.ptr());
        };
        if (base)
          call(one_based);
        else
          call(zero_based);
        return y;
      };
      // Every letter but N transposes without conjugating, even c, L and U.
      const char transa = letter == 'N' ? 'N' : 'T';
      SCOPED_TRACE(letter);
      EXPECT_TRUE(
          is_product(run([](auto... as) { bsrgemv(as...); }, [](auto... as) { cspblas_bsrgemv(as...); }, &letter),
                     stored, {transa, "GLNF"}, T(1), x, T(0), x));
      // The symmetric form takes the lower triangle unless told U, whereas the triangular one
      // below takes the upper unless told L. So N means lower here and upper there.
      const char triangle = letter == 'U' ? 'U' : 'L';
      EXPECT_TRUE(
          is_product(run([](auto... as) { bsrsymv(as...); }, [](auto... as) { cspblas_bsrsymv(as...); }, &letter),
                     stored, {'N', {'S', triangle, 'N', 'F'}}, T(1), x, T(0), x));
      const char uplo = letter == 'L' ? 'L' : 'U';
      EXPECT_TRUE(is_solution(
          run([](auto... as) { bsrtrsv(as...); }, [](auto... as) { cspblas_bsrtrsv(as...); }, &letter, &transa, "N"),
          stored, {transa, {'T', uplo, 'N', 'F'}}, T(1), x));
    }
}

/// Stores past the caches write the same, to whatever address.
TYPED_TEST(bsr, streamed_results) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  // A row of C fills 128 bytes whatever the type: 32 floats, or 8 double complex numbers.
  constexpr int64_t lb = 3, m = 4, n = 128 / sizeof(T);
  const auto a = to_bsr<I>(sparse_matrix<T>::random(m * lb, m * lb), 0, lb);
  const orvo_spblas_bsr_arrays<T, I> arrays{
      {m, m, 0, a.val.data(), a.indx.data(), a.pntrb.data(), a.pntre()}, lb, true};
  const auto b = operand<T>::random(m * lb, n, true, 5);
  const auto multiply = [&](T* c, bool stream) {
    orvo_spblas_bsr_mmout_par<T, I>({spblas::operation::n, spblas::matrix_type::g}, arrays, {0, m}, T(2),
                                    {b.ptr(), b.memory.ld, 1}, T(0), {c, n, 1}, n, stream);
    orvo_spblas_end_streams();
  };
  std::vector<T> plain(m * lb * n);
  multiply(plain.data(), false);
  // Shifts count elements, so the start of C moves by sizeof(T) each time, and the vector grows by
  // as much to hold the end. The comparison is exact: both ways of storing must round alike.
  for (const int64_t shift : {0, 1, 2}) {
    std::vector<T> streamed(plain.size() + shift);
    multiply(streamed.data() + shift, true);
    EXPECT_TRUE(std::equal(plain.begin(), plain.end(), streamed.begin() + shift)) << shift;
  }
}

TYPED_TEST(bsr, without_memory) {
  using T = typename TypeParam::value;
  const with_threads budget(3);
  const auto stored = sparse_matrix<T>::random(14, 14);
  for (const char* matdescra : {"GLNF", "SUNF"}) {
    ::testing::AssertionResult right = ::testing::AssertionSuccess();
    // The outcome is kept outside both lambdas: the first computes it while allocations may fail,
    // the second reports it. A lack of memory may change how the product is computed, but not its
    // result.
    with_failing_allocations(
        [&] {
          right = this->check_product(stored, {'T', matdescra}, 2, 3, T(2), T(3));
        },
        [&](int64_t) { EXPECT_TRUE(right) << matdescra; });
  }
}

}  // namespace orvo::test
