// The exported names take every argument by pointer and hand it to a template, which the other tests judge. Here each
// name must do what its template does, on arguments that all differ, so that two in the wrong order show.
#include <array>

#include "blas/level2/level2.hpp"
#include "blas/level3/gemm/gemm.hpp"
#include "blas/level3/level3.hpp"
#include "orvo/blas.h"
#include "tests/support/matrix.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

// Every leading dimension exceeds the sizes, so each operand fits whether it is transposed or not,
// and the two increments differ from each other as well.
constexpr int64_t m = 5, n = 7, k = 3, lda = 11, ldb = 12, ldc = 13, incx = 2, incy = 3;

/// Stands for the operand that a routine writes
constexpr struct {
} c;

// Inputs shared by all the comparisons of one precision. They stay constant, since agree gives
// each call a written operand of its own.
template <class T>
struct operands {
  const T alpha = T(0.75), beta = T(-0.5);
  const real_of<T> real_alpha = 0.75, real_beta = -0.5;
  matrix<T> a_storage = matrix<T>::random(lda, lda, 0, 1), b_storage = matrix<T>::random(ldb, ldb, 0, 2);
  const T *a = a_storage.ptr(), *b = b_storage.ptr();

  operands() {
    for (int64_t i = 0; i < lda; ++i) a_storage(i, i) += T(4);  // for the solves
  }

  // Runs both routines on equal copies of one random matrix. An argument c is replaced by the copy
  // that belongs to the call, and the others go to the border by address and to the template by
  // value.
  template <class Border, class Routine, class... Arguments>
  static ::testing::AssertionResult agree(Border border, Routine routine, const Arguments&... arguments) {
    const matrix<T> before = matrix<T>::random(ldc, ldc, 0, 3);
    matrix<T> result = before, expected = before;
    border(by_pointer(arguments, result)...);
    routine(by_value(arguments, expected)...);
    // Two routines that both return early would agree perfectly, so an unchanged result counts as
    // a failure.
    if (result.data == before.data) return ::testing::AssertionFailure() << "nothing was computed";
    return near(result, expected, 8 * n);
  }

 private:
  // Overloads sort the arguments: the type of c selects the written matrix, an array is passed on
  // as the pointer it already is, and whatever remains is a scalar whose address is taken. The
  // plain functions win over the template where both match. The addresses stay valid during the
  // call, as agree holds its arguments by reference.
  static T* by_pointer(decltype(c)&, matrix<T>& written) { return written.ptr(); }
  static const T* by_pointer(const T* operand, matrix<T>&) { return operand; }
  static const auto* by_pointer(const auto& scalar, matrix<T>&) { return &scalar; }
  static T* by_value(decltype(c)&, matrix<T>& written) { return written.ptr(); }
  static auto by_value(const auto& argument, matrix<T>&) { return argument; }
};

}  // namespace

// Pastes the letter of the precision into the exported name, so that p = d and gemv compare
// orvo_blas_dgemv with orvo_blas_gemv<double>. It expects the operands under the name o.
#define AGREE(p, T, name, routine, ...) EXPECT_TRUE(o.agree(orvo_blas_##p##name, orvo_blas_##routine<T>, __VA_ARGS__))

TEST(borders, of_every_precision){
// A name ending in _direct is held against the same template as the name without it. trmm and trsm
// have no separate output: c is their right-hand side and their result.
#define CHECK(p, T)                                                                                 \
  {                                                                                                 \
    const operands<T> o;                                                                            \
    AGREE(p, T, gemv, gemv, 'T', m, n, o.alpha, o.a, lda, o.b, incx, o.beta, c, incy);              \
    AGREE(p, T, gemm, gemm, 'N', 'C', m, n, k, o.alpha, o.a, lda, o.b, ldb, o.beta, c, ldc);        \
    AGREE(p, T, gemm_direct, gemm, 'N', 'C', m, n, k, o.alpha, o.a, lda, o.b, ldb, o.beta, c, ldc); \
    AGREE(p, T, gemmt, gemmt, 'U', 'N', 'C', n, k, o.alpha, o.a, lda, o.b, ldb, o.beta, c, ldc);    \
    AGREE(p, T, symm, symm, 'L', 'U', m, n, o.alpha, o.a, lda, o.b, ldb, o.beta, c, ldc);           \
    AGREE(p, T, syrk, syrk, 'U', 'N', n, k, o.alpha, o.a, lda, o.beta, c, ldc);                     \
    AGREE(p, T, syrk_direct, syrk, 'U', 'N', n, k, o.alpha, o.a, lda, o.beta, c, ldc);              \
    AGREE(p, T, syr2k, syr2k, 'U', 'N', n, k, o.alpha, o.a, lda, o.b, ldb, o.beta, c, ldc);         \
    AGREE(p, T, trmm, trmm, 'L', 'U', 'C', 'N', m, n, o.alpha, o.a, lda, c, ldc);                   \
    AGREE(p, T, trsm, trsm, 'L', 'U', 'C', 'N', m, n, o.alpha, o.a, lda, c, ldc);                   \
    AGREE(p, T, trsm_direct, trsm, 'L', 'U', 'C', 'N', m, n, o.alpha, o.a, lda, c, ldc);            \
  }
    ORVO_FOR_EACH_PRECISION(CHECK)
#undef CHECK
}

TEST(borders, of_the_complex_precisions){
// gemm3m is judged by plain gemm, so the two need to agree only within the rounding that agree
// allows. herk takes two real factors, whereas her2k takes a complex alpha and a real beta;
// passing the wrong kind would not fit the pointer types.
#define CHECK(p, T)                                                                                   \
  {                                                                                                   \
    const operands<T> o;                                                                              \
    AGREE(p, T, gemm3m, gemm, 'N', 'C', m, n, k, o.alpha, o.a, lda, o.b, ldb, o.beta, c, ldc);        \
    AGREE(p, T, gemm3m_direct, gemm, 'N', 'C', m, n, k, o.alpha, o.a, lda, o.b, ldb, o.beta, c, ldc); \
    AGREE(p, T, hemm, hemm, 'L', 'U', m, n, o.alpha, o.a, lda, o.b, ldb, o.beta, c, ldc);             \
    AGREE(p, T, herk, herk, 'U', 'N', n, k, o.real_alpha, o.a, lda, o.real_beta, c, ldc);             \
    AGREE(p, T, her2k, her2k, 'U', 'N', n, k, o.alpha, o.a, lda, o.b, ldb, o.real_beta, c, ldc);      \
  }
    ORVO_FOR_EACH_COMPLEX(CHECK)
#undef CHECK
}

TEST(borders, of_vector_routines) {
  const int64_t two = 2;
  // With increments 2 and 3 the vectors are (1, 2) and (3, 5), so the product is 1 * 3 + 2 * 5 =
  // 13. The zeros between would change it if an increment were misread.
  const double u[] = {1, 0, 2}, v[] = {3, 0, 0, 5};
  EXPECT_EQ(orvo_blas_ddot_direct(&two, u, &incx, v, &incy), 13);

  float x[] = {1, 0, 2}, y[] = {3, 0, 0, 5};
  // The flag -1 announces a full matrix, stored by columns: h11 = 2, h21 = 3, h12 = 4, h22 = 5.
  // The first pair (1, 3) becomes 2 * 1 + 4 * 3 = 14 and 3 * 1 + 5 * 3 = 18, the second (2, 5)
  // becomes 24 and 31.
  const float full_matrix[] = {-1, 2, 3, 4, 5};
  orvo_blas_srotm(&two, x, &incx, y, &incy, full_matrix);
  EXPECT_EQ((std::array{x[0], x[2], y[0], y[3]}), (std::array{14.f, 24.f, 18.f, 31.f}));
}
