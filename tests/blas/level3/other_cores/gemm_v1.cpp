// The general product of the older generation
#include "blas/level3/other_cores/gemm_v1.hpp"

#include "core/blas/test_seam.h"
#include "tests/support/products.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;

namespace {

template <class T>
class gemm_v1 : public ::testing::Test {
 protected:
  // C is handed in apart from the case, so the call writes to the caller's matrix and p.c stays as
  // the starting value for the next run.
  static gemm_call<T> call(const product_case<T>& p, matrix<T>& c) {
    return {p.transa, p.transb, p.m, p.n, p.k, p.alpha, p.a.ptr(), p.a.ld, p.b.ptr(), p.b.ld, p.beta, c.ptr(), c.ld};
  }
  with_core core_;
  with_answers<orvo_blas_answers> blas_{orvo_blas_seam};
};
TYPED_TEST_SUITE(gemm_v1, precisions);

}  // namespace

TYPED_TEST(gemm_v1, every_strategy_gives_the_product) {
  using T = TypeParam;
  // small blocks: several steps in every direction, the last ones short
  this->blas_->panel_m = 24;
  this->blas_->panel_n = 16;
  this->blas_->panel_k = 32;
  // Asked only after the panel answers above are set, because the block sizes that go into each
  // strategy are taken from this core.
  const gemm_core_v1 core = gemm_ask_core_v1<T>();
  const auto sizes = core.sizes;
  using strategy = orvo_blas_gemm_v1_strategy<T>;
  // The first number of an entry is the thread count and equals the product of the two that
  // follow, as in 6 = 2 x 3. An entry that breaks this would describe a grid with idle or missing
  // threads.
  const std::pair<const char*, strategy> strategies[] = {
      {"rows", {orvo_blas_gemm_2d_balanced, 5, 5, 1, false, sizes}},
      {"dynamic grid", {orvo_blas_gemm_2d_balanced, 6, 2, 3, true, sizes}},
      {"blocked grid", {orvo_blas_gemm_2d_grid, 6, 3, 2, false, sizes}},
      {"A copy", {orvo_blas_gemm_2d_acopy, 6, 2, 3, false, sizes, packed_a}},
      {"B copy", {orvo_blas_gemm_2d_bcopy, 6, 2, 3, false, sizes, packed_b}},
      {"one B copy for all", {orvo_blas_gemm_2d_bcopy, 6, 6, 1, false, sizes, packed_b}},
      {"A and B copy", {orvo_blas_gemm_2d_abcopy, 6, 6, 1, false, sizes}},
  };
  // Against the panels set above, 131 rows are five times 24 and 11 more, 77 columns four times 16
  // and 13 more, and a depth of 70 twice 32 and 6 more. The other two sizes have only 5 rows or 5
  // columns, fewer than the 6 threads of most entries.
  for (const product_size& size : {product_size{131, 77, 70}, {5, 90, 33}, {90, 5, 1}})
    for_product_cases<T>(size, [&](const product_case<T>& p) {
      for (const auto& [name, s] : strategies) {
        // Declared outside run, so that check can look at what the latest run left behind.
        matrix<T> c = p.c;
        const auto run = [&, &s = s] {
          // run is repeated with failing allocations, and each call applies beta to C. Without
          // this reset a second run would start from the first one's result.
          c = p.c;
          testing::internal::CaptureStderr();
          gemm_run_v1<T>(this->call(p, c), 7, core, [&](int64_t) { return s; });  // one thread more than it wants
          const std::string warning = testing::internal::GetCapturedStderr();
          // Silence is fine, but text on stderr must name the routine of this precision, for
          // instance DGEMM: for double.
          const std::string routine = orvo::upper(orvo::scalar_traits<T>::letter) + std::string("GEMM:");
          EXPECT_TRUE(warning.empty() || warning.find(routine) != std::string::npos) << warning;
        };
        // The number is the allocation that failed, and -1 stands for the run in which none was
        // made to fail.
        const auto check = [&, name = name](int64_t n) { EXPECT_TRUE(p.correct(c)) << name << ' ' << n; };
        run();
        check(-1);
        if (p.transa == p.transb) with_failing_allocations(run, check);
      }
    });
}

// Tries each product with 3 team sizes, 3 levels of support and 9 processors, 243 calls for each
// precision. The processor is described wholly through the answers in core_, so the test doesn't
// depend on the machine it runs on.
TYPED_TEST(gemm_v1, the_driver_works_on_every_processor) {
  using T = TypeParam;
  struct processor {
    int code, family;
    bool later_model;
    int64_t cache;
  };
  for (const product_size& size : {product_size{301, 200, 60}, {300, 128, 50}, {40, 500, 20}}) {
    const product_case<T> p('N', 'T', size, T(2), T(0.5));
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
                                     {0, 2, false, 0}}) {
          with_threads team(threads);
          this->blas_->api_support = support;
          this->core_->cpu_code = cpu.code;
          // Entries with family 0 are told apart by their code. The two with another family have
          // code 0 and clear this flag.
          this->core_->tavrin_cpu = cpu.family == 0;
          this->core_->cpu_family = cpu.family;
          this->core_->cpuhasvlk = cpu.later_model;
          this->core_->cache_size[1] = cpu.cache;
          // Makes sure first that the size is one for which a team is chosen, so that the driver
          // is judged on work it would be given.
          ASSERT_TRUE(gemm_deserves_team_v1<T>(gemm_ask_core_v1<T>(), threads, p.m, p.n, p.k));
          ASSERT_TRUE(p.correct(p.result(orvo_blas_gemm_omp_driver_v1<T>)))
              << "code " << cpu.code << ", support " << support << ", " << threads << " threads";
        }
  }
}

TYPED_TEST(gemm_v1, only_scales_without_a_product) {
  using T = TypeParam;
  with_threads team(8);
  this->blas_->api_support = 1;
  for (const int code : {4, 7})
    for (const product_size& size : {product_size{300, 20, 300}, {200, 250, 300}, {300, 20, 0}, {200, 250, 0}})
      for (const T beta : {T(0), T(0.5), T(1)}) {
        this->core_->cpu_code = code;
        // The product vanishes for one of two reasons: with k = 0 alpha is 2 but there is nothing
        // to sum, otherwise alpha is 0. Either way C must become beta * C, which means cleared,
        // halved or left alone for the three values of beta.
        const product_case<T> p('N', 'N', size, size.k == 0 ? T(2) : T(0), beta);
        EXPECT_TRUE(p.correct(p.result(orvo_blas_gemm_omp_driver_v1<T>)));
      }
}

// --- plan

namespace {

template <class T>
struct choice {
  int processor_class;
  int64_t m, n, k, team;
  // Compared by address only. The plan tests never call it.
  void (*run)(const gemm_call<T>&, const orvo_blas_gemm_v1_strategy<T>&, T*, int64_t, int64_t);
  int64_t threads, rows, columns;
};

template <class T>
void check(const std::vector<choice<T>>& choices) {
  for (const choice<T>& c : choices) {
    // Value-initialised, so whatever isn't set below is zero and the choice rests on the class,
    // the sizes and the team alone.
    gemm_core_v1 core{};
    core.processor_class = c.processor_class;
    core.packs = true;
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
  // Several neighbours differ in one number to pin down a limit: in class 4, 1000 rows copy A and
  // B while 999 rows go to a 2 x 4 grid. A team need not be used up: 9 threads on the second entry
  // become 8. In class 7, 8 threads form 4 x 2, but 7, being prime, can only form 7 x 1.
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
  // The limits depend on the precision. In class 4 double already copies both matrices at 5000 x
  // 5000 x 1024, while float still uses the grid at 9000 x 5000.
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
  // The number of multiplications alone doesn't decide: 16 x 16 x 16 = 4096 stays on one thread,
  // yet 17 x 16 x 5 = 1360 gets a team, and 100 x 100 x 4 = 40000 again does not.
  EXPECT_FALSE(gemm_deserves_team_v1<double>(plain, 8, 16, 16, 16));
  EXPECT_TRUE(gemm_deserves_team_v1<double>(plain, 8, 17, 16, 5));
  EXPECT_FALSE(gemm_deserves_team_v1<double>(plain, 8, 100, 100, 4));
  EXPECT_FALSE(gemm_deserves_team_v1<double>(plain, 1, 1000, 1000, 1000));
  EXPECT_FALSE(gemm_deserves_team_v1<double>(tuned, 8, 20, 20, 20));
  EXPECT_TRUE(gemm_deserves_team_v1<double>(tuned, 8, 20, 20, 129));
  EXPECT_FALSE(gemm_deserves_team_v1<float>(tuned, 8, 8, 1000, 1000));  // too few rows
  // One column more tips the answer: 33 x 5 x 100 = 16500 stays on one thread, 33 x 6 x 100 =
  // 19800 is divided.
  EXPECT_FALSE(gemm_deserves_team_v1<std::complex<float>>(tuned, 16, 33, 5, 100));
  EXPECT_TRUE(gemm_deserves_team_v1<std::complex<float>>(tuned, 16, 33, 6, 100));
}
