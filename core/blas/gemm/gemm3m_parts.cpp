/*
 * Splits complex operands into real parts, imaginary parts and their sums, and rebuilds a column
 * of the complex result from the three real products of matching parts.
 */
#include "core/blas/gemm/gemm3m_parts.hpp"

using orvo::real_of;

template <class T>
void orvo_blas_gemm3m_copy(const T* x, int64_t ld, bool contiguous, bool conjugated, int64_t depth, int64_t extent,
                           const orvo_blas_gemm3m_parts<T>& parts) {
  const int64_t next_l = contiguous ? 1 : ld;
  const int64_t next_e = contiguous ? ld : 1;
  const real_of<T> sign = conjugated ? -1 : 1;
  for (int64_t e = 0; e < extent; ++e)
    for (int64_t l = 0; l < depth; ++l) {
      const T value = x[l * next_l + e * next_e];
      const int64_t at = l + e * depth;
      parts[0][at] = value.real();
      parts[1][at] = sign * value.imag();
      // The sum takes the imaginary part after its sign change: 1 + 2i conjugated gives 1, -2 and
      // -1.
      parts[2][at] = value.real() + sign * value.imag();
    }
}

template <class T>
void orvo_blas_gemm3m_combine(int64_t m, T alpha, const orvo_blas_gemm3m_parts<T>& t, T beta, T* c) {
  for (int64_t i = 0; i < m; ++i) {
    // For (1 + 2i)(3 + 4i) the three products are 3, 8 and 3 * 7 = 21, which give 3 - 8 = -5 and
    // 21 - 3 - 8 = 10.
    const T product(t[0][i] - t[1][i], t[2][i] - t[0][i] - t[1][i]);
    c[i] = orvo::scaled(alpha, product) + orvo::scaled(beta, c[i]);
  }
}

#define INSTANTIATE(p, T)                                                              \
  template void orvo_blas_gemm3m_copy(const T*, int64_t, bool, bool, int64_t, int64_t, \
                                      const orvo_blas_gemm3m_parts<T>&);               \
  template void orvo_blas_gemm3m_combine(int64_t, T, const orvo_blas_gemm3m_parts<T>&, T, T*);
ORVO_FOR_EACH_COMPLEX(INSTANTIATE)
