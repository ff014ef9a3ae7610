/*
 * Checks the products of a real A with a complex B against ordinary complex ones. The adapter has
 * the signature of a complex product, takes the real parts of A and calls the exported routine, so
 * the shared product cases can judge it once their A has been made real.
 */
#include "orvo/blas.h"
#include "tests/support/long_sides.hpp"
#include "tests/support/products.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;
using orvo::real_of;

template <class T>
class gemm_mixed : public ::testing::Test {};
TYPED_TEST_SUITE(gemm_mixed, complex_precisions);

/// The exported routine in the place of a complex product whose A happens to be real
template <class T>
static void mixed(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                  const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  // A has k columns when plain and m otherwise. Padding is copied along, so the same lda stays
  // valid.
  std::vector<real_of<T>> real(lda * (orvo::upper(transa) == 'N' ? k : m));
  for (size_t i = 0; i < real.size(); ++i) real[i] = a[i].real();
  if constexpr (orvo::scalar_traits<T>::letter == 'c')
    orvo_blas_scgemm(&transa, &transb, &m, &n, &k, &alpha, real.data(), &lda, b, &ldb, &beta, c, &ldc);
  else
    orvo_blas_dzgemm(&transa, &transb, &m, &n, &k, &alpha, real.data(), &lda, b, &ldb, &beta, c, &ldc);
}

template <class T>
static void check(const product_size& size, T alpha = T(0.5, 2)) {
  for (const char* letters : {"NN", "tC", "CT"}) {
    // beta is 1 for "tC" and 0 for the other two pairs.
    product_case<T> p(letters[0], letters[1], size, alpha, T(real_of<T>(letters[1] == 'C')));
    for (T& x : p.a.data) x = x.real();
    ASSERT_TRUE(p.correct(p.result(mixed<T>)));
  }
}

TYPED_TEST(gemm_mixed, gives_the_complex_product) {
  using T = TypeParam;
  for (const int threads : {1, 3, 8}) {
    with_threads budget(threads);
    for (const product_size& size : {product_size{1, 1, 1}, {150, 70, 90}, {3, 200, 9}, {40, 30, 0}}) check<T>(size);
  }
  for_long_sides<T>([](int64_t length, int64_t x, int64_t y) {
    check<T>({x, length, y});
    check<T>({length, y, x});
  });
  check<T>({70, 60, 50}, T(0));

  with_core core;
  // From here allocations are made to fail, and the product must still come out right.
  core->fail_count = 100;
  core->fail_allocation = 0;
  check<T>({100, 90, 80});
}
