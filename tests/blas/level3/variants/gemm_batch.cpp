/*
 * Checks batched products in two stages. The plan tests ask into how many pieces one product is
 * cut, and whether the ranges dealt out to a team cover each task once with even work. The result
 * tests flatten groups of products into the parallel arrays of the batch interface, call the
 * routine with 32-bit and 64-bit integers, and then compare each C with its own product case.
 */
#include "blas/level3/variants/gemm_batch.hpp"

#include <memory>

#include "orvo/blas.h"
#include "tests/support/long_sides.hpp"
#include "tests/support/products.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;

// --- plan

TEST(gemm_batch_plan, pieces) {
  // Each group is a pair of count and n. The weight must hold all groups before the question is
  // put, because the answer for group g depends on what else is in the batch.
  const auto pieces = [](int64_t threads, std::vector<std::array<int64_t, 2>> groups, size_t g) {
    gemm_batch_weight weight;  // groups: products of n x n x n
    const auto work = [&](size_t i) { return static_cast<double>(groups[i][1]) * groups[i][1] * groups[i][1]; };
    for (size_t i = 0; i < groups.size(); ++i) weight.add(work(i), groups[i][0]);
    return gemm_batch_pieces(weight, threads, work(g), groups[g][1]);
  };
  EXPECT_EQ(pieces(2, {{1000, 16}}, 0), 1);              // small and many
  EXPECT_EQ(pieces(8, {{3, 1000}}, 0), 4);               // fewer than threads
  EXPECT_EQ(pieces(8, {{16, 1000}, {16, 10}}, 0), 4);    // as many, but large
  EXPECT_EQ(pieces(8, {{16, 1000}, {16, 10}}, 1), 1);    // beside large ones
  // Here the large products make up about 1.6e10 of some 1.3e11 multiplications and come to two
  // for each of the 8 threads, so none has to be cut.
  EXPECT_EQ(pieces(8, {{16, 1000}, {160, 900}}, 0), 1);  // divide evenly, and others fill the gaps
  EXPECT_EQ(pieces(8, {{3, 32}}, 0), 1);                 // too narrow
}

TEST(gemm_batch_plan, negative_sizes_count_as_none) {
  EXPECT_EQ(gemm_batch_weight::length_of(-1024), gemm_batch_weight::length_of(0));
}

TEST(gemm_batch_plan, pieces_hold_every_task_once_and_equal_work) {
  struct group {
    int64_t length, count;
  };
  // Includes a group without tasks and one whose single task is 5000 long. The total is 29980.
  const group groups[] = {{16, 5}, {400, 4}, {16, 0}, {5000, 1}, {17, 1000}, {900, 7}};
  int64_t total = 0;
  for (const auto& [length, count] : groups) total += length * count;
  for (const int64_t team : {1, 3, 8})
    for (const int64_t expected : {total, total * 9 / 10}) {
      // Work that lies before the current group. Pieces are ranges of this running sum, so it must
      // advance by length * count after each group.
      int64_t start = 0;
      std::vector<int64_t> work(gemm_batch_piece_count(team));
      for (const auto& [length, count] : groups) {
        int64_t next = 0;
        for (size_t p = 0; p < work.size(); ++p) {
          const orvo::range own = gemm_batch_tasks(gemm_batch_piece(expected, team, p), start, length, count);
          // Each range has to begin where the last one ended, and the final one must end at count.
          // Together this means that no task is skipped or done twice.
          EXPECT_EQ(own.first, next);
          next = own.last;
          work[p] += length * own.size();
        }
        EXPECT_EQ(next, count);
        start += length * count;
      }
      // The first pieces, one for each thread, should each take 60 % of an even share, and the
      // later ones hold the rest. For one thread and 29980 that is 17988. The tolerance is the
      // longest task, since tasks aren't cut.
      for (int64_t p = 0; p < team; ++p) EXPECT_NEAR(work[p], 0.6 * expected / team, 5000);
    }
}

// --- results

namespace {

// Integers pass as void pointers, so one function type serves both widths. The last argument tells
// the routine which one it gets.
template <class T>
using batch_routine = void(const char*, const char*, const void*, const void*, const void*, const T*, const T* const*,
                           const void*, const T* const*, const void*, const T*, T* const*, const void*, const void*,
                           const void*, int32_t);
#define NAME(p, T) \
  constexpr batch_routine<T>* batch_of(T) { return orvo_blas_##p##gemm_batch; }
ORVO_FOR_EACH_PRECISION(NAME)
#undef NAME
#define NAME(p, T) \
  constexpr batch_routine<T>* batch3m_of(T) { return orvo_blas_##p##gemm3m_batch; }
ORVO_FOR_EACH_COMPLEX(NAME)
#undef NAME

struct batch_group {
  int64_t count;
  product_size size;
};

/// Runs the groups with integers of type I and looks at every product.
template <class T, class I>
void check_batch(batch_routine<T>* routine, const std::vector<batch_group>& groups, bool one_b = false) {
  std::vector<product_case<T>> products;
  std::vector<matrix<T>> results;
  std::string transa, transb;
  std::vector<I> m, n, k, lda, ldb, ldc, sizes;
  std::vector<T> alpha, beta;
  std::vector<const T*> a, b;
  std::vector<T*> c;
  for (const auto& [count, size] : groups) {
    const char* letters[] = {"NN", "tC", "Ct"};
    const char* pair = letters[sizes.size() % 3];
    // The number of groups so far picks the letters and beta, so beta alternates between 0 and 1
    // from group to group.
    const product_case<T> first(pair[0], pair[1], size, T(2), T(sizes.size() % 2));
    transa += pair[0];
    transb += pair[1];
    m.push_back(size.m);
    n.push_back(size.n);
    k.push_back(size.k);
    lda.push_back(first.a.ld);
    ldb.push_back(first.b.ld);
    ldc.push_back(first.c.ld);
    alpha.push_back(first.alpha);
    beta.push_back(first.beta);
    sizes.push_back(count);
    for (int64_t i = 0; i < count; ++i) {
      products.push_back(first);
      // Gives each product of a group its own A, for three products 0, 1/3 and 2/3 in the corner,
      // so that results written to the wrong C show up. An empty product has no such element to
      // set.
      if (size.m * size.n * size.k > 0) products.back().a(0, 0) = T(orvo::real_of<T>(i) / count);
    }
  }
  for (const auto& p : products) results.push_back(p.c);
  // Pointers are collected only now that both vectors have their final length. Growing them later
  // could move the matrices and leave the pointers dangling.
  for (size_t i = 0; i < products.size(); ++i) {
    a.push_back(products[i].a.ptr());
    // Sharing the first B is valid only for a single group, whose products are copies of one case
    // and so have equal B.
    b.push_back(products[one_b ? 0 : i].b.ptr());
    c.push_back(results[i].ptr());
  }
  const I group_count = groups.size();
  routine(transa.data(), transb.data(), m.data(), n.data(), k.data(), alpha.data(), a.data(), lda.data(), b.data(),
          ldb.data(), beta.data(), c.data(), ldc.data(), &group_count, sizes.data(), sizeof(I) == 4);
  for (size_t i = 0; i < products.size(); ++i) ASSERT_TRUE(products[i].correct(results[i])) << "product " << i;
}

template <class T>
void check_batches(batch_routine<T>* routine) {
  // Mixes in groups with no products, with no rows and with no depth, which must not shift the
  // arrays for the groups that follow.
  const std::vector<batch_group> small{{0, {5, 5, 5}}, {30, {16, 16, 16}}, {2, {0, 4, 3}},
                                       {3, {7, 5, 0}}, {0, {1, 1, 1}},     {5, {3, 9, 11}}};
  const std::vector<batch_group> few{{3, {30, 103, 20}}, {1, {40, 66, 30}}, {4, {2, 2, 2}}};
  for (const int threads : {1, 3, 8}) {
    with_threads budget(threads);
    for (const auto& groups : {small, few, {{1, {60, 50, 40}}}, {{0, {3, 3, 3}}}, {}}) {
      check_batch<T, int64_t>(routine, groups);
      check_batch<T, int32_t>(routine, groups);
    }
  }
  {  // large enough for packed kernels, which take a B that the products share only once
    with_threads one(1);
    // The second function is empty because check_batch already looks at every result itself.
    for (const product_size& size : {product_size{110, 100, 100}, {40, 80, 400}})
      with_failing_allocations([&] { check_batch<T, int64_t>(routine, {{6, size}}, true); }, [](int64_t) {});
  }
  for_long_sides<T>([&](int64_t length, int64_t x, int64_t y) {
    // The long side is in turn the columns, the rows and the depth.
    check_batch<T, int64_t>(routine, {{1, {x, length, y}}, {2, {length, y, x}}, {1, {x, y, length}}});
  });
  with_threads budget(8);
#pragma omp parallel num_threads(2)
#pragma omp single
  check_batch<T, int64_t>(routine, few);
}

}  // namespace

template <class T>
class gemm_batch : public ::testing::Test {};
TYPED_TEST_SUITE(gemm_batch, precisions);

TYPED_TEST(gemm_batch, every_product) {
  check_batches(batch_of(TypeParam()));
  // batch3m_of is declared for complex types only, so real ones must not reach this call.
  if constexpr (orvo::is_complex<TypeParam>) check_batches(batch3m_of(TypeParam()));
}
