// Products with matrices in compressed rows and columns, against the definition.
#include "tests/sparse_blas/csr/csr_product.hpp"

#include "sparse_blas/csr/csr.hpp"
#include "sparse_blas/descriptor.hpp"
#include "tests/support/settings.hpp"

namespace orvo::test {

TYPED_TEST_SUITE(csr_product, value_and_index_types);

// All letters, with the other arguments drawn at random (no dense columns stands for mv). One thread tries every letter
// with rows and columns and both ways to hold the row ends. Teams, of which the one of 16 has more threads than there
// are rows, try a few, others for each type: opening their regions costs more than everything else here.
TYPED_TEST(csr_product, every_letter_and_form) {
  using T = typename TypeParam::value;
  const std::vector<T> alphas{T(1), random_numbers<T>(7)(), T(0)}, betas{T(0), random_numbers<T>(8)(), T(1), T(-0.0)};
  const auto square = sparse_matrix<T>::random(7, 7), tall = sparse_matrix<T>::random(8, 5),
             wide = sparse_matrix<T>::random(5, 8), one = sparse_matrix<T>::random(1, 1, 3, 1);
  std::mt19937 random(sizeof(T) * sizeof(typename TypeParam::index) + is_complex<T>);
  const auto one_of = [&](const auto& choices) { return choices[random() % choices.size()]; };
  for (const int threads : {1, 3, 16}) {
    const with_threads budget(threads);
    const auto check = [&](sparse_matrix<T> stored, const letters& l) {
      if (threads > 1 && random() % 4) return;
      if (upper(l.matdescra[0]) == 'H') stored.make_diagonal_real();
      const unsigned first = threads == 1 ? 0 : random() % 4, last = threads == 1 ? 3 : first;
      for (unsigned way = first; way <= last; ++way) {
        const int64_t n = one_of(std::vector{0, 1, 3, 45});
        const T alpha = one_of(alphas), beta = one_of(betas);
        const bool by_columns = way % 2;
        ASSERT_TRUE(this->check(stored, l, n, alpha, beta, by_columns, way / 2 ? row_ends::stray : row_ends::shared))
            << l.transa << l.matdescra << ", " << n << " columns, alpha " << alpha << ", beta " << beta << ", way "
            << way << ", " << threads << " threads";
      }
    };
    for (const auto* stored : {&square, &one})
      for_each_letters("GSHTADgshtad", [&](const letters& l) { check(*stored, l); });
    for (const auto* stored : {&tall, &wide}) for_each_letters("GTD", [&](const letters& l) { check(*stored, l); });
  }
}

// Teams that the work deserves, with rows that reach over several threads' parts
TYPED_TEST(csr_product, larger_matrices) {
  using T = typename TypeParam::value;
  auto stored = sparse_matrix<T>::random(1100, 1100, 2, 0.01);
  stored.make_diagonal_real();
  const with_threads budget(8, true);
  for (const char transa : {'N', 'T', 'C'})
    for (const char* matdescra : {"GLNF", "SLNF", "SUUC", "HLNC", "TUNF", "AUNF", "DLNC"})
      for (const int64_t n : {0, 5})
        EXPECT_TRUE(this->check(stored, {transa, matdescra}, n, T(2), T(3))) << transa << matdescra << n;
}

// Rows that add to all of C, in several columns: A is transposed first, if there is memory.
TYPED_TEST(csr_product, scattered_transposes) {
  using T = typename TypeParam::value;
  const auto stored = sparse_matrix<T>::random(1000, 900, 2, 0.05);
  const with_threads budget(16, true);
  for (const char* matdescra : {"GLNF", "GLNC"})
    EXPECT_TRUE(this->check(stored, {'C', matdescra}, 9, T(2), T(3))) << matdescra;
  ::testing::AssertionResult result = ::testing::AssertionSuccess();
  with_failing_allocations(
      [&] {
        result = this->check(stored, {'T', "GLNC"}, 9, T(2), T(0));
      },
      [&](int64_t n) { EXPECT_TRUE(result) << "allocation " << n; });
}

// Long rows and many columns: B is turned round first, some columns at a time.
TYPED_TEST(csr_product, long_rows) {
  using T = typename TypeParam::value;
  const auto stored = sparse_matrix<T>::random(150, 90, 3, 0.5), square = sparse_matrix<T>::random(90, 90, 4, 0.5);
  for (const int threads : {1, 3}) {
    const with_threads budget(threads);
    for (const int64_t n : {8, 70})
      for (const T beta : {T(0), T(3)}) {
        EXPECT_TRUE(this->check(stored, {'N', "GLNF"}, n, T(2), beta)) << n;
        EXPECT_TRUE(this->check(stored, {'C', "GLNF"}, n, T(2), beta, true)) << n;
        EXPECT_TRUE(this->check(square, {'N', "TUNF"}, n, T(2), beta)) << n;
      }
  }
}

// A banded matrix of which a few rows reach far: threads expect to add beside their own rows only.
TYPED_TEST(csr_product, banded_matrices) {
  using T = typename TypeParam::value;
  auto stored = sparse_matrix<T>::banded(20000, {-90, -1, 0, 1, 90});
  for (const int64_t row : {500, 510, 10400, 19900})
    for (const int64_t column : {0, 9000, 19999}) stored.entries.push_back({row, column, T(3)});
  const with_threads budget(3);
  for (const char transa : {'N', 'T'})
    for (const char* matdescra : {"GLNF", "SUNF", "ALNC"})
      EXPECT_TRUE(this->check(stored, {transa, matdescra}, 0, T(2), T(3))) << transa << matdescra;

  sparse_matrix<T> tall{2000, 1200, {}};  // its last rows all add to the end of y
  for (int64_t i = 0; i < tall.rows; ++i) tall.entries.push_back({i, std::min(i, tall.cols - 1), T(1)});
  EXPECT_TRUE(this->check(tall, {'T', "TLNF"}, 0, T(2), T(3)));
}

// What isn't stored is no factor: an infinity in x stays where the entries take it.
TYPED_TEST(csr_product, infinity_meets_no_missing_diagonal) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  const auto a = to_csr<I>(sparse_matrix<T>{2, 2, {{1, 0, T(3)}}}, 1);
  const T one(1), zero(0), x[] = {T(std::numeric_limits<real_of<T>>::infinity()), one};
  const I m = 2;
  for (const auto& [matdescra, expected] : {std::pair{"TLNF", T(0)}, {"SLNF", T(3)}, {"ALNF", T(-3)}}) {
    T y[2];
    csrmv("N", &m, &m, &one, matdescra, a.val.data(), a.indx.data(), a.pntrb.data(), a.pntre(), x, &zero, y);
    EXPECT_EQ(y[0], expected) << matdescra;
  }
}

TYPED_TEST(csr_product, short_forms) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  const auto stored = sparse_matrix<T>::random(9, 9);
  const auto x = operand<T>::random(9, 1, false, 5);
  const I m = 9;
  const with_threads budget(3);
  for (const int base : {0, 1}) {
    const auto a = to_csr<I>(stored, base);
    const auto run = [&](char letter, std::string matdescra, char transa, auto plain, auto from_zero) {
      operand<T> y(9, 1, false);
      y.memory.fill(nan_value<T>());
      (base ? plain(&letter, &m, a.val.data(), a.pntrb.data(), a.indx.data(), x.ptr(), y.ptr())
            : from_zero(&letter, &m, a.val.data(), a.pntrb.data(), a.indx.data(), x.ptr(), y.ptr()));
      EXPECT_TRUE(is_product(y, stored, {transa, matdescra}, T(1), x, T(0), y)) << letter << matdescra;
    };
    for (const char transa : {'N', 't', 'C', '*'})
      run(
          transa, "GLNF", transa, [](auto... as) { csrgemv(as...); }, [](auto... as) { cspblas_csrgemv(as...); });
    for (const char uplo : {'l', 'U', '*'})
      run(
          uplo, std::string("S") + uplo + "NF", 'N', [](auto... as) { csrsymv(as...); },
          [](auto... as) { cspblas_csrsymv(as...); });
  }
}

// Products called by address, in which the layout doesn't go with the index base
TYPED_TEST(csr_product, stored_addresses) {
  using namespace orvo::spblas;
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  auto stored = sparse_matrix<T>::random(7, 7);
  stored.make_diagonal_real();
  const T alpha(2), beta(3);
  const I m = 7, n = 3, ld = 9;
  for_each_letters("GSHTD", [&](const letters& l) {
    const auto code = decode<T>(read_transa(l.transa), *read_matdescra(l.matdescra.data(), csr_products)).code;
    for (const int base : {0, 1})
      for (const layout lay : {layout::rows, layout::columns}) {
        const bool by_rows = lay == layout::rows;
        const auto a = to_csr<I>(stored, base);
        const auto b = operand<T>::random(7, 3, by_rows, 5, by_rows ? 6 : 2), before = b;
        auto c = before;
        find_csr_mm_kernel<T, I>(code, base, lay)(&m, &n, &m, &alpha, a.val.data(), a.indx.data(), a.pntrb.data(),
                                                  a.pntre(), b.ptr(), &ld, c.ptr(), &ld, &beta);
        ASSERT_TRUE(is_product(c, stored, l, alpha, b, beta, before)) << l.transa << l.matdescra << base << by_rows;
      }
  });
  EXPECT_EQ((find_csr_mm_kernel<T, I>({operation::n, matrix_type::a, triangle::l}, 0, layout::rows)), nullptr);
}

TYPED_TEST(csr_product, other_letters_and_empty_sizes_leave_the_result) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  const T alpha(2), beta(0), x(1);
  T y(3);
  const I one = 1, zero = 0, first[] = {1, 2};
  const I column = 1;
  csrmv("N", &one, &one, &alpha, "XLNF", &x, &column, first, first + 1, &x, &beta, &y);
  EXPECT_EQ(y, T(3));
  csrmm("N", &one, &one, &one, &alpha, "*LNF", &x, &column, first, first + 1, &x, &one, &beta, &y, &one);
  EXPECT_EQ(y, T(3));
  for (const char* transa : {"N", "T"}) {
    csrmv(transa, &zero, &zero, &alpha, "GLNF", &x, &column, first, first + 1, &x, &beta, &y);
    csrmm(transa, &one, &zero, &one, &alpha, "GLNF", &x, &column, first, first + 1, &x, &one, &beta, &y, &one);
  }
  EXPECT_EQ(y, T(3));
  // no rows, but the transposed product has elements: they are scaled
  csrmv("T", &zero, &one, &alpha, "GLNF", &x, &column, first, first + 1, &x, &beta, &y);
  EXPECT_EQ(y, T(0));
}

TYPED_TEST(csr_product, without_memory_and_inside_a_region) {
  using T = typename TypeParam::value;
  const auto stored = sparse_matrix<T>::random(40, 40);
  {
    const with_threads budget(4);
    ::testing::AssertionResult result = ::testing::AssertionSuccess();
    with_failing_allocations(
        [&] {
          result = this->check(stored, {'T', "GLNF"}, 3, T(2), T(3));
        },
        [&](int64_t n) { EXPECT_TRUE(result) << "allocation " << n; });
  }
  for (const bool dynamic : {true, false}) {
    const with_threads budget(4, dynamic);
#pragma omp parallel num_threads(3)
    EXPECT_TRUE(this->check(stored, {'N', "SLNF"}, 0, T(2), T(3)));
  }
}

}  // namespace orvo::test
