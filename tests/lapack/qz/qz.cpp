// gghrd, hgeqz and their recorded rotations
#include "orvo/lapack.h"
#include "tests/support/lapack/lapack.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

// Checks the reduction of a complex pair to Hessenberg and triangular form, the QZ iteration that
// follows, and the routines that apply recorded rotations. A problem holds the pair, its active
// range, Q, Z and the eigenvalues, and its two methods overwrite all of these in place. The tests
// therefore keep an untouched original and multiply the results back together. gghrd has to run
// before hgeqz unless the pair comes from hessenberg_pair or is built in that form. The macro
// fills the real slots with null, as only complex types are tested.
#define COMPLEX_OF(T, name) of_precision<T>(nullptr, nullptr, orvo_lapack_c##name, orvo_lapack_z##name)

/// Threads at every size, in small blocks
with_tuning small_blocks(int64_t nb, int64_t least_team_sweep = 0) {
  // nb goes to both routines, least_team_sweep to HGEQZ alone. The tests that pass 99 use orders
  // of at most 50, so that crossover lies above any range they can have.
  return with_tuning({{"GGHRD", ispec::threads, 8},
                      {"GGHRD", ispec::crossover, 1},
                      {"GGHRD", ispec::block_size, nb},
                      {"HGEQZ", ispec::crossover, least_team_sweep},
                      {"HGEQZ", ispec::block_size, nb}});
}

template <class T>
struct problem {
  // n must stay declared ahead of the matrices and vectors, because members are initialized in
  // order of declaration and their sizes read it.
  int64_t n, ilo, ihi;
  matrix<T> a, b, q{n, n, 1}, z{n, n, 2};
  std::vector<T> alpha = std::vector<T>(n), beta = alpha;

  /// Random, and triangular outside ilo to ihi
  problem(int64_t order, int64_t first, int64_t last)
      : n(order), ilo(first), ihi(last), a(matrix<T>::random(n, n, 3, 1)), b(matrix<T>::random(n, n, 1, 2)) {
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = j + 1; i < n; ++i) {
        // ilo and ihi count from 1. For n = 45, ilo = 3 and ihi = 41, A loses what lies below the
        // diagonal in columns 0 and 1 and in rows 41 to 44, and stays full in 2 to 40.
        b(i, j) = 0;
        if (j < ilo - 1 || i >= ihi) a(i, j) = 0;
      }
  }
  // Sizes and leading dimensions are passed straight from the members, so a test can spoil a
  // member to send an illegal argument.
  int64_t gghrd(const char* compq, const char* compz) {
    int64_t info;
    const auto routine = COMPLEX_OF(T, gghrd);
    routine(compq, compz, &n, &ilo, &ihi, a.ptr(), &a.ld, b.ptr(), &b.ld, q.ptr(), &q.ld, z.ptr(), &z.ld, &info);
    return info;
  }
  int64_t hgeqz(const char* job, const char* compq, const char* compz, std::optional<int64_t> length = {}) {
    // The lengths come from beta, not n, because a test may have set n to -1. The extra element
    // gives work[0] a place when the order is 0.
    std::vector<T> work(beta.size() + 1);
    std::vector<real_of<T>> rwork(beta.size());
    int64_t info, lwork = length.value_or(std::max<int64_t>(n, 1));
    const auto routine = COMPLEX_OF(T, hgeqz);
    routine(job, compq, compz, &n, &ilo, &ihi, a.ptr(), &a.ld, b.ptr(), &b.ld, alpha.data(), beta.data(), q.ptr(),
            &q.ld, z.ptr(), &z.ld, work.data(), &lwork, rwork.data(), &info);
    // This holds after refusals and queries too, since every call in these tests comes through
    // here.
    EXPECT_EQ(work[0], T(std::max<int64_t>(n, 1)));
    return info;
  }

  /// Q A Z^H and Q B Z^H are the original pair; A has `subdiagonals` and B none.
  void expect_equivalent(const problem& original, int64_t subdiagonals) const {
    EXPECT_TRUE(orthonormal_columns(q));
    EXPECT_TRUE(orthonormal_columns(z));
    EXPECT_TRUE(small_residual(times('N', times(q, a), 'C', z), original.a));
    EXPECT_TRUE(small_residual(times('N', times(q, b), 'C', z), original.b));
    EXPECT_TRUE(a.padding_intact() && b.padding_intact() && q.padding_intact() && z.padding_intact());
    // The zeros must be exact, not just small. With one subdiagonal, A may be nonzero up to i = j
    // + 1.
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = j + 1; i < n; ++i) ASSERT_TRUE(b(i, j) == T(0) && (i <= j + subdiagonals || a(i, j) == T(0)));
  }
  void expect_schur_form(const problem& original) const {
    expect_equivalent(original, 0);
    // The eigenvalues must equal the diagonals exactly, and the diagonal of B must be real and not
    // negative.
    for (int64_t j = 0; j < n; ++j)
      ASSERT_TRUE(alpha[j] == a(j, j) && beta[j] == b(j, j) && beta[j].imag() == 0 && beta[j].real() >= 0);
  }
};

template <class T>
problem<T> hessenberg_pair(int64_t n) {
  // Clearing A from the second subdiagonal down lets hgeqz take the pair without gghrd.
  problem<T> p(n, 1, n);
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = j + 2; i < n; ++i) p.a(i, j) = 0;
  return p;
}

template <class T>
void expect_both_stages(const problem<T>& original) {
  problem<T> p = original;
  // The reduction must clear the lower triangle of B without reading it: a NaN that was read would
  // spoil the products. At order 1 this element would be the diagonal itself.
  if (p.n > 1) p.b(p.n - 1, 0) = nan_value<T>();
  EXPECT_EQ(p.gghrd("I", "i"), 0);
  p.expect_equivalent(original, 1);
  // "V" continues from the Q and Z that gghrd left, so the products still lead back to the
  // original pair. "I" would start afresh and lose the first stage.
  EXPECT_EQ(p.hgeqz("s", "V", "v"), 0);
  p.expect_schur_form(original);
}

template <class T>
void expect_iteration(const problem<T>& original) {
  problem<T> p = original, values_only = original;
  EXPECT_EQ(p.hgeqz("S", "I", "I"), 0);
  p.expect_schur_form(original);
  // Without the Schur form and the vectors, alpha must still agree bit for bit.
  EXPECT_EQ(values_only.hgeqz("E", "N", "N"), 0);
  EXPECT_EQ(values_only.alpha, p.alpha);
}

template <class T>
class Qz : public ::testing::Test {};
TYPED_TEST_SUITE(Qz, complex_precisions);

TYPED_TEST(Qz, BothStagesOnEveryRoad) {
  // The range is empty in {0, 1, 0} and in {9, 4, 3}, where A starts out triangular. In the last
  // case the range 2 to 38 is 37 wide, above the crossover of 25, and has to shrink below it as
  // eigenvalues split off.
  const struct {
    int64_t n, ilo, ihi, nb, least_team_sweep;
    int threads;
  } cases[] = {{0, 1, 0, 2, 0, 3},   {1, 1, 1, 2, 0, 3},   {9, 4, 3, 2, 0, 3},     {8, 1, 8, 0, 0, 8},
               {45, 3, 41, 5, 0, 1}, {45, 3, 41, 5, 0, 2}, {50, 1, 50, 20, 99, 3}, {40, 2, 38, 20, 25, 8}};
  for (const auto& [n, ilo, ihi, nb, least_team_sweep, threads] : cases) {
    SCOPED_TRACE(testing::Message() << n << " on " << threads);
    const with_threads team(threads);
    const with_tuning tuning = small_blocks(nb, least_team_sweep);
    expect_both_stages(problem<TypeParam>(n, ilo, ihi));
  }
}

TYPED_TEST(Qz, EigenvaluesDependOnNeitherVectorsNorTeam) {
  const auto eigenvalues = [](int threads, int64_t nb, int64_t least_team_sweep, const char* job, const char* vectors) {
    const with_threads team(threads);
    const with_tuning tuning = small_blocks(nb, least_team_sweep);
    problem<TypeParam> p(43, 2, 41);
    // With "I" both routines start Q and Z afresh, which is harmless here because only alpha and
    // beta are returned.
    p.gghrd(vectors, vectors);
    p.hgeqz(job, vectors, vectors);
    return std::pair(p.alpha, p.beta);
  };
  const auto expected = eigenvalues(2, 30, 99, "E", "N");
  EXPECT_EQ(eigenvalues(2, 4, 99, "S", "I"), expected);
  EXPECT_EQ(eigenvalues(3, 7, 0, "S", "N"), expected);
  EXPECT_EQ(eigenvalues(3, 3, 0, "E", "N"), expected);
}

TYPED_TEST(Qz, ZerosOnTheDiagonalOfT) {
  using T = TypeParam;
  const with_threads team(2);
  const with_tuning tuning = small_blocks(3, 99);
  // The zeros stand at the top, in the middle, at the bottom, and next to each other.
  for (const std::vector<int64_t>& zeros : {std::vector<int64_t>{0}, {0, 1, 2}, {5}, {11}, {3, 10}, {6, 7}}) {
    SCOPED_TRACE(zeros[0]);
    problem<T> p = hessenberg_pair<T>(12);
    for (const int64_t j : zeros) p.b(j, j) = 0;
    // Each element is far above rounding level, but the product of the two is epsilon / 100, so
    // they count as small only together.
    if (zeros[0] == 6) p.a(7, 6) = p.a(8, 7) = std::sqrt(epsilon<T>) / 10;  // two small subdiagonal elements in a row
    expect_iteration(p);
  }
}

/// The ordinary shift is zero here, so only the exceptional one gets anywhere.
TYPED_TEST(Qz, ScaledCyclicShiftConverges) {
  using T = TypeParam;
  const with_threads team(2);
  // The square of this number, max^0.8, is still finite, but its cube would overflow. The
  // reciprocal tries the same near underflow.
  const real_of<T> large = std::pow(std::numeric_limits<real_of<T>>::max(), real_of<T>(0.4));
  for (const real_of<T> scale : {real_of<T>(1), large, 1 / large}) {
    problem<T> p(6, 1, 6);
    p.a.fill(0);
    p.b = identity<T>(6, 6);
    // Ones below the diagonal and one in the top right corner, times scale, are already in
    // Hessenberg form. With B the identity, the eigenvalues are scale times the sixth roots of
    // unity.
    for (int64_t j = 0; j < 6; ++j) p.a((j + 1) % 6, j) = scale;
    expect_iteration(p);
  }
}

TYPED_TEST(Qz, RecordedSetsAgainstAPlainLoop) {
  using T = TypeParam;
  // The bounds count from 1. The second set, 6 to 5, has no rotations, yet its factor in dz still
  // applies to column 4.
  const int64_t n = 37, yes = 1, ifirst[] = {2, 6, 1}, ilast[] = {30, 5, 37};
  // Columns 0 to 2 belong to Q and 3 to 5 to Z. Cosines and sines are unrelated random numbers,
  // which is enough for comparing two ways of applying them.
  const auto c = matrix<real_of<T>>::random(n, 6);
  const auto s = matrix<T>::random(n, 6);
  const auto rot = [](matrix<T>& a, int64_t x, int64_t y, real_of<T> cosine, T sine) {
    for (int64_t i = 0; i < n; ++i)
      std::tie(a(i, x), a(i, y)) =
          std::pair(cosine * a(i, x) + sine * a(i, y), cosine * a(i, y) - conj(sine) * a(i, x));
  };
  const with_threads team(3);
  const with_tuning tuning = small_blocks(5);
  for (const bool reduction : {true, false}) {
    matrix<T> q = matrix<T>::random(n, n, 1), z = matrix<T>::random(n, n, 2, 7), expected_q = q, expected_z = z;
    std::vector<T> dz = {T(0, 1), T(-1), T(1)};
    for (int64_t set = 0; set < 3; ++set) {
      for (int64_t i = 0; i < n; ++i) expected_z(i, ilast[set] - 1) *= dz[set];
      for (int64_t step = 0; step < ilast[set] - ifirst[set]; ++step) {
        // The reduction goes from the last pair up and keeps a rotation in row j + 1; the
        // iteration goes down and keeps it in row j. For the set 2 to 30, j runs from 28 to 1 or
        // from 1 to 28.
        const int64_t j = reduction ? ilast[set] - 2 - step : ifirst[set] - 1 + step, row = reduction ? j + 1 : j;
        rot(expected_q, j, j + 1, c(row, set), conj(s(row, set)));
        rot(expected_z, j + 1, j, c(row, 3 + set), s(row, 3 + set));
      }
    }
    int64_t nsets = 3;
    const auto applycr = reduction ? COMPLEX_OF(T, gghrd_applycr) : COMPLEX_OF(T, hgeqz_applycr);
    applycr(&nsets, &n, &yes, q.ptr(), &q.ld, &yes, z.ptr(), &z.ld, ifirst, ilast, &c(0, 0), &c(0, 3), &s(0, 0),
            &s(0, 3), dz.data());
    EXPECT_TRUE(small_residual(q, expected_q));
    EXPECT_TRUE(small_residual(z, expected_z));
    // The call uses up its records: no sets remain, and every factor in dz is back at 1.
    EXPECT_EQ(nsets, 0);
    EXPECT_EQ(dz, std::vector<T>(3, T(1)));
  }
}

using Z = orvo_complex16;

TEST(QzTrouble, NoMemoryAndSmallTeams) {
  const with_threads team(3);
  const with_tuning tuning = small_blocks(4);
  const problem<Z> p(14, 1, 14);
  with_failing_allocations([&] { expect_both_stages(p); }, [](int64_t) {});
  inside_a_region([&] { expect_both_stages(p); });
}

TEST(QzTrouble, NaNIsReportedBeforeTheIteration) {
  const problem<Z> sound = hessenberg_pair<Z>(8);
  for (const int threads : {1, 2})
    for (const auto spoiled : {&problem<Z>::a, &problem<Z>::b}) {
      const with_threads team(threads);
      problem<Z> p = sound;
      (p.*spoiled)(3, 4) = nan_value<Z>();
      // A positive info equal to the order is a failure to converge, unlike the negative ones for
      // bad arguments.
      EXPECT_EQ(p.hgeqz("S", "I", "I"), 8);
      EXPECT_EQ(p.a(6, 5), sound.a(6, 5));  // no sweep has begun
      EXPECT_EQ(p.q(2, 2), Z(1));
    }
}

TEST(QzTrouble, Refusals) {
  const with_threads team(3);
  with_reports reports;
  const struct {
    void (*spoil)(problem<Z>&);
    const char *compq, *compz;
    int64_t in_gghrd, in_hgeqz;
  } cases[] = {{[](auto&) {}, "X", "N", 1, 2},
               {[](auto&) {}, "N", "X", 2, 3},
               {[](auto& p) { p.n = -1; }, "N", "N", 3, 4},
               {[](auto& p) { p.ilo = 0; }, "N", "N", 4, 5},
               {[](auto& p) { p.ihi = 9; }, "N", "N", 5, 6},
               {[](auto& p) { p.a.ld = 7; }, "N", "N", 7, 8},
               {[](auto& p) { p.b.ld = 7; }, "N", "N", 9, 10},
               {[](auto& p) { p.q.ld = 7; }, "V", "N", 11, 14},
               {[](auto& p) { p.z.ld = 0; }, "N", "N", 13, 16}};
  // Up to ldb, hgeqz counts one position more than gghrd because job comes first; from q on it is
  // three, as alpha and beta come in between. ldz = 0 is refused even where no Z is wanted.
  for (const auto& [spoil, compq, compz, in_gghrd, in_hgeqz] : cases) {
    problem<Z> p(8, 1, 8);
    spoil(p);
    EXPECT_EQ(p.gghrd(compq, compz), -in_gghrd);
    EXPECT_EQ(p.hgeqz("S", compq, compz), -in_hgeqz);
    EXPECT_EQ(reports.take(), report_of<Z>("GGHRD", in_gghrd) + report_of<Z>("HGEQZ", in_hgeqz));
  }
  problem<Z> p(8, 1, 8);
  EXPECT_EQ(p.hgeqz("X", "N", "N"), -1);
  EXPECT_EQ(p.hgeqz("E", "N", "N", 7), -18);
  EXPECT_EQ(p.hgeqz("E", "N", "N", work_query), 0);
  // A problem built from the same arguments holds the same random numbers, so this shows that A
  // was left alone.
  EXPECT_EQ(p.a.data, problem<Z>(8, 1, 8).a.data);
}

}  // namespace
