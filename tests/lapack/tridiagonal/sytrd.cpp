// The reductions to tridiagonal form in full and packed storage, and their panel
#include "core/lapack/reduction/tridiagonal.hpp"
#include "lapack/tridiagonal/folded.hpp"
#include "orvo/lapack.h"
#include "tests/support/lapack/reflectors.hpp"
#include "tests/support/lapack/tridiagonal_form.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

// Checked at compile time. 400 is cut into 2 * 3 pieces of 400 / 6 = 66, the last from 5 * 66 =
// 330 taking the remainder; thread 0 gets the first and the last.
static_assert(folded_pieces(true, 400, 3, 0) == std::array{range{330, 400}, range{0, 66}});
// Here a piece is 768 / 6 = 128 long and thread 1 gets the pieces 1 and 4. The two lie opposite
// each other about the middle, so long columns of a triangle are paired with short ones.
static_assert(folded_pieces(false, 768, 3, 1) == std::array{range{128, 256}, range{512, 640}});
// Too few to share among three: the first range of thread 0 is the whole.
static_assert(folded_pieces(false, 11, 3, 0)[0] == range{0, 11});

/// Threads at every order, and small blocks
std::vector<forced_answer> small_blocks(int64_t scheme = 1, int64_t unblocked = 5) {
  // The block size 8 is what other numbers here rest on: the query in RefusalsAndQuery expects 100
  // * 8, and EveryRoadRestoresTheMatrix sizes its workspaces by it.
  return {{"SYTRD", ispec::crossover, 0},    {"SYTRD", ispec::block_size, 8}, {"SPTRD", ispec::block_size, 4},
          {"LATRD", ispec::crossover, 1000}, {"LATRD", 19, scheme},           {"SYTD2", ispec::crossover, unblocked}};
}

/// Two diagonal blocks, so that a reflector in mid-run is the identity
template <class T>
matrix<T> two_blocks(int64_t n) {
  matrix<T> a = hermitian_band<T>(n, n);
  // Both triangles are cleared, so the matrix stays Hermitian. With n = 41 the blocks have orders
  // 13 and 28, and column 12 has nothing left to eliminate below its diagonal.
  for (int64_t j = 0; j < n / 3; ++j)
    for (int64_t i = n / 3; i < n; ++i) a(i, j) = a(j, i) = T(0);
  return a;
}

/// NaN in the other triangle, and an imaginary part on the diagonal
template <class T>
matrix<T> as_stored(char uplo, matrix<T> a) {
  // The matrix comes in by value, so the caller's copy keeps its real diagonal and both triangles.
  // A read of the wrong triangle spreads NaN into the results and fails the comparison in check.
  for (int64_t j = 0; j < a.cols; ++j) {
    for (int64_t i = 0; i < a.rows; ++i)
      if (!in_triangle(uplo, i, j)) a(i, j) = nan_value<T>();
    // The routines have to take the diagonal as real; a 3 that got into the arithmetic would keep
    // the input from being restored.
    if constexpr (is_complex<T>) a(j, j).imag(3);
  }
  return a;
}

// One matrix taken through several runs. input stays as given, while full and in_packed_storage
// overwrite a, form and tau, which check then reads; so a run has to come before each check.
template <class T>
struct reduction {
  char uplo;
  // The order of the members matters: a is initialised from uplo and input, then form and tau from
  // a.rows.
  matrix<T> input, a;
  tridiagonal_form<T> form;
  std::vector<T> tau;

  reduction(char uplo_, const matrix<T>& input_)
      : uplo(uplo_), input(input_), a(as_stored(uplo, input)), form(a.rows), tau(a.rows) {}

  void full(int64_t lwork) {
    // The previous run left its reflectors in a, so the matrix is stored afresh.
    a = as_stored(uplo, input);
    matrix<T> work(lwork, 1);
    // Workspace holds nothing on entry, and NaN shows up if the routine reads an entry before
    // writing it.
    work.fill(nan_value<T>());
    // Starts nonzero, so that a routine that never sets info fails the test.
    int64_t info = 1;
    ORVO_LAPACK_TWIN_OF(T, sytrd, hetrd)
    (&uplo, &a.rows, a.ptr(), &a.ld, form.d.data(), form.e.data(), tau.data(), work.ptr(), &lwork, &info);
    EXPECT_EQ(info, 0);
    EXPECT_TRUE(work.padding_intact() && a.padding_intact());
  }
  void in_packed_storage() {
    std::vector<T> ap = packed(uplo, as_stored(uplo, input));
    int64_t info = 1;
    ORVO_LAPACK_TWIN_OF(T, sptrd, hptrd)(&uplo, &a.rows, ap.data(), form.d.data(), form.e.data(), tau.data(), &info);
    EXPECT_EQ(info, 0);
    // Unpacking brings the result into the layout that full leaves, and one check serves both.
    a = unpacked(uplo, a.rows, ap);
  }

  // Rebuilds the unitary factor from the reflectors left in a and tau, and asks whether it and the
  // tridiagonal form give back input.
  void check() const {
    const int64_t n = a.rows;
    const bool is_upper = upper(uplo) == 'U';
    matrix<T> v(n, n - 1);
    v.fill(T(0));
    std::vector<T> factors(n);
    for (int64_t k = 0; k < n - 1; ++k) {
      // The upper triangle is reduced from the last column backwards, the lower one from the first
      // onwards. With n = 9, k = 0 means column 8 with its unit in row 7 and tau[7], or column 0
      // with its unit in row 1 and tau[0].
      const int64_t j = is_upper ? n - 1 - k : k;
      const int64_t unit = is_upper ? j - 1 : j + 1;
      for (int64_t i = 0; i < n; ++i)
        if (i != j && in_triangle(uplo, i, j)) v(i, k) = i == unit ? T(1) : a(i, j);
      factors[k] = tau[std::min(j, unit)];
      EXPECT_EQ(a(unit, j), T(form.e[std::min(j, unit)]));
      EXPECT_EQ(std::real(a(j, j)), form.d[j]);
    }
    EXPECT_TRUE(form.restores(input, reflected(v, factors.data(), identity<T>(n, n))));
  }
};

template <class T>
class Tridiagonal : public ::testing::Test {};
TYPED_TEST_SUITE(Tridiagonal, precisions);

TYPED_TEST(Tridiagonal, EveryRoadRestoresTheMatrix) {
  using T = TypeParam;
  // The lower-case l also makes sure that the letter's case does not matter. Order 1 has no
  // reflector at all, 9 is just above the block size, and 70 needs many blocks.
  for (const auto [threads, scheme, unblocked] : {std::array{1, 1, 5}, {3, 0, 1}, {3, 1, 5}, {8, 1, 1}})
    for (const char uplo : {'U', 'l'})
      for (const matrix<T>& a :
           {hermitian_band<T>(1, 1), hermitian_band<T>(9, 9), hermitian_band<T>(70, 70), two_blocks<T>(41)}) {
        SCOPED_TRACE(::testing::Message()
                     << threads << " threads, scheme " << scheme << ", " << uplo << ", " << a.rows);
        const with_threads budget(threads);
        const with_tuning tuning(small_blocks(scheme, unblocked));
        reduction<T> r(uplo, a);
        // Room for full blocks of 8, for three columns only, and the least that is accepted. A
        // short workspace may change the road but not the result.
        for (const int64_t lwork : {8 * a.rows, 3 * a.rows + 1, int64_t{1}}) {
          r.full(lwork);
          r.check();
        }
        r.in_packed_storage();
        r.check();
      }
}

TYPED_TEST(Tridiagonal, PanelIsThePublishedOne) {
  using T = TypeParam;
  const with_threads budget(3);
  const int64_t n = 30;
  for (const int64_t scheme : {0, 1})
    for (const char uplo : {'U', 'L'})
      for (const int64_t nb : {int64_t{6}, n}) {
        const with_tuning tuning(small_blocks(scheme));
        matrix<T> a = hermitian_band<T>(n, n), expected_a = a;
        // The expected arrays are copies, so entries that neither routine writes agree as well.
        matrix<T> w(n, nb, 2), expected_w = w, tau(n, 1), expected_tau = tau;
        matrix<real_of<T>> e(n, 1), expected_e = e;
        ORVO_LAPACK_OF(T, latrd)(&uplo, &n, &nb, a.ptr(), &a.ld, e.ptr(), tau.ptr(), w.ptr(), &w.ld);
        orvo_lapack_xlatrd(uplo, n, nb, expected_a.ptr(), a.ld, expected_e.ptr(), expected_tau.ptr(), expected_w.ptr(),
                           w.ld);
        const double scale = 20 * n * nb;  // late reflectors are ill-conditioned
        EXPECT_TRUE(near(a, expected_a, scale));
        EXPECT_TRUE(near(e, expected_e, scale));
        EXPECT_TRUE(near(tau, expected_tau, scale));
        // Under scheme 1 the upper panel's w is not held to the published one; a, e and tau are,
        // in both schemes.
        if (scheme == 0 || uplo == 'L') {
          EXPECT_TRUE(near(w, expected_w, scale));
        }
        EXPECT_TRUE(w.padding_intact());
      }
}

TYPED_TEST(Tridiagonal, RefusalsAndQuery) {
  using T = TypeParam;
  const with_threads budget(3);
  const with_tuning tuning(small_blocks());
  with_reports reports;
  T work = 0;
  int64_t info;
  // The arrays are null, so a refusal or a query has to come before they are touched. A refusal is
  // reported once under the routine's own name with the argument's position, and success reports
  // nothing.
  const auto sytrd = [&](char uplo, int64_t n, int64_t lda, int64_t lwork) {
    ORVO_LAPACK_TWIN_OF(T, sytrd, hetrd)(&uplo, &n, nullptr, &lda, nullptr, nullptr, nullptr, &work, &lwork, &info);
    EXPECT_EQ(reports.take(), info == 0 ? "" : report_of<T>(is_complex<T> ? "HETRD" : "SYTRD", -info));
    return info;
  };
  const auto sptrd = [&](char uplo, int64_t n) {
    ORVO_LAPACK_TWIN_OF(T, sptrd, hptrd)(&uplo, &n, nullptr, nullptr, nullptr, nullptr, &info);
    EXPECT_EQ(reports.take(), info == 0 ? "" : report_of<T>(is_complex<T> ? "HPTRD" : "SPTRD", -info));
    return info;
  };
  // Both uplo and n are wrong here, and the first in argument order is the one reported.
  EXPECT_EQ(sytrd('X', -1, 9, 1), -1);
  EXPECT_EQ(sytrd('U', -1, 9, 1), -2);
  EXPECT_EQ(sytrd('U', 9, 8, 1), -4);
  EXPECT_EQ(sytrd('L', 9, 9, 0), -9);
  // The refusals have left work alone.
  EXPECT_EQ(work, T(0));
  // A length of -1 asks for the best size: order 100 times the forced block size 8.
  EXPECT_EQ(sytrd('L', 100, 100, -1), 0);
  EXPECT_EQ(work, T(800));
  EXPECT_EQ(sytrd('L', 0, 1, 1), 0);
  EXPECT_EQ(work, T(1));
  EXPECT_EQ(sptrd('X', -1), -1);
  EXPECT_EQ(sptrd('U', -1), -2);
  EXPECT_EQ(sptrd('U', 0), 0);
}

TEST(TridiagonalTrouble, NoMemorySmallTeamsAndNaN) {
  using T = orvo_complex16;
  const with_tuning tuning(small_blocks());
  for (const char uplo : {'U', 'L'}) {
    reduction<T> r(uplo, hermitian_band<T>(30, 30));
    for (const bool dynamic : {false, true}) {
      const with_threads budget(4, dynamic);
      // Running out of memory is no error here: full still demands info 0, and check the right
      // result.
      with_failing_allocations([&] { r.full(300); }, [&](int64_t) { r.check(); });
      with_failing_allocations([&] { r.in_packed_storage(); }, [&](int64_t) { r.check(); });
    }
    const with_threads budget(4);
    inside_a_region([&] {
      // full writes a, form and tau, so the body works on a copy instead of sharing r with other
      // threads.
      reduction<T> own = r;
      own.full(300);
      own.check();
      own.in_packed_storage();
      own.check();
    });
    // Comes last because it spoils r. A NaN on the diagonal has to come out in d and not be lost
    // on the way.
    r.input(15, 15) = nan_value<T>();
    r.full(300);
    EXPECT_TRUE(std::isnan(r.form.d[15]));
  }
}

TEST(TridiagonalDefaults, LargeEnoughForThreads) {
  // No tuning is forced here, so the library's own crossovers and block sizes decide.
  const with_threads budget(4);
  reduction<double> r('L', hermitian_band<double>(450, 450));
  r.full(450 * 16);
  r.check();
  r.in_packed_storage();
  r.check();
}

}  // namespace
