// The panel of the reduction to bidiagonal form, judged by the whole reduction that it makes
#include "orvo/blas.h"
#include "orvo/lapack.h"
#include "tests/support/lapack/gebrd.hpp"
#include "tests/support/lapack/reflectors.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

// Block size 3 is smaller than most of the shapes below, while the nb of the tests goes to gebrd
// separately.
std::vector<forced_answer> small_blocks(int64_t scheme) {
  return {{"LABRD", ispec::crossover, 0}, {"LABRD", ispec::block_size, 3}, {"LABRD", 19, scheme}};
}

/// Checks A = Q B P^H.
template <class T>
void check_reduction(int64_t m, int64_t n, int64_t nb) {
  // gebrd overwrites a, so the untouched input is kept for the final residual.
  const auto input = matrix<T>::random(m, n, 2);
  matrix<T> a = input;
  const int64_t k = std::min(m, n);
  // e has k entries, but the loop below reads k - 1 of them, since a bidiagonal matrix of order k
  // has one off-diagonal element fewer than diagonal ones.
  std::vector<real_of<T>> d(k), e(k);
  std::vector<T> tauq(k), taup(k);
  gebrd(ORVO_LAPACK_OF(T, labrd), of_precision<T>(orvo_blas_sgemm, orvo_blas_dgemm, orvo_blas_cgemm, orvo_blas_zgemm),
        m, n, nb, a.ptr(), a.ld, d.data(), e.data(), tauq.data(), taup.data());
  EXPECT_TRUE(a.padding_intact());

  const bool is_upper = m >= n;
  // One side has a reflector fewer. For 50 x 33, k = 33 and u gets 32 columns; at i = 32
  // first_column is 33 = n, so the loop over c doesn't run and column 32 of u isn't touched.
  matrix<T> b(m, n), v(m, is_upper ? k : k - 1), u(n, is_upper ? k - 1 : k);
  for (matrix<T>* x : {&b, &v, &u}) x->fill(T(0));
  for (int64_t i = 0; i < k; ++i) {
    b(i, i) = d[i];
    if (i + 1 < k) (is_upper ? b(i, i + 1) : b(i + 1, i)) = e[i];
    const int64_t first_row = is_upper ? i : i + 1;
    const int64_t first_column = is_upper ? i + 1 : i;
    // The leading 1 of a reflector is implied, because its place in a holds an element of d or e.
    for (int64_t r = first_row; r < m; ++r) v(r, i) = r == first_row ? T(1) : a(r, i);
    // Right reflectors lie along the rows of a, and conjugating them gives the columns of u that P
    // is built from.
    for (int64_t c = first_column; c < n; ++c) u(c, i) = c == first_column ? T(1) : conjugate(a(i, c));
  }
  const matrix<T> q = reflected(v, tauq.data(), identity<T>(m, m));
  const matrix<T> p = reflected(u, taup.data(), identity<T>(n, n));
  EXPECT_TRUE(orthonormal_columns(q));
  EXPECT_TRUE(orthonormal_columns(p));
  EXPECT_TRUE(small_residual(times('N', times(q, b), 'C', p), input));
}

template <class T>
class Bidiagonal : public ::testing::Test {};
TYPED_TEST_SUITE(Bidiagonal, precisions);

TYPED_TEST(Bidiagonal, RestoresTheMatrix) {
  // Real types run with scheme 1 alone, complex types with 0 and 1.
  for (const int threads : {1, 3, 8})
    for (int64_t scheme = is_complex<TypeParam> ? 0 : 1; scheme < 2; ++scheme)
      for (const auto [m, n, nb] :
           {std::array{1, 1, 1}, {40, 40, 7}, {50, 33, 33}, {33, 50, 8}, {30, 5, 2}, {4, 6, 4}}) {
        SCOPED_TRACE(::testing::Message() << m << " x " << n << ", " << threads << " threads, scheme " << scheme);
        const with_threads budget(threads);
        const with_tuning tuning(small_blocks(scheme));
        check_reduction<TypeParam>(m, n, nb);
      }
}

// Each run must still restore the matrix, so a failed allocation may cost speed but not the
// result.
TEST(BidiagonalTrouble, NoMemoryAndSmallTeams) {
  const with_threads budget(4);
  for (const int64_t scheme : {0, 1}) {
    const with_tuning tuning(small_blocks(scheme));
    with_failing_allocations([] { check_reduction<orvo_complex16>(20, 15, 6); }, [](int64_t) {});
    inside_a_region([] {
      check_reduction<orvo_complex16>(20, 15, 6);
      check_reduction<orvo_complex16>(15, 20, 6);
    });
  }
}

}  // namespace
