/*
 * Places vectors, matrices and workspace directly before a page that cannot be accessed, so that a
 * routine that reads or writes past the end crashes the test. Each test first fences the second
 * page, then asks for room that ends at the border and runs a routine on it. The results are also
 * checked, either against a run in ordinary memory or by a property that the routine must keep.
 */
#include "core/blas/level2.hpp"

#include <sys/mman.h>

#include "core/lapack/band/reflect.hpp"
#include "core/lapack/qr/qr.hpp"
#include "core/lapack/reduction/tridiagonal.hpp"
#include "tests/support/matrix.hpp"

using namespace orvo::test;

namespace {

/// One page, behind which nothing can be read
class last_page {
 public:
  ~last_page() { munmap(page_, 2 * size); }
  template <class T>
  T* last(int64_t n) {
    // Element n would be the first one behind the border. The n elements have to fit into one
    // page: the longest vector below has 70 * 3 + 1 = 211, or 3376 bytes at 16 bytes each.
    return reinterpret_cast<T*>(page_ + size) - n;
  }
  // This is what closes the second page; until it is called, reads behind the border succeed. If
  // mapping failed, this fails too and the test stops.
  bool fenced() const { return mprotect(page_ + size, size, PROT_NONE) == 0; }

 private:
  static constexpr int64_t size = 4096;
  char* page_ = static_cast<char*>(mmap(nullptr, 2 * size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
};

template <class T>
class vector_at_the_end_of_memory : public ::testing::Test {};
TYPED_TEST_SUITE(vector_at_the_end_of_memory, precisions);

}  // namespace

TYPED_TEST(vector_at_the_end_of_memory, is_read_to_its_end_only) {
  using T = TypeParam;
  last_page page;
  ASSERT_TRUE(page.fenced());
  for (int64_t n = 64; n < 72; ++n) {
    auto a = triangle<T>('U', n);
    // The triangular solve ignores what is below the diagonal, but the full product that checks it
    // does not, so it is cleared.
    for (int64_t j = 0; j < n; ++j) std::fill(&a(j, j) + 1, &a(0, j) + n, T(0));
    for (const int64_t inc : {1, 3, -2}) {
      const auto b = matrix<T>::random(n, 1, 0, 2);
      const int64_t length = (n - 1) * std::abs(inc) + 1;
      T* x = page.last<T>(length);
      // With a negative increment element 0 goes last: for n = 64 and -2 it is x[126] of 127.
      for (int64_t i = 0; i < n; ++i) x[inc > 0 ? i * inc : (i + 1 - n) * inc] = b(i, 0);
      orvo_blas_xtrsv('U', 'N', 'N', n, a.ptr(), a.ld, x, inc);
      matrix<T> back(n, 1);
      back.fill(T(1));
      orvo_blas_xgemv('N', n, n, T(2), a.ptr(), a.ld, x, inc, T(-1), back.ptr(), 1);
      // The product gave 2 A x - 1, so adding 1 and halving leaves A x, which must be b again.
      for (int64_t i = 0; i < n; ++i) back(i, 0) = (back(i, 0) + T(1)) / T(2);
      EXPECT_TRUE(near(back, b, 8)) << n << ", increment " << inc;
    }
  }
}

TYPED_TEST(vector_at_the_end_of_memory, is_read_to_its_end_only_by_the_lapack_of_the_archive) {
  using T = TypeParam;
  last_page page;
  ASSERT_TRUE(page.fenced());
  constexpr int64_t m = 7, n = 9;  // each row in turn multiplies the 6, 5, ... rows below it
  auto elsewhere = matrix<T>::random(m, n);
  T* a = page.last<T>(m * n);
  std::copy_n(elsewhere.ptr(), m * n, a);
  T tau[m], work[m];
  // The same matrix is factored at the border and elsewhere, and the two results must agree.
  for (T* copy : {a, elsewhere.ptr()}) ASSERT_EQ(orvo_lapack_xgelqf(m, n, copy, m, tau, work, m), 0);
  matrix<T> factors(m, n);
  std::copy_n(a, m * n, factors.ptr());
  EXPECT_TRUE(near(factors, elsewhere, n));
}

TYPED_TEST(vector_at_the_end_of_memory, is_read_to_its_end_only_by_a_reflection_from_both_sides) {
  using T = TypeParam;
  last_page page;
  ASSERT_TRUE(page.fenced());
  constexpr int64_t inc = 3;
  for (const char uplo : {'U', 'L'})
    for (int64_t n = 1; n < 10; ++n) {
      auto a = matrix<T>::random(n, n);
      // A Hermitian matrix has a real diagonal.
      for (int64_t i = 0; i < n; ++i) a(i, i) = std::real(a(i, i));
      auto same = a, row = matrix<T>::random(inc, n, 0, 2), column = matrix<T>(n, 1);
      for (int64_t i = 0; i < n; ++i) column(i, 0) = row(0, i);
      std::vector<T> work(n);
      // Here the workspace ends at the border. The strided vector must give the same matrix as its
      // contiguous copy in the next call.
      orvo::reflect_both_sides<T>({row.ptr(), n, inc, T(0.5), T(1)}, uplo, a.ptr(), a.ld, page.last<T>(n));
      orvo::reflect_both_sides<T>({column.ptr(), n, 1, T(0.5), T(1)}, uplo, same.ptr(), same.ld, work.data());
      EXPECT_TRUE(near(a, same, 8 * n)) << uplo << n;
    }
}

TYPED_TEST(vector_at_the_end_of_memory, is_read_to_its_end_only_by_the_reduction_to_tridiagonal_form) {
  using T = TypeParam;
  last_page page;
  ASSERT_TRUE(page.fenced());
  for (const bool upper : {true, false})
    for (int64_t n = 2; n < 34; ++n) {
      auto a = triangle<T>(upper ? 'U' : 'L', n), same = a;
      double squares = 0;  // of all elements; the reduction keeps their sum
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = upper ? 0 : j; i <= (upper ? j : n - 1); ++i) squares += std::norm(a(i, j)) * (i == j ? 1 : 2);
      std::vector<orvo::real_of<T>> d(n), e(n);
      std::vector<T> tau(n);
      orvo_lapack_sytd2<T>({upper, n, a.ptr(), a.ld}, 0, d.data(), e.data(), tau.data());
      T* last_tau = page.last<T>(n - 1);  // on the way it holds products with the matrix
      orvo_lapack_sytd2<T>({upper, n, same.ptr(), same.ld}, 0, d.data(), e.data(), last_tau);
      EXPECT_TRUE(std::equal(last_tau, last_tau + n - 1, tau.data())) << upper << " " << n;
      // The tridiagonal matrix has n diagonal elements but n - 1 beside them, so the last e is
      // skipped. What remains of the sum should be rounding only.
      for (int64_t i = 0; i < n; ++i) squares -= d[i] * d[i] + (i < n - 1 ? 2 * e[i] * e[i] : 0);
      EXPECT_LT(std::abs(squares), 100 * n * epsilon<T>) << upper << " " << n;
    }
}
