/*
 * Checks the product of a symmetric matrix and a vector in both real precisions against a double
 * loop over the definition. The overloads of call turn values into the pointers that the exported
 * routines take, so that check can be one template. It builds the operands, works out the expected
 * vector, calls the routine and compares. The tests run it over team sizes, orders, factors and
 * increments, and once more while allocations fail.
 */
#include "orvo/blas.h"
#include "tests/support/settings.hpp"
#include "tests/support/vector.hpp"

using namespace orvo;
using namespace orvo::test;

static void call(char uplo, int64_t n, float alpha, const float* a, int64_t lda, const float* x, int64_t incx,
                 float beta, float* y, int64_t incy) {
  orvo_blas_ssymv(&uplo, &n, &alpha, a, &lda, x, &incx, &beta, y, &incy);
}
static void call(char uplo, int64_t n, double alpha, const double* a, int64_t lda, const double* x, int64_t incx,
                 double beta, double* y, int64_t incy) {
  orvo_blas_dsymv(&uplo, &n, &alpha, a, &lda, x, &incx, &beta, y, &incy);
}

template <class T>
static void check(char uplo, int64_t n, T alpha, T beta, int64_t incx, int64_t incy) {
  auto a = triangle<T>(upper(uplo), n);
  auto x = strided<T>::random(n, incx, 2), y = strided<T>::random(n, incy, 3);
  if (beta == T(0)) y.fill(nan_value<T>());
  auto wanted = y;
  for (int64_t i = 0; i < n; ++i) {
    T sum(0);
    // Picks the stored one of the two mirrored elements. For 'L' with i = 2 and k = 5 the
    // comparison is false == true, so a(5, 2) is read, which lies in the lower half.
    for (int64_t k = 0; k < n; ++k) sum += ((upper(uplo) == 'U') == (i < k) ? a(i, k) : a(k, i)) * x[k];
    wanted[i] = scaled(beta, y[i]) + alpha * sum;
  }
  // With alpha zero neither the matrix nor x may be read. The expected vector is then beta times y
  // alone.
  if (alpha == T(0)) {
    a.fill(nan_value<T>());
    x.fill(nan_value<T>());
    for (int64_t i = 0; i < n; ++i) wanted[i] = scaled(beta, y[i]);
  }
  call(uplo, n, alpha, a.ptr(), a.ld, x.ptr(), incx, beta, y.ptr(), incy);
  EXPECT_TRUE(near(y, wanted, 32)) << uplo << " " << n << ", alpha " << alpha << ", beta " << beta << ", increments "
                                   << incx << " " << incy;
}

template <class T>
class symv : public ::testing::Test {};
TYPED_TEST_SUITE(symv, real_precisions);

TYPED_TEST(symv, any_size_factor_and_increment) {
  using T = TypeParam;
  for (const int threads : {1, 3, 8, 17})
    for (const char uplo : {'U', 'l'})
      for (const int64_t n : {1, 143, 256, 301, 1000}) {
        SCOPED_TRACE(threads);
        const with_threads team(threads);
        check(uplo, n, T(0.5), T(0), 1, 1);
        check(uplo, n, T(2), T(-1.5), -1, 2);
        check(uplo, n, T(1), T(1), 3, -2);
        check(uplo, n, T(0), T(0.5), 1, 1);
      }
}

TYPED_TEST(symv, without_work_memory) {
  using T = TypeParam;
  const with_threads team(4);
  // The checks sit inside the first function, so the second one, called with a number, has nothing
  // left to do.
  with_failing_allocations([] { check('U', 300, T(1), T(2), 2, 1); }, [](int64_t) {});
}
