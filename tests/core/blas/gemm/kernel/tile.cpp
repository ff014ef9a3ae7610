// The packed kernels of every vector width that this processor has, against a plain loop
#include "core/blas/gemm/kernel/kernel.hpp"
#include "core/blas/level3.hpp"
#include "tests/support/matrix.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;
using orvo::gemm_part;

template <class T>
class gemm_kernels : public ::testing::Test {
 protected:
  // Lists the kernels whose instructions this processor has, since calling another would end the
  // process with an illegal instruction. The list may be empty, and then the loops over it check
  // nothing.
  static std::vector<const orvo::gemm_kernel<T>*> sets() {
    std::vector<const orvo::gemm_kernel<T>*> sets;
    if (__builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma")) sets.push_back(orvo::gemm_kernel_avx2<T>());
    if (__builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512vl"))
      sets.push_back(orvo::gemm_kernel_avx512<T>());
    return sets;
  }
};
TYPED_TEST_SUITE(gemm_kernels, precisions);

// Strips that are whole and such that are not, in every direction; operands stored both ways; NaN where nothing is
// read.
TYPED_TEST(gemm_kernels, multiply_what_they_packed) {
  using T = TypeParam;
  random_numbers<T> next;
  const T alpha = next();
  for (const auto* kernel : this->sets())
    for (const int64_t extra : {0, 1, 5})
      for (const gemm_part part : {gemm_part::all, gemm_part::lower, gemm_part::upper}) {
        // extra 0 gives whole strips of depth 2, while 1 and 5 leave a partial strip in both
        // directions, with depths 38 and 42. The diagonal moves along: -3, -2 and 2.
        const int64_t m = 2 * kernel->rows + extra, n = 2 * kernel->columns + extra, k = extra == 0 ? 2 : 37 + extra,
                      diagonal = extra - 3;
        const bool along_depth = extra != 1, conjugated = extra == 5, add = extra != 0;
        const auto a = along_depth ? matrix<T>::random(k, m, 3) : matrix<T>::random(m, k, 3);
        const auto b = along_depth ? matrix<T>::random(n, k, 3, 2) : matrix<T>::random(k, n, 3, 2);

        // A partial strip takes the room of a whole one, so the sizes are rounded up.
        std::vector<T> packed_a(orvo::round_up(m, kernel->rows) * k), packed_b(orvo::round_up(n, kernel->columns) * k);
        kernel->pack_a({a.ptr(), a.ld, along_depth, conjugated}, m, k, packed_a.data());
        // b is stored with its depth the other way round than a, so the flag is negated.
        kernel->pack_b({b.ptr(), b.ld, !along_depth, conjugated}, n, k, packed_b.data());

        matrix<T> c = matrix<T>::random(m, n, 2, 3);
        if (!add) c.fill(nan_value<T>());
        matrix<T> expected = c;
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < m; ++i) {
            // The diagonal counts as part of either triangle. For lower and diagonal -2, element
            // (2, 0) is kept and (1, 0) is left out.
            if (part == gemm_part::lower ? j - i > diagonal : part == gemm_part::upper && j - i < diagonal) {
              // Left-out elements get the same guard on both sides. Otherwise they would still be
              // NaN and could not be compared, and a write to one of them would go unnoticed.
              if (!add) c(i, j) = expected(i, j) = matrix<T>::guard();
              continue;
            }
            T sum = 0;
            for (int64_t l = 0; l < k; ++l) {
              const T x = along_depth ? a(l, i) : a(i, l), y = along_depth ? b(j, l) : b(l, j);
              sum += conjugated ? orvo::conjugate(x) * orvo::conjugate(y) : x * y;
            }
            // expected still holds the old element of c here, which counts only when the kernel
            // adds.
            expected(i, j) = alpha * sum + (add ? expected(i, j) : T(0));
          }
        kernel->multiply(m, n, k, alpha, packed_a.data(), packed_b.data(), {c.ptr(), c.ld, add, part, diagonal});
        EXPECT_TRUE(near(c, expected, k)) << kernel->register_bytes << " bytes, " << m << " x " << n;
        EXPECT_TRUE(c.padding_intact());
      }
}

// Several blocks in every direction, in the reproducibility mode for AVX2 and in none
TYPED_TEST(gemm_kernels, both_widths_give_one_product) {
  using T = TypeParam;
  const int64_t m = 530, n = 60, k = 700;
  const auto a = matrix<T>::random(k, m), b = matrix<T>::random(k, n, 0, 2);
  with_core core;
  // Each call sets its own mode before multiplying, so it does not matter which of the two
  // products below is computed first.
  const auto product = [&](int mode) {
    core->cbwr = mode;
    matrix<T> c(m, n);
    // beta is 0, so any element that is read or left unwritten shows as NaN.
    c.fill(nan_value<T>());
    orvo_blas_xgemm('C', 'N', m, n, k, T(1), a.ptr(), a.ld, b.ptr(), b.ld, T(0), c.ptr(), c.ld);
    return c;
  };
  constexpr int off = 1, avx2 = 10;
  // The two products may be rounded differently, so they agree within a tolerance that grows with
  // the depth k, not bit for bit.
  EXPECT_TRUE(near(product(off), product(avx2), k));
}
