/*
 * Checks products of a triangular matrix and a vector in four element types against a row-by-row
 * definition. For each shape, check computes the expected vector once and then runs the exported
 * routine with several team sizes on fresh copies, as the routine overwrites its vector. In double
 * precision the product is then solved back, which must return the vector it started from.
 */
#include "core/blas/level2.hpp"
#include "core/serv/processor_codes.hpp"
#include "orvo/blas.h"
#include "tests/support/settings.hpp"
#include "tests/support/vector.hpp"

using namespace orvo;
using namespace orvo::test;

// The general template stands for float, and the other three types are specialised below. A
// further type without its own specialisation would get the float routine.
template <class T>
static constexpr auto trmv = orvo_blas_strmv;
template <>
constexpr auto trmv<double> = orvo_blas_dtrmv;
template <>
constexpr auto trmv<std::complex<float>> = orvo_blas_ctrmv;
template <>
constexpr auto trmv<std::complex<double>> = orvo_blas_ztrmv;

/// op(A) x by definition, from the stored half alone
template <class T>
static strided<T> expected(char uplo, char trans, char diag, const matrix<T>& a, const strided<T>& x) {
  strided<T> y = x;
  for (int64_t i = 0; i < x.n; ++i) {
    // A unit diagonal is taken as one, without reading a(i, i).
    y[i] = diag == 'U' ? x[i] : (trans == 'C' ? conjugate(a(i, i)) : a(i, i)) * x[i];
    const bool after = (uplo == 'U') == (trans == 'N');  // row i of op(A) holds columns i + 1 ..
    for (int64_t k = after ? i + 1 : 0; k < (after ? x.n : i); ++k)
      y[i] += (trans == 'N' ? a(i, k) : trans == 'T' ? a(k, i) : conjugate(a(k, i))) * x[k];
  }
  return y;
}

template <class T>
static void check(int64_t n, int64_t incx, std::initializer_list<int> teams) {
  for (const char uplo : {'U', 'L'})
    for (const char trans : {'N', 'T', 'C'})
      for (const char diag : {'U', 'N'}) {
        const auto a = triangle<T>(uplo, n, diag == 'U');
        const auto before = strided<T>::random(n, incx, 2), wanted = expected(uplo, trans, diag, a, before);
        for (const int threads : teams) {
          const with_threads team(threads);
          auto x = before;
          trmv<T>(&uplo, &trans, &diag, &n, a.ptr(), &a.ld, x.ptr(), &incx);
          EXPECT_TRUE(near(x, wanted, 32)) << uplo << trans << diag << " " << n << ", " << threads << " threads";
          if constexpr (std::is_same_v<T, double>) {
            // The solve starts from the computed product, so errors of both routines add up, and
            // the tolerance is twice that of the product alone.
            orvo_blas_dtrsv(&uplo, &trans, &diag, &n, a.ptr(), &a.ld, x.ptr(), &incx);
            EXPECT_TRUE(near(x, before, 64)) << "solve " << uplo << trans << diag << " " << n;
          }
        }
      }
}

template <class T>
class triangular_vector : public ::testing::Test {};
TYPED_TEST_SUITE(triangular_vector, precisions);

TYPED_TEST(triangular_vector, any_shape_increment_and_team) {
  with_core core;
  // Order 1 with a team of three leaves fewer rows than threads.
  check<TypeParam>(1, 1, {3});
  check<TypeParam>(200, -2, {1, 3, 8});
  check<TypeParam>(1030, 1, {1, 3, 8, 17});
  // Set after the other sizes, so that those run with the processor code the core had before.
  core->cpu_code = cpu_avx2;
  check<TypeParam>(1030, 1, {3, 17});
}

TYPED_TEST(triangular_vector, without_work_memory) {
  with_failing_allocations([] { check<TypeParam>(200, 1, {4}); }, [](int64_t) {});
}
