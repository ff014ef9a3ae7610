#include "blas/level3/variants/gemm_pack_plan.hpp"
#include "core/blas/test_seam.h"
#include "orvo/blas.h"
#include "tests/support/products.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;

namespace {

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
  packed_operand(char identifier, const product_case<T>& p, T alpha)
      : data_(alloc(T())(&identifier, &p.m, &p.n, &p.k)) {
    const bool a = orvo::upper(identifier) == 'A';
    pack(T())(&identifier, a ? &p.transa : &p.transb, &p.m, &p.n, &p.k, &alpha, a ? p.a.ptr() : p.b.ptr(),
              a ? &p.a.ld : &p.b.ld, data_);
  }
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

// Each operand is packed under a thread setting and a kernel generation of its own, and used under others.
TYPED_TEST(gemm_pack, serves_under_every_setting) {
  using T = TypeParam;
  for (const product_size& size : {product_size{150, 70, 300}, {33, 1, 40}, {1, 512, 512, true}, {20, 30, 0}})
    for (const char* letters : {"NN", "tC", "Ct"}) {
      const product_case<T> p(letters[0], letters[1], size, T(2), T(letters[0] == 'N' ? 0 : 0.5));
      with_core core;
      with_answers blas(orvo_blas_seam);
      blas->api_version = 1;
      const packed_operand<T> a('a', p, T(2));
      blas->api_version = 2;
      with_threads eight(8);
      const packed_operand<T> b('B', p, T(2)), plain_b('B', p, T(1));
      const auto check = [&](char transa, const T* x, char transb, const T* y) {
        matrix<T> c = p.c;
        compute(T())(&transa, &transb, &p.m, &p.n, &p.k, x, &p.a.ld, y, &p.b.ld, &p.beta, c.ptr(), &c.ld);
        ASSERT_TRUE(p.correct(c)) << transa << transb;
      };
      for (const int threads : {1, 3, 8}) {
        with_threads other(threads);
        check('P', a.data(), p.transb, p.b.ptr());
        check(p.transa, p.a.ptr(), 'p', b.data());
        check('P', a.data(), 'P', plain_b.data());
      }
    }
}

// Small panels, so that tiles have several blocks. The last size divides the depth.
TYPED_TEST(gemm_pack, in_panels) {
  using T = TypeParam;
  with_answers blas(orvo_blas_seam);
  blas->panel_m = 24;
  blas->panel_n = 16;
  blas->panel_k = 100;
  for (const product_size& size : {product_size{150, 70, 230}, {1, 1, 1}, {20, 30, 0}, {0, 5, 5}, {70, 61, 1100}})
    for (const char* letters : {"NN", "tC"}) {
      const product_case<T> p(letters[0], letters[1], size, T(2), T(letters[0] == 'N' ? 0 : 0.5));
      const auto packed = [&](char identifier, T alpha, int threads, bool panels) {
        with_threads budget(threads);
        blas->api_version = panels ? 2 : 1;
        return std::make_unique<packed_operand<T>>(identifier, p, alpha);
      };
      const auto a = packed('A', 2, 8, true), b = packed('B', 2, 3, true);
      const auto unscaled_b = packed('B', 1, 13, true), plain_b = packed('B', 1, 1, false);
      if (std::min({p.m, p.n, p.k}) > 0) {
        const auto* words = reinterpret_cast<const int64_t*>(b->data());
        EXPECT_EQ(words[11], 1);
        EXPECT_EQ(words[5] % words[2], 0);
      }
      const auto check = [&](char transa, const T* x, char transb, const T* y) {
        matrix<T> c = p.c;
        const auto run = [&] {
          c = p.c;
          compute(T())(&transa, &transb, &p.m, &p.n, &p.k, x, &p.a.ld, y, &p.b.ld, &p.beta, c.ptr(), &c.ld);
        };
        with_failing_allocations(run, [&](int64_t n) { EXPECT_TRUE(p.correct(c)) << transa << transb << n; });
      };
      for (const int threads : {1, 3, 8}) {
        with_threads budget(threads);
        check('P', a->data(), p.transb, p.b.ptr());
        check(p.transa, p.a.ptr(), 'P', b->data());
        check('P', a->data(), 'P', unscaled_b->data());
        check('P', a->data(), 'P', plain_b->data());
      }
    }
}

TEST(gemm_pack_plan, grids) {
  EXPECT_EQ(gemm_pack_depth_parts({100, 100, 3000}, 8), 4);
  EXPECT_EQ(gemm_pack_depth_parts({100, 100, 500}, 8), 2);
  EXPECT_EQ(gemm_pack_depth_parts({4096, 4096, 2000}, 16), 1);
  EXPECT_EQ(gemm_pack_choose_grid(4096, 4096, 8, 16), (gemm_pack_grid{4, 4}));
  EXPECT_EQ(gemm_pack_choose_grid(4096, 4096, 8, 29), (gemm_pack_grid{5, 5}));
  EXPECT_EQ(gemm_pack_choose_grid(64, 1000, 8, 8), (gemm_pack_grid{1, 8}));
  EXPECT_EQ(gemm_pack_choose_grid(10, 10, 8, 8), (gemm_pack_grid{1, 1}));
}
