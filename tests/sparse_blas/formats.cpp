// Products and triangular solves with coordinates, diagonals and skylines, against the definition: whatever holds the
// same matrix gives the same result.
#include <gtest/gtest.h>

#include "tests/sparse_blas/dense_reference.hpp"
#include "tests/sparse_blas/overloads.hpp"
#include "tests/support/settings.hpp"

namespace orvo::test {

// Generates overload sets for the coordinate, diagonal, skyline, CSR and BSR routines and tests
// them against a dense reference. A test builds a sparse_matrix, with_arrays turns it into the
// arrays of one format, and product or solve calls the routine and hands the result to is_product
// or is_solution. Where a format reads the descriptor letters in its own way, meant first rewrites
// them for the reference. The later tests call the overloads directly for short forms, odd
// letters, empty sizes and null arrays. Results are often prefilled with NaN, so that an element
// which is read or left unwritten by mistake shows up.
ORVO_SPBLAS_COO_PRODUCTS(ORVO_SPBLAS_OVERLOAD_FORM)
ORVO_SPBLAS_COO_SOLVES(ORVO_SPBLAS_OVERLOAD_FORM)
ORVO_SPBLAS_DIA_PRODUCTS(ORVO_SPBLAS_OVERLOAD_FORM)
ORVO_SPBLAS_DIA_SOLVES(ORVO_SPBLAS_OVERLOAD_FORM)
ORVO_SPBLAS_SKY_PRODUCTS(ORVO_SPBLAS_OVERLOAD_FORM)
ORVO_SPBLAS_SKY_SOLVES(ORVO_SPBLAS_OVERLOAD_FORM)

ORVO_SPBLAS_CSR_PRODUCTS(ORVO_SPBLAS_OVERLOAD_FORM)
ORVO_SPBLAS_CSR_SOLVES(ORVO_SPBLAS_OVERLOAD_FORM)
ORVO_SPBLAS_BSR_PRODUCTS(ORVO_SPBLAS_OVERLOAD_FORM)
ORVO_SPBLAS_BSR_SOLVES(ORVO_SPBLAS_OVERLOAD_FORM)

enum class format { coo, dia, sky };
// The enumerator's value is the index, so the names must stay in the order of the enum.
std::ostream& operator<<(std::ostream& out, format f) { return out << (const char*[]){"coo", "dia", "sky"}[int(f)]; }
constexpr format all_formats[] = {format::coo, format::dia, format::sky};

// An overload set cannot be passed as an argument, but an object can. Each struct therefore wraps
// the four routines of one format, and generic lambdas receive it as a parameter and call mv, mm,
// sv or sm without knowing the format.
#define ROUTINES(format)                                \
  struct format##_routines {                            \
    static void mv(auto... all) { format##mv(all...); } \
    static void mm(auto... all) { format##mm(all...); } \
    static void sv(auto... all) { format##sv(all...); } \
    static void sm(auto... all) { format##sm(all...); } \
  }
ROUTINES(coo);
ROUTINES(dia);
ROUTINES(sky);

template <class P>
class sparse_formats : public ::testing::Test {
 public:
  using T = typename P::value;
  using I = typename P::index;

  /// Calls run(routines of the format, the arguments that hold the matrix...).
  template <class Run>
  static void with_arrays(format f, const sparse_matrix<T>& stored, const letters& l, Run&& run) {
    // The arrays are locals of the branch, so run must finish with the pointers before it returns.
    // Coordinates and diagonals hand over four pointers and skylines two, which is why callers
    // take them as a pack.
    if (f == format::coo) {
      const auto a = to_coo<I>(stored, l.base());
      run(coo_routines(), a.val.data(), a.rowind.data(), a.colind.data(), &a.nnz);
    } else if (f == format::dia) {
      // The diagonals are built without an index base, so the fourth letter has no effect on these
      // arrays.
      const auto a = to_dia<I>(stored);
      run(dia_routines(), a.val.data(), &a.lval, a.idiag.data(), &a.ndiag);
    } else {
      // A skyline holds one triangle, chosen here by the second letter. Anything but L or l gives
      // the upper one, also when the first letter asks for a general matrix.
      const auto a = to_sky<I>(stored, l.base(), upper(l.matdescra[1]) == 'L');
      run(sky_routines(), a.val.data(), a.pntr.data());
    }
  }

  /// What the letters mean to the reference: skylines know no conjugates, and take other letters their own way.
  static letters meant(format f, letters l, bool solve) {
    // l is a copy, so rewriting through d leaves the letters that went to the routine as they
    // were.
    std::string& d = l.matdescra;
    // A solve knows only triangles and diagonals. Letters other than T fall back to the diagonal,
    // except that skylines fall back to the triangle unless the letter is D: "SLNF" is expected to
    // solve as D with coordinates and as T with a skyline.
    if (solve && upper(d[0]) != 'T') d[0] = f == format::sky && upper(d[0]) != 'D' ? 'T' : 'D';
    if (f != format::sky) return l;
    // From here on only skylines are left. C is expected to act as a plain transposition, also for
    // complex values.
    if (upper(l.transa) != 'N') l.transa = 'T';
    if (solve) return l;
    // In products a third letter other than U counts as a stored diagonal.
    d[2] = upper(d[2]) == 'U' ? 'U' : 'N';
    if (upper(d[0]) == 'H') d[0] = 'S';
    // A general skyline product is expected to be that of the identity: D with a unit diagonal, so
    // y = alpha * x + beta * y whatever the arrays hold.
    if (upper(d[0]) == 'G') {
      d[0] = 'D';
      d[2] = 'U';
    }
    return l;
  }

  /// One product through mv (n = 0: one vector) or mm
  static ::testing::AssertionResult product(format f, const sparse_matrix<T>& stored, const letters& l, int64_t n,
                                            T alpha, T beta) {
    // Only mm with coordinates lets the letters choose operands stored by rows; a single vector
    // and the other formats use columns.
    const bool swapped = upper(l.transa) != 'N', by_rows = n > 0 && f == format::coo && l.by_rows();
    // A transposed product reads as many elements as A has rows and writes as many as it has
    // columns, which matters for the rectangular matrices.
    const int64_t in = swapped ? stored.rows : stored.cols, out = swapped ? stored.cols : stored.rows;
    // n = 0 selects mv but still needs one column of data, hence the lower limit of 1.
    const auto b = operand<T>::random(in, std::max<int64_t>(n, 1), by_rows, 5);
    auto c = operand<T>::random(out, std::max<int64_t>(n, 1), by_rows, 6);
    // With beta zero the old result must be overwritten and not multiplied, since 0 * NaN is NaN.
    // The comparison also holds for a beta of -0.0.
    if (beta == T(0)) c.memory.fill(nan_value<T>());
    // The copy has to be taken after the fill and before the call, because the reference needs the
    // result exactly as the routine found it.
    const auto before = c;

    const I m = stored.rows, k = stored.cols, nn = n, ldb = b.memory.ld, ldc = c.memory.ld;
    const char *t = &l.transa, *d = l.matdescra.data();
    with_arrays(f, stored, l, [&](auto routines, auto... a) {
      // mm differs from mv in the column count between the two sizes and in a leading dimension
      // after each operand; the arrays of the format sit at the same place in both.
      n == 0 ? routines.mv(t, &m, &k, &alpha, d, a..., b.ptr(), &beta, c.ptr())
             : routines.mm(t, &m, &nn, &k, &alpha, d, a..., b.ptr(), &ldb, &beta, c.ptr(), &ldc);
    });
    // The routine got the letters as written, while the reference gets their translation for this
    // format.
    return is_product(c, stored, meant(f, l, false), alpha, b, beta, before);
  }

  /// One solve through sv (n = 0: one vector) or sm, perhaps in place
  static ::testing::AssertionResult solve(format f, const sparse_matrix<T>& stored, const letters& l, int64_t n,
                                          T alpha, bool in_place = false) {
    // Both sides have stored.rows elements per column whatever transa says, so the matrix has to
    // be square.
    const auto right =
        operand<T>::random(stored.rows, std::max<int64_t>(n, 1), n > 0 && f == format::coo && l.by_rows(), 5);
    auto c = right;
    // Out of place, NaN marks an element that the solve never writes. In place, c must keep the
    // right side, as it is the input.
    if (!in_place) c.memory.fill(nan_value<T>());
    // In place the routine gets the same pointer twice and overwrites its input; right stays
    // untouched for the check afterwards.
    const T* b = in_place ? c.ptr() : right.ptr();

    const I m = stored.rows, nn = n, ldb = right.memory.ld, ldc = c.memory.ld;
    const char *t = &l.transa, *d = l.matdescra.data();
    with_arrays(f, stored, l, [&](auto routines, auto... a) {
      n == 0 ? routines.sv(t, &m, &alpha, d, a..., b, c.ptr())
             : routines.sm(t, &m, &nn, &alpha, d, a..., b, &ldb, c.ptr(), &ldc);
    });
    return is_solution(c, stored, meant(f, l, true), alpha, right);
  }
};
TYPED_TEST_SUITE(sparse_formats, value_and_index_types);

// All letters, with the other arguments drawn at random; no dense columns stands for mv.
TYPED_TEST(sparse_formats, products) {
  using T = typename TypeParam::value;
  // The zeros take the paths that skip reading or scaling. The negative zero compares equal to
  // zero, so product fills the result with NaN for it too.
  const std::vector<T> alphas{T(1), random_numbers<T>(7)(), T(0)}, betas{T(0), random_numbers<T>(8)(), T(1), T(-0.0)};
  const auto square = sparse_matrix<T>::random(7, 7), tall = sparse_matrix<T>::random(8, 5),
             wide = sparse_matrix<T>::random(5, 8), one = sparse_matrix<T>::random(1, 1, 3, 1);
  // The seed is fixed, so a failure comes back on the next run. The generator lives outside the
  // thread loop, so the second budget goes on with other draws.
  std::mt19937 random(1);
  const auto one_of = [&](const auto& choices) { return choices[random() % choices.size()]; };
  for (const int threads : {1, 3}) {
    const with_threads budget(threads);
    // The matrix is taken by value because a Hermitian product needs a real diagonal, and the
    // change must not reach the letters that follow.
    const auto check = [&](sparse_matrix<T> stored, const letters& l) {
      if (upper(l.matdescra[0]) == 'H') stored.make_diagonal_real();
      for (const format f : all_formats) {
        // The capital alone is enough here: the small letters are given to square matrices only.
        if (f == format::sky && l.matdescra[0] == 'T' && stored.rows != stored.cols) continue;  // always square
        const int64_t n = one_of(std::vector{0, 1, 3, 45});
        const T alpha = one_of(alphas), beta = one_of(betas);
        // A failed assertion leaves just this lambda, so the remaining letters are still tried.
        ASSERT_TRUE(this->product(f, stored, l, n, alpha, beta))
            << f << " " << l.transa << l.matdescra << ", " << n << " columns, alpha " << alpha << ", beta " << beta
            << ", " << threads << " threads";
      }
    };
    for (const auto* stored : {&square, &one})
      for_each_letters("GSHTADgshtad", [&](const letters& l) { check(*stored, l); });
    // Rectangular matrices get just the kinds that make sense for them; symmetric, Hermitian and
    // antisymmetric ones have to be square.
    for (const auto* stored : {&tall, &wide}) for_each_letters("GTD", [&](const letters& l) { check(*stored, l); });
  }
}

TYPED_TEST(sparse_formats, solves) {
  using T = typename TypeParam::value;
  auto square = sparse_matrix<T>::random(9, 9), one = sparse_matrix<T>::random(1, 1, 3, 1);
  // A solve divides by the diagonal, so it is strengthened before use to keep the results
  // comparable with the reference.
  square.dominate_diagonal();
  one.dominate_diagonal();
  std::mt19937 random(1);
  // The X names no kind of matrix; meant says what a solve makes of it and of G and S.
  for (const auto& stored : {square, one})
    for_each_letters("TtDGSX", [&](const letters& l) {
      for (const format f : all_formats) {
        const int64_t n = std::vector{0, 1, 3, 45}[random() % 4];
        const T alpha = std::vector{T(1), random_numbers<T>(7)(), T(0)}[random() % 3];
        // Drawn for each call, so that both ways of passing the right side meet many combinations
        // of letters and column counts.
        const bool in_place = random() % 2;
        ASSERT_TRUE(this->solve(f, stored, l, n, alpha, in_place))
            << f << " " << l.transa << l.matdescra << ", " << n << " columns, alpha " << alpha
            << (in_place ? ", in place" : "");
      }
    });
}

// Teams that the work deserves, diagonals near and far, and entries that reach over several threads' parts
TYPED_TEST(sparse_formats, larger_matrices) {
  using T = typename TypeParam::value;
  // 41 neighbouring diagonals, from -20 to 20, in contrast to grid, whose nine lie up to 1200 away
  // from the main one in a matrix of 1300.
  std::vector<int64_t> band;
  for (int64_t d = -20; d <= 20; ++d) band.push_back(d);
  auto scattered = sparse_matrix<T>::random(1100, 1100, 2, 0.002), few = sparse_matrix<T>::random(7, 7),
       grid = sparse_matrix<T>::banded(1300, {0, 1, -1, 50, -50, -600, 600, -1200, 1200}),
       dense_band = sparse_matrix<T>::banded(1100, band), full = sparse_matrix<T>::random(60, 60, 3, 1);
  // The matrices are shared by all the letters below, so they are prepared once for both needs: a
  // strong diagonal for the solves and a real one for "HUNC".
  for (auto* stored : {&scattered, &few, &grid, &dense_band, &full}) {
    stored->dominate_diagonal();
    stored->make_diagonal_real();
  }

  const with_threads budget(8, true);
  for (const format f : all_formats)
    for (const char transa : {'N', 'C'}) {
      // The symmetric case goes through mm with 5 columns, the others through mv. The result is
      // never NaN beforehand here, since beta is 3.
      for (const auto* stored : {&scattered, &grid, &full})
        for (const char* matdescra : {"GLNF", "SLNF", "HUNC", "TUUF", "ALNC"})
          EXPECT_TRUE(this->product(f, *stored, {transa, matdescra}, matdescra[0] == 'S' ? 5 : 0, T(2), T(3)))
              << f << transa << matdescra;
      for (const char* matdescra : {"TLNF", "TUNC"}) {
        for (const auto* stored : {&grid, &dense_band})
          EXPECT_TRUE(this->solve(f, *stored, {transa, matdescra}, 0, T(2))) << f << transa << matdescra;
        // Seven unknowns with 4001 right sides: here the work to share lies in the columns, while
        // the solves above have one vector and many rows.
        EXPECT_TRUE(this->solve(f, few, {transa, matdescra}, 4001, T(2))) << f << transa << matdescra;
      }
    }
}

TYPED_TEST(sparse_formats, short_forms) {
  using T = typename TypeParam::value;
  auto stored = sparse_matrix<T>::random(9, 9);
  // Needed by the triangular solves at the end; the products do not depend on it.
  stored.dominate_diagonal();
  const auto x = operand<T>::random(9, 1, false, 5);
  const typename TypeParam::index m = 9;
  for (const format f : {format::coo, format::dia})
    for (const char base : {'F', 'C'}) {
      // Coordinates have separate routines for indices from one and from zero. run takes a single
      // form for diagonals, so a second round would repeat the first.
      if (f == format::dia && base == 'C') continue;
      // Takes the same call in three spellings, runs the one that fits f and base, and returns the
      // result. The callers bind the letters and the size, and run adds the arrays and both
      // vectors.
      const auto run = [&](auto&& coo_from_one, auto&& coo_from_zero, auto&& dia) {
        operand<T> y(9, 1, false);
        // The short forms take no beta and must overwrite the result; NaN shows when they add to
        // it instead.
        y.memory.fill(nan_value<T>());
        this->with_arrays(f, stored, {'N', std::string("G__") + base}, [&](auto, auto... a) {
          // with_arrays compiles this lambda for skylines too, whose two arrays fit none of the
          // calls, so that case is dropped at compile time. Coordinates and diagonals both pass
          // values and three index pointers, so either call compiles with either set and the
          // choice can be made at run time.
          if constexpr (sizeof...(a) == 4)
            f == format::dia
                ? dia(a..., x.ptr(), y.ptr())
                : (base == 'F' ? coo_from_one(a..., x.ptr(), y.ptr()) : coo_from_zero(a..., x.ptr(), y.ptr()));
        });
        return y;
      };
      for (const char transa : {'N', 't', 'C', '*'}) {
        const auto y =
            run([&](auto... a) { coogemv(&transa, &m, a...); }, [&](auto... a) { cspblas_coogemv(&transa, &m, a...); },
                [&](auto... a) { diagemv(&transa, &m, a...); });
        // The reference is told alpha 1 and beta 0, which the short form implies. With beta zero
        // the earlier content has no part in the result, so y itself can stand in for it.
        EXPECT_TRUE(is_product(y, stored, {transa, "GLNF"}, T(1), x, T(0), y)) << f << base << transa;
      }
      for (const char uplo : {'l', 'U', '*'}) {
        const auto y =
            run([&](auto... a) { coosymv(&uplo, &m, a...); }, [&](auto... a) { cspblas_coosymv(&uplo, &m, a...); },
                [&](auto... a) { diasymv(&uplo, &m, a...); });
        // The symmetric short form takes no letter for the diagonal, so the reference gets N, a
        // stored one.
        EXPECT_TRUE(is_product(y, stored, {'N', {'S', uplo, 'N', 'F'}}, T(1), x, T(0), y)) << f << base << uplo;
        for (const char transa : {'N', 't', 'C', '*'})
          for (const char diag : {'n', 'U', '*'}) {
            const auto z = run([&](auto... a) { cootrsv(&uplo, &transa, &diag, &m, a...); },
                               [&](auto... a) { cspblas_cootrsv(&uplo, &transa, &diag, &m, a...); },
                               [&](auto... a) { diatrsv(&uplo, &transa, &diag, &m, a...); });
            // The solves have an implied alpha of 1, and their three letters are spread over
            // transa and the descriptor for the reference.
            EXPECT_TRUE(is_solution(z, stored, {transa, {'T', uplo, diag, 'F'}}, T(1), x))
                << f << uplo << transa << diag;
          }
      }
    }
}

// Also those that have tests of their own: users change from one format to another.
TYPED_TEST(sparse_formats, hold_the_same_matrix) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  auto stored = sparse_matrix<T>::random(12, 12);
  stored.dominate_diagonal();
  // The order must be a multiple of the block size: 12 rows in blocks of 3 make 4 block rows.
  const I m = 12, lb = 3, blocks = m / lb;
  const T alpha(2), beta(3);
  const auto x = operand<T>::random(m, 1, false, 5), before = operand<T>::random(m, 1, false, 6);
  // The index base is 1 because all the descriptors below end in F.
  const auto csr = to_csr<I>(stored, 1), csc = to_csc<I>(stored, 1), bsr = to_bsr<I>(stored, 1, lb);
  // Plain and transposed triangles mean the same in each format, skylines included, so these
  // letters go to the reference without meant.
  for (const letters& l : {letters{'N', "TLNF"}, {'T', "TLNF"}, {'N', "TUUF"}, {'T', "TUNF"}}) {
    const char *t = &l.transa, *d = l.matdescra.data();
    // multiply and solve already hold the letters, sizes and matrix, and get just the trailing
    // arguments. Both start from a copy of before, so no format sees the result of another.
    const auto check = [&](const char* name, auto&& multiply, auto&& solve) {
      auto y = before, z = before;
      multiply(x.ptr(), &beta, y.ptr());
      solve(x.ptr(), z.ptr());
      EXPECT_TRUE(is_product(y, stored, l, alpha, x, beta, before)) << name << l.transa << l.matdescra;
      EXPECT_TRUE(is_solution(z, stored, l, alpha, x)) << name << l.transa << l.matdescra;
    };
    const auto check_rows = [&](const char* name, const auto& a, auto&& mv, auto&& sv) {
      // Returns a call that puts the four row arrays in front of whatever follows. run is copied
      // because the closure outlives this call; a is held by reference and belongs to the test
      // body.
      const auto with_arrays = [&](auto&& run) {
        return [&, run](auto... all) { run(a.val.data(), a.indx.data(), a.pntrb.data(), a.pntre(), all...); };
      };
      check(name, with_arrays(mv), with_arrays(sv));
    };
    check_rows(
        "csr", csr, [&](auto... a) { csrmv(t, &m, &m, &alpha, d, a...); },
        [&](auto... a) { csrsv(t, &m, &alpha, d, a...); });
    check_rows(
        "csc", csc, [&](auto... a) { cscmv(t, &m, &m, &alpha, d, a...); },
        [&](auto... a) { cscsv(t, &m, &alpha, d, a...); });
    // The block routines count in blocks, so they get 4 and 4 with the block size 3 where the
    // others get 12.
    check_rows(
        "bsr", bsr, [&](auto... a) { bsrmv(t, &blocks, &blocks, &lb, &alpha, d, a...); },
        [&](auto... a) { bsrsv(t, &blocks, &lb, &alpha, d, a...); });
    // This is the with_arrays of the fixture, not the local lambda of that name above.
    for (const format f : all_formats)
      this->with_arrays(f, stored, l, [&](auto routines, auto... a) {
        check((const char*[]){"coo", "dia", "sky"}[int(f)],
              [&](auto... all) { routines.mv(t, &m, &m, &alpha, d, a..., all...); },
              [&](auto... all) { routines.sv(t, &m, &alpha, d, a..., all...); });
      });
  }
}

TYPED_TEST(sparse_formats, other_letters_and_empty_sizes) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  const T none(0), two(2), nan = nan_value<T>(), x(1);
  const I zero = 0, one = 1, pntr[] = {1, 2};
  // The result starts at 3 and beta is 2 where there is one, so 6 means scaled and 3 means
  // untouched.
  const auto after = [&](auto&& run) {
    T y(3);
    run(&y);
    return y;
  };
  // a letter that names no matrix: the result is only scaled; with mm and coordinates not even that
  EXPECT_EQ(after([&](T* y) { coomv("N", &one, &one, &two, "XLNF", &x, &one, &one, &one, &x, &two, y); }), T(6));
  EXPECT_EQ(
      after([&](T* y) { coomm("N", &one, &one, &one, &two, "XLNF", &x, &one, &one, &one, &x, &one, &two, y, &one); }),
      T(3));
  // The arrays do describe a matrix, a single 1 on the main diagonal. Reading it in spite of the X
  // would give 2 * 1 * 1 + 2 * 3 = 8.
  EXPECT_EQ(after([&](T* y) { diamv("N", &one, &one, &two, "XLNF", &x, &one, &zero, &one, &x, &two, y); }), T(6));
  EXPECT_EQ(
      after([&](T* y) { diamm("N", &one, &one, &one, &two, "XLNF", &x, &one, &zero, &one, &x, &one, &two, y, &one); }),
      T(6));
  // no entries and no diagonals
  EXPECT_EQ(after([&](T* y) { coomv("N", &one, &one, &two, "GLNF", &x, &one, &one, &zero, &x, &two, y); }), T(6));
  EXPECT_EQ(after([&](T* y) { diamv("N", &one, &one, &two, "GLNF", &x, &one, &zero, &zero, &x, &two, y); }), T(6));
  // skylines leave the result when a size is zero, and read neither A nor B when alpha is
  EXPECT_EQ(after([&](T* y) { skymv("N", &one, &zero, &two, "TLNF", &x, pntr, &x, &two, y); }), T(3));
  // One NaN that is read, even if multiplied by the zero alpha, would turn the result into NaN,
  // which equals nothing.
  EXPECT_EQ(after([&](T* y) { skymv("N", &one, &one, &none, "TLNF", &nan, pntr, &nan, &two, y); }), T(6));
  // A solve has no beta, so with alpha zero the result is set to zero and not scaled.
  EXPECT_EQ(after([&](T* y) { skysv("N", &one, &none, "TLNF", &nan, pntr, &nan, y); }), T(0));
  for (const char* d : {"TLNF", "DLNF"}) {
    // With no rows a solve must not write at all, for the triangle as for the diagonal.
    EXPECT_EQ(after([&](T* y) { coosv("N", &zero, &two, d, &x, &one, &one, &zero, &x, y); }), T(3));
    EXPECT_EQ(after([&](T* y) { diasv("N", &zero, &two, d, &x, &one, &zero, &zero, &x, y); }), T(3));
    EXPECT_EQ(after([&](T* y) { skysv("N", &zero, &two, d, &x, pntr, &x, y); }), T(3));
    // a missing diagonal divides by zero
    EXPECT_FALSE(
        std::isfinite(std::abs(after([&](T* y) { coosv("N", &one, &two, d, &x, &one, &one, &zero, &x, y); }))));
    // The quotient may come out infinite or NaN, for complex values in either part, so the test
    // asks just that the magnitude is not finite.
    EXPECT_FALSE(
        std::isfinite(std::abs(after([&](T* y) { diasv("N", &one, &two, d, &x, &one, &zero, &zero, &x, y); }))));
  }
}

TYPED_TEST(sparse_formats, a_team_and_a_result_without_rows) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  const with_threads team(8, true);
  const I m = 2000, zero = 0, one = 1, two = 2;
  // Equal pointers throughout make 2000 empty rows, counted from one.
  const std::vector<I> pntr(m + 1, 1), rows(m, 1);
  const I *begins = pntr.data(), *ends = begins + 1;
  // Two columns of m elements, as csrmm reads with a leading dimension of m. The same memory also
  // serves as the values of A.
  const std::vector<T> x(2 * m, T(1));
  const T alpha(2), beta(0), *a = x.data();
  T y(3);
  // k is the length of the result, or the block size with the bsr routines; zero and negative both
  // mean that there is nothing to write.
  for (const I k : {0, -1}) {
    // beta is zero, so a routine that clears even one element of the result would turn y from 3
    // into 0.
    csrmv("T", &m, &k, &alpha, "GLNF", a, begins, begins, ends, a, &beta, &y);
    csrmm("T", &m, &two, &k, &alpha, "GLNF", a, begins, begins, ends, a, &m, &beta, &y, &one);
    cscmv("N", &k, &m, &alpha, "GLNF", a, begins, begins, ends, a, &beta, &y);
    coomv("T", &m, &k, &alpha, "GLNF", a, rows.data(), rows.data(), &zero, a, &beta, &y);
    bsrmv("T", &m, &m, &k, &alpha, "GLNF", a, begins, begins, ends, a, &beta, &y);
    bsrgemv("T", &m, &k, a, begins, begins, a, &y);
    bsrsymv("L", &m, &k, a, begins, begins, a, &y);
  }
  // Checked once after both rounds, as none of the calls may have changed y.
  EXPECT_EQ(y, T(3));
}

TYPED_TEST(sparse_formats, the_identity_needs_no_arrays) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  // The count claims five entries while the index and value pointers are null, so looking at any
  // entry would dereference null.
  const I m = 3, one = 1, count = 5, *no_indices = nullptr;
  const T alpha(2), beta(1), x[] = {T(1), T(2), T(3)}, *no_values = nullptr;
  // Returns the last of three elements. With x = 3, alpha 2 and an old value of 1 a solve gives 2
  // * 3 = 6 and a product 2 * 3 + 1 * 1 = 7.
  const auto last = [](auto&& run) {
    T y[] = {T(1), T(1), T(1)};
    run(y);
    return y[2];
  };
  EXPECT_EQ(last([&](T* y) { coosv("N", &m, &alpha, "DLUF", no_values, no_indices, no_indices, &count, x, y); }), T(6));
  EXPECT_EQ(last([&](T* y) {
              coosm("T", &m, &one, &alpha, "DLUF", no_values, no_indices, no_indices, &count, x, &m, y, &m);
            }),
            T(6));
  EXPECT_EQ(
      last([&](T* y) { coomv("N", &m, &m, &alpha, "DLUF", no_values, no_indices, no_indices, &count, x, &beta, y); }),
      T(7));
  // One block of order 3, so the unit diagonal has to cover the inside of the block as well.
  EXPECT_EQ(last([&](T* y) {
              bsrmv("T", &one, &one, &m, &alpha, "DLUF", no_values, no_indices, no_indices, no_indices, x, &beta, y);
            }),
            T(7));
  EXPECT_EQ(last([&](T* y) { diamv("N", &m, &m, &alpha, "DLUF", no_values, &m, no_indices, &count, x, &beta, y); }),
            T(7));
  // For a skyline a general matrix counts as the identity too, the rule that meant applies, so
  // "GLNF" also has to leave the arrays alone.
  for (const char* kind : {"DLUF", "GLNF"})
    EXPECT_EQ(last([&](T* y) { skymv("N", &m, &m, &alpha, kind, no_values, no_indices, x, &beta, y); }), T(7));
}

TYPED_TEST(sparse_formats, without_memory) {
  using T = typename TypeParam::value;
  const with_threads budget(4);
  // Coordinates come twice, sparsely and densely filled.
  for (const auto& filled : {std::pair{format::coo, 0.1}, {format::coo, 0.6}, {format::dia, 0.4}, {format::sky, 0.4}})
    for (const char transa : {'N', 'C'})
      for (const char* matdescra : {"TLNF", "TUUC", "SLNF"}) {
        const format f = filled.first;
        auto stored = sparse_matrix<T>::random(40, 40, 1, filled.second);
        stored.dominate_diagonal();
        ::testing::AssertionResult product = ::testing::AssertionSuccess(), solve = product;
        // The first lambda makes the calls and the second judges them, naming the allocation in
        // the message. The results therefore live outside both.
        with_failing_allocations(
            [&] {
              product = this->product(f, stored, {transa, matdescra}, 0, T(2), T(3));
              solve = this->solve(f, stored, {transa, matdescra}, 3, T(2));
            },
            [&](int64_t n) { EXPECT_TRUE(product && solve) << f << transa << matdescra << ", allocation " << n; });
      }
}

}  // namespace orvo::test
