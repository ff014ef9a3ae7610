/*
 * Checks matrix products whose operands were packed beforehand. A product_case supplies the
 * operands, the scalars and the test for a correct result; packed_operand takes a buffer for one
 * operand, packs into it and releases it at the end of its scope. The compute call then gets the
 * packed buffer in place of the plain matrix and works on a copy of C, since it overwrites it.
 * Alpha enters while packing, so exactly one side of a product may carry it. The grid tests at the
 * end check the division of work without multiplying.
 */
#include "blas/level3/variants/gemm_pack_plan.hpp"
#include "core/blas/test_seam.h"
#include "orvo/blas.h"
#include "tests/support/long_sides.hpp"
#include "tests/support/products.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;

namespace {

// Overloads on a value of the element type let templates pick the C function: pack(T()) is the
// single or the double precision entry by the type of its unused argument.
#define NAME(p, T)                                                                \
  [[maybe_unused]] constexpr auto alloc(T) { return orvo_blas_##p##gemm_alloc; }  \
  [[maybe_unused]] constexpr auto release(T) { return orvo_blas_##p##gemm_free; } \
  [[maybe_unused]] constexpr auto pack(T) { return orvo_blas_##p##gemm_pack; }    \
  [[maybe_unused]] constexpr auto compute(T) { return orvo_blas_##p##gemm_compute; }
ORVO_FOR_EACH_REAL(NAME)
#undef NAME

/// alpha op(A) or alpha op(B), packed
template <class T>
class packed_operand {
 public:
  // Either case of the identifier works, as the tests use both 'a' and 'A'. The sizes are those of
  // the whole product, not of the operand, for allocating as well as for packing.
  packed_operand(char identifier, const product_case<T>& p, T alpha)
      : data_(alloc(T())(&identifier, &p.m, &p.n, &p.k)) {
    // The identifier selects the transposition letter, the data and the leading dimension
    // together; a mix of A and B here would pack with the wrong shape.
    const bool a = orvo::upper(identifier) == 'A';
    pack(T())(&identifier, a ? &p.transa : &p.transb, &p.m, &p.n, &p.k, &alpha, a ? p.a.ptr() : p.b.ptr(),
              a ? &p.a.ld : &p.b.ld, data_);
  }
  // The buffer has one owner, so copying is deleted; a copy would release it twice.
  ~packed_operand() { release(T())(data_); }
  packed_operand(const packed_operand&) = delete;
  const T* data() const { return data_; }

 private:
  T* data_;
};

}  // namespace

template <class T>
class gemm_pack : public ::testing::Test {};
TYPED_TEST_SUITE(gemm_pack, real_precisions);

// Each operand is packed under a thread setting, kernel generation and reproducibility mode of its own, and used under
// others. The first sizes are large enough for panels; the second of them divides the depth.
TYPED_TEST(gemm_pack, serves_under_every_setting) {
  using T = TypeParam;
  constexpr int off = 1, compatible = 3, avx2 = 10;
  // The last two sizes are the empty cases: depth 0, where beta * C alone remains, and a C without
  // rows.
  for (const product_size& size : {product_size{150, 130, 700}, {70, 61, 1500}, {33, 1, 40}, {20, 30, 0}, {0, 5, 5}})
    for (const char* letters : {"NN", "tC"}) {
      // "NN" runs with beta 0 and "tC" with beta 0.5, so both overwriting and updating C are
      // covered.
      const product_case<T> p(letters[0], letters[1], size, T(2), T(letters[0] == 'N' ? 0 : 0.5));
      with_core core;
      with_answers blas(orvo_blas_seam);
      // The thread budget ends with the lambda, but cbwr and api_version keep what the last call
      // wrote. The products below set cbwr again and run under generation 2, left by b_unscaled,
      // while a_plain was packed under generation 1.
      const auto packed = [&](char identifier, T alpha, int threads, int mode, int generation) {
        with_threads budget(threads);
        core->cbwr = mode;
        blas->api_version = generation;
        return std::make_unique<packed_operand<T>>(identifier, p, alpha);
      };
      const auto a = packed('a', 2, 8, off, 2), a_avx2 = packed('A', 2, 3, avx2, 2),
                 a_plain = packed('A', 2, 1, off, 1);
      // The case has alpha 2. When both sides are packed, A brings the 2 and b_unscaled the 1;
      // with b instead the product would be scaled by 4.
      const auto b = packed('B', 2, 13, off, 2), b_unscaled = packed('b', 1, 1, off, 2);
      // This reads the packed buffer as 64-bit words and so depends on its layout. It applies to
      // the sizes with m = 150 and m = 70.
      if (p.m > 50) {
        const auto* words = reinterpret_cast<const int64_t*>(b->data());
        EXPECT_EQ(words[11], 1);
        EXPECT_EQ(words[5] % words[2], 0);
      }
      const auto check = [&](char transa, const T* x, char transb, const T* y) {
        matrix<T> c = p.c;
        // C is restored at the start of the run and lives outside it: a repeated run must not
        // build on an earlier result, and the check after the run still has to see it.
        const auto run = [&] {
          c = p.c;
          compute(T())(&transa, &transb, &p.m, &p.n, &p.k, x, &p.a.ld, y, &p.b.ld, &p.beta, c.ptr(), &c.ld);
        };
        with_failing_allocations(run, [&](int64_t n) { EXPECT_TRUE(p.correct(c)) << transa << transb << n; });
      };
      for (const int threads : {1, 3, 8})
        for (const int mode : {off, avx2, compatible}) {
          with_threads budget(threads);
          core->cbwr = mode;
          check('P', a->data(), p.transb, p.b.ptr());
          check(p.transa, p.a.ptr(), 'p', b->data());
          for (const auto* x : {&a, &a_avx2, &a_plain}) check('P', (*x)->data(), 'P', b_unscaled->data());
        }
    }
}

TYPED_TEST(gemm_pack, long_sides) {
  using T = TypeParam;
  for_long_sides<T>([](int64_t length, int64_t x, int64_t) {
    for (const product_size& size : {product_size{length, x, x}, {x, length, x}, {x, x, length}}) {
      const product_case<T> p('N', 'T', size, T(2), T(0.5));
      const packed_operand<T> a('A', p, T(2)), b('B', p, T(2));
      // The letters double as the two transposition arguments. The plain side keeps the letter of
      // the case: 'T' for B in "PT", 'N' for A in "NP".
      for (const char* letters : {"PT", "NP"}) {
        matrix<T> c = p.c;
        const bool packed_a = letters[0] == 'P';
        compute(T())(letters, letters + 1, &p.m, &p.n, &p.k, packed_a ? a.data() : p.a.ptr(), &p.a.ld,
                     packed_a ? p.b.ptr() : b.data(), &p.b.ld, &p.beta, c.ptr(), &c.ld);
        EXPECT_TRUE(p.correct(c)) << letters;
      }
    }
  });
}

// By the rule of the BLAS an operand isn't read when alpha is 0: in panels, and in the plain form of small ones.
TYPED_TEST(gemm_pack, without_alpha_nothing_is_read) {
  using T = TypeParam;
  for (const product_size& size : {product_size{150, 130, 330}, {15, 13, 33}}) {
    const product_case<T> p('N', 'N', size, T(0), T(0.5));
    const packed_operand<T> a('A', p, T(0));
    matrix<T> c = p.c;
    // compute has no alpha argument, so it can learn of the 0 only from the packed operand.
    compute(T())("P", "N", &p.m, &p.n, &p.k, a.data(), &p.a.ld, p.b.ptr(), &p.b.ld, &p.beta, c.ptr(), &c.ld);
    EXPECT_TRUE(p.correct(c)) << size.m;
  }
}

TEST(gemm_pack_plan, grids) {
  EXPECT_EQ(gemm_pack_depth_parts({100, 100, 3000}, 8), 4);
  EXPECT_EQ(gemm_pack_depth_parts({100, 100, 500}, 8), 2);
  EXPECT_EQ(gemm_pack_depth_parts({4096, 4096, 2000}, 16), 1);
  EXPECT_EQ(gemm_pack_choose_grid(4096, 4096, 8, 16), (gemm_pack_grid{4, 4}));
  // A grid may leave threads idle: 5 x 5 uses 25 of 29. A narrow result is cut along its long
  // side, 64 x 1000 into 1 x 8, and a tiny one stays whole.
  EXPECT_EQ(gemm_pack_choose_grid(4096, 4096, 8, 29), (gemm_pack_grid{5, 5}));
  EXPECT_EQ(gemm_pack_choose_grid(64, 1000, 8, 8), (gemm_pack_grid{1, 8}));
  EXPECT_EQ(gemm_pack_choose_grid(10, 10, 8, 8), (gemm_pack_grid{1, 1}));
}
