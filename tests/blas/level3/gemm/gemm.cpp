/*
 * Tests general matrix products at the level of the exported routines: results, repeatability,
 * failing allocations and refused arguments. The fixture sets a team of 8 and holds the settings
 * of both the core and the BLAS layer, which the tests change before a product to steer it to a
 * plan. A product_case owns the operands, runs the routine it is given and judges the result. The
 * last two tests stand outside the fixture and set up their own guards.
 */
#include "blas/level3/gemm/gemm.hpp"

#include <omp.h>

#include <cstring>

#include "core/blas/test_seam.h"
#include "orvo/blas.h"
#include "tests/support/long_sides.hpp"
#include "tests/support/products.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;

template <class T>
class gemm : public ::testing::Test {
 protected:
  // The result is computed and judged in one step, and a failure names the situation and the
  // processor code, since many calls share this line.
  void check(const product_case<T>& product, const char* where) {
    EXPECT_TRUE(product.correct(product.result(orvo_blas_gemm<T>))) << where << ", processor code " << core_->cpu_code;
  }
  with_threads threads_{8};
  with_core core_;
  with_answers<orvo_blas_answers> blas_{orvo_blas_seam};
};
TYPED_TEST_SUITE(gemm, precisions);

struct road {
  int cpu_code;
  std::vector<product_size> sizes;
};

// With 8 threads and packed modes these reach every plan of every processor code.
static const road roads[] = {
    {7, {{150, 33, 60}, {8, 96, 384}, {1000, 5, 60}, {96, 8, 384}, {1304, 17, 1304}, {1000, 4000, 5}}},
    {5, {{10, 5, 3072}, {5, 10, 3072}, {768, 200, 17}, {24, 8, 3072}, {17, 72, 120}}},
    {4, {{17, 72, 120}}},
    {6,
     {{600, 10, 400, true},
      {136, 96, 100, true},
      {8, 96, 400, true},
      {17, 17, 96, true},
      {100, 60, 300},
      {5, 5, 384},
      {64, 64, 800}}},
};

TYPED_TEST(gemm, every_plan) {
  for (const road& r : roads)
    for (const product_size& size : r.sizes)
      for_product_cases<TypeParam>(size, [&](const auto& product) {
        this->core_->cpu_code = r.cpu_code;
        // Must be set anew for each product, because the later steps of this function leave it
        // false.
        this->blas_->packed_modes = true;
        this->check(product, "shared panels");
        // Leaves this function and not the test. The three further checks run just for products
        // whose two letters agree, which saves time over all nine pairs.
        if (orvo::upper(product.transa) != orvo::upper(product.transb)) return;
#pragma omp parallel num_threads(2)
#pragma omp single
        this->check(product, "planned for a team, but alone inside another region");
        this->blas_->packed_modes = false;
        this->check(product, "operands as they are");
        // Lasts to the end of this function, so the next product starts with the team of the
        // fixture again.
        with_threads more(12);
        this->check(product, "more threads than cores");
      });
}

TYPED_TEST(gemm, long_sides) {
  using T = TypeParam;
  for_long_sides<T>([&](int64_t length, int64_t x, int64_t y) {
    // The long side stands for the rows twice, for the columns twice and for the depth once, with
    // the two short sides swapped where it appears twice.
    for (const product_size& size :
         {product_size{length, x, y}, {length, y, x}, {x, length, y}, {y, length, x}, {x, y, length}})
      for (const char* letters : {"NN", "TC"}) this->check({letters[0], letters[1], size, T(2), T(0.5)}, "a long side");
  });
}

// Several steps in every direction, and blocks of C that need different numbers of them
TYPED_TEST(gemm, small_panels) {
  const auto check = [&](const product_size& size) {
    for_product_cases<TypeParam>(size, [&](const auto& product) { this->check(product, "small panels"); });
  };
  // The local function hides the check of the fixture, and this reference reaches the core's
  // settings directly, while the panel limits belong to the BLAS layer.
  orvo_test_seam& core = orvo_core_seam;
  this->blas_->packed_modes = true;
  core.cpu_code = 6;
  this->blas_->panel_m = 16;
  this->blas_->panel_n = 24;
  this->blas_->panel_k = 32;
  for (const product_size& size : {product_size{136, 96, 100, true}, {8, 96, 400, true}, {137, 203, 100, true}})
    check(size);
  // Larger limits suit the larger product: its depth of 1008 still needs more than three steps of
  // 300.
  this->blas_->panel_m = 100;
  this->blas_->panel_n = 72;
  this->blas_->panel_k = 300;
  check({1008, 700, 1008, true});
  core.fast_memory = 0;
  check({1008, 500, 1008, true});
}

// More threads than cores keep each other waiting, and so hand over many rows and columns.
TYPED_TEST(gemm, the_same_bits_whichever_thread_computes_them) {
  const with_threads many(24);
  for (const product_size& size : {product_size{1000, 900, 700}, {100, 8000, 700}}) {
    const product_case<TypeParam> product('N', 'T', size, TypeParam(2), TypeParam(0.5));
    const auto first = product.result(orvo_blas_gemm<TypeParam>);
    // The first result is judged by tolerance, so the byte comparisons below cannot pass on a
    // result that is wrong in the same way each time.
    EXPECT_TRUE(product.correct(first));
    for (int k = 0; k < 8; ++k) {
      const auto again = product.result(orvo_blas_gemm<TypeParam>);
      // Comparing bytes is stricter than ==, which would take 0 and -0 for equal.
      EXPECT_EQ(memcmp(again.ptr(), first.ptr(), first.data.size() * sizeof(TypeParam)), 0);
    }
  }
}

TYPED_TEST(gemm, without_a_product_c_is_only_scaled) {
  using T = TypeParam;
  // With depth 0 there is nothing to multiply by alpha, but a routine that forms infinity times
  // zero anyway would leave NaN in C.
  const T infinite(std::numeric_limits<orvo::real_of<T>>::infinity());
  this->blas_->packed_modes = true;
  for (const int code : {5, 6, 7})
    for (const T beta : {T(0), T(0.5)}) {
      this->core_->cpu_code = code;
      this->check({'N', 'T', {137, 203, 100, true}, T(0), beta}, "alpha 0");
      this->check({'N', 'T', {100, 60, 300}, T(0), beta}, "alpha 0");
      this->check({'N', 'T', {137, 203, 0}, T(2), beta}, "depth 0");
      for (const int64_t n : {7, 203}) this->check({'N', 'T', {n, n, 0}, infinite, beta}, "depth 0, infinite alpha");
    }
}

TYPED_TEST(gemm, one_row_one_column_depth_one) {
  for (const product_size& size : {product_size{1, 300, 200}, {300, 1, 200}, {65, 130, 1}, {64, 140, 1}, {1, 1, 1}})
    for_product_cases<TypeParam>(size, [&](const auto& product) {
      // Shapes with a side of one must give correct results even when memory is refused.
      with_failing_allocations([&] { this->check(product, "vectors"); }, [](int64_t) {});
    });
}

TYPED_TEST(gemm, lost_allocations) {
  using T = TypeParam;
  const auto check = [&](const product_size& size) {
    const product_case<T> product('T', 'N', size, T(2), T(0.5));
    with_failing_allocations([&] { this->check(product, "without some memory"); }, [](int64_t) {});
  };
  // These two run before packed modes are switched on, so they meet the plans for operands used as
  // they are.
  for (const int64_t rows : {20, 300}) check({rows, 8, 9600});  // layers of the depth
  this->blas_->packed_modes = true;
  for (const auto& [code, size] : {std::pair<int, product_size>{6, {64, 64, 800}},
                                   {6, {136, 96, 100, true}},
                                   {6, {8, 96, 400, true}},
                                   {7, {96, 8, 384}}}) {
    this->core_->cpu_code = code;
    check(size);
  }
}

// The older generation packs where the newer one has no such mode.
TEST(gemm_generations, the_core_decides) {
  with_threads threads(8);
  with_core core;
  with_answers blas(orvo_blas_seam);
  core->cpu_code = 3;
  blas->api_support = 1;
  const product_case<double> product('N', 'C', {1001, 200, 200}, 2.0, 1.0);
  for (const int version : {1, 2}) {
    blas->api_version = version;
    // The counter adds up over calls, so it is cleared before each version. Version 1 must
    // allocate for this product and version 2 must not.
    core->allocations = 0;
    EXPECT_TRUE(product.correct(product.result(orvo_blas_gemm<double>)));
    EXPECT_EQ(core->allocations > 0, version == 1);
  }
}

// A thread's part of a refused call may look sound, or every thread may refuse its own.
TEST(gemm_arguments, refused_once_and_nothing_touched) {
  using T = std::complex<double>;
  const with_threads threads(8);
  const auto a = matrix<T>::random(400, 400), before = matrix<T>::random(400, 400);
  const double* const real = reinterpret_cast<const double*>(a.ptr());
  const T two = 2;

  struct call {
    const char* letters;
    int64_t n, k, lda, ldb, ldc;
  };
  // The entries spoil the first letter, the second letter, the depth and then the three leading
  // dimensions. With 300 rows split over 8 threads, a part of 38 rows would accept a leading
  // dimension of 200, though the whole product must refuse it.
  for (const call& x : {call{"XN", 300, 300, 400, 400, 400},
                        {"NR", 300, 300, 400, 400, 400},
                        {"NN", 300, -1, 400, 400, 400},
                        {"NN", 300, 100, 200, 400, 400},
                        {"NT", 300, 100, 400, 200, 400},
                        {"NN", 300, 100, 400, 400, 200}}) {
    // The trailing pack lets gemmt put its triangle letter first, while the other products pass
    // nothing there.
    const auto check = [&](const char* name, auto product, const auto* left, auto... uplo) {
      matrix<T> c = before;
      testing::internal::CaptureStderr();
      product(uplo..., x.letters, x.letters + 1, &x.n, &x.k, &two, left, &x.lda, a.ptr(), &x.ldb, &two, c.ptr(),
              &x.ldc);
      const std::string said = testing::internal::GetCapturedStderr();
      // One line in all, not one for each thread. The captured text is shown on failure.
      EXPECT_EQ(std::count(said.begin(), said.end(), '\n'), 1) << name << " " << x.letters << " " << said;
      EXPECT_EQ(c.data, before.data) << name << " " << x.letters;
    };
    // Passes n as both rows and columns, so these products take the same argument list as gemmt.
    const auto square = [](auto product) {  // products with a row count of their own
      return [=](const char* ta, const char* tb, const int64_t* n, auto... rest) { product(ta, tb, n, n, rest...); };
    };
    check("gemm", square(orvo_blas_zgemm), a.ptr());
    check("gemm3m", square(orvo_blas_zgemm3m), a.ptr());
    check("mixed", square(orvo_blas_dzgemm), real);
    check("gemmt", orvo_blas_zgemmt, a.ptr(), "U");
  }
}
