// The routines of the sparse BLAS that the cluster solver calls, by value and index type
#pragma once

#include "orvo/spblas.h"

namespace orvo::cluster {

template <class T, class I>
struct sparse_blas;

#define ORVO_CLUSTER_SPARSE_BLAS(infix, p, T, I)                          \
  template <>                                                             \
  struct sparse_blas<T, I> {                                              \
    static constexpr auto csrmv = orvo_spblas_##infix##orvo_##p##csrmv;   \
    static constexpr auto csrmm = orvo_spblas_##infix##orvo_##p##csrmm;   \
    static constexpr auto csradd = orvo_spblas_##infix##orvo_##p##csradd; \
  };
#define ORVO_CLUSTER_BOTH_WIDTHS(p, T) \
  ORVO_CLUSTER_SPARSE_BLAS(, p, T, int64_t) ORVO_CLUSTER_SPARSE_BLAS(lp64_, p, T, int32_t)
ORVO_FOR_EACH_PRECISION(ORVO_CLUSTER_BOTH_WIDTHS)
#undef ORVO_CLUSTER_BOTH_WIDTHS
#undef ORVO_CLUSTER_SPARSE_BLAS

}  // namespace orvo::cluster
