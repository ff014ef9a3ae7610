// Divide and conquer: the plans, whole problems, and the halves of one merge against their sequential forms
#include <bit>
#include <numeric>

#include "lapack/divide_conquer/plan.hpp"
#include "orvo/lapack.h"
#include "tests/support/lapack/lapack.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

enum class kind { random, glued_wilkinson, torn };

// Test matrices in three kinds. The glued one repeats blocks of 21 whose diagonal falls from 1 to
// 0 and rises to 1 again, with 0.1 beside it and a weak link of 1e-4 after every 21st row; its
// blocks have nearly equal eigenvalues. The torn one has a zero coupling in the middle.
template <class R>
struct tridiagonal {
  std::vector<R> d, e;

  tridiagonal(int64_t n, kind which) : d(n), e(n) {
    random_numbers<R> random;
    for (int64_t i = 0; i < n; ++i) {
      // A small diagonal keeps the eigenvectors wide, so that little deflates.
      d[i] = which == kind::glued_wilkinson ? std::abs(i % 21 - 10) / R(10) : random() / 50;
      // e has n entries although n - 1 couple two rows; the last one is spare.
      e[i] = which == kind::glued_wilkinson ? (i % 21 == 20 ? R(1e-4) : R(0.1)) : R(-0.5) + random() / 50;
    }
    if (which == kind::torn) e[n / 2 - 1] = 0;
  }
};

/// q is replaced. All work arrays have the published least size, and a guard behind it.
template <class T>
int64_t laed0(int64_t icompq, tridiagonal<real_of<T>>& t, matrix<T>& q) {
  // lg is the smallest power with 2^lg >= n: 6 for n = 60, and 0 for n = 1.
  const int64_t n = q.cols, qsiz = q.rows, lg = std::bit_width(static_cast<uint64_t>(std::max(n - 1, 0L)));
  // The sizes follow the mode. For n = 60 and icompq = 2, work has 4 * 60 + 60 * 60 = 3840
  // elements.
  matrix<real_of<T>> work(icompq == 2 ? 4 * n + n * n : 1 + 3 * n + 2 * n * lg + 2 * n * n + n * qsiz, 1);
  // The extra last element holds -7, and a routine that writes past its share changes it.
  std::vector<int64_t> iwork((icompq == 2 ? 3 + 5 * n : 6 + 6 * n + 5 * n * lg) + 1, -7);
  matrix<T> qstore(qsiz, icompq == 1 ? n : 0, 2);
  // Work that is read before it is written brings NaN into the result.
  work.fill(nan_value<real_of<T>>());
  qstore.fill(nan_value<T>());
  int64_t info;
  const auto routine = ORVO_LAPACK_OF(T, laed0);
  // The complex routine has no icompq and does what mode 1 does, which is why `modes` returns just
  // 1 for complex types.
  if constexpr (is_complex<T>)
    routine(&qsiz, &n, t.d.data(), t.e.data(), q.ptr(), &q.ld, qstore.ptr(), &qstore.ld, work.ptr(), iwork.data(),
            &info);
  else
    routine(&icompq, &qsiz, &n, t.d.data(), t.e.data(), q.ptr(), &q.ld, qstore.ptr(), &qstore.ld, work.ptr(),
            iwork.data(), &info);
  EXPECT_TRUE(q.padding_intact() && qstore.padding_intact() && work.padding_intact() && iwork.back() == -7);
  return info;
}

// Solves one problem and checks it against the tridiagonal matrix t, which stays as it was while
// `solved` is overwritten by the eigenvalues. Mode 0 has no vectors to judge and is compared with
// the eigenvalues of mode 2.
template <class T>
void check(int64_t icompq, int64_t n, kind which) {
  using R = real_of<T>;
  SCOPED_TRACE(testing::Message() << "icompq " << icompq << ", n = " << n << ", kind " << int(which));
  const tridiagonal<R> t(n, which);
  // The dense matrix's Q moves every row down by two and turns its phase.
  const int64_t shift = icompq == 1 ? 2 : 0;
  std::vector<T> phases(n, T(1));
  matrix<T> q(n + shift, n, 1);
  // In mode 1 q is an input and starts as zero plus one phase per column. In the other modes it
  // must not be read, so it is NaN.
  q.fill(icompq == 1 ? T(0) : nan_value<T>());
  random_numbers<T> random;
  for (int64_t i = 0; i < n && icompq == 1; ++i) {
    const T x = random();
    // Dividing by the absolute value leaves a number of modulus 1, which for real types is 1 or
    // -1, so the columns of q are orthonormal from the start.
    q(i + shift, i) = phases[i] = x / std::abs(x);
  }
  tridiagonal<R> solved = t;
  ASSERT_EQ(laed0(icompq, solved, q), 0);
  EXPECT_TRUE(std::ranges::is_sorted(solved.d));

  if (icompq == 0) {
    tridiagonal<R> with_vectors = t;
    laed0(2, with_vectors, q);
    for (int64_t i = 0; i < n; ++i) ASSERT_NEAR(solved.d[i], with_vectors.d[i], n * epsilon<T>);
    return;
  }
  EXPECT_TRUE(orthonormal_columns(q));
  matrix<T> t_z(n, n), z_lambda(n, n);
  // Undoes the shift and the phase, to get the eigenvectors of the tridiagonal matrix from those
  // of the dense one.
  const auto z = [&](int64_t i, int64_t j) { return conjugate(phases[i]) * q(i + shift, j); };
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i) {
      z_lambda(i, j) = z(i, j) * solved.d[j];
      // One row of T Z with the three terms of a tridiagonal matrix; the first and last rows lack
      // a neighbour. It should agree with Z times the eigenvalues.
      t_z(i, j) = t.d[i] * z(i, j) + (i > 0 ? t.e[i - 1] * z(i - 1, j) : 0) + (i + 1 < n ? t.e[i] * z(i + 1, j) : 0);
    }
  EXPECT_TRUE(small_residual(t_z, z_lambda, 1.0));
}

template <class T>
std::vector<int64_t> modes() {
  return is_complex<T> ? std::vector<int64_t>{1} : std::vector<int64_t>{0, 1, 2};
}

// Each expectation is the number of leaves and the size of the largest, which is n divided by that
// number and rounded up: 399 / 8 gives 50 and 260 / 16 gives 17. Between n = 399 and 400 the count
// doubles: sixteen parts of 399 would average less than 25, those of 400 are exactly 25.
TEST(DivisionPlan, Leaves) {
  const auto leaves = [](division_plan plan) { return std::pair(plan.parts(0), plan.largest_part(0)); };
  EXPECT_EQ(leaves(plan_real_division(eigenvectors::none, 399, 2, 25)), std::pair(8L, 50L));
  EXPECT_EQ(leaves(plan_real_division(eigenvectors::none, 400, 2, 25)), std::pair(16L, 25L));
  EXPECT_EQ(leaves(plan_real_division(eigenvectors::of_dense, 1000, 4, 25)), std::pair(4L, 250L));
  EXPECT_EQ(leaves(plan_real_division(eigenvectors::of_dense, 100'000, 2, 25)), std::pair(256L, 391L));
  EXPECT_EQ(leaves(plan_real_division(eigenvectors::of_tridiagonal, 101, 2, 0)), std::pair(8L, 13L));
  EXPECT_EQ(leaves(plan_complex_division(260, 64)), std::pair(16L, 17L));
  EXPECT_EQ(leaves(plan_complex_division(64'000, 64)), std::pair(128L, 500L));
}

template <class T>
class Laed0 : public ::testing::Test {};
TYPED_TEST_SUITE(Laed0, precisions);

TYPED_TEST(Laed0, ResidualsOnEveryRoad) {
  for (const auto& [threads, n] : {std::pair{1, 60}, {3, 1}, {3, 26}, {2, 49}, {4, 150}, {8, 301}})
    for (const int64_t icompq : modes<TypeParam>())
      for (const kind which : {kind::random, kind::glued_wilkinson, kind::torn}) {
        const with_threads team(threads);
        // A torn matrix needs at least two rows, since it clears e[n / 2 - 1], which for n = 1
        // would be e[-1].
        if (n > 1 || which == kind::random) check<TypeParam>(icompq, n, which);
      }
}

TYPED_TEST(Laed0, SecularEquationOnThreads) {
  const with_threads team(3);
  // Just above the constant, so that the secular equation goes to the threads. Mode 0 is left out.
  const int64_t n = largest_sequential_secular<real_of<TypeParam>> + 11;
  for (const int64_t icompq : modes<TypeParam>())
    if (icompq > 0) check<TypeParam>(icompq, n, icompq == 1 ? kind::glued_wilkinson : kind::random);
}

TEST(Laed0Trouble, NoMemoryAndSmallTeams) {
  const with_threads team(4);
  const auto solve = [] {
    check<double>(2, 410, kind::glued_wilkinson);
    check<orvo_complex16>(1, 150, kind::random);
  };
  with_failing_allocations(solve, [](int64_t) {});
  inside_a_region(solve);
}

// The info of a failed leaf is its first row times (n + 1) plus its last row, counted from 1. Rows
// 31 and 81 are NaN, and the first leaf that has one spans rows 26 to 50, so info is 26 * 101 + 50
// = 2676.
TEST(Laed0Trouble, NaNNamesItsLeaf) {
  const with_threads team(4);
  tridiagonal<double> t(100, kind::random);
  t.d[30] = t.d[80] = nan_value<double>();
  matrix<double> q(100, 100);
  EXPECT_EQ(laed0(2, t, q), 26 * 101 + 50);

  // Leaves this large are themselves solved by divide and conquer.
  tridiagonal<double> larger(120, kind::random);
  // e[40] couples rows 41 and 42, which lie in the leaf of rows 31 to 60: 31 * 121 + 60 = 3811.
  larger.e[40] = nan_value<double>();
  auto unitary = identity<orvo_complex16>(120, 120);
  EXPECT_EQ(laed0(1, larger, unitary), 31 * 121 + 60);
}

/// diag(d) + rho z z^T, as two solved halves with the eigenvectors q
template <class R>
struct merge {
  int64_t n = 420, n1 = 200, k = -1, info = -1;
  R rho = R(-0.3);
  matrix<R> q = matrix<R>::random(n, n, 1);
  // The initial values use n and copy earlier members, so the order of the declarations matters.
  std::vector<R> d = std::vector<R>(n), z = d, dlamda = d, w = d, q2 = std::vector<R>(n * n), s = q2;
  std::vector<int64_t> indxq = std::vector<int64_t>(n), indx = indxq, indxc = indxq, indxp = indxq, coltyp = indxq;

  /// Some eigenvalues stand in both halves. z is zero except for its first `weights` elements but every tenth.
  explicit merge(int64_t weights) {
    for (int64_t j = 0; j < n; ++j) {
      const int64_t place = j < n1 ? j : j - n1;
      // Within each half d ascends. In the second half every j divisible by 3 has no offset and
      // repeats a value of the first: d[201] = 1 / 420 = d[1], while d[200] = 0.5 / 420 lies
      // between two.
      d[j] = (place + (j >= n1 && j % 3 != 0 ? 0.5 : 0)) / n;
      z[j] = j < weights && j % 10 != 9 ? 0.07 : 0;
      // Each half is already sorted, so its permutation is the identity, counted from 1 within the
      // half.
      indxq[j] = place + 1;
      // The eigenvectors of two separate halves form a block diagonal matrix.
      for (int64_t i = 0; i < n; ++i)
        if ((i < n1) != (j < n1)) q(i, j) = 0;
    }
  }
  // Must run before laed3 on the same object: it sets k and fills dlamda, w, q2, indxc and coltyp,
  // which laed3 then reads.
  void laed2() {
    const auto routine = of_precision<R>(orvo_lapack_slaed2, orvo_lapack_dlaed2);
    routine(&k, &n, &n1, d.data(), q.ptr(), &q.ld, indxq.data(), &rho, z.data(), dlamda.data(), w.data(), q2.data(),
            indx.data(), indxc.data(), indxp.data(), coltyp.data(), &info);
  }
  void laed3() {
    const auto routine = of_precision<R>(orvo_lapack_slaed3, orvo_lapack_dlaed3);
    routine(&k, &n, &n1, d.data(), q.ptr(), &q.ld, &rho, dlamda.data(), q2.data(), indxc.data(), coltyp.data(),
            w.data(), s.data(), &info);
  }
};

template <class T>
class MergeHalves : public ::testing::Test {};
TYPED_TEST_SUITE(MergeHalves, real_precisions);

// Runs the same merge with 3 threads and with 1. Counts, permutations and rho must be identical,
// as they record which elements deflated and in what order; vectors and eigenvalues may differ by
// rounding. Few weights leave little or nothing to solve, and 420 sets nine elements in ten.
TYPED_TEST(MergeHalves, ThreadsGiveWhatThePublishedRoutinesGive) {
  for (const int64_t weights : {0, 1, 2, 3, 420}) {
    SCOPED_TRACE(weights);
    const auto solved = [&](int threads) {
      const with_threads team(threads);
      merge<TypeParam> m(weights);
      m.laed2();
      m.laed3();
      return m;
    };
    const auto ours = solved(3), published = solved(1);
    EXPECT_EQ(std::tie(ours.info, ours.k, ours.rho), std::tie(published.info, published.k, published.rho));
    EXPECT_EQ(std::tie(ours.indx, ours.indxc, ours.indxp), std::tie(published.indx, published.indxc, published.indxp));
    EXPECT_TRUE(near(ours.q, published.q, 1e4));
    for (int64_t j = 0; j < ours.n; ++j) ASSERT_NEAR(ours.d[j], published.d[j], 5 * epsilon<TypeParam>);
  }
}

TEST(Merge, Refusals) {
  const with_threads team(3);
  with_reports reports;
  // k matters to laed3 alone. The second row has a bad n1 besides the short ldq, so laed2 must
  // look at ldq before n1. In the last row n1 = 211 exceeds n / 2 = 210, and k = 421 exceeds n.
  const struct {
    int64_t k, n, n1, ldq;
    const char* expected;
  } cases[] = {{0, -1, 0, 1, "DLAED2 2;DLAED3 2;"},
               {0, 420, 0, 419, "DLAED2 6;DLAED3 6;"},
               {-1, 420, 0, 420, "DLAED2 3;DLAED3 1;"},
               {421, 420, 211, 420, "DLAED2 3;DLAED3 2;"}};
  merge<double> m(0);
  for (const auto& [k, n, n1, ldq, expected] : cases) {
    std::tie(m.k, m.n, m.n1, m.q.ld) = std::tie(k, n, n1, ldq);
    m.laed2();
    m.laed3();
    EXPECT_EQ(reports.take(), expected);
  }

  // icompq, qsiz, n, ldq, ldqs and the position in the real routine
  const int64_t calls[][6] = {
      {3, 9, 9, 9, 9, 1}, {1, 8, 9, 9, 9, 2}, {1, 0, -1, 9, 9, 3}, {1, 9, 9, 8, 9, 7}, {1, 9, 9, 9, 8, 9}};
  for (const auto& [icompq, qsiz, n, ldq, ldqs, position] : calls) {
    int64_t info;
    orvo_lapack_slaed0(&icompq, &qsiz, &n, nullptr, nullptr, nullptr, &ldq, nullptr, &ldqs, nullptr, nullptr, &info);
    EXPECT_EQ(info, -position);
    EXPECT_EQ(reports.take(), report_of<float>("LAED0", position));
    if (icompq != 1) continue;
    // Without icompq every argument of the complex routine stands one place earlier, so the mode 3
    // case is skipped.
    orvo_lapack_zlaed0(&qsiz, &n, nullptr, nullptr, nullptr, &ldq, nullptr, &ldqs, nullptr, nullptr, &info);
    EXPECT_EQ(reports.take(), report_of<orvo_complex16>("LAED0", position - 1));
  }
}

}  // namespace
