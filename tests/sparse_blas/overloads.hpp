// The exported routines as overloads, so that one test serves all precisions and index widths:
//   namespace orvo::test { ORVO_SPBLAS_CSR_PRODUCTS(ORVO_SPBLAS_OVERLOAD_FORM) }
//   csrmv("N", &m, &k, &alpha, ...)      calls orvo_spblas_lp64_orvo_zcsrmv, or whichever the arguments fit
#pragma once

#include "orvo/spblas.h"

#define ORVO_SPBLAS_OVERLOAD(exported, entry, list, T, I) \
  inline void entry(ORVO_SPBLAS_PARAMETERS(list, T, I)) { exported(ORVO_SPBLAS_NAMES(list)); }
#define ORVO_SPBLAS_OVERLOAD_FORM(prefix, name, list) \
  ORVO_SPBLAS_FOR_EACH_TYPE(ORVO_SPBLAS_OVERLOAD, prefix, name, list)
