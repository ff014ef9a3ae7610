// The two ends of a complex product by three real ones: taking the operands apart, and putting the result together.
#pragma once

#include <array>

#include "core/types.hpp"

/// Three real matrices of one shape that stand for a complex one: real parts, imaginary parts, and their sums
template <class T>
using orvo_blas_gemm3m_parts = std::array<orvo::real_of<T>*, 3>;

/// The parts of X(l, e), l < depth, e < extent, as packed blocks: depth first, without gaps. X is stored with its depth
/// along columns (`contiguous`) or along rows.
template <class T>
ORVO_CORE_API void orvo_blas_gemm3m_copy(const T* x, int64_t ld, bool contiguous, bool conjugated, int64_t depth,
                                         int64_t extent, const orvo_blas_gemm3m_parts<T>& parts);

/// c = alpha ((t1 - t2) + i (t3 - t1 - t2)) + beta c for a column of m elements; with beta 0 it is not read.
template <class T>
ORVO_CORE_API void orvo_blas_gemm3m_combine(int64_t m, T alpha, const orvo_blas_gemm3m_parts<T>& t, T beta, T* c);
