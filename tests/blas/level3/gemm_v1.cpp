// The general product of the older generation
#include "blas/level3/gemm_v1.hpp"

#include "blas/level3/gemm.hpp"
#include "core/blas/level3.hpp"
#include "tests/support/matrix.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;

namespace {

constexpr char letters[] = {'N', 'T', 'C'};

template <class T>
class gemm_v1 : public ::testing::Test {
 protected:
  /// Operands for op(A) m x k and op(B) k x n, and what alpha 2 makes of them
  struct problem {
    char transa, transb;
    int64_t m, n, k;
    T beta;
    matrix<T> a, b, c, expected;

    // A and B are stored in the shape their letter asks for, k x m for a transposed A, so that
    // op(A) is m x k either way. `expected` is computed here, once, by orvo_blas_xgemm.
    problem(char ta, char tb, int64_t m_, int64_t n_, int64_t k_, T beta_)
        : transa(ta),
          transb(tb),
          m(m_),
          n(n_),
          k(k_),
          beta(beta_),
          a(ta == 'N' ? matrix<T>::random(m, k, 3, 1) : matrix<T>::random(k, m, 3, 1)),
          b(tb == 'N' ? matrix<T>::random(k, n, 1, 2) : matrix<T>::random(n, k, 1, 2)),
          c(matrix<T>::random(m, n, 2, 3)),
          expected(c) {
      // With beta 0 the product may only overwrite C, and NaN exposes a read of it. `expected` was
      // copied before this fill, hence the second copy.
      if (beta == T(0)) c.fill(nan_value<T>());
      expected = c;
      orvo_blas_xgemm(transa, transb, m, n, k, T(2), a.ptr(), a.ld, b.ptr(), b.ld, beta, expected.ptr(), expected.ld);
    }
    gemm_call_v1<T> call(matrix<T>& result) const {
      return {transa, transb, m, n, k, T(2), a.ptr(), a.ld, b.ptr(), b.ld, beta, result.ptr(), result.ld};
    }
    ::testing::AssertionResult is_result(const matrix<T>& x) const {
      if (!x.padding_intact()) return ::testing::AssertionFailure() << "padding written";
      return near(x, expected, 8 * k);
    }
  };
  with_core core_;
};
TYPED_TEST_SUITE(gemm_v1, precisions);

}  // namespace

TYPED_TEST(gemm_v1, every_strategy_gives_the_product) {
  using T = TypeParam;
  // small blocks: several steps in every direction, the last ones short
  this->core_->panel_m = 24, this->core_->panel_n = 16, this->core_->panel_k = 32;
  // Asked after the panels are set, since the strategies below carry these sizes.
  const gemm_core_v1 core = gemm_ask_core_v1<T>();
  const auto sizes = core.sizes;
  using strategy = orvo_blas_gemm_v1_strategy<T>;
  // The three numbers are threads, grid rows and grid columns, and rows times columns gives the
  // threads: 6, 2, 3 puts six threads on a grid of 2 x 3.
  const std::pair<const char*, strategy> strategies[] = {
      {"rows", {orvo_blas_gemm_2d_balanced, 5, 5, 1, false, sizes}},
      {"dynamic grid", {orvo_blas_gemm_2d_balanced, 6, 2, 3, true, sizes}},
      {"blocked grid", {orvo_blas_gemm_2d_grid, 6, 3, 2, false, sizes}},
      {"A copy", {orvo_blas_gemm_2d_acopy, 6, 2, 3, false, sizes, packed_a}},
      {"B copy", {orvo_blas_gemm_2d_bcopy, 6, 2, 3, false, sizes, packed_b}},
      {"one B copy for all", {orvo_blas_gemm_2d_bcopy, 6, 6, 1, false, sizes, packed_b}},
      {"A and B copy", {orvo_blas_gemm_2d_abcopy, 6, 6, 1, false, sizes}},
  };
  // Against the panels set above, 131 x 77 x 70 leaves 11 rows, 13 columns and a depth of 6 for
  // the last steps. With 5 rows, a grid six rows high has more rows of threads than C has rows.
  for (const auto& [name, s] : strategies)
    for (const char transa : letters)
      for (const char transb : letters)
        for (const auto& [m, n, k] : {std::array<int64_t, 3>{131, 77, 70}, {5, 90, 33}, {90, 5, 1}}) {
          // Equal letters run with beta 0 and mixed ones with 0.5, so both cases are met without
          // another loop.
          const typename TestFixture::problem p(transa, transb, m, n, k, transa == transb ? T(0) : T(0.5));
          matrix<T> result = p.c;
          // The last argument stands in for the selection and returns `s` whatever it is asked.
          // `s` is a structured binding, which a C++17 lambda can't capture directly, hence `&s =
          // s`.
          const auto run = [&, &s = s] { gemm_run_v1<T>(p.call(result), 7, core, [&](int64_t) { return s; }); };
          run();  // one thread more than the strategy wants
          ASSERT_TRUE(p.is_result(result)) << name << ' ' << transa << transb << ' ' << m << " x " << n;
          // Here beta is 0 and p.c is NaN. It has to be restored before a run: otherwise a part
          // left unwritten after a failed allocation would still hold the right numbers of the run
          // before.
          if (transa == 'N' && transb == 'N')
            with_failing_allocations([&] { result = p.c, run(); },
                                     [&, name = name](int64_t i) {
                                       EXPECT_TRUE(p.is_result(result)) << name << " without allocation " << i;
                                     });
        }
}

TYPED_TEST(gemm_v1, the_driver_works_on_every_processor) {
  using T = TypeParam;
  struct processor {
    int code, family;
    bool later_model;
    int64_t cache;
  };
  for (const int threads : {8, 9, 24})
    for (const int support : {0, 1, 2})
      for (const processor& cpu : {processor{7, 0, false, 0},
                                   {2, 0, false, 0},
                                   {2, 0, true, 4 << 20},
                                   {2, 0, true, 1 << 20},
                                   {3, 0, false, 0},
                                   {4, 0, false, 0},
                                   {5, 0, false, 0},
                                   {0, 1, false, 0},
                                   {0, 2, false, 0}})
        for (const auto& [m, n, k] : {std::array<int64_t, 3>{301, 200, 60}, {300, 128, 50}, {40, 500, 20}}) {
          with_threads team(threads);
          // The driver below takes no core argument, so the processor reaches it only through
          // these settings. A round sets them all again, or values of the round before would carry
          // over.
          this->core_->api_support = support;
          this->core_->cpu_code = cpu.code;
          this->core_->tavrin_cpu = cpu.family == 0;
          this->core_->cpu_family = cpu.family;
          this->core_->cpuhasvlk = cpu.later_model;
          this->core_->cache_size[1] = cpu.cache;
          // Guards the test itself: a size below the team threshold would say little about the
          // strategies.
          ASSERT_TRUE(gemm_deserves_team_v1<T>(gemm_ask_core_v1<T>(), threads, m, n, k));
          const typename TestFixture::problem p('N', 'T', m, n, k, T(0.5));
          matrix<T> result = p.c;
          orvo_blas_gemm_omp_driver_v1('N', 'T', m, n, k, T(2), p.a.ptr(), p.a.ld, p.b.ptr(), p.b.ld, p.beta,
                                       result.ptr(), result.ld);
          ASSERT_TRUE(p.is_result(result)) << "code " << cpu.code << " support " << support << ", " << m << " x " << n;
        }
}

TYPED_TEST(gemm_v1, only_scales_without_a_product) {
  using T = TypeParam;
  with_threads team(8);
  // A and B hold nothing but NaN, so a single read of either spoils C. 300 x 300 is enough for the
  // largest operands at depth 300.
  matrix<T> nan(300, 300);
  nan.fill(nan_value<T>());
  for (const int code : {4, 7})
    for (const auto& [m, n] : {std::pair<int64_t, int64_t>{300, 20}, {200, 250}})
      for (const T beta : {T(0), T(0.5)}) {
        this->core_->cpu_code = code;
        this->core_->api_support = 1;
        auto c = matrix<T>::random(m, n, 1, 3), expected = c;
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < m; ++i) expected(i, j) *= beta;
        auto deep = c;
        // The order counts: `expected` and `deep` are copied while C still holds numbers. With
        // beta 0 the call with alpha 0 thus starts from NaN, the one with depth 0 from ordinary
        // values.
        if (beta == T(0)) c.fill(nan_value<T>());
        orvo_blas_gemm_omp_driver_v1('N', 'N', m, n, 300, T(0), nan.ptr(), 300, nan.ptr(), 300, beta, c.ptr(), c.ld);
        orvo_blas_gemm_omp_driver_v1('N', 'N', m, n, 0, T(2), nan.ptr(), 300, nan.ptr(), 300, beta, deep.ptr(), c.ld);
        EXPECT_TRUE(near(c, expected, 1)) << "alpha 0";
        EXPECT_TRUE(near(deep, expected, 1)) << "depth 0";
      }
}

// --- plan

namespace {

// An expected plan: the driver and the grid for m x n x k and a team on one class of processor.
// `threads` may be less than `team`.
template <class T>
struct choice {
  int processor_class;
  int64_t m, n, k, team;
  void (*run)(const gemm_call_v1<T>&, const orvo_blas_gemm_v1_strategy<T>&, T*, int64_t, int64_t);
  int64_t threads, rows, columns;
};

template <class T>
void check(const std::vector<choice<T>>& choices) {
  for (const choice<T>& c : choices) {
    gemm_core_v1 core{};
    core.processor_class = c.processor_class;
    core.packs = true;
    // Only the selection runs, so no matrices are needed and the sizes can be as large as the
    // thresholds ask.
    const auto s = orvo_blas_gemm_select_strategy<T>(core, c.m, c.n, c.k, c.team);
    EXPECT_TRUE(s.run == c.run && s.threads == c.threads && s.grid_rows == c.rows && s.grid_cols == c.columns)
        << "class " << c.processor_class << ", " << c.m << " x " << c.n << " x " << c.k << " on " << c.team << ": "
        << s.threads << " threads, " << s.grid_rows << " x " << s.grid_cols;
  }
}

}  // namespace

TEST(gemm_v1_plan, strategies) {
  constexpr auto balanced = orvo_blas_gemm_2d_balanced<double>;
  constexpr auto grid = orvo_blas_gemm_2d_grid<double>;
  constexpr auto a_copy = orvo_blas_gemm_2d_acopy<double>;
  constexpr auto ab_copy = orvo_blas_gemm_2d_abcopy<double>;
  // On class 4 one row decides: 1000 x 1000 x 150 goes to `ab_copy` with 8 x 1, 999 rows to `grid`
  // with 2 x 4. On class 7 the grid follows the rows, 4 x 2 for 2000 and 8 x 1 for 4000, and a
  // team of 7 gets 7 x 1. Class 1 uses 8 of 9 threads.
  check<double>({
      {0, 1000, 1000, 100, 8, balanced, 8, 1, 8},
      {1, 9000, 3000, 512, 9, orvo_blas_gemm_2d_bcopy<double>, 8, 8, 1},
      {1, 128, 30, 51, 8, grid, 8, 8, 1},
      {2, 1000, 1000, 150, 5, balanced, 5, 1, 5},
      {4, 1000, 1000, 150, 8, ab_copy, 8, 8, 1},
      {4, 999, 1000, 150, 8, grid, 8, 2, 4},
      {4, 6000, 5000, 1024, 24, grid, 24, 2, 12},  // in blocks
      {4, 5000, 5000, 1024, 24, ab_copy, 24, 24, 1},
      {3, 2000, 2000, 2000, 16, a_copy, 16, 4, 4},
      {3, 1001, 200, 200, 8, a_copy, 8, 4, 2},
      {5, 1001, 200, 200, 8, a_copy, 8, 2, 4},
      {5, 1000, 200, 199, 8, grid, 8, 8, 1},
      {3, 300, 400, 100, 7, balanced, 7, 1, 7},
      {7, 2000, 1000, 201, 8, balanced, 8, 4, 2},
      {7, 4000, 1000, 201, 8, balanced, 8, 8, 1},
      {7, 2000, 1000, 201, 7, balanced, 7, 7, 1},
  });
  check<float>({{4, 9000, 5000, 1024, 24, orvo_blas_gemm_2d_grid<float>, 24, 2, 12},
                {4, 10000, 10000, 1024, 24, orvo_blas_gemm_2d_abcopy<float>, 24, 24, 1},
                {7, 2000, 1000, 100, 8, orvo_blas_gemm_2d_balanced<float>, 8, 4, 2},
                {3, 500, 500, 100, 7, orvo_blas_gemm_2d_grid<float>, 6, 2, 3}});
  using z = std::complex<double>;
  check<z>({{1, 300, 128, 50, 5, orvo_blas_gemm_2d_bcopy<z>, 4, 2, 2},
            {2, 300, 128, 50, 8, orvo_blas_gemm_2d_abcopy<z>, 8, 8, 1},
            {3, 500, 500, 500, 16, orvo_blas_gemm_2d_bcopy<z>, 16, 4, 4},
            {5, 500, 500, 500, 16, orvo_blas_gemm_2d_grid<z>, 16, 4, 4}});
}

TEST(gemm_v1_plan, small_products_stay_on_one_thread) {
  gemm_core_v1 plain{}, tuned{};
  tuned.processor_class = 5;
  // The amount of work alone doesn't decide: 16 x 16 x 16 is 4096 and gets no team, 17 x 16 x 5 is
  // 1360 and gets one, while a depth of 4 is refused even at 100 x 100.
  EXPECT_FALSE(gemm_deserves_team_v1<double>(plain, 8, 16, 16, 16));
  EXPECT_TRUE(gemm_deserves_team_v1<double>(plain, 8, 17, 16, 5));
  EXPECT_FALSE(gemm_deserves_team_v1<double>(plain, 8, 100, 100, 4));
  EXPECT_FALSE(gemm_deserves_team_v1<double>(plain, 1, 1000, 1000, 1000));
  EXPECT_FALSE(gemm_deserves_team_v1<double>(tuned, 8, 20, 20, 20));
  EXPECT_TRUE(gemm_deserves_team_v1<double>(tuned, 8, 20, 20, 129));
  EXPECT_FALSE(gemm_deserves_team_v1<float>(tuned, 8, 8, 1000, 1000));  // too few rows
  EXPECT_FALSE(gemm_deserves_team_v1<std::complex<float>>(tuned, 16, 33, 5, 100));
  EXPECT_TRUE(gemm_deserves_team_v1<std::complex<float>>(tuned, 16, 33, 6, 100));
}
