// Updates of one triangle: every mode gives what the sequential kernel gives.
#include <cstring>

#include "blas/level3/level3.hpp"
#include "blas/level3/rank_k/rank_k_plan.hpp"
#include "core/blas/gemm/gemmt.hpp"
#include "core/blas/level3.hpp"
#include "core/blas/test_seam.h"
#include "tests/support/long_sides.hpp"
#include "tests/support/matrix.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;
using orvo::is_complex;
using orvo::real_of;

namespace {

// Runs each update twice from the same C, by the threaded driver and by the sequential kernel, and
// compares the two. check builds the operands for a size and compare does the judging.
template <class T>
class rank_k : public ::testing::Test {
 protected:
  /// C before an update: NaN wherever it must not be read, in a Hermitian C also in the imaginary parts of the diagonal
  static matrix<T> result_before(char uplo, int64_t n, bool read, bool hermitian) {
    auto c = matrix<T>::random(n, n, 1, 3);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i) {
        const bool inside = orvo::upper(uplo) == 'U' ? i <= j : i >= j;
        // With beta = 0 the old C must not be read at all, so the triangle itself is NaN too. A
        // driver that multiplied by zero instead of overwriting would carry the NaN into its
        // result.
        if (!inside || !read) c(i, j) = nan_value<T>();
        if constexpr (is_complex<T>)
          if (hermitian && i == j) c(i, j).imag(std::numeric_limits<real_of<T>>::quiet_NaN());
      }
    return c;
  }

  /// update(c, threaded) by the threaded driver and by the sequential kernel; then once more without each allocation
  template <class Update>
  void compare(const std::string& what, const matrix<T>& before, char uplo, double scale, bool hermitian,
               Update&& update) {
    // Both start as copies of before, which is kept unchanged for the comparison outside the
    // triangle and for the repeated runs.
    matrix<T> expected = before, result = before;
    update(expected, false);
    const auto check = [&](int64_t allocation) {
      const std::string where =
          what + " " + uplo + (allocation < 0 ? "" : ", allocation " + std::to_string(allocation));
      // The assertions below end only this lambda, so compare asks for a fatal failure afterwards.
      // The tolerance grows with scale: for syrk with k = 70 it is 4 * 280 = 1120 epsilon, and
      // with k = 0 it is zero. A NaN fails the comparison as well. Beside the triangle bytes are
      // compared, because NaN never equals itself.
      ASSERT_TRUE(result.padding_intact()) << where;
      for (int64_t j = 0; j < before.cols; ++j)
        for (int64_t i = 0; i < before.rows; ++i)
          if (orvo::upper(uplo) == 'U' ? i <= j : i >= j)
            ASSERT_LE(std::abs(result(i, j) - expected(i, j)), 4 * epsilon<T> * scale) << where << i << ", " << j;
          else
            ASSERT_EQ(memcmp(&result(i, j), &before(i, j), sizeof(T)), 0) << where << ": wrote beside the triangle";
      // The diagonal of a Hermitian result must be exactly real, even though its imaginary parts
      // went in as NaN.
      for (int64_t i = 0; hermitian && i < before.rows; ++i) ASSERT_EQ(std::imag(result(i, i)), 0) << where;
    };
    update(result, true);
    check(-1);
    if (!lose_memory || this->HasFatalFailure()) return;
    // C is restored before each repetition, since an update adds to what it finds. After a lost
    // allocation the result must meet the same tolerance as before.
    with_failing_allocations([&] { result = before, update(result, true); }, check);
  }

  void check(int64_t n, int64_t k, real_of<T> alpha = 2) {
    // Small and capital letters are mixed on purpose of coverage: the drivers have to accept both.
    // With two values each for triangle, form and beta, a size is tried in 8 ways, with 3 routines
    // for real types and 5 for complex ones.
    for (const char uplo : {'u', 'L'})
      for (const char trans : {'N', 't'})
        for (const real_of<T> beta : {0.0, 0.5}) {
          const bool plain = trans == 'N';
          auto a = plain ? matrix<T>::random(n, k, 2, 1) : matrix<T>::random(k, n, 2, 1);
          auto b = plain ? matrix<T>::random(n, k, 1, 2) : matrix<T>::random(k, n, 1, 2);
          // Without alpha neither operand may be read, and a NaN that reaches C would show it.
          if (alpha == 0) {
            a.fill(nan_value<T>());
            b.fill(nan_value<T>());
          }
          const std::string size = std::string{' ', trans} + " n " + std::to_string(n) + " k " + std::to_string(k);
          auto c = result_before(uplo, n, beta != 0, false);
          const char form = plain ? 'N' : 'T';  // the sequential kernels know no others
          compare("syrk" + size, c, uplo, 4 * k, false, [&](matrix<T>& r, bool threaded) {
            threaded ? orvo_blas_syrk<T>(uplo, trans, n, k, alpha, a.ptr(), a.ld, beta, r.ptr(), r.ld)
                     : orvo_blas_xsyrk<T>(uplo, form, n, k, alpha, a.ptr(), a.ld, beta, r.ptr(), r.ld);
          });
          compare("syr2k" + size, c, uplo, 8 * k, false, [&](matrix<T>& r, bool threaded) {
            (threaded ? orvo_blas_syr2k<T> : orvo_blas_xsyr2k<T>)(uplo, form, n, k, alpha, a.ptr(), a.ld, b.ptr(), b.ld,
                                                                  beta, r.ptr(), r.ld);
          });
          // The second factor needs the opposite form for the shapes to fit. For a plain A, B is n
          // x k and enters as its k x n conjugate transpose; otherwise B is already k x n and
          // enters as it is.
          compare("gemmt" + size, c, uplo, 4 * k, false, [&](matrix<T>& r, bool threaded) {
            (threaded ? orvo_blas_gemmt<T> : orvo_blas_xgemmt<T>)(uplo, trans, plain ? 'C' : 'n', n, k, alpha, a.ptr(),
                                                                  a.ld, b.ptr(), b.ld, beta, r.ptr(), r.ld);
          });
          if constexpr (is_complex<T>) {
            // Replaces the C of the symmetric updates by one with NaN in the imaginary parts of
            // the diagonal, which a Hermitian update must ignore.
            c = result_before(uplo, n, beta != 0, true);
            // The Hermitian routines know the plain and the conjugated form, but not the merely
            // transposed one.
            const char conjugated = plain ? 'N' : 'C';
            compare("herk" + size, c, uplo, 4 * k, true, [&](matrix<T>& r, bool threaded) {
              (threaded ? orvo_blas_herk<T> : orvo_blas_xherk<T>)(uplo, conjugated, n, k, alpha, a.ptr(), a.ld, beta,
                                                                  r.ptr(), r.ld);
            });
            // her2k takes a complex alpha, unlike herk, so it gets an imaginary part here to show
            // whether the second term uses the conjugate.
            compare("her2k" + size, c, uplo, 8 * k, true, [&](matrix<T>& r, bool threaded) {
              (threaded ? orvo_blas_her2k<T> : orvo_blas_xher2k<T>)(uplo, conjugated, n, k, alpha * T(1, 1), a.ptr(),
                                                                    a.ld, b.ptr(), b.ld, beta, r.ptr(), r.ld);
            });
          }
          if (this->HasFatalFailure()) return;
        }
  }

  // Makes compare repeat each update with failing allocations. That multiplies the number of runs,
  // so tests switch it on for chosen sizes only.
  bool lose_memory = false;
  with_core core_;
  with_answers<orvo_blas_answers> blas_{orvo_blas_seam};
};
TYPED_TEST_SUITE(rank_k, precisions);

}  // namespace

TYPED_TEST(rank_k, every_mode) {
  with_threads team(5);
  this->lose_memory = true;
  this->check(130, 70);   // tiles of the triangle
  this->check(40, 1500);  // divided depth
  this->lose_memory = false;
  this->check(3, 8000);    // the same for a triangle with fewer tiles than threads
  this->check(200, 3000);  // the same with work enough to help each other
  this->check(300, 700);   // large tiles
  this->lose_memory = true;
  // The answers changed from here on hold for the rest of the test. With panel_k at 600 a depth of
  // 1500 can't fit into one panel.
  this->core_->cpu_code = 6;
  this->blas_->packed_modes = true;
  this->blas_->panel_m = 1;
  this->blas_->panel_k = 600;
  this->check(150, 1500);  // panels in common, several along each dimension
}

TYPED_TEST(rank_k, other_teams) {
  for (const int threads : {2, 24}) {  // 24: more than there are cores
    with_threads team(threads);
    this->check(150, 100);
    this->check(40, 1500);
  }
  with_threads team(4);
#pragma omp parallel num_threads(2)
#pragma omp single
  // Called by one thread of a region that is already active, so the driver has to cope with being
  // nested.
  this->check(150, 100);
}

TYPED_TEST(rank_k, long_sides) {
  for_long_sides<TypeParam>([&](int64_t length, int64_t x, int64_t) {
    // The long side serves in full only as the depth. As the order it is divided by 200, because C
    // takes n x n elements.
    this->check(x, length);
    this->check(length / 200, x);
  });
}

/// Layers of the depth whose rows pass from thread to thread: nobody must see it in the result.
TYPED_TEST(rank_k, layers_worked_off_in_common) {
  using T = TypeParam;
  with_threads team(12);  // more than there are cores, so that some are late
  const int64_t n = 203, k = 8001;
  const auto a = matrix<T>::random(k, n, 1, 1);
  const auto before = matrix<T>::random(n, n, 1, 2);
  for (const char uplo : {'U', 'L'}) {
    auto first = before;
    for (int call = 0; call < 12; ++call) {
      auto c = before;
      // Neither 1/3 nor 0.7 is exact in binary, so sums taken in another order would round
      // differently. That makes a dependence on which thread came first visible in the bits.
      orvo_blas_syrk<T>(uplo, 'T', n, k, T(1) / T(3), a.ptr(), a.ld, T(0.7), c.ptr(), c.ld);
      if (call == 0) first = c;
      // Compares whole columns with the first call, so the part beside the triangle must stay the
      // same too. This shows that calls repeat exactly, not that the values are right.
      for (int64_t j = 0; j < n; ++j) ASSERT_EQ(memcmp(&c(0, j), &first(0, j), n * sizeof(T)), 0) << uplo << j;
    }
  }
}

/// More columns than a packed block holds
TYPED_TEST(rank_k, wide_layers) {
  using T = TypeParam;
  with_threads team(2);
  const int64_t n = 1700, k = 1750;
  const auto a = matrix<T>::random(k, n, 0, 1);
  for (const char uplo : {'U', 'L'})
    this->compare("syrk", matrix<T>::random(n, n, 1, 2), uplo, 4 * k, false, [&](matrix<T>& r, bool threaded) {
      (threaded ? orvo_blas_syrk<T> : orvo_blas_xsyrk<T>)(uplo, 'T', n, k, T(2), a.ptr(), a.ld, T(1), r.ptr(), r.ld);
    });
}

TYPED_TEST(rank_k, without_a_product) {
  with_threads team(4);
  // With no depth the tolerance is zero, so scaling by beta must match the sequential kernel
  // exactly.
  this->check(200, 0);
  this->check(200, 50, 0);  // A and B are NaN
  this->check(20, 17);
}

/// "tiles", "panels in common" or "depth", and the number of threads when not all take part
template <class T>
static std::string plan(blas_op op, int cpu_code, int threads, int64_t n, int64_t k) {
  orvo_blas_thread_info info{};
  info.cpu_code = cpu_code;
  info.num_threads = threads;
  // info carries the question in and the answer out: the partition reads the processor and the
  // team and leaves the kind of split, the mode and perhaps a smaller team.
  rank_k_partition<T>(op, n, k, info);
  std::string text = info.split_kind == split_depth ? "depth" : info.compute_mode ? "panels in common" : "tiles";
  return info.num_threads == threads ? text : text + " on " + std::to_string(info.num_threads);
}

TEST(rank_k_plan, division_among_threads) {
  using c32 = std::complex<float>;
  using c64 = std::complex<double>;
  using enum blas_op;
  // Many of these pairs sit on both sides of a limit. For float gemmt at depth 6964, order 450
  // divides the depth and order 451 goes to tiles.
  EXPECT_EQ(plan<float>(gemmt, 7, 4, 16, 288), "tiles");
  EXPECT_EQ(plan<float>(gemmt, 7, 4, 450, 6964), "depth");
  EXPECT_EQ(plan<float>(gemmt, 7, 4, 451, 6964), "tiles");
  EXPECT_EQ(plan<float>(syr2k, 7, 4, 103, 1000), "depth");
  EXPECT_EQ(plan<c32>(syrk, 5, 4, 200, 1400), "tiles");
  EXPECT_EQ(plan<c32>(syrk, 5, 4, 200, 1420), "depth");
  // More depth doesn't always favour dividing it: at order 16 a depth of 840 is divided, while
  // 1000 goes to tiles.
  EXPECT_EQ(plan<c32>(herk, 5, 4, 16, 840), "depth");
  EXPECT_EQ(plan<c32>(herk, 5, 4, 16, 1000), "tiles");
  EXPECT_EQ(plan<c32>(her2k, 5, 4, 100, 2000), "depth");
  EXPECT_EQ(plan<c32>(her2k, 5, 4, 30, 300), "tiles");
  EXPECT_EQ(plan<double>(syrk, 7, 4, 34, 400), "depth");
  EXPECT_EQ(plan<double>(syrk, 7, 4, 35, 400), "tiles");
  EXPECT_EQ(plan<double>(syr2k, 5, 4, 300, 2300), "depth");
  EXPECT_EQ(plan<double>(syr2k, 5, 4, 400, 1300), "tiles");
  EXPECT_EQ(plan<c64>(syrk, 5, 4, 244, 1214), "depth");
  EXPECT_EQ(plan<c64>(syrk, 5, 4, 245, 1300), "tiles");
  EXPECT_EQ(plan<c64>(herk, 5, 4, 244, 1358), "depth");
  EXPECT_EQ(plan<c64>(her2k, 5, 4, 245, 9210), "depth");
  EXPECT_EQ(plan<double>(syrk, 7, 4, 768, 100), "panels in common");
  EXPECT_EQ(plan<double>(syrk, 7, 4, 768, 99), "tiles");
  EXPECT_EQ(plan<float>(syrk, 7, 4, 768, 100), "tiles");
  EXPECT_EQ(plan<double>(syrk, 7, 8, 3, 20), "tiles on 1");
  // processor code 6
  EXPECT_EQ(plan<double>(syrk, 6, 64, 100, 1500), "panels in common on 50");
  // One thread more changes the plan: 443 divide the depth, 444 share panels and shrink to 275,
  // half of the order 550. In the line before, 64 threads shrink to 50 for order 100 in the same
  // way.
  EXPECT_EQ(plan<double>(syrk, 6, 443, 550, 6000), "depth");
  EXPECT_EQ(plan<double>(syrk, 6, 444, 550, 6000), "panels in common on 275");
  EXPECT_EQ(plan<float>(syrk, 6, 5, 150, 1500), "panels in common");
  EXPECT_EQ(plan<double>(syr2k, 6, 4, 1000, 3000), "panels in common");
  EXPECT_EQ(plan<double>(syr2k, 6, 4, 20, 100), "tiles");
  EXPECT_EQ(plan<float>(syrk, 6, 4, 1000, 0), "tiles");
  EXPECT_EQ(plan<float>(syrk, 6, 4, 800, 5999), "panels in common");
  EXPECT_EQ(plan<c64>(syrk, 6, 4, 400, 3000), "depth");
}
