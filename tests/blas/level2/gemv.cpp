/*
 * Tests the matrix-vector product y = alpha op(A) x + beta y, first by its results and then by the
 * plan that divides it among threads. check compares the routine with a loop written from the
 * definition, over shapes that lead to different divisions, for two processor codes. Other tests
 * place x at the end of readable memory, let allocations fail and pass invalid arguments. The plan
 * tests call the planning functions directly and expect exact thread counts and ranges.
 */
#include <sys/mman.h>
#include <unistd.h>

#include "blas/level2/level2.hpp"
#include "blas/level2/plan.hpp"
#include "tests/support/settings.hpp"
#include "tests/support/vector.hpp"

using namespace orvo;
using namespace orvo::test;

/// alpha op(A) x + beta y by definition
template <class T>
static strided<T> expected(char trans, T alpha, const matrix<T>& a, const strided<T>& x, T beta, strided<T> y) {
  for (int64_t i = 0; i < y.n; ++i) {
    T sum(0);
    // With a zero alpha the matrix isn't read at all, which matters because check then fills it
    // with NaNs.
    for (int64_t k = 0; alpha != T(0) && k < x.n; ++k)
      sum += (trans == 'N' ? a(i, k) : trans == 'C' ? conjugate(a(k, i)) : a(k, i)) * x[k];
    y[i] = scaled(beta, y[i]) + alpha * sum;
  }
  return y;
}

template <class T>
static void check(char trans, int64_t m, int64_t n, T alpha, T beta, int64_t incx, int64_t incy) {
  const bool plain = trans == 'N';
  auto a = matrix<T>::random(m, n, 3);
  // op(A) swaps the roles of the dimensions: x has n elements and y has m for 'N', and the reverse
  // for the other letters.
  const auto x = strided<T>::random(plain ? n : m, incx, 2);
  auto y = strided<T>::random(plain ? m : n, incy, 3);
  // A zero factor means that its operand must not be read. NaNs in that operand would show in y if
  // it were.
  if (alpha == T(0)) a.fill(nan_value<T>());
  if (beta == T(0)) y.fill(nan_value<T>());
  const auto wanted = expected(trans, alpha, a, x, beta, y);
  orvo_blas_gemv(trans, m, n, alpha, a.ptr(), a.ld, x.ptr(), incx, beta, y.ptr(), incy);
  EXPECT_TRUE(near(y, wanted, static_cast<double>(x.n))) << trans << " " << m << " x " << n << ", alpha " << alpha
                                                         << ", beta " << beta << ", increments " << incx << " " << incy;
}

template <class T>
class gemv : public ::testing::Test {};
TYPED_TEST_SUITE(gemv, precisions);

TYPED_TEST(gemv, any_shape_letter_factor_and_increment) {
  using T = TypeParam;
  with_core core;
  for (const auto& [threads, processor] :
       {std::pair{1, cpu_avx512}, {3, cpu_avx512}, {8, cpu_avx512}, {17, cpu_avx512}, {3, cpu_avx2}, {17, cpu_avx2}}) {
    SCOPED_TRACE(threads);
    core->cpu_code = processor;
    const with_threads team(threads);
    for (const char trans : {'N', 'T', 'C'}) {
      // one element, small, both sides divided, by quarters, y in one part of all, x divided
      for (const auto& [m, n] :
           {std::pair{1, 1}, {7, 40}, {301, 259}, {1003, 531}, {20, 2000}, {2000, 20}, {20011, 11}, {11, 20011}}) {
        check(trans, m, n, T(0.5), T(0), 1, 1);
        check(trans, m, n, T(2), T(-1.5), -1, 2);
        check(trans, m, n, T(1), T(1), 3, -2);
        check(trans, m, n, T(0), T(0.5), 1, 1);
      }
    }
  }
}

TYPED_TEST(gemv, reads_nothing_beyond_x) {
  using T = TypeParam;
  // x ends where readable memory does
  const int64_t page = sysconf(_SC_PAGESIZE), n = 5;
  // Two pages of zeros, the second of which is then closed, so that reading a single byte past the
  // first ends the program.
  char* const pages = static_cast<char*>(mmap(nullptr, 2 * page, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  ASSERT_EQ(mprotect(pages + page, page, PROT_NONE), 0);
  for (const int64_t incx : {1, 3})
    for (int64_t m = 1; m <= 8; ++m) {
      const auto a = matrix<T>::random(m, n, 1);
      std::vector<T> y(m, T(3));
      // The last element used is the last one that fits on the open page. With n = 5 and incx = 3,
      // x starts 13 elements before the border and x[12] is the final one. Since x is all zeros, y
      // has to keep its threes.
      const T* x = reinterpret_cast<const T*>(pages + page) - (n - 1) * incx - 1;  // zeros
      orvo_blas_gemv('N', m, n, T(2), a.ptr(), a.ld, x, incx, T(1), y.data(), 1);
      EXPECT_EQ(y, std::vector<T>(m, T(3)));
    }
  munmap(pages, 2 * page);
}

TYPED_TEST(gemv, without_work_memory) {
  using T = TypeParam;
  const with_threads team(4);
  with_failing_allocations([&] { check('T', 20011, 5, T(1), T(2), 1, 1); }, [](int64_t) {});
}

TYPED_TEST(gemv, refused_arguments_touch_nothing) {
  using T = TypeParam;
  const with_threads team(4);
  const auto a = matrix<T>::random(400, 400);
  const auto x = strided<T>::random(400, 1);
  auto y = strided<T>::random(400, 1, 2);
  const auto before = y;
  const auto call = [&](char trans, int64_t m, int64_t n, int64_t lda, int64_t incx, int64_t incy) {
    // Beta is zero, so a call that went ahead would overwrite y and be noticed.
    orvo_blas_gemv(trans, m, n, T(1), a.ptr(), lda, x.ptr(), incx, T(0), y.ptr(), incy);
  };
  call('N', 0, 400, 400, 1, 1);
  call('N', 400, -1, 400, 1, 1);
  call('R', 400, 400, 400, 1, 1);
  call('N', 400, 400, 399, 1, 1);
  call('T', 400, 400, 400, 0, 1);
  call('T', 400, 400, 400, 1, 0);
  EXPECT_TRUE(near(y, before, 0));
}

TEST(gemv_plan, thread_counts) {
  using level2::gemv_threads;
  const auto plain = [](int64_t m, int64_t n, int64_t budget) {
    // The lengths of x and y come before the budget, so for a matrix that isn't transposed n
    // precedes m.
    return gemv_threads<double>(cpu_avx2, false, n, m, budget, true);
  };
  EXPECT_EQ(plain(1000, 1000, 4), 4);
  // 8 * 191 = 1528 elements stay below that limit, while 8 * 192 = 1536 just reach it.
  EXPECT_EQ(plain(20, 191, 2), 1);  // 8 rows a thread: worth it from 1536 elements on
  EXPECT_EQ(plain(20, 192, 2), 2);
  EXPECT_EQ(gemv_threads<float>(cpu_avx2, false, 192, 20, 2, true), 1);
  EXPECT_EQ(plain(10, 10000, 4), 4);  // x is divided
  EXPECT_EQ(gemv_threads<double>(cpu_avx2, true, 100, 100, 16, true), 3);
  EXPECT_EQ(gemv_threads<double>(cpu_avx2, true, 100, 100, 16, false), 1);
}

TEST(gemv_plan, newest_processors_divide_y_on_its_cache_lines_or_x) {
  using level2::gemv_part;
  // A cache line of 64 bytes holds 8 doubles. With y two doubles into a line, the borders 166 and
  // 334 lie at 168 = 21 * 8 and 336 = 42 * 8, so no two threads write to the same line.
  const int64_t first[] = {0, 166, 334}, last[] = {166, 334, 500};  // y begins with the third double of a line
  for (int t = 0; t < 3; ++t) EXPECT_EQ(gemv_part<double>(cpu_avx512, false, 500, 2, 3, t), (range{first[t], last[t]}));
  // More threads than y can occupy: the last one gets an empty range at the end, not one beyond
  // it.
  EXPECT_EQ(gemv_part<double>(cpu_avx512, false, 3, 2, 8, 7), (range{3, 3}));
  // In the transposed case the borders are simply 500 / 3 and 1000 / 3 rounded down, without
  // regard to cache lines.
  EXPECT_EQ(gemv_part<double>(cpu_avx512, true, 500, 2, 3, 1), (range{166, 333}));

  const auto divides_x = [](bool transposed, int64_t length_x, int64_t length_y) {
    return level2::gemv_divides_x<double>(cpu_avx512, transposed, length_x, length_y, 8);
  };
  // With x of 5000 elements the limit on y depends on the direction: a y of 100 still leads to a
  // divided x when A isn't transposed, but no longer when it is. A short x of 60 isn't divided
  // even for a y of 31.
  EXPECT_TRUE(divides_x(false, 5000, 100));
  EXPECT_FALSE(divides_x(false, 5000, 128));
  EXPECT_FALSE(divides_x(true, 5000, 100));
  EXPECT_TRUE(divides_x(true, 5000, 31));
  EXPECT_FALSE(divides_x(true, 60, 31));
}
