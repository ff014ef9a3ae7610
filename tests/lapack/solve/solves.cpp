// Every solve gets factors that are made up, and is judged by the matrix that they multiply to.
#include <numeric>

#include "orvo/lapack.h"
#include "tests/support/lapack/symmetric.hpp"

using namespace orvo;
using namespace orvo::test;

// Tests the routines that solve linear systems from finished factors: band, tridiagonal, definite,
// indefinite and triangular. Each test makes up well-conditioned factors, stores them in the
// layout that the routine expects, and multiplies them to the matrix they stand for. check then
// solves for random right-hand sides and puts the solution back into that matrix. exported gives
// the routines of each element type common names, and call passes them scalars by address. The
// last test sends illegal arguments instead.
template <class T>
struct exported;
// For real types he and hp are given as sy and sp, so hetrs and hptrs name the symmetric routines
// and the Hermitian cases still compile.
#define NAMES(p, T, he, hp)                                 \
  template <>                                               \
  struct exported<T> {                                      \
    static constexpr auto gbtrs = orvo_lapack_##p##gbtrs;   \
    static constexpr auto pbtrs = orvo_lapack_##p##pbtrs;   \
    static constexpr auto gttrs = orvo_lapack_##p##gttrs;   \
    static constexpr auto pttrs = orvo_lapack_##p##pttrs;   \
    static constexpr auto dttrsb = orvo_lapack_##p##dttrsb; \
    static constexpr auto sytrs = orvo_lapack_##p##sytrs;   \
    static constexpr auto sptrs = orvo_lapack_##p##sptrs;   \
    static constexpr auto hetrs = orvo_lapack_##p##he##trs; \
    static constexpr auto hptrs = orvo_lapack_##p##hp##trs; \
    static constexpr auto tbtrs = orvo_lapack_##p##tbtrs;   \
    static constexpr auto tptrs = orvo_lapack_##p##tptrs;   \
  };
NAMES(s, float, sy, sp)
NAMES(d, double, sy, sp)
NAMES(c, orvo_complex8, he, hp)
NAMES(z, orvo_complex16, he, hp)

/// A letter or a number by its address, an array as it is
template <class Argument>
auto by_address(const Argument& argument) {
  if constexpr (std::is_pointer_v<Argument>)
    return argument;
  else
    return &argument;
}
// A plain int literal has to become 64 bits wide before its address is passed, since the routine
// reads an int64_t there.
template <class Argument>
using widened = std::conditional_t<std::is_same_v<Argument, int>, int64_t, Argument>;

/// Calls an exported routine with scalars by value, and returns its info.
template <class Routine, class... Arguments>
int64_t call(Routine routine, Arguments... arguments) {
  int64_t info = 99;
  // A widened int is a temporary that lives until the end of this full expression, so its address
  // stays valid throughout the call. The 99 shows a routine that never sets info.
  routine(by_address<widened<Arguments>>(arguments)..., &info);
  return info;
}

constexpr int64_t n = 210;

/// A triangle with `width` diagonals beside the main one, far from singular
template <class T>
matrix<T> band_factor(char uplo, int64_t width, bool unit = false) {
  // A row has at most width elements beside the diagonal, each scaled by 0.4 / width, so their sum
  // stays below the diagonal whatever the width. For width 4 the scale is 0.1.
  auto f = matrix<T>::random(n, n, 1, uplo);
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i)
      if (i == j)
        f(i, j) = unit ? T(1) : f(i, j) + T(3);
      else
        f(i, j) *= in_triangle(uplo, i, j) && std::abs(i - j) <= width ? real_of<T>(0.4) / width : 0;
  return f;
}

/// Band storage of the triangle f, with its main diagonal in the given row
template <class T>
void store_band(const matrix<T>& f, int64_t diagonal_row, matrix<T>& ab) {
  // Zeros are skipped because those outside the band would fall outside the rows of ab. With the
  // diagonal in row 5, element (0, 5) lands in row 0 and element (3, 0) in row 8.
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i)
      if (f(i, j) != T(0)) ab(diagonal_row + i - j, j) = f(i, j);
}

// (1, 0) takes the diagonal below the main one and (0, 2) the second above it. The result is down
// + across elements shorter than n.
template <class T>
std::vector<T> diagonal(const matrix<T>& f, int64_t down, int64_t across) {
  std::vector<T> d;
  for (int64_t i = 0; i + down + across < n; ++i) d.push_back(f(i + down, i + across));
  return d;
}

// Row i is exchanged with itself, counting from 1. To the indefinite solvers, positive entries
// also mean pivot blocks of order 1.
std::vector<int64_t> no_exchanges() {
  std::vector<int64_t> ipiv(n);
  std::iota(ipiv.begin(), ipiv.end(), 1);
  return ipiv;
}

/// solve(nrhs, b, ldb) must solve op(A) X = B: alone, with slices of unequal width, and with threads to spare.
template <class T, class Solve>
void check(const char* what, char trans, const matrix<T>& a, Solve&& solve) {
  std::vector<forced_answer> always_threads;
  for (const char* routine : {"GBTRS", "PBTRS", "TBTRS", "GTTRS", "PTTRS"})
    always_threads.push_back({routine, ispec::crossover, 2});
  with_tuning tuning(always_threads);
  // On 3 threads, 41 columns cannot be divided evenly; 8 threads have only 5 columns to share, and
  // with 0 columns there is nothing to do.
  for (const auto& [threads, nrhs] : {std::pair{1, 5}, {3, 0}, {3, 1}, {3, 41}, {8, 5}}) {
    with_threads team(threads);
    const auto b = matrix<T>::random(n, nrhs, 2);
    matrix<T> x = b;
    ASSERT_EQ(solve(x.cols, x.ptr(), x.ld), 0) << what;
    // The solve overwrites x, so the residual needs the separate b. It uses the full matrix and
    // not the factors the routine was given.
    EXPECT_TRUE(small_residual(times(trans, a, 'N', x), b)) << what << " " << trans << ", " << threads << " threads";
    EXPECT_TRUE(x.padding_intact());
  }
}

template <class T>
struct Solves : ::testing::Test {};
TYPED_TEST_SUITE(Solves, precisions);

TYPED_TEST(Solves, General) {
  using T = TypeParam;
  using names = exported<T>;
  std::vector<int64_t> ipiv = no_exchanges();
  // The first step exchanges rows 1 and 2. As no exchange follows, the matrix is simply L U with
  // these two rows swapped; later exchanges would get between the columns of L.
  ipiv[0] = 2;
  const auto exchanged = [](matrix<T> a) {
    for (int64_t j = 0; j < n; ++j) std::swap(a(0, j), a(1, j));
    return a;
  };
  for (const char trans : {'N', 'T', 'C'}) {
    const int64_t kl = 3;
    const int64_t ku = 2;
    matrix<T> l = band_factor<T>('L', kl, true);
    // Row exchanges widen U to kl + ku = 5 diagonals above the main one, so ab needs 2 * 3 + 2 + 1
    // = 9 rows.
    matrix<T> u = band_factor<T>('U', kl + ku);
    matrix<T> ab(2 * kl + ku + 1, n, 1);
    // L has to go first: both write the diagonal row, and the diagonal of U must replace the ones
    // of L.
    store_band(l, kl + ku, ab);
    store_band(u, kl + ku, ab);
    check("gbtrs", trans, exchanged(times(l, u)), [&](int64_t nrhs, T* b, int64_t ldb) {
      return call(names::gbtrs, trans, n, kl, ku, nrhs, ab.ptr(), ab.ld, ipiv.data(), b, ldb);
    });

    l = band_factor<T>('L', 1, true);
    // The second diagonal above the main one, du2, is the room that exchanges fill.
    u = band_factor<T>('U', 2);
    const auto dl = diagonal(l, 1, 0), d = diagonal(u, 0, 0), du = diagonal(u, 0, 1), du2 = diagonal(u, 0, 2);
    check("gttrs", trans, exchanged(times(l, u)), [&](int64_t nrhs, T* b, int64_t ldb) {
      return call(names::gttrs, trans, n, nrhs, dl.data(), d.data(), du.data(), du2.data(), ipiv.data(), b, ldb);
    });
    // dttrsb takes neither exchanges nor du2, so that diagonal is cleared before the product is
    // formed. The other diagonals were copied earlier and still match.
    for (int64_t i = 0; i + 2 < n; ++i) u(i, i + 2) = 0;
    check("dttrsb", trans, times(l, u), [&](int64_t nrhs, T* b, int64_t ldb) {
      return call(names::dttrsb, trans, n, nrhs, dl.data(), d.data(), du.data(), b, ldb);
    });
  }
}

TYPED_TEST(Solves, Definite) {
  using T = TypeParam;
  for (const char uplo : {'U', 'L'}) {
    const bool is_upper = uplo == 'U';
    const int64_t kd = 4;
    matrix<T> f = band_factor<T>(uplo, kd, true);
    matrix<T> ab(kd + 1, n, 1);
    // The main diagonal is the last row of the band for 'U' and the first for 'L'.
    store_band(f, is_upper ? kd : 0, ab);
    check("pbtrs", 'N', cholesky_product(uplo, f), [&](int64_t nrhs, T* b, int64_t ldb) {
      return call(exported<T>::pbtrs, uplo, n, kd, nrhs, ab.ptr(), ab.ld, b, ldb);
    });

    f = band_factor<T>(uplo, 1, true);
    const std::vector<T> e = is_upper ? diagonal(f, 0, 1) : diagonal(f, 1, 0);
    const std::vector<real_of<T>> d(n, 4);
    // pttrs takes a unit factor and a separate D. Doubling the factor gives (2 L)(2 L)^H = L 4
    // L^H, which matches d = 4. e must be copied before this, since the routine wants the elements
    // of the unit factor.
    for (T& entry : f.data) entry *= 2;
    check("pttrs", 'N', cholesky_product(uplo, f), [&](int64_t nrhs, T* b, int64_t ldb) {
      if constexpr (is_complex<T>)
        return call(exported<T>::pttrs, uplo, n, nrhs, d.data(), e.data(), b, ldb);
      else
        return call(exported<T>::pttrs, n, nrhs, d.data(), e.data(), b, ldb);
    });
  }
}

TYPED_TEST(Solves, Indefinite) {
  using T = TypeParam;
  using names = exported<T>;
  const std::vector<int64_t> ipiv = no_exchanges();
  for (const char uplo : {'U', 'L'})
    for (const bool hermitian : {false, true}) {
      const matrix<T> unit = band_factor<T>(uplo, n, true);
      matrix<T> d = identity<T>(n, n);
      matrix<T> f = unit;
      // The diagonal of f holds D where the unit factor had ones, as the routines expect. Its
      // signs are mixed, which makes the matrix indefinite, and its values are real, as the
      // Hermitian case needs.
      for (int64_t i = 0; i < n; ++i) f(i, i) = d(i, i) = i % 3 == 0 ? -2 : 3;
      const matrix<T> a = times('N', times(unit, d), hermitian ? 'C' : 'T', unit);
      const std::vector<T> ap = packed(uplo, f);
      check("sytrs", 'N', a, [&](int64_t nrhs, T* b, int64_t ldb) {
        return call(hermitian ? names::hetrs : names::sytrs, uplo, n, nrhs, f.ptr(), f.ld, ipiv.data(), b, ldb);
      });
      check("sptrs", 'N', a, [&](int64_t nrhs, T* b, int64_t ldb) {
        return call(hermitian ? names::hptrs : names::sptrs, uplo, n, nrhs, ap.data(), ipiv.data(), b, ldb);
      });
    }
}

TYPED_TEST(Solves, Triangular) {
  using T = TypeParam;
  const int64_t kd = 4;
  for (const auto& [uplo, trans, diag] :
       {std::tuple{'U', 'N', 'N'}, {'U', 'C', 'U'}, {'L', 'T', 'N'}, {'L', 'N', 'U'}}) {
    const matrix<T> a = band_factor<T>(uplo, kd, diag == 'U');
    const int64_t diagonal_row = uplo == 'U' ? kd : 0;
    matrix<T> f = a;
    matrix<T> ab(kd + 1, n, 1);
    store_band(a, diagonal_row, ab);
    const auto band = [&, u = uplo, t = trans, d = diag](int64_t nrhs, T* b, int64_t ldb) {
      return call(exported<T>::tbtrs, u, t, d, n, kd, nrhs, ab.ptr(), ab.ld, b, ldb);
    };
    const auto pack = [&, u = uplo, t = trans, d = diag](int64_t nrhs, T* b, int64_t ldb) {
      // The triangle is packed anew in each call, so zeros put into f later are seen here. The
      // temporary lives until the call returns.
      return call(exported<T>::tptrs, u, t, d, n, nrhs, packed(u, f).data(), b, ldb);
    };
    const auto put_zeros = [&] {
      for (const int64_t i : {100, 150}) f(i, i) = ab(diagonal_row, i) = 0;
    };
    // With a unit diagonal the stored one must not be read. The zeros go into f and ab only, while
    // a keeps its ones for the residual.
    if (diag == 'U') put_zeros();
    check("tbtrs", trans, a, band);
    check("tptrs", trans, a, pack);
    if (diag == 'U') continue;

    put_zeros();
    for (const int threads : {1, 3}) {
      with_threads team(threads);
      matrix<T> b = a;
      // The first zero is at index 100, so info is 101, counted from 1; the second one, at 150,
      // must not be reported, whatever the team.
      EXPECT_EQ(band(n, b.ptr(), b.ld), 101);
      EXPECT_EQ(pack(n, b.ptr(), b.ld), 101);
      // The zero must be found before any right-hand side is changed.
      EXPECT_EQ(b.data, a.data);
    }
  }
}

/// Each argument that has a rule breaks it in turn, in a call that would take threads. No array may be touched.
TEST(Solves, Refusals) {
  using T = orvo_complex16;
  using names = exported<T>;
  with_reports reports;
  T* const a = nullptr;
  double* const real = nullptr;
  const int64_t* const ipiv = nullptr;
  // The position whose argument is to be illegal. letter, size and ld compare their own position
  // with it, so one attempt can be run again for each position in turn.
  int64_t bad = 0;
  const auto letter = [&](int64_t position, char legal) { return position == bad ? 'X' : legal; };
  const auto size = [&](int64_t position) { return position == bad ? -1 : n; };
  // One below the least legal value is the closest illegal one.
  const auto ld = [&](int64_t position, int64_t least = n) { return position == bad ? least - 1 : least; };
  const auto refuses = [&](const std::string& routine, std::vector<int64_t> positions, auto&& attempt) {
    for (const int threads : {1, 8})
      for (const int64_t position : positions) {
        with_threads team(threads);
        // This must be set before attempt runs, as the arguments are worked out only then.
        bad = position;
        EXPECT_EQ(attempt(), -position) << routine;
        EXPECT_EQ(reports.take(), routine + " " + std::to_string(position) + ";");
      }
  };
  refuses("ZGBTRS", {1, 2, 3, 4, 5, 7, 10}, [&] {
    // With kl = ku = n, the band needs 2 n + n + 1 = 3 n + 1 rows. The positions left out of the
    // list are the arrays.
    return call(names::gbtrs, letter(1, 'N'), size(2), size(3), size(4), size(5), a, ld(7, 3 * n + 1), ipiv, a, ld(10));
  });
  refuses("ZPBTRS", {1, 2, 3, 4, 6, 8},
          [&] { return call(names::pbtrs, letter(1, 'u'), size(2), size(3), size(4), a, ld(6, n + 1), a, ld(8)); });
  refuses("ZGTTRS", {1, 2, 3, 10},
          [&] { return call(names::gttrs, letter(1, 'c'), size(2), size(3), a, a, a, a, ipiv, a, ld(10)); });
  refuses("ZDTTRSB", {1, 2, 3, 8},
          [&] { return call(names::dttrsb, letter(1, 't'), size(2), size(3), a, a, a, a, ld(8)); });
  refuses("ZPTTRS", {1, 2, 3, 7},
          [&] { return call(names::pttrs, letter(1, 'L'), size(2), size(3), real, a, a, ld(7)); });
  // The real routine has no uplo, so its positions are one lower than those of ZPTTRS.
  refuses("DPTTRS", {1, 2, 6}, [&] { return call(orvo_lapack_dpttrs, size(1), size(2), real, real, real, ld(6)); });
  for (const bool hermitian : {false, true}) {
    refuses(hermitian ? "ZHETRS" : "ZSYTRS", {1, 2, 3, 5, 8}, [&] {
      return call(hermitian ? names::hetrs : names::sytrs, letter(1, 'U'), size(2), size(3), a, ld(5), ipiv, a, ld(8));
    });
    refuses(hermitian ? "ZHPTRS" : "ZSPTRS", {1, 2, 3, 7}, [&] {
      return call(hermitian ? names::hptrs : names::sptrs, letter(1, 'U'), size(2), size(3), a, ipiv, a, ld(7));
    });
  }
  refuses("ZTBTRS", {1, 2, 3, 4, 5, 6, 8, 10}, [&] {
    return call(names::tbtrs, letter(1, 'U'), letter(2, 'N'), letter(3, 'n'), size(4), size(5), size(6), a,
                ld(8, n + 1), a, ld(10));
  });
  refuses("ZTPTRS", {1, 2, 3, 4, 5, 8}, [&] {
    return call(names::tptrs, letter(1, 'U'), letter(2, 'N'), letter(3, 'u'), size(4), size(5), a, a, ld(8));
  });
  // With order 0 a leading dimension of 0 is accepted too, even though nrhs is 210.
  EXPECT_EQ(call(names::dttrsb, 'N', 0, n, a, a, a, a, 0), 0);
}
