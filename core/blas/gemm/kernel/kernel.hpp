// The kernels of the matrix product: packing of operands, and the product of packed ones. There is a set for each
// vector width, and the processor decides at run time which is used (core/blas/gemm/kernel/choice.cpp).
//
// A packed operand lies in strips, as the registers take them: strips of `rows` rows of op(A), and of `columns` columns
// of op(B). A strip has, for each step of the depth, its numbers in a row, so strip s begins s rows depth elements
// behind the first one. The last one is as large as the others.
#pragma once

#include "core/types.hpp"

namespace orvo {

/// op(X) as it lies in memory. e counts the rows of op(A) or the columns of op(B), l the depth.
template <class T>
struct gemm_source {
  const T* x;
  int64_t ld;
  bool along_depth;  // neighbours in memory differ in l, otherwise in e
  bool conjugated;

  static gemm_source rows_of(const T* a, int64_t ld, char trans) {
    return {a, ld, upper(trans) != 'N', upper(trans) == 'C'};
  }
  static gemm_source columns_of(const T* b, int64_t ld, char trans) {
    return {b, ld, upper(trans) == 'N', upper(trans) == 'C'};
  }
  /// What is left of it from there on
  gemm_source from(int64_t e, int64_t l) const {
    return {x + (along_depth ? l + e * ld : e + l * ld), ld, along_depth, conjugated};
  }
};

/// Where a product goes. `part` leaves out what lies on the far side of the diagonal, which runs through
/// j - i = diagonal.
enum class gemm_part : int32_t { all, lower, upper };
template <class T>
struct gemm_target {
  T* c;
  int64_t ld;
  bool add;  // to what C holds; otherwise C is not read
  gemm_part part = gemm_part::all;
  int64_t diagonal = 0;
};

template <class T>
struct gemm_kernel {
  int64_t register_bytes;
  int64_t rows, columns;  // of a strip
  void (*pack_a)(const gemm_source<T>& a, int64_t rows, int64_t depth, T* packed);
  void (*pack_b)(const gemm_source<T>& b, int64_t columns, int64_t depth, T* packed);
  /// C = alpha A B, or that added to C, for packed A and B
  void (*multiply)(int64_t m, int64_t n, int64_t depth, const T& alpha, const T* a, const T* b,
                   const gemm_target<T>& c);
};

/// The sets, by vector width. Only processors that have its instructions may call one.
template <class T>
ORVO_CORE_API const gemm_kernel<T>* gemm_kernel_avx2();
template <class T>
ORVO_CORE_API const gemm_kernel<T>* gemm_kernel_avx512();

/// The set for this processor and the present reproducibility mode. Null: it has none of these instructions, and the
/// product stays with OpenBLAS.
template <class T>
ORVO_CORE_API const gemm_kernel<T>* choose_gemm_kernel();

/// How a product is cut into packed blocks: rows and columns of C, and the depth
struct gemm_blocks {
  int64_t rows, columns, depth;
};
template <class T>
ORVO_CORE_API gemm_blocks choose_gemm_blocks(const gemm_kernel<T>& kernel, int64_t m, int64_t n, int64_t k);

}  // namespace orvo
