/*
 * Reduces random symmetric matrices to tridiagonal form with syrdb in real arithmetic and judges
 * the results by identities such as Q T Q^T = A. A reduction holds one call: its constructor lays
 * out the inputs, run() makes the call, and check() reads what it left, so they go in that order.
 * The tests vary cards, threads, work size and failures around the same check. Where it matters
 * whether a card took part, they compare counts of kernels run.
 */
#include <thread>

#include "orvo/offload.h"
#include "tests/support/cards.hpp"
#include "tests/support/lapack/symmetric.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

constexpr int64_t ample = 1 << 17;

struct shape {
  int64_t n, kd, lwork = ample;
};

/// One call, with NaN in all that must not be read and guards round all that is written
template <class T>
struct reduction {
  char jobz, uplo;
  shape size;
  matrix<T> full, a, z_before, z;
  matrix<T> d, e, tau, work;
  int64_t info = 77;

  reduction(char jobz_, char uplo_, shape s)
      : jobz(jobz_),
        uplo(uplo_),
        size(s),
        full(matrix<T>::random(s.n, s.n, 3)),
        a(full),
        z_before(matrix<T>::random(s.n, s.n, 2, 5)),
        z(z_before),
        d(s.n, 1),
        e(std::max<int64_t>(s.n - 1, 0), 1),
        tau(s.n, 1),
        work(s.lwork == work_query ? 1 : s.lwork, 1) {
    for (int64_t j = 0; j < s.n; ++j)
      for (int64_t i = 0; i < s.n; ++i)
        if (!in_triangle(uplo, i, j)) {
          // The mirrored value goes into full and NaN into a, so reading the wrong triangle would
          // spoil the result while check() still has the whole matrix to compare with.
          full(i, j) = full(j, i);
          a(i, j) = nan_value<T>();
        }
    for (matrix<T>* output : {&d, &e, &tau, &work}) output->fill(nan_value<T>());
  }

  int64_t run() {
    const auto syrdb = of_precision<T>(orvo_lapack_ao_ssyrdb_hao, orvo_lapack_ao_dsyrdb_hao);
    const int32_t result = syrdb(&jobz, &uplo, &size.n, &size.kd, a.ptr(), &a.ld, d.ptr(), e.ptr(), tau.ptr(), z.ptr(),
                                 &z.ld, work.ptr(), &size.lwork, &info);
    EXPECT_EQ(result, info);
    return info;
  }

  matrix<T> tridiagonal() const {
    matrix<T> t = identity<T>(size.n, size.n);
    for (int64_t j = 0; j < size.n; ++j) t(j, j) = d(j, 0);
    for (int64_t j = 0; j + 1 < size.n; ++j) t(j + 1, j) = t(j, j + 1) = e(j, 0);
    return t;
  }

  void check() const {
    SCOPED_TRACE(testing::Message() << jobz << uplo << " n " << size.n << " kd " << size.kd << " lwork " << size.lwork);
    ASSERT_EQ(info, 0);
    for (const matrix<T>* array : {&a, &z, &d, &e, &tau, &work}) EXPECT_TRUE(array->padding_intact());
    EXPECT_TRUE(std::isfinite(one_norm(tau)));
    const matrix<T> t = tridiagonal();
    if (upper(jobz) == 'V') {
      EXPECT_TRUE(orthonormal_columns(a));
      EXPECT_TRUE(small_residual(times('N', times(a, t), 'T', a), full));
    } else if (upper(jobz) == 'U') {
      // (Z Q) T (Z Q)^T = Z A Z^T
      EXPECT_TRUE(small_residual(times('N', times(z, t), 'T', z), times('N', times(z_before, full), 'T', z_before)));
    } else {
      // Without Q: the traces of the first four powers are those of A.
      matrix<T> of_t = t, of_a = full;
      // An orthogonal similarity keeps these traces. Each pass holds T^power and A^power, and the
      // tolerance grows with the norm of that power of A.
      for (int power = 1; power <= 4; ++power) {
        double difference = 0;
        for (int64_t j = 0; j < size.n; ++j) difference += of_t(j, j) - of_a(j, j);
        EXPECT_LE(std::abs(difference), 30 * size.n * epsilon<T> * one_norm(of_a)) << "power " << power;
        of_t = times(of_t, t);
        of_a = times(of_a, full);
      }
    }
    // Only 'U' multiplies z by Q; with the other jobs it must come back as it was.
    if (upper(jobz) != 'U') {
      EXPECT_EQ(z.data, z_before.data);
    }
  }
};

template <class T>
void reduce_and_check(char jobz, char uplo, shape size) {
  reduction<T> call(jobz, uplo, size);
  call.run();
  call.check();
}

constexpr shape shapes_with_steps[] = {
    {70, 4},           // the last step has 2 rows, fewer than its panel has columns
    {41, 8},           // it has nb + 1
    {40, 8},           // it has nb
    {10, 8},           // it is the only one
    {45, 8, 12 * 45},  // nb = 3, with a side block; the band doesn't fit into the work array
    {45, 8, 26 * 45},  // nb = 7, and it fits
    {20, 5, 0},        // nb = 1
    {30, 1},          {90, -1}};
// A band of kd >= n - 1 already covers the matrix: 9 with 8 needs no step, while 10 with 8 above
// needs one. No kernel may run for these, even with a card.
constexpr shape shapes_without_steps[] = {{1, 1}, {1, -1}, {2, 1}, {9, 8}, {9, 100}, {30, -1, 1}};

template <class T>
struct Syrdb : ::testing::Test {};
TYPED_TEST_SUITE(Syrdb, real_precisions);

}  // namespace

// A call with steps is expected to run one kernel, with two cards as with one, and none without a
// card.
TYPED_TEST(Syrdb, OnTheCardAndOnTheHost) {
  for (const auto& [count, threads] : {std::pair{1, 1}, {2, 3}, {1, 8}, {0, 3}}) {
    const with_cards cards(count);
    const with_threads team(threads);
    for (const char jobz : {'N', 'v', 'U'})
      for (const char uplo : {'L', 'u'}) {
        for (const shape size : shapes_with_steps)
          EXPECT_EQ(kernels_run_by([&] { reduce_and_check<TypeParam>(jobz, uplo, size); }), std::min(count, 1));
        for (const shape size : shapes_without_steps)
          EXPECT_EQ(kernels_run_by([&] { reduce_and_check<TypeParam>(jobz, uplo, size); }), 0);
      }
  }
}

TEST(Syrdb, WithoutQTheOtherTriangleStays) {
  const with_cards cards(1);
  for (const char uplo : {'L', 'U'}) {
    reduction<double> call('N', uplo, {41, 8});
    // The constructor's NaN would never compare equal to itself, so the other triangle gets
    // ordinary numbers here.
    call.a = call.full;
    call.run();
    for (int64_t j = 0; j < 41; ++j)
      for (int64_t i = 0; i < 41; ++i) ASSERT_TRUE(in_triangle(uplo, i, j) || call.a(i, j) == call.full(i, j));
  }
}

TEST(Syrdb, IsRightWhateverFailsOnTheCard) {
  const with_cards cards(1);
  const with_threads team(2);
  with_failing_operations([] { reduce_and_check<double>('U', 'L', {17, 4}); });
  with_failing_operations([] { reduce_and_check<double>('V', 'U', {14, 5, 12 * 14}); });
}

TEST(Syrdb, LeavesOutACardThatIsTooSmallOrHasNoShare) {
  with_cards cards(2);
  const int64_t kernels = orvo_offload_counted.kernels_run;
  cards->card[1].memory = 1000;
  reduce_and_check<double>('V', 'L', {17, 4});
  // Assigning the whole record also takes back the small memory, so the share alone must rule the
  // card out. The second card doesn't step in: the count stays as it was.
  cards->card[1] = {.share = 0};
  reduce_and_check<double>('V', 'L', {17, 4});
  EXPECT_EQ(orvo_offload_counted.kernels_run, kernels);
}

TEST(Syrdb, WithoutHostMemory) {
  const with_cards cards(1);
  const with_threads team(2);
  for (const char jobz : {'U', 'V'})
    for (const int64_t lwork : {int64_t{9 * 24}, ample}) {
      const reduction<double> before(jobz, 'L', {24, 4, lwork});
      reduction<double> call = before;
      with_failing_allocations([&] { (call = before).run(); },
                               [&](int64_t failed) {
                                 // Only with the small work array and failed at 0 may the call
                                 // give up, and then its inputs must be untouched. For a just the
                                 // lower triangle is compared, as the upper one holds NaN.
                                 if (lwork == ample || failed > 0) return call.check();
                                 EXPECT_EQ(call.info, ORVO_AO_NO_MEMORY);
                                 EXPECT_EQ(packed('L', call.a), packed('L', before.a));
                                 EXPECT_EQ(call.z.data, before.z.data);
                               });
    }
}

TEST(Syrdb, TwoCallersTakeTurns) {
  const with_cards cards(1);
  const auto call = [] {
    for (int round = 0; round < 5; ++round) reduce_and_check<double>('V', 'L', {41, 4});
  };
  // Two callers with five rounds each and one kernel per round make 10. The jthread joins at the
  // end of the lambda, before the count is taken.
  EXPECT_EQ(kernels_run_by([&] {
              const std::jthread other(call);
              call();
            }),
            10);
}

TEST(Syrdb, QueriesAndIllegalArguments) {
  const with_threads team(1);
  // For n = 10 and kd = 2 the size is (3 * 2 + 4) * 10 = 100, and the jobs with Q ask for 32 * 10
  // more, 420 in all.
  for (const auto& [jobz, size] : {std::pair{'N', 100}, {'V', 420}, {'U', 420}}) {
    reduction<float> query(jobz, 'L', {10, 2, work_query});
    EXPECT_EQ(query.run(), 77);
    EXPECT_EQ(query.work(0, 0), size);
  }
  // With kd at -1 the routine picks the width itself, 64 here, and the same formula gives 19600.
  reduction<double> tuned('N', 'L', {100, -1, work_query});
  tuned.run();
  EXPECT_EQ(tuned.work(0, 0), (3 * 64 + 4) * 100);

  // The change comes after construction, so the arrays keep their size for n = 10 while the
  // arguments go wrong. A refusal is minus the argument's position, and the ld of z is checked for
  // 'U' but not for 'V'.
  const auto info_after = [](char jobz, auto&& change) {
    reduction<double> call(jobz, 'L', {10, 2});
    change(call);
    return call.run();
  };
  EXPECT_EQ(info_after('V', [](auto& call) { call.size.n = 0; }), 0);
  EXPECT_EQ(info_after('V', [](auto& call) { call.size.n = -1; }), -3);
  EXPECT_EQ(info_after('V', [](auto& call) { call.size.kd = 0; }), -4);
  EXPECT_EQ(info_after('V', [](auto& call) { call.a.ld = 9; }), -6);
  EXPECT_EQ(info_after('U', [](auto& call) { call.z.ld = 9; }), -11);
  EXPECT_EQ(info_after('V', [](auto& call) { call.z.ld = 1; }), 0);
}
