// The Bunch-Kaufman panels, as whole factorizations judged by the solutions that they give
#include "orvo/lapack.h"
#include "tests/support/lapack/indefinite.hpp"
#include "tests/support/lapack/symmetric.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

// The result of either storage in one form: a is full storage even if the factorization was
// packed, so the tests treat both alike.
template <class T>
struct factored {
  matrix<T> a;  // zero in the other triangle
  std::vector<int64_t> ipiv;
  int64_t info;
};

/// The Hermitian routine or the symmetric one
#define ROUTINE(symmetric_name, hermitian_name)                                              \
  (hermitian ? of_precision<T>(orvo_lapack_s##symmetric_name, orvo_lapack_d##symmetric_name, \
                               orvo_lapack_c##hermitian_name, orvo_lapack_z##hermitian_name) \
             : ORVO_LAPACK_OF(T, symmetric_name))

/// What must not be read is NaN: the other triangle, the work array, the imaginary parts of a Hermitian diagonal.
template <class T>
factored<T> factor(bool hermitian, bool is_packed, char uplo, int64_t nb, matrix<T> a) {
  const int64_t n = a.cols;
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < n; ++i)
      if (!in_triangle(uplo, i, j)) a(i, j) = nan_value<T>();
    if constexpr (is_complex<T>)
      if (hermitian) a(j, j).imag(nan_value<real_of<T>>());
  }
  std::vector<int64_t> ipiv(n);
  // In packed storage the panel's work array may need another width than nb, so the helper is
  // asked for it.
  matrix<T> w(n, is_packed ? packed_panel_columns(ROUTINE(laspf, lahpf), nb) : nb);
  w.fill(nan_value<T>());
  int64_t info;
  // Packed before anything is factored, as this is the input of the packed road. The full road
  // replaces it with its own result.
  std::vector<T> ap = packed(uplo, a);
  if (is_packed) {
    info = sptrf_over(ROUTINE(laspf, lahpf), uplo, n, nb, ap.data(), ipiv.data(), w.ptr());
  } else {
    info = sytrf_over(ROUTINE(lasyf, lahef), uplo, n, nb, a.ptr(), a.ld, ipiv.data(), w.ptr());
    ap = packed(uplo, a);
    // The NaNs left must be exactly those of the other triangle, 36 for n = 9. Fewer means that it
    // was written, more that a NaN reached the factor or stayed in a Hermitian diagonal. A complex
    // number counts if either part is NaN.
    EXPECT_EQ(std::ranges::count_if(a.data, [](T x) { return x != x; }), n * (n - 1) / 2);
  }
  EXPECT_TRUE(w.padding_intact() && a.padding_intact());
  return {unpacked(uplo, n, ap), ipiv, info};
}

template <class T>
matrix<T> indefinite(int64_t n, bool hermitian, bool zero_diagonal) {
  matrix<T> a = dominant<T>(n, hermitian);
  // Taking n + 1 off the diagonal removes the dominance that would make pivoting needless. A zero
  // diagonal rules out a first pivot of size 1 x 1.
  for (int64_t j = 0; j < n; ++j) a(j, j) = zero_diagonal ? T(0) : a(j, j) - T(real_of<T>(n + 1));
  return a;
}

template <class T>
class IndefinitePanels : public ::testing::Test {};
TYPED_TEST_SUITE(IndefinitePanels, precisions);

TYPED_TEST(IndefinitePanels, FactorsSolveTheSystem) {
  using T = TypeParam;
  // nb = 20 for n = 9 puts the whole matrix in one panel; 70 with 8 and 61 with 7 need many panels
  // and end with a shorter one.
  const struct {
    int64_t n, nb;
    int threads;
    bool zero_diagonal;  // mostly 2 x 2 pivots, also at the end of a panel
  } cases[] = {{1, 2, 3, false},  {2, 2, 3, true},   {9, 2, 1, true},
               {9, 20, 8, false}, {70, 8, 3, false}, {61, 7, 8, true}};
  for (const auto& [n, nb, threads, zero_diagonal] : cases)
    for (const bool hermitian : {false, true})
      for (const bool is_packed : {false, true})
        for (const char uplo : {'u', 'L'}) {
          SCOPED_TRACE(testing::Message() << n << " " << nb << " " << hermitian << is_packed << uplo);
          const with_threads team(threads);
          const matrix<T> a = indefinite<T>(n, hermitian, zero_diagonal);
          const factored<T> f = factor(hermitian, is_packed, uplo, nb, a);
          EXPECT_EQ(f.info, 0);
          if constexpr (std::is_same_v<real_of<T>, double>) {  // one panel for the whole matrix finds the same pivots
            // The reference uses full storage and nb = n + 1, so packed and full runs are held to
            // the same pivots. Pivot choices hang on comparisons of rounded numbers, and the check
            // is made in double precision.
            EXPECT_EQ(f.ipiv, factor(hermitian, false, uplo, n + 1, a).ipiv);
          }

          const matrix<T> b = matrix<T>::random(n, 2);
          matrix<T> x = b;
          int64_t info;
          // The solver reads the factors and pivots together, so a wrong interchange shows in the
          // residual even if each looks plausible. x starts as b and is overwritten.
          ROUTINE(sytrs, hetrs)(&uplo, &x.rows, &x.cols, f.a.ptr(), &f.a.ld, f.ipiv.data(), x.ptr(), &x.ld, &info);
          EXPECT_TRUE(small_residual(times(a, x), b, one_norm(a) * one_norm(x)));
        }
}

// A matrix of ones has rank one, so the first pivot, 1, turns everything else into zeros. 'L'
// starts at column 1 and 'U' at column 3, yet both meet their first zero pivot in column 2, so
// info is 2 either way. No rows are interchanged.
TYPED_TEST(IndefinitePanels, ColumnsThatBecomeZeroAreStoredAndReported) {
  using T = TypeParam;
  matrix<T> ones(3, 3);
  ones.fill(T(1));
  const with_threads team(2);
  for (const bool hermitian : {false, true})
    for (const bool is_packed : {false, true})
      for (const char uplo : {'U', 'L'}) {
        const factored<T> f = factor(hermitian, is_packed, uplo, 3, ones);
        EXPECT_EQ(f.info, 2);
        EXPECT_EQ(f.ipiv, (std::vector<int64_t>{1, 2, 3}));
        for (int64_t j = 0; j < 3; ++j) EXPECT_EQ(f.a(j, j), T(j == (uplo == 'U' ? 2 : 0) ? 1 : 0));
      }
}

// The diagonal is 0, 5, 5, 0 and all else is 1, so the candidates in the first column tie. 'L'
// takes row 2, whose diagonal 5 makes a 1 x 1 pivot, hence 2. 'U' starts from the last column and
// takes row 1, whose diagonal is 0, so the pivot is 2 x 2 and the entry is -1.
TEST(IndefinitePanelRules, TiesGoToTheLowestRow) {
  matrix<double> a(4, 4);
  a.fill(1);
  for (int64_t j = 0; j < 4; ++j) a(j, j) = j == 0 || j == 3 ? 0 : 5;
  EXPECT_EQ(factor(false, false, 'L', 2, a).ipiv[0], 2);
  EXPECT_EQ(factor(false, false, 'U', 2, a).ipiv[3], -1);
}

// Pivots are used as row numbers by whoever applies the factors, so even with NaN in the matrix
// each must be between 1 and 12 in absolute value.
TEST(IndefinitePanelRules, NaNEndsWithPivotsInRange) {
  for (const char uplo : {'U', 'L'}) {
    matrix<double> a = indefinite<double>(12, false, false);
    a(5, 7) = a(7, 5) = nan_value<double>();
    for (const int64_t p : factor(false, true, uplo, 4, a).ipiv) EXPECT_TRUE(p != 0 && std::abs(p) <= 12);
  }
}

// Panels of width 0 or 1 must return before they touch the arrays, which are null. The 9 shows
// what each routine writes: zlahef leaves info alone, dlasyf clears info but not kb, and dlaspf
// clears both.
TEST(IndefinitePanelRules, NarrowPanelsDoNothing) {
  const int64_t n = 2, one = 1, zero = 0;
  int64_t kb = 9, info = 9;
  orvo_lapack_zlahef("L", &n, &one, &kb, nullptr, &n, nullptr, nullptr, &n, &info);
  EXPECT_EQ(info, 9);
  orvo_lapack_dlasyf("L", &n, &one, &kb, nullptr, &n, nullptr, nullptr, &n, &info);
  EXPECT_EQ(std::pair(kb, info), std::pair(9L, 0L));
  for (const int64_t* nb : {&zero, &one}) {
    kb = info = 9;
    orvo_lapack_dlaspf("U", &n, nb, &kb, nullptr, nullptr, nullptr, &n, &info);
    EXPECT_EQ(std::pair(kb, info), std::pair(0L, 0L));
  }
}

}  // namespace
