// The exported routines as overloads, so that one test serves all precisions and index widths:
//   namespace orvo::test { ORVO_SPBLAS_CSR_PRODUCTS(ORVO_SPBLAS_OVERLOAD_FORM) }
//   csrmv("N", &m, &k, &alpha, ...)      calls orvo_spblas_lp64_orvo_zcsrmv, or whichever the arguments fit
#pragma once

#include <gtest/gtest.h>

#include "core/types.hpp"
#include "orvo/spblas.h"

#define ORVO_SPBLAS_OVERLOAD(exported, entry, list, T, I) \
  inline void entry(ORVO_SPBLAS_PARAMETERS(list, T, I)) { exported(ORVO_SPBLAS_NAMES(list)); }
#define ORVO_SPBLAS_OVERLOAD_FORM(prefix, name, list) \
  ORVO_SPBLAS_FOR_EACH_TYPE(ORVO_SPBLAS_OVERLOAD, prefix, name, list)

namespace orvo::test {

template <class T, class I>
struct types {
  using value = T;
  using index = I;
};
using value_and_index_types =
    ::testing::Types<types<float, int32_t>, types<double, int64_t>, types<std::complex<float>, int64_t>,
                     types<std::complex<double>, int32_t>, types<float, int64_t>, types<double, int32_t>,
                     types<std::complex<float>, int32_t>, types<std::complex<double>, int64_t>>;

}  // namespace orvo::test
