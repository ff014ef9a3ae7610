// Exports the routines of one list of orvo/spblas_forms.h:   ORVO_SPBLAS_CSR_PRODUCTS(ORVO_SPBLAS_EXPORT_FORM)
// Each calls its template, orvo_spblas_orvo_csrmv<T, I> for orvo_spblas_orvo_dcsrmv, with the arguments as they came.
#pragma once

#include "orvo/spblas.h"

#define ORVO_SPBLAS_EXPORT(exported, entry, list, T, I)                   \
  extern "C" ORVO_API void exported(ORVO_SPBLAS_PARAMETERS(list, T, I)) { \
    orvo_spblas_orvo_##entry<T, I>(ORVO_SPBLAS_NAMES(list));              \
  }
#define ORVO_SPBLAS_EXPORT_FORM(prefix, name, list) ORVO_SPBLAS_FOR_EACH_TYPE(ORVO_SPBLAS_EXPORT, prefix, name, list)
