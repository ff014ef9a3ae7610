/*
 * Lists the sets of line kernels by the register width of the chosen gemm kernel: 64 bytes give
 * AVX-512 and then AVX2, any other width AVX2 alone, no kernel none.
 */
#include "core/blas/gemm/kernel/kernel.hpp"
#include "core/fft/kernel/kernel.hpp"

namespace orvo::fft {

template <class R>
std::array<const line_kernels<R>*, 2> choose_line_kernels() {
  const gemm_kernel<R>* const of_products = choose_gemm_kernel<R>();  // one rule for all kernels
  if (!of_products) return {};
  if (of_products->register_bytes == 64) return {line_kernels_avx512<R>(), line_kernels_avx2<R>()};
  return {line_kernels_avx2<R>()};
}

#define INSTANTIATE(p, R) template std::array<const line_kernels<R>*, 2> choose_line_kernels();
ORVO_FOR_EACH_REAL(INSTANTIATE)

}  // namespace orvo::fft
