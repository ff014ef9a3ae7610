// The compute modes on random plans: any grid, uneven blocks, many small panels, lost allocations. Their kernels are
// plain loops here, so that the thread sanitizer sees what every thread reads and writes.
#include <gtest/gtest.h>

#include "blas/level3/gemm/gemm.hpp"
#include "blas/level3/split.hpp"
#include "core/blas/test_seam.h"
#include "tests/support/products.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;

template <class T>
using desc = orvo_blas_matrix_desc<T>;

/// C = product(i, j) + beta C
template <class T, class Product>
void update(const desc<T>& c, T beta, Product&& product) {
  // A beta of zero drops the old element without reading it, so NaN in C cannot reach the result.
  for (int64_t j = 0; j < c.cols; ++j)
    for (int64_t i = 0; i < c.rows; ++i) *c.at(i, j) = product(i, j) + (beta == T(0) ? T(0) : beta * *c.at(i, j));
}

// Conjugation is read from the descriptor, so the kernels need not know the operation letters.
template <class T>
T element(const desc<T>& x, int64_t i, int64_t j) {
  return x.kind & kind_c ? orvo::conjugate(*x.at(i, j)) : *x.at(i, j);
}

// Takes a with the depth along its rows, hence a.at(l, i). The factor alpha goes unused, as the
// panel must already contain it.
template <class T>
void plain_block_kernel(const T&, const desc<T>& a, const desc<T>& b, const T& beta, const desc<T>& c, const int64_t*) {
  update(c, beta, [&](int64_t i, int64_t j) {
    T sum = 0;
    for (int64_t l = 0; l < a.rows; ++l) sum += *a.at(l, i) * *b.at(l, j);
    return sum;
  });
}

// A packed panel holds the depth along its rows and has alpha and any conjugation in it already.
// Without one, alpha and the conjugation are applied here, and a is read as (i, l). In both cases
// b supplies the depth.
template <class T>
void plain_kernel(const orvo_blas_call_params<T>& p, const desc<T>& a, const desc<T>& b, const desc<T>* c,
                  const orvo_blas_gemm_buffers<T>* packed, const orvo_blas_kernel_info<T>*) {
  update(*c, p.beta, [&](int64_t i, int64_t j) {
    T sum = 0;
    for (int64_t l = 0; l < b.rows; ++l)
      sum += (packed ? *packed->a_panel.at(l, i) : p.alpha * element(a, i, l)) * element(b, l, j);
    return sum;
  });
}

// One way to share out a product. For the grid modes the thread count is the product of rows,
// columns and depth.
struct plan {
  const char* mode;
  int32_t rows, cols, depth, threads;
  int32_t split, compute_mode;
  int32_t ways = 0, wide_buffers = 1, limit = 0;  // look-ahead: a limit of 0 leaves the height of panels to the core
};

template <class T>
class gemm_modes : public ::testing::Test {
 protected:
  int32_t up_to(int32_t n) { return 1 + static_cast<int32_t>(random() % n); }

  plan random_plan() {
    // Drawn before the mode is chosen, whether or not the mode uses them. Look-ahead gets 2 or 4
    // ways, and its limit runs from 0 to 56 in steps of 7.
    const int32_t i = up_to(4), j = up_to(3), l = up_to(3), ways = 2 * up_to(2);
    switch (random() % 5) {
      case 0: return {"one group", 1, 3 * j, 1, 3 * j, split_columns, mode_shared_a};
      case 1: return {"row groups", i, j, 1, i * j, split_grid_by_rows, mode_shared_a};
      case 2: return {"row and column groups", i + 1, j + 1, 1, (i + 1) * (j + 1), split_grid_by_rows, mode_shared_ab};
      case 3: return {"divided depth", i, j, l, i * j * l, split_depth, mode_direct};
      default: return {"look-ahead", 1, 1, 1, ways * j, split_none, mode_lookahead, ways, up_to(2), 7 * up_to(9) - 7};
    }
  }

  // Runs in every thread of the region on that thread's own call. The plan goes into info first,
  // because choosing kernels, partitioning and joining groups all work from it.
  static void run(const plan& p, level3_call<T>& own) {
    orvo_blas_thread_info& info = own.info;
    info.split_kind = p.split;
    info.compute_mode = p.compute_mode;
    info.division_rule = p.threads % 2 ? divide_even : divide_granules;
    info.grid_rows = p.rows;
    info.grid_cols = p.cols;
    info.grid_depth = p.depth;
    info.copy_ways = p.ways;
    info.copy_map = p.ways == 2;
    info.buffer_ways = p.wide_buffers;
    info.fast_memory = p.limit == 0;
    info.buffer_limit = p.limit;
    own.choose_kernels();
    // Put in after choose_kernels, so that the plain loops are what the modes run, while the
    // partition below still uses the map chosen there.
    own.kernels.kernel = plain_kernel<T>;
    own.kernels.block_kernel = plain_block_kernel<T>;
    // Splitting by columns cuts b and c and leaves a whole for all threads to share. A grid cuts
    // all three, and the other two kinds of split are not partitioned here.
    if (p.split == split_columns) {
      gemm_partition_1d(own.b, info, own.kernels.map);
      gemm_partition_1d(own.c, info, own.kernels.map);
    } else if (p.split == split_grid_by_rows) {
      gemm_partition_grid(own.a, own.b, own.c, info, own.kernels.map, false);
    }
    // A thread beyond the planned number has no part, and must leave before the groups are joined.
    if (info.thread_id >= info.num_threads) return;
    own.join_groups();
    // The split is tested before the compute mode, so a divided depth goes its own way whatever
    // its mode says.
    p.split == split_depth             ? omp_parallel_ksplit(own)
    : p.compute_mode == mode_shared_a  ? omp_parallel_acopy(own)
    : p.compute_mode == mode_shared_ab ? omp_parallel_abcopy(own)
                                       : omp_parallel_acopy_lookahead(own);
  }

  matrix<T> result(const plan& p, const product_case<T>& product) {
    return product.result([&](char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a,
                              int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
      // The letters go into the descriptors of a and b, while c is described plainly as it is
      // written in place.
      level3_call<T> call({blas_op::gemm, nullptr, nullptr, nullptr, &transa, &transb, alpha, beta},
                          orvo_blas_describe(a, m, k, lda, transa), orvo_blas_describe(b, k, n, ldb, transb),
                          orvo_blas_describe_plain(c, m, n, ldc, 0), p.threads);
      run_level3(p.threads, call, [&](level3_call<T>& own) { run(p, own); });
    });
  }

  // A fixed seed repeats the same plans in each run, so a failing round can be reproduced.
  std::mt19937 random{1};
};
TYPED_TEST_SUITE(gemm_modes, precisions);

TYPED_TEST(gemm_modes, random_plans) {
  using T = TypeParam;
  with_core core;
  with_answers blas(orvo_blas_seam);
  blas->packed_modes = true;
  for (int round = 0; round < 150; ++round) {
    const plan p = this->random_plan();
    // Panels of at most 24 rows, 24 columns and a depth of 36 are small against sizes of up to
    // 130, 90 and 70, so many products need several steps.
    blas->panel_m = 8 * this->up_to(3);
    blas->panel_n = 4 * this->up_to(6);
    blas->panel_k = 4 * this->up_to(9);
    const product_size size{this->up_to(130), this->up_to(90), this->up_to(70)};
    // Nine rounds in a row cover all pairs of letters: round 5 gives C from 5 % 3 = 2 and T from 5
    // / 3 % 3 = 1. Beta is 0, 0.5 or 1.
    const product_case<T> product("NTC"[round % 3], "NTC"[round / 3 % 3], size, T(2),
                                  T(orvo::real_of<T>(this->up_to(3) - 1) / 2));
    SCOPED_TRACE(testing::Message() << p.mode << ", " << p.rows << " x " << p.cols << " x " << p.depth << ", "
                                    << p.threads << " threads");
    ASSERT_TRUE(product.correct(this->result(p, product)));
    // One round in five, 30 in all, is repeated with failing allocations.
    if (round % 5) continue;
    matrix<T> c = product.c;
    with_failing_allocations([&] { c = this->result(p, product); },
                             [&](int64_t n) { ASSERT_TRUE(product.correct(c)) << "without allocation " << n; });
    // The assertion above returns from its own function alone, so the loop has to be ended here.
    if (this->HasFatalFailure()) return;
  }
}

TEST(region, every_piece_is_taken_once) {
  constexpr int64_t pieces = 20;
  const level3_call<double> call({blas_op::gemm, nullptr, nullptr, nullptr, nullptr, nullptr, 1.0, 1.0}, {}, {}, {}, 8);
  for (int round = 0; round < 100; ++round) {
    std::atomic<int> taken[pieces] = {};
    run_level3(8, call, [&](level3_call<double>& own) {
      own.info.num_threads = 5;  // three threads of the region have no piece of their own
      // All eight threads call this, including the three beyond num_threads. The atomic counters
      // show a piece that was skipped as 0 and one taken twice as 2.
      take_pieces(own.info, pieces, [&](int64_t piece) { ++taken[piece]; });
    });
    for (const auto& count : taken) ASSERT_EQ(count, 1);
  }
}
