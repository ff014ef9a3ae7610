// The reductions of a symmetric or Hermitian band to tridiagonal form
#include "orvo/lapack.h"
#include "tests/support/lapack/tridiagonal_form.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

// Symmetric and Hermitian bands are reduced to tridiagonal form by two routines, sbrdbm with an
// optional Q and sbrdbn without one. band_reduction keeps the full matrix a, the factor q and the
// resulting form, and run() packs the band, queries the workspace and makes the call. restored()
// checks form and q against a, so sbrdbm with 'V' has to come before any call that leaves q alone.
// Further tests cover extreme scales, unusual teams, failing allocations and refused arguments.
template <class T>
struct band_reduction {
  int64_t n, kd;
  matrix<T> a, q;
  tridiagonal_form<T> form;

  band_reduction(int64_t n_, int64_t kd_, real_of<T> scale = 1)
      : n(n_), kd(kd_), a(hermitian_band<T>(n, kd, scale)), q(n, n, 2), form(n) {}

  /// With NaN wherever the band has no element
  matrix<T> stored(char uplo) const {
    // The array has 2 * kd rows although the band fills only kd + 1 of them. The diagonal sits in
    // the last row for 'U' and in the first for 'L': with kd = 2 and 'U', a(0, 2) goes to row 3 -
    // 2 = 1.
    matrix<T> ab(std::max<int64_t>(2 * kd, 1), n, n % 2);
    ab.fill(nan_value<T>());
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i)
        if (in_triangle(uplo, i, j) && std::abs(i - j) <= kd) ab((uplo == 'U' ? ab.rows - 1 : 0) + i - j, j) = a(i, j);
    return ab;
  }

  /// call(ab, work, lwork, info), with the queried work unless its least size is given. Returns the info.
  template <class Call>
  int64_t run(char uplo, std::optional<int64_t> least_work, Call&& call) {
    // A new form for each run keeps the results of an earlier call from passing for those of this
    // one. q is deliberately left as it is.
    form = tridiagonal_form<T>(n);
    matrix<T> ab = stored(uplo);
    T wanted;
    int64_t info = 1;
    call(ab, &wanted, work_query, &info);
    matrix<T> work(least_work.value_or(static_cast<int64_t>(std::real(wanted))), 1);
    work.fill(nan_value<T>());
    call(ab, work.ptr(), work.rows, &info);
    // The real call must report the same size as the query, even when it was given only the least
    // workspace or ran out of memory. The NaN fill guarantees that the value was written by this
    // call.
    EXPECT_EQ(work(0, 0), wanted);
    EXPECT_TRUE(work.padding_intact() && ab.padding_intact() && q.padding_intact());
    return info;
  }
  int64_t sbrdbm(char vect, char uplo, std::optional<int64_t> least_work = {}) {
    return run(uplo, least_work, [&](matrix<T>& ab, T* work, int64_t lwork, int64_t* info) {
      ORVO_LAPACK_TWIN_OF(T, sbrdbm, hbrdbm)
      (&vect, &uplo, &n, &kd, ab.ptr(), &ab.ld, form.d.data(), form.e.data(), q.ptr(), &q.ld, work, &lwork, info);
    });
  }
  int64_t sbrdbn(char uplo) {
    return run(uplo, {}, [&](matrix<T>& ab, T* work, int64_t lwork, int64_t* info) {
      ORVO_LAPACK_TWIN_OF(T, sbrdbn, hbrdbn)
      (&uplo, &n, &kd, ab.ptr(), &ab.ld, form.d.data(), form.e.data(), work, &lwork, info);
    });
  }
  ::testing::AssertionResult restored() const { return form.restores(a, q); }
};

template <class T>
void check_all_forms(int64_t n, int64_t kd, real_of<T> scale = 1) {
  for (const char uplo : {'L', 'U'}) {
    SCOPED_TRACE(::testing::Message() << "n " << n << ", kd " << kd << ", " << uplo << ", scale " << scale);
    band_reduction<T> r(n, kd, scale);
    ASSERT_EQ(r.sbrdbm('V', uplo), 0);
    EXPECT_TRUE(r.restored());
    // The sweeps do the same arithmetic on every road, so that this Q serves those without one.
    ASSERT_EQ(r.sbrdbm('N', uplo, std::max<int64_t>(kd, 1)), 0);
    EXPECT_TRUE(r.restored());
    ASSERT_EQ(r.sbrdbn(uplo), 0);
    EXPECT_TRUE(r.restored());

    const matrix<T> alone = r.q;
    // With 'u' the routine multiplies the transformations into the q it is given, so the result
    // must be the random start times the Q obtained on its own.
    const matrix<T> start = r.q = matrix<T>::random(n, n, 2, 5);
    ASSERT_EQ(r.sbrdbm('u', uplo, n), 0);
    EXPECT_TRUE(small_residual(r.q, times(start, alone)));
  }
}

static with_tuning threads_for_every_sweep() { return with_tuning({{"SBRDB", ispec::crossover, 0}}); }

template <class T>
class SymmetricBand : public ::testing::Test {};
TYPED_TEST_SUITE(SymmetricBand, precisions);

TYPED_TEST(SymmetricBand, RestoresTheMatrix) {
  for (const int threads : {1, 3, 8}) {
    const with_threads budget(threads);
    const with_tuning always = threads_for_every_sweep();
    // The shapes include bands wider than the matrix, a purely diagonal one, and 21, 22 and 23
    // with kd = 3, which cover every remainder of n modulo kd.
    for (const auto [n, kd] :
         {std::array{1, 2}, {2, 2}, {3, 2}, {9, 0}, {9, 1}, {21, 3}, {22, 3}, {23, 3}, {40, 50}, {75, 2}, {90, 11}})
      check_all_forms<TypeParam>(n, kd);
  }
}

TEST(SymmetricBandTrouble, SquaresThatOverflowOrVanish) {
  const with_threads budget(3);
  const with_tuning always = threads_for_every_sweep();
  // In single precision the squares, 1e-50 and 1e50, fall below the smallest and above the largest
  // representable number.
  for (const float scale : {1e-25f, 1e25f}) {
    check_all_forms<float>(30, 4, scale);
    check_all_forms<orvo_complex8>(30, 4, scale);
  }
}

TEST(SymmetricBandTrouble, TeamsLargerAndSmallerThanUsual) {
  const with_threads budget(32);
  const with_tuning always = threads_for_every_sweep();
  check_all_forms<double>(200, 4);
  inside_a_region([] { check_all_forms<double>(40, 3); });
}

TEST(SymmetricBandTrouble, NoMemoryAndNaN) {
  const with_threads budget(3);
  const with_tuning always = threads_for_every_sweep();
  band_reduction<double> r(30, 4);
  std::vector<int64_t> infos;
  const auto check = [&](int64_t) {
    // After a failure no results may appear, so d and e must begin with NaN.
    if (infos.back() == 0)
      EXPECT_TRUE(r.restored());
    else
      EXPECT_TRUE(std::isnan(r.form.d[0]) && std::isnan(r.form.e[0]));
  };
  with_failing_allocations([&] { infos.push_back(r.sbrdbm('V', 'L', 30)); }, check);
  with_failing_allocations([&] { infos.push_back(r.sbrdbn('L')); }, check);
  // The outcomes of both routines are listed in call order, so a changed number of attempts fails
  // the comparison as well.
  EXPECT_EQ(infos, (std::vector<int64_t>{0, ORVO_LAPACK_NO_MEMORY, 0, ORVO_LAPACK_NO_MEMORY, 0}));

  // Element (6, 4) lies two below the diagonal, inside the band and in the triangle that 'L'
  // stores.
  r.a(6, 4) = nan_value<double>();
  EXPECT_EQ(r.sbrdbm('V', 'L'), 0);
  EXPECT_TRUE(std::isnan(r.form.d.back()));
}

TEST(SymmetricBandTrouble, RefusalsAndQueries) {
  const with_threads budget(3);
  with_reports reports;
  orvo_complex16 work = 0;
  int64_t info;
  // Null arrays suffice here, because each of these calls is either refused or a query.
  const auto with_q = [&](char vect, char uplo, int64_t n, int64_t kd, int64_t ldab, int64_t ldq, int64_t lwork) {
    orvo_lapack_zhbrdbm(&vect, &uplo, &n, &kd, nullptr, &ldab, nullptr, nullptr, nullptr, &ldq, &work, &lwork, &info);
    EXPECT_EQ(reports.take(), info == 0 ? "" : report_of<orvo_complex16>("HBRDB", -info));
    return info;
  };
  const auto without_q = [&](char uplo, int64_t n, int64_t kd, int64_t ldab, int64_t lwork) {
    orvo_lapack_zhbrdbn(&uplo, &n, &kd, nullptr, &ldab, nullptr, nullptr, &work, &lwork, &info);
    // Unlike the routine with Q, this one returns its error number without making a report.
    EXPECT_EQ(reports.take(), "");
    return info;
  };
  EXPECT_EQ(with_q('X', 'L', 9, 2, 4, 9, 9), -1);
  EXPECT_EQ(with_q('V', 'X', 9, 2, 4, 9, 9), -2);
  EXPECT_EQ(with_q('V', 'L', -1, 2, 4, 9, 9), -3);
  EXPECT_EQ(with_q('V', 'L', 9, -1, 4, 9, 9), -4);
  // ldab must be at least 2 * kd, here 4, and at least 1 when kd is 0.
  EXPECT_EQ(with_q('V', 'L', 9, 2, 3, 9, 9), -6);
  EXPECT_EQ(with_q('V', 'L', 9, 0, 0, 9, 9), -6);
  EXPECT_EQ(with_q('U', 'L', 9, 2, 4, 8, 9), -10);
  // With 'V' the least workspace is n = 9, with 'N' it is kd = 2, so 8 and 1 are each one short.
  // The 'N' call also shows that ldq = 0 is accepted when no Q is formed.
  EXPECT_EQ(with_q('V', 'L', 9, 2, 4, 9, 8), -12);
  EXPECT_EQ(with_q('N', 'L', 9, 2, 4, 0, 1), -12);
  // A bad argument is refused even in a workspace query.
  EXPECT_EQ(without_q('X', 9, 2, 4, -1), -1);
  EXPECT_EQ(without_q('U', -1, 2, 4, 6), -2);
  EXPECT_EQ(without_q('U', 9, -1, 4, 6), -3);
  EXPECT_EQ(without_q('U', 9, 2, 3, 6), -5);
  EXPECT_EQ(without_q('U', 9, 2, 4, 5), -9);
  // None of the refused calls has written to work.
  EXPECT_EQ(work, 0.0);
  EXPECT_EQ(with_q('V', 'L', 9, 2, 4, 9, -1), 0);
  EXPECT_EQ(work, 319.0);
  EXPECT_EQ(with_q('N', 'L', 2, 7, 14, 1, -1), 0);
  EXPECT_EQ(work, 7.0);  // never less than a call takes
  EXPECT_EQ(without_q('L', 0, 2, 4, 6), 0);
  EXPECT_EQ(work, 6.0);
}

}  // namespace
