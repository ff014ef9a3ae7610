/*
 * Tests the in-place transposition of square matrices by a team. The parallel entry gets a kernel,
 * has it run once on each thread and returns 1, or declines with 0 and leaves the matrix to the
 * caller. One test checks the elements after a real kernel, the other counts the calls of an empty
 * one to see which sizes are declined.
 */
#include <gtest/gtest.h>

#include <atomic>

#include "core/serv/work_buffer.hpp"
#include "orvo/trans.h"
#include "tests/support/matrix.hpp"
#include "tests/support/settings.hpp"

using namespace orvo;
using namespace orvo::test;

template <class T>
using kernel_type = void(uint64_t, T*, uint64_t, int32_t, int32_t);
template <class T>
struct square_t;
#define NAME(p, T)                                                             \
  template <>                                                                  \
  struct square_t<T> {                                                         \
    static constexpr auto par = orvo_trans_orvo_##p##imatcopy_square_t_par;    \
    static constexpr kernel_type<T>* kernel = orvo_trans_##p##square_t_kernel; \
  };
ORVO_FOR_EACH_PRECISION(NAME)

template <class T>
class imatcopy_square_t : public ::testing::Test {};
TYPED_TEST_SUITE(imatcopy_square_t, precisions);

TYPED_TEST(imatcopy_square_t, transposes_with_the_own_kernel) {
  using T = TypeParam;
  for (const auto& [n, padding, threads] : {std::tuple{480, 16, 5}, {512, 0, 8}, {48, 0, 3}, {101, 2, 1}, {7, 0, 1}}) {
    const with_threads team(threads);
    const int64_t ld = n + padding;
    const work_buffer<T> a(n * ld, 64);
    for (int64_t i = 0; i < n * ld; ++i) a[i] = T(real_of<T>(i));
    // Declining is accepted for a team of one only; the larger teams here divide n evenly, such as
    // 480 by 5 into 96. The kernel then does the whole matrix as piece 0 of 1.
    if (!square_t<T>::par(n, a.data(), ld, square_t<T>::kernel)) {
      EXPECT_EQ(threads, 1);
      square_t<T>::kernel(n, a.data(), ld, 0, 1);
    }
    int64_t wrong = 0;
    // Each element started as its own index. With n = 101 and ld = 103 element (2, 5), at index
    // 211, must end as 5 * 103 + 2 = 517, while the padding from column n on keeps its index.
    for (int64_t i = 0; i < n; ++i)
      for (int64_t j = 0; j < ld; ++j) wrong += a[i * ld + j] != T(real_of<T>(j < n ? j * ld + i : i * ld + j));
    EXPECT_EQ(wrong, 0) << n;
  }
}

// The counter is global because a lambda passed as a plain function pointer can't capture, and
// atomic because the threads of a team raise it together.
static std::atomic<int> calls;

TEST(imatcopy_square_t_gates, divides_evenly_or_declines) {
  const work_buffer<double> a(64 * 72, 64);
  const auto asked = [&](int threads, uint64_t n, uint64_t lda, int64_t offset = 0) {
    const with_threads team(threads);
    calls = 0;
    const int done = orvo_trans_orvo_dimatcopy_square_t_par(
        n, a.data() + offset, lda, [](uint64_t, double*, uint64_t, int32_t, int32_t) { ++calls; });
    // Declining must come before the first kernel call: the caller would transpose a partly
    // transposed matrix again.
    EXPECT_EQ(calls, done ? threads : 0);
    return done;
  };
  EXPECT_EQ(asked(4, 64, 64), 1);
  // An empty matrix isn't declined; the kernel still runs on both threads.
  EXPECT_EQ(asked(2, 0, 64), 1);
  EXPECT_EQ(asked(3, 64, 64), 0);  // 8 lines
  EXPECT_EQ(asked(16, 64, 64), 0);
  EXPECT_EQ(asked(1, 64, 64), 0);
  // 68 doubles are 544 bytes, which is no multiple of 64. The offset of 4 in the next call moves
  // the start by 32 bytes, half of 64.
  EXPECT_EQ(asked(4, 64, 68), 0);
  EXPECT_EQ(asked(4, 64, 64, 4), 0);
  EXPECT_EQ(asked(1, 60, 64), 0);
}
