// Triangular and diagonal solves with matrices in compressed rows and columns: op(A) times the solution must give the
// right-hand side back.
#include <gtest/gtest.h>

#include "tests/sparse_blas/dense_reference.hpp"
#include "tests/sparse_blas/overloads.hpp"
#include "tests/support/settings.hpp"

namespace orvo::test {

// Each test starts from a plain list of matrix entries, turns it into index arrays and calls a
// solver. The fixture's check() covers the general routines, choosing among four by storage format
// and number of right-hand sides; other tests call the short forms directly. Most results go to
// is_solution, which multiplies them by the same list in long double. Such a list must pass
// through dominate_diagonal first, because the error bound suits only solutions of about the size
// of the right-hand side.
ORVO_SPBLAS_CSR_SOLVES(ORVO_SPBLAS_OVERLOAD_FORM)

template <class P>
class csr_solve : public ::testing::Test {
 public:
  using T = typename P::value;
  using I = typename P::index;

  /// One solve through sv (n = 0: one vector) or sm, from CSR or CSC arrays, perhaps in place
  ::testing::AssertionResult check(const sparse_matrix<T>& stored, letters l, int64_t n, T alpha,
                                   bool by_columns = false, row_ends ends = row_ends::shared, bool in_place = false) {
    const auto a = by_columns ? to_csc<I>(stored, l.base(), ends) : to_csr<I>(stored, l.base(), ends);
    const int64_t columns = std::max<int64_t>(n, 1);
    // sv takes no leading dimension, so its vector must be contiguous. A single column stored by
    // rows would be spread out, hence by_rows only for sm.
    const auto right = operand<T>::random(stored.rows, columns, n > 0 && l.by_rows(), 5);
    auto c = right;
    // A NaN that is left over or read by the solver spreads into the product and fails the
    // comparison. In place, c is the input too, and `right` keeps the original for the check.
    if (!in_place) c.memory.fill(nan_value<T>());
    const T* b = in_place ? c.ptr() : right.ptr();

    const I m = stored.rows, nn = n, ldb = right.memory.ld, ldc = c.memory.ld;
    const char* d = l.matdescra.data();
    const auto sv = [&](auto... arguments) { by_columns ? cscsv(arguments...) : csrsv(arguments...); };
    const auto sm = [&](auto... arguments) { by_columns ? cscsm(arguments...) : csrsm(arguments...); };
    if (n == 0)
      sv(&l.transa, &m, &alpha, d, a.val.data(), a.indx.data(), a.pntrb.data(), a.pntre(), b, c.ptr());
    else
      sm(&l.transa, &m, &nn, &alpha, d, a.val.data(), a.indx.data(), a.pntrb.data(), a.pntre(), b, &ldb, c.ptr(), &ldc);
    // This must follow the call, as d points into the same string. With 'D', elements() drops all
    // entries off the diagonal, which 'G' would otherwise keep.
    if (upper(l.matdescra[0]) != 'T') l.matdescra[0] = 'D';  // all other matrices count as diagonal
    return is_solution(c, stored, l, alpha, right);
  }
};
TYPED_TEST_SUITE(csr_solve, value_and_index_types);

TYPED_TEST(csr_solve, every_letter_and_form) {
  using T = typename TypeParam::value;
  // random() leaves row 5 of the larger matrix empty, as 5 % 7 == 5. dominate_diagonal gives each
  // row exactly one diagonal entry, so non-unit solves don't divide by zero.
  auto stored = sparse_matrix<T>::random(9, 9), one = sparse_matrix<T>::random(1, 1, 3, 1);
  stored.dominate_diagonal();
  one.dominate_diagonal();
  std::mt19937 random(1);
  const auto one_of = [&](const auto& choices) { return choices[random() % choices.size()]; };
  for (const auto& matrix : {stored, one})
    for_each_letters("TtDGX", [&](const letters& l) {
      for (const bool by_columns : {false, true})
        for (const row_ends ends : {row_ends::shared, row_ends::separate}) {
          // Drawn, not looped over: 250 combinations of letters times 4 storage forms already make
          // 1000 calls per matrix. The fixed seed repeats the choices in each run. 0 leads to sv,
          // 1 to sm with one column.
          const int64_t n = one_of(std::vector{0, 1, 3, 45});
          const T alpha = one_of(std::vector{T(1), random_numbers<T>(7)(), T(0)});
          const bool in_place = random() % 2;
          ASSERT_TRUE(this->check(matrix, l, n, alpha, by_columns, ends, in_place))
              << l.transa << l.matdescra << ", " << n << (by_columns ? " columns, csc" : " columns, csr") << ", alpha "
              << alpha << (in_place ? ", in place" : "");
        }
    });
}

// Right-hand sides on several threads, and rows that don't fit the cache together
TYPED_TEST(csr_solve, larger_systems) {
  using T = typename TypeParam::value;
  auto small = sparse_matrix<T>::random(7, 7), large = sparse_matrix<T>::random(400, 400, 2, 0.05);
  small.dominate_diagonal();
  large.dominate_diagonal();
  const with_threads budget(3);
  for (const char transa : {'N', 'C'})
    for (const char* matdescra : {"TLNF", "TLNC", "TUNF", "TUUC"}) {
      EXPECT_TRUE(this->check(small, {transa, matdescra}, 1601, T(2))) << transa << matdescra;
      EXPECT_TRUE(this->check(large, {transa, matdescra}, 5, T(2))) << transa << matdescra;
    }
}

// Rows that ascend are read up to the diagonal only. So each row falls in one place: before the diagonal, at it or
// behind it, in short rows and in long ones.
TYPED_TEST(csr_solve, rows_that_almost_ascend) {
  using T = typename TypeParam::value;
  for (const int64_t n : {3, 12, 40}) {
    auto stored = sparse_matrix<T>::random(n, n, 1, 1);
    stored.dominate_diagonal();
    // to_csr keeps the order of the list within a row, so this sort is what makes the rows ascend.
    std::stable_sort(stored.entries.begin(), stored.entries.end(),
                     [](const auto& x, const auto& y) { return std::pair(x.row, x.col) < std::pair(y.row, y.col); });
    for (int64_t place = -1; place < n - 1; ++place) {  // -1: all ascend
      auto m = stored;
      for (size_t p = 0; place >= 0 && p + 1 < m.entries.size(); ++p)
        if (m.entries[p].row == m.entries[p + 1].row && m.entries[p].col == place && m.entries[p + 1].col > place) {
          // With place 1, columns 0 1 2 3 become 0 2 1 3. Without the extra step the moved entry
          // would match again and wander to the end of its row.
          std::swap(m.entries[p], m.entries[p + 1]);
          ++p;
        }
      for (const char transa : {'N', 'T'})
        for (const char* matdescra : {"TLNF", "TUNC", "TLUC", "TUUF"})
          ASSERT_TRUE(this->check(m, {transa, matdescra}, 0, T(1))) << n << transa << matdescra << place;
    }
  }
}

// With ones on the diagonal, rows may be empty.
TYPED_TEST(csr_solve, empty_rows) {
  using T = typename TypeParam::value;
  auto stored = sparse_matrix<T>::random(20, 20);
  stored.dominate_diagonal();
  // The diagonal goes, but the other entries stay scaled by 1/20, which keeps the solution near
  // the right-hand side. Rows 0, 6, 12 and 18 are emptied here; random() had already left 5, 12
  // and 19 without entries.
  std::erase_if(stored.entries, [](const auto& e) { return e.row == e.col || e.row % 6 == 0; });
  for (const char transa : {'N', 'T'})
    for (const char* matdescra : {"TLUF", "TUUC"})
      for (const int64_t n : {0, 3})
        EXPECT_TRUE(this->check(stored, {transa, matdescra}, n, T(1), false, row_ends::stray))
            << transa << matdescra << n;
}

// The quotient by a diagonal whose inverse is no normal number
TYPED_TEST(csr_solve, huge_diagonals) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  using limits = std::numeric_limits<real_of<T>>;
  const I one = 1, pointers[] = {1, 2}, column = 1;
  // The inverse of max() is subnormal and loses digits; that of 8 * denorm_min() overflows to
  // infinity. The quotient is exact in both cases, since d / 4 is.
  for (const real_of<T> d : {limits::max(), limits::denorm_min() * 8}) {
    const T val(d), x(d / 4);
    T y;
    csrtrsv("L", "N", "N", &one, &val, pointers, &column, &x, &y);
    EXPECT_EQ(y, T(0.25)) << d;
  }
}

TYPED_TEST(csr_solve, short_forms) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  auto stored = sparse_matrix<T>::random(9, 9);
  stored.dominate_diagonal();
  const auto x = operand<T>::random(9, 1, false, 5);
  const I m = 9;
  // '*' is an unknown letter. The reference takes it as upper for uplo, conjugate transpose for
  // transa and unit for diag, and the routines must agree.
  for (const int base : {0, 1})
    for (const char uplo : {'l', 'U', '*'})
      for (const char transa : {'N', 't', 'C', '*'})
        for (const char diag : {'n', 'U', '*'}) {
          const auto a = to_csr<I>(stored, base);
          operand<T> y(9, 1, false);
          const auto run = [&](auto trsv) {
            trsv(&uplo, &transa, &diag, &m, a.val.data(), a.pntrb.data(), a.indx.data(), x.ptr(), y.ptr());
          };
          if (base)
            run([](auto... as) { csrtrsv(as...); });
          else
            run([](auto... as) { cspblas_csrtrsv(as...); });
          EXPECT_TRUE(is_solution(y, stored, {transa, {'T', uplo, diag, 'F'}}, T(1), x)) << uplo << transa << diag;
        }
}

// A diagonal entry that is zero or missing gives what a division by zero gives; ones leave an infinity as it is.
TYPED_TEST(csr_solve, singular_matrices) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  // Row 0 holds 2, row 1 a stored zero and row 2 nothing, as its two pointers are both 3. The
  // matrix is diagonal, so either transa must give 4 / 2 = 2 first.
  const I m = 3, pointers[] = {1, 2, 3, 3}, columns[] = {1, 2};
  const T val[] = {T(2), T(0)}, x[] = {T(4), T(1), T(1)};
  for (const char* transa : {"N", "T"}) {
    T y[3] = {};
    csrtrsv("L", transa, "N", &m, val, pointers, columns, x, y);
    EXPECT_EQ(y[0], T(2));
    EXPECT_FALSE(std::isfinite(std::abs(y[1])));
    EXPECT_FALSE(std::isfinite(std::abs(y[2])));
  }
  const I none = 0, one = 1;
  T y(7);
  csrtrsv("L", "N", "N", &none, val, pointers, columns, x, &y);
  EXPECT_EQ(y, T(7));
  const T infinite = std::numeric_limits<real_of<T>>::infinity();
  // The stored 2 must be ignored. For complex T, even a product with 1 + 0i could turn the
  // imaginary part into infinity * 0 = NaN.
  csrtrsv("L", "N", "U", &one, val, pointers, columns, &infinite, &y);
  EXPECT_EQ(y, infinite);
}

}  // namespace orvo::test
