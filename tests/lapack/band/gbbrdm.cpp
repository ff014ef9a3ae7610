// The reduction of a general band to bidiagonal form, and the application of its reflectors
#include "orvo/lapack.h"
#include "tests/support/lapack/lapack.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

// General bands are reduced to bidiagonal form, and the factors are multiplied back together to
// recover the input. band_reduction owns the matrices: run() does a workspace query followed by
// the real call, and check() rebuilds the matrix from q, pt and the bidiagonal left in work, so it
// needs a successful run() first. Another test compares the exported lasinc with reflectors
// applied singly. The remaining ones cover failing allocations, nested teams, NaN and refused
// arguments.
template <class T>
struct band_reduction {
  int64_t m, n, kl, ku;
  int64_t mode = 1;
  int64_t ncc = 0;
  bool least_work = false;
  // Initialisers run in declaration order, so the sizes must stay above the matrices, and input
  // above its copy a.
  matrix<T> input = band(), a = input, q = identity<T>(m, m), pt = identity<T>(n, n), work{1, 1};

  matrix<T> band() const {
    auto b = matrix<T>::random(m, n, 2);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i)
        if (i - j > kl || j - i > ku) b(i, j) = T(0);
    return b;
  }

  int64_t run(char vect) {
    const int64_t ldc = 1;
    int64_t info = 1;
    const auto call = [&](int64_t lwork) {
      ORVO_LAPACK_OF(T, gbbrdm)
      (&vect, &mode, &m, &n, &ncc, &kl, &ku, a.ptr(), &a.ld, q.ptr(), &q.ld, pt.ptr(), &pt.ld, nullptr, &ldc,
       work.ptr(), &lwork, &info);
    };
    // Only a is restored for each run. q and pt keep what earlier runs left, which lets factors be
    // gathered over several calls.
    a = input;
    call(work_query);
    // The least size is 2 * (max(m, n) + kl + ku), for instance 2 * (9 + 1 + 2) = 24. The NaN fill
    // exposes any result that depends on workspace never written.
    work = matrix<T>(least_work ? 2 * (std::max(m, n) + kl + ku) : static_cast<int64_t>(std::real(work(0, 0))), 1);
    work.fill(nan_value<T>());
    call(work.rows);
    EXPECT_TRUE(a.padding_intact() && q.padding_intact() && pt.padding_intact() && work.padding_intact());
    return info;
  }

  void check() const {
    matrix<T> b(m, n);
    b.fill(T(0));
    for (int64_t k = 0; k < std::min(m, n); ++k) {
      // The diagonal starts at work(0) and the superdiagonal at work(n). A wide matrix has one
      // superdiagonal element more than a tall one: 23 x 36 also uses b(22, 23), found at work(36
      // + 22).
      b(k, k) = work(k, 0);
      if (k + 1 < n) b(k, k + 1) = work(n + k, 0);
    }
    // With a positive mode the input is q * b * pt. Otherwise q and pt hold the conjugate
    // transposes of those factors, so both are transposed back in the product.
    const char trans = mode > 0 ? 'N' : 'C';
    EXPECT_TRUE(small_residual(times('N', times(trans, q, 'N', b), trans, pt), input));
    EXPECT_TRUE(orthonormal_columns(q));
    EXPECT_TRUE(orthonormal_columns(pt));
  }
};

template <class T>
class GeneralBand : public ::testing::Test {};
TYPED_TEST_SUITE(GeneralBand, precisions);

TYPED_TEST(GeneralBand, RestoresTheMatrix) {
  const with_tuning groups({{"GBBRDM", ispec::least_block_size, 3}});
  for (const auto [threads, mode, least_work] : {std::array{1, 1, 1}, {3, 0, 0}, {8, 1, 0}, {2, 0, 1}}) {
    const with_threads budget(threads);
    for (const auto [m, n] : {std::array{1, 1}, {1, 4}, {3, 1}, {31, 31}, {36, 23}, {23, 36}, {24, 25}})
      for (const int64_t kl : {0, 1, 4})
        for (const int64_t ku : {0, 1, 4}) {
          SCOPED_TRACE(::testing::Message()
                       << m << " x " << n << ", kl " << kl << ", ku " << ku << ", " << threads << " threads");
          band_reduction<TypeParam> r{m, n, kl, ku, mode, 0, least_work != 0};
          ASSERT_EQ(r.run('B'), 0);
          r.check();
        }
  }
}

TEST(GeneralBandOptions, OneFactorAtATimeInSeveralChunks) {
  const with_threads budget(32);
  for (const int64_t mode : {1, -1}) {
    band_reduction<double> r{300, 270, 3, 5, mode};
    // Each call delivers at most one factor, and 'N' delivers none but leaves the last bidiagonal
    // in work. check() then combines the three runs, which works only if all of them reach the
    // same bidiagonal form.
    for (const char vect : {'q', 'P', 'N'}) ASSERT_EQ(r.run(vect), 0);
    r.check();
  }
}

TEST(GeneralBandOptions, NccCutsQOfATallMatrix) {
  band_reduction<double> whole{20, 12, 2, 2}, cut = whole;
  cut.ncc = 5;
  ASSERT_EQ(whole.run('Q'), 0);
  ASSERT_EQ(cut.run('Q'), 0);
  // Only the first ncc = 5 rows of q are expected to be updated. The rows below must still be
  // those of the identity that q started as.
  for (int64_t j = 0; j < 20; ++j)
    for (int64_t i = 5; i < 20; ++i) whole.q(i, j) = i == j ? 1 : 0;
  EXPECT_TRUE(near(cut.q, whole.q, 20));
}

template <class T>
class ExportedLasinc : public ::testing::Test {};
TYPED_TEST_SUITE(ExportedLasinc, real_precisions);

TYPED_TEST(ExportedLasinc, AgreesWithReflectorsOneByOne) {
  using T = TypeParam;
  const int64_t len = 23, nsw = 3, nb1 = 2, nbs = 4, mc = 260, nbw = nbs + nsw - 1;
  const auto v = matrix<T>::random(len, nsw), tau = matrix<T>::random(nsw, 1, 0, 2);
  const matrix<T> v_by_rows = times('T', v, 'N', identity<T>(len, len));
  matrix<T> g = identity<T>(len, len);
  // Sweep s begins at row s with a reflector of length nb1, followed by ones of length nbs. For s
  // = 0 the ranges are [0, 2), [2, 6) and so on to [18, 22). A range that would hold only the last
  // row is dropped.
  for (int64_t s = 0; s < nsw; ++s)
    for (range r{s, s + nb1}; r.first < len - 1; r = {r.last, std::min(r.last + nbs, len)}) {
      matrix<T> h = identity<T>(len, len);
      // The leading element of a reflector is an implied 1. Its slot in v holds the scalar factor
      // instead, except for the first reflector of a sweep, whose factor is in tau: for s = 0 the
      // second one takes v(2, 0).
      const auto element = [&](int64_t i) { return i == r.first ? T(1) : v(i, s); };
      for (int64_t j = r.first; j < r.last; ++j)
        for (int64_t i = r.first; i < r.last; ++i)
          h(i, j) -= (r.first == s ? tau(s, 0) : v(r.first, s)) * element(i) * element(j);
      g = times(g, h);
    }

  const with_threads budget(3);
  for (const char storev : {'C', 'R'})
    for (const int64_t mode : {1, 0}) {
      // Column storage with mode 1 and row storage with mode 0 both give c * g. The other two
      // combinations give the transpose of g times c.
      const bool from_right = (storev == 'C') == (mode > 0);
      auto c = from_right ? matrix<T>::random(mc, len, 1) : matrix<T>::random(len, mc, 1);
      const matrix<T> expected = from_right ? times(c, g) : times('T', g, 'N', c);
      // Three reflectors of length 4, each shifted by one row, together span 4 + 3 - 1 = 6 rows,
      // which is nbw.
      matrix<T> e(3 * nbw, nbw, 1), w(from_right ? mc : nbw, from_right ? nbw : mc, 1);
      const matrix<T>& stored = storev == 'C' ? v : v_by_rows;
      // sizeof(T) / 8 is 0 for float and 1 for double, which picks the matching entry.
      std::get<sizeof(T) / 8>(std::tuple{&orvo_lapack_slasinc, &orvo_lapack_dlasinc})(
          &storev, &mode, &len, &nsw, &nb1, &nbs, stored.ptr(), &stored.ld, tau.ptr(), &mc, c.ptr(), &c.ld, &nbw,
          e.ptr(), &e.ld, w.ptr(), &w.ld);
      EXPECT_TRUE(small_residual(c, expected));
      EXPECT_TRUE(c.padding_intact() && e.padding_intact() && w.padding_intact());
    }
}

TEST(GeneralBandTrouble, NoMemorySmallTeamsAndNaN) {
  const with_threads budget(3);
  band_reduction<double> r{30, 30, 2, 3};
  int64_t info = 0;
  with_failing_allocations([&] { info = r.run('B'); },
                           [&](int64_t failing) {
                             // The call must report missing memory for failing values below 3 and
                             // succeed beyond them. After a failure the input matrix has to be
                             // unchanged.
                             ASSERT_EQ(info, failing < 3 ? ORVO_LAPACK_NO_MEMORY : 0);
                             if (info == 0) return r.check();
                             EXPECT_EQ(r.a.data, r.input.data);
                           });
  inside_a_region([] {
    band_reduction<double> own{270, 260, 2, 3};
    EXPECT_EQ(own.run('B'), 0);
    own.check();
  });
  // A NaN is no error: info stays 0 and the NaN travels to the last diagonal element.
  r.input(3, 3) = nan_value<double>();
  EXPECT_EQ(r.run('B'), 0);
  EXPECT_TRUE(std::isnan(r.work(29, 0)));
}

TEST(GeneralBandTrouble, RefusalsAndQuery) {
  const with_threads budget(3);
  with_reports reports;
  enum argument { m, n, ncc, kl, ku, lda, ldq, ldpt, ldc, lwork };
  double work = 0;
  const auto call = [&](char vect, argument changed, int64_t value) {
    // These values are accepted as they stand, in the order of the enum, and each call changes
    // exactly one of them.
    int64_t x[] = {9, 7, 0, 1, 2, 9, 9, 7, 1, 24};
    x[changed] = value;
    const int64_t mode = 1;
    int64_t info;
    orvo_lapack_dgbbrdm(&vect, &mode, x + m, x + n, x + ncc, x + kl, x + ku, nullptr, x + lda, nullptr, x + ldq,
                        nullptr, x + ldpt, nullptr, x + ldc, &work, x + lwork, &info);
    EXPECT_EQ(reports.take(), info == 0 ? "" : report_of<double>("GBBRDM", -info));
    return info;
  };
  EXPECT_EQ(call('V', m, 9), -1);
  // Error numbers leave mode out of the count: m is 2 although it is the third argument, so the
  // enum value 0 maps to -2 and ku, with 4, to -6.
  for (const argument size : {m, n, ncc, kl, ku}) EXPECT_EQ(call('B', size, -1), -2 - size);
  EXPECT_EQ(call('B', lda, 8), -8);
  EXPECT_EQ(call('Q', ldq, 8), -10);
  // ldq must be at least 1 even when no Q is requested.
  EXPECT_EQ(call('N', ldq, 0), -10);
  EXPECT_EQ(call('P', ldpt, 6), -12);
  EXPECT_EQ(call('B', ldc, 0), -14);
  EXPECT_EQ(call('B', lwork, 23), -16);
  EXPECT_EQ(call('B', m, 0), 0);
  EXPECT_EQ(work, 0);
  EXPECT_EQ(call('B', lwork, -1), 0);
  EXPECT_EQ(work, 37);
}

}  // namespace
