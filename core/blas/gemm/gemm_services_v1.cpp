/*
 * Answers questions about block sizes from orvo_blas_seam, and reduces packing and the product of
 * packed blocks to orvo::pack_panel and orvo_blas_xgemm. The sizes come first, then the copies,
 * then the product. Nothing is remembered between these calls, so the flags given to
 * orvo_blas_xgemm_par must match what was really packed.
 */
#include "core/blas/gemm/gemm_services_v1.hpp"

#include "core/blas/gemm/gemm_services.hpp"
#include "core/blas/gemm/pack_panel.hpp"
#include "core/blas/level3.hpp"
#include "core/blas/test_seam.h"

template <class T>
int32_t orvo_blas_gemm_api_support() {
  return orvo_blas_seam.api_support;
}

template <class T>
orvo_blas_gemm_kernel_desc orvo_blas_gemm_get_optimal_kernel() {
  const orvo_blas_answers& seam = orvo_blas_seam;
  return {seam.panel_m, seam.panel_n, seam.panel_k, gemm_unit_m, gemm_unit_n};
}

template <class T>
int64_t orvo_blas_gemm_get_bufs_size(orvo_blas_gemm_packed operand, const orvo_blas_gemm_kernel_desc& desc) {
  constexpr int64_t line = 64 / sizeof(T);
  // Anything but packed_a counts as B, so packed_both gives the size of a block of B, not the sum
  // of two.
  const int64_t size = desc.depth_block * (operand == packed_a ? desc.row_block : desc.column_block);
  // Whole lines of 64 bytes keep a following block as well aligned as the first: 30 doubles become
  // 32.
  return orvo::round_up(size, line);
}

template <class T>
void orvo_blas_gemm_copy_a(char transa, int64_t rows, int64_t depth, T alpha, const T* a, int64_t lda, T* packed) {
  const char letter = orvo::upper(transa);
  // The packed block is op(A) transposed, so this flag is the opposite of the one in
  // orvo_blas_gemm_copy_b: in both results the depth runs down the columns.
  orvo::pack_panel(a, lda, letter != 'N', letter == 'C', depth, rows, alpha, packed, depth);
}

template <class T>
void orvo_blas_gemm_copy_b(char transb, int64_t depth, int64_t columns, const T* b, int64_t ldb, T* packed) {
  const char letter = orvo::upper(transb);
  orvo::pack_panel(b, ldb, letter == 'N', letter == 'C', depth, columns, T(1), packed, depth);
}

template <class T>
void orvo_blas_xgemm_par(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                         const T* b, int64_t ldb, T beta, T* c, int64_t ldc, orvo_blas_gemm_packed packed) {
  const bool ready_a = packed & packed_a, ready_b = packed & packed_b;
  // Packing has already dealt with conjugation and alpha, so a packed A goes in as 'T', even if
  // transa is 'C', and with alpha 1; otherwise either would count twice. The leading dimension is
  // k, so a block must have been packed with a depth of exactly k.
  orvo_blas_xgemm(ready_a ? 'T' : transa, ready_b ? 'N' : transb, m, n, k, ready_a ? T(1) : alpha, a, ready_a ? k : lda,
                  b, ready_b ? k : ldb, beta, c, ldc);
}

#define INSTANTIATE(p, T)                                                                                              \
  template int32_t orvo_blas_gemm_api_support<T>();                                                                    \
  template orvo_blas_gemm_kernel_desc orvo_blas_gemm_get_optimal_kernel<T>();                                          \
  template int64_t orvo_blas_gemm_get_bufs_size<T>(orvo_blas_gemm_packed, const orvo_blas_gemm_kernel_desc&);          \
  template void orvo_blas_gemm_copy_a(char, int64_t, int64_t, T, const T*, int64_t, T*);                               \
  template void orvo_blas_gemm_copy_b(char, int64_t, int64_t, const T*, int64_t, T*);                                  \
  template void orvo_blas_xgemm_par(char, char, int64_t, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, \
                                    T*, int64_t, orvo_blas_gemm_packed);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
