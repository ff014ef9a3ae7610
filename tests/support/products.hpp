// The check of every road to C = alpha op(A) op(B) + beta C: a test sets the thread count and the core's answers that
// lead there, and gives sizes.
#pragma once

#include <optional>
#include <string>

#include "blas/level3/gemm/gemm.hpp"
#include "blas/level3/gemm/gemm_call.hpp"
#include "core/blas/level3.hpp"
#include "tests/support/matrix.hpp"

namespace orvo::test {

struct product_size {
  int64_t m, n, k;
  bool even_columns = false;  // leading dimensions that are multiples of 256; by default none is
};

/// Operands for one pair of letters, and the result that they give. Everything that must not reach it is NaN: C before
/// a product with beta 0, and A and B when alpha is 0.
template <class T>
struct product_case {
  char transa, transb;
  int64_t m, n, k;
  T alpha, beta;
  matrix<T> a, b, c;

  product_case(char transa_, char transb_, const product_size& s, T alpha_, T beta_)
      : transa(transa_),
        transb(transb_),
        m(s.m),
        n(s.n),
        k(s.k),
        alpha(alpha_),
        beta(beta_),
        a(operand(upper(transa) == 'N', s.m, s.k, s, 1)),
        b(operand(upper(transb) == 'N', s.k, s.n, s, 2)),
        c(operand(true, s.m, s.n, s, 3)) {
    if (alpha == T(0)) {
      a.fill(nan_value<T>());
      b.fill(nan_value<T>());
    }
    if (beta == T(0)) c.fill(nan_value<T>());
  }

  /// The result of `product`, which takes the arguments of orvo_blas_gemm
  template <class Product>
  matrix<T> result(Product&& product) const {
    matrix<T> r = c;
    product(transa, transb, m, n, k, alpha, a.ptr(), a.ld, b.ptr(), b.ld, beta, r.ptr(), r.ld);
    return r;
  }
  ::testing::AssertionResult correct(const matrix<T>& r) const {
    if (!r.padding_intact()) return ::testing::AssertionFailure() << what() << ": wrote beside C";
    if (!expected_) expected_ = result(in_pieces);
    const auto equal = near(r, *expected_, 2 * static_cast<double>(k) + 1);
    return equal ? equal : ::testing::AssertionFailure() << what() << equal.message();
  }

 private:
  mutable std::optional<matrix<T>> expected_;

  /// The sequential product, for pieces of C that are short enough for a single block of its kernel
  static void in_pieces(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                        const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
    const gemm_call<T> whole{transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc};
    constexpr int64_t length = 400;
    in_blocks({0, m}, length, [&](range rows) {
      in_blocks({0, n}, length, [&](range columns) {
        const gemm_call<T> p = whole.block(rows, columns, {0, k});
        orvo_blas_xgemm(transa, transb, p.m, p.n, k, alpha, p.a, lda, p.b, ldb, beta, p.c, ldc);
      });
    });
  }
  static matrix<T> operand(bool plain, int64_t rows, int64_t cols, const product_size& s, unsigned seed) {
    const int64_t r = plain ? rows : cols, c = plain ? cols : rows;
    return matrix<T>::random(r, c, s.even_columns ? round_up(r, 256) - r : r % 2 ? 2 : 1, seed);
  }
  std::string what() const {
    return std::string{transa, transb} + " " + std::to_string(m) + " x " + std::to_string(n) + " x " +
           std::to_string(k) + " ";
  }
};

/// Runs check(case) for pairs of letters with beta 0, 0.5 and 1 in turn: all nine, three of them when the matrices are
/// large, one when C is huge.
template <class T, class Check>
void for_product_cases(const product_size& size, Check&& check) {
  const bool huge = size.m * size.n > 2000000, large = size.m * size.n + (size.m + size.n) * size.k > 500000;
  for (int turn = huge ? 1 : 0; turn < 9; turn += huge ? 9 : large ? 4 : 1)
    check(product_case<T>("NtC"[turn / 3], "nTc"[turn % 3], size, T(2), T(real_of<T>(turn % 3) / 2)));
}

/// Whether `product`, which takes the arguments of orvo_blas_gemm, is right in these cases
template <class T, class Product>
void check_product(const product_size& size, Product&& product) {
  for_product_cases<T>(size, [&](const product_case<T>& p) { EXPECT_TRUE(p.correct(p.result(product))); });
}

}  // namespace orvo::test
