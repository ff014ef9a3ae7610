// The matrix kernels without a published counterpart, against plain sums
#include "core/blas/gemm/gemmt.hpp"

#include <gtest/gtest.h>

#include <cstring>

#include "core/blas/gemm/gemmger.hpp"
#include "tests/support/matrix.hpp"

using namespace orvo::test;

namespace {

/// Element (i, j) of op(X)
template <class T>
T element(const matrix<T>& x, char trans, int64_t i, int64_t j) {
  // Both 'T' and 'C' swap the indices, and only 'C' conjugates as well.
  return trans == 'N' ? x(i, j) : trans == 'T' ? x(j, i) : orvo::conjugate(x(j, i));
}

template <class T>
matrix<T> random_operand(char trans, int64_t rows, int64_t cols, unsigned seed) {
  // The operand is stored in the shape that makes op(X) rows by cols, so a transposed one has its
  // dimensions swapped.
  return trans == 'N' ? matrix<T>::random(rows, cols, 3, seed) : matrix<T>::random(cols, rows, 3, seed);
}

template <class T>
class unpublished_kernels : public ::testing::Test {};
TYPED_TEST_SUITE(unpublished_kernels, precisions);

}  // namespace

TYPED_TEST(unpublished_kernels, gemmt_writes_one_triangle_of_the_product) {
  using T = TypeParam;
  for (const char uplo : {'U', 'L'})
    for (const char transa : {'N', 'T', 'C'})
      for (const char transb : {'N', 'T', 'C'})
        for (const int64_t n : {1, 64, 65, 200})
          for (const T beta : {T(0), T(0.5)}) {
            const int64_t k = 7;
            const auto a = random_operand<T>(transa, n, k, 1), b = random_operand<T>(transb, k, n, 2);
            auto c = matrix<T>::random(n, n, 2, 3);
            // With beta 0 the old content must be overwritten, not multiplied: 0 times NaN is NaN
            // and would show up in the result.
            if (beta == T(0)) c.fill(nan_value<T>());
            const auto before = c;
            orvo_blas_xgemmt(uplo, transa, transb, n, k, T(2), a.ptr(), a.ld, b.ptr(), b.ld, beta, c.ptr(), c.ld);
            for (int64_t j = 0; j < n; ++j)
              for (int64_t i = 0; i < n; ++i) {
                if (uplo == 'U' ? i > j : i < j) {
                  // Bytes are compared because the untouched triangle may hold NaN, which is
                  // unequal even to itself.
                  ASSERT_EQ(memcmp(&c(i, j), &before(i, j), sizeof(T)), 0) << "other triangle, " << i << ", " << j;
                  continue;
                }
                // The reference skips the old element for beta 0 too, or it would become NaN
                // itself.
                T sum = beta == T(0) ? T(0) : beta * before(i, j);
                for (int64_t l = 0; l < k; ++l) sum += T(2) * element(a, transa, i, l) * element(b, transb, l, j);
                // A NaN left in c fails this as well, since no comparison with NaN holds.
                ASSERT_LE(std::abs(c(i, j) - sum), 100 * epsilon<T>) << uplo << transa << transb << " n " << n;
              }
            ASSERT_TRUE(c.padding_intact());
          }
}

TYPED_TEST(unpublished_kernels, gemmger_conjugates_by_letter_and_steps_through_strided_vectors) {
  using T = TypeParam;
  const int64_t m = 700, n = 5;
  for (const char transa : {'N', 'T', 'C'})
    for (const char transb : {'N', 'T', 'C'})
      for (const int64_t inc : {1, 3, -2})
        for (const T beta : {T(0), T(1), T(-0.5)}) {
          const int64_t step = std::abs(inc);
          // Each vector is the first row of a matrix with step rows, so its elements lie step
          // apart and the other rows fill the gaps.
          const auto x = matrix<T>::random(step, m, 0, 1), y = matrix<T>::random(step, n, 0, 2);
          auto c = matrix<T>::random(m, n, 2, 3);
          if (beta == T(0)) c.fill(nan_value<T>());
          matrix<T> expected(m, n);
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = 0; i < m; ++i) {
              // With a negative increment the vector runs backwards from its far end, as is usual
              // in BLAS: for m = 700 element 0 is x(0, 699).
              const T a_i = x(0, inc > 0 ? i : m - 1 - i), b_j = y(0, inc > 0 ? j : n - 1 - j);
              // The letters do not change the shape of the outer product. 'T' acts like 'N' here,
              // and 'C' conjugates its own vector. The sum is taken before the call, while c still
              // has its old values.
              expected(i, j) =
                  T(2) * (transa == 'C' ? orvo::conjugate(a_i) : a_i) * (transb == 'C' ? orvo::conjugate(b_j) : b_j) +
                  (beta == T(0) ? T(0) : beta * c(i, j));
            }
          orvo_blas_xgemmger(transa, transb, m, n, T(2), x.ptr(), inc, y.ptr(), inc, beta, c.ptr(), c.ld);
          ASSERT_TRUE(near(c, expected, 4)) << transa << transb << " increment " << inc;
          ASSERT_TRUE(c.padding_intact());
        }
  // neither factor 0 reads what it multiplies
  matrix<T> c(m, n), zero(m, n), nan(1, m);
  c.fill(nan_value<T>());
  nan.fill(nan_value<T>());
  zero.fill(T(0));
  // The NaN vector has 700 elements, enough for both x and y. The result must be exactly zero,
  // hence the tolerance 0.
  orvo_blas_xgemmger('N', 'N', m, n, T(0), nan.ptr(), 1, nan.ptr(), 1, T(0), c.ptr(), c.ld);
  EXPECT_TRUE(near(c, zero, 0));
}
