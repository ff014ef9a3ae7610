// Complex matrices in real parts, for products that are put together from real products
#pragma once

#include "core/types.hpp"

/// Splits a complex matrix of rows x cols elements into `parts` real ones with leading dimension ld: its real parts at
/// `real`, its imaginary parts `distance` behind them, and as a third part their sums. Conjugated on request.
template <class T>
ORVO_CORE_API void orvo_blas_split_parts(int64_t parts, int64_t rows, int64_t cols, const T* x, int64_t ldx, bool conj,
                                         orvo::real_of<T>* real, int64_t ld, int64_t distance);

/// C = alpha P + beta C, where P comes from `products` real matrices t1, t2, t3, laid out as above:
///   2 (a real factor times each part):  t1 + i t2      3 (part times part, sum times sum):  t1 - t2 + i (t3 - t1 - t2)
template <class T>
ORVO_CORE_API void orvo_blas_join_parts(int64_t products, int64_t rows, int64_t cols, T alpha,
                                        const orvo::real_of<T>* t1, int64_t ld, int64_t distance, T beta, T* c,
                                        int64_t ldc);
