/*
 * Runs general matrix products through the plans that the thread count, processor code, panel
 * sizes and operand shapes lead to, and has check_product judge the results. A table pairs
 * processor codes with sizes, and check_all_roads walks through it. The tests change settings of
 * the core around that walk, so the order of assignments decides which plan a product meets.
 */
#include "blas/level3/gemm.hpp"

#include <omp.h>

#include "orvo/blas.h"
#include "tests/support/products.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;

template <class T>
class gemm : public ::testing::Test {};
TYPED_TEST_SUITE(gemm, precisions);

struct road {
  int cpu_code;
  std::vector<product_size> sizes;
};

// With 8 threads and packed modes these reach every plan of every processor code.
static const road roads[] = {
    {7, {{150, 33, 60}, {8, 96, 384}, {1000, 5, 60}, {96, 8, 384}, {1304, 17, 1304}, {1000, 4000, 5}}},
    {5, {{10, 5, 3072}, {5, 10, 3072}, {768, 200, 17}, {24, 8, 3072}, {17, 72, 120}}},
    {4, {{17, 72, 120}, {1000, 4000, 17}}},
    {6,
     {{600, 10, 400, true},
      {136, 96, 100, true},
      {8, 96, 400, true},
      {17, 17, 96, true},
      {1008, 700, 1008, true},
      {100, 60, 300},
      {5, 5, 384},
      {64, 64, 800}}},
};

template <class T>
static void check_all_roads() {
  for (const road& r : roads) {
    // This stays set after the loop, so a caller holds a with_core guard and must choose its own
    // code if it goes on to other products.
    orvo_core_seam.cpu_code = r.cpu_code;
    for (const product_size& size : r.sizes) {
      SCOPED_TRACE("processor code " + std::to_string(r.cpu_code));
      // A fatal failure inside check_product would otherwise end just that function. Here it also
      // ends the walk, and the trace above names the processor code.
      ASSERT_NO_FATAL_FAILURE(check_product<T>(size, orvo_blas_gemm<T>));
    }
  }
}

TYPED_TEST(gemm, every_plan) {
  with_threads threads(8);
  with_core core;
  check_all_roads<TypeParam>();
  core->packed_modes = true;
  check_all_roads<TypeParam>();
}

// Several steps in every direction, and blocks of C that need different numbers of them
TYPED_TEST(gemm, small_panels) {
  using T = TypeParam;
  with_threads threads(8);
  with_core core;
  core->packed_modes = true;
  core->panel_m = 16, core->panel_n = 24, core->panel_k = 32;
  // Runs before the processor code changes to 6, and so meets the small panels under the code that
  // was in force.
  check_product<T>({1000, 4000, 5}, orvo_blas_gemm<T>);
  core->cpu_code = 6;
  for (const product_size& size : {product_size{136, 96, 100, true}, {8, 96, 400, true}, {137, 203, 100, true}})
    check_product<T>(size, orvo_blas_gemm<T>);

  core->panel_m = 100, core->panel_n = 72, core->panel_k = 300;
  check_product<T>({1008, 700, 1008, true}, orvo_blas_gemm<T>);
  // The panel limits of 100, 72 and 300 stay in force for this last product.
  core->fast_memory = 0;
  check_product<T>({1008, 500, 1008, true}, orvo_blas_gemm<T>);
}

TYPED_TEST(gemm, other_teams) {
  with_core core;
  core->packed_modes = true;
  {
    with_threads threads(24);  // more than there are cores
    check_all_roads<TypeParam>();
  }
  with_threads threads(8);  // planned, but a region inside a region gets one
#pragma omp parallel num_threads(2)
#pragma omp single
  // The single construct lets one of the two threads make the walk while the other waits at its
  // end.
  check_all_roads<TypeParam>();
}
