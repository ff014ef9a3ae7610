// Exports the routines of one list of orvo/spblas_forms.h:   ORVO_SPBLAS_CSR_PRODUCTS(ORVO_SPBLAS_EXPORT_FORM)
// Each calls its template, orvo_spblas_orvo_csrmv<T, I> for orvo_spblas_orvo_dcsrmv, with the arguments as they came.
#pragma once

#include "orvo/spblas.h"

/// The template of an exported routine that only hands its arguments on:
///   ORVO_SPBLAS_ENTRY(csrgemv, gemv, 1)    orvo_spblas_orvo_csrgemv<T, I>(...) is gemv<T, I>(1, ...)
#define ORVO_SPBLAS_ENTRY(entry, function, first)         \
  template <class T, class I, class... Arguments>         \
  void orvo_spblas_orvo_##entry(Arguments... arguments) { \
    function<T, I>(first, arguments...);                  \
  }

#define ORVO_SPBLAS_EXPORT(exported, entry, list, T, I)                   \
  extern "C" ORVO_API void exported(ORVO_SPBLAS_PARAMETERS(list, T, I)) { \
    orvo_spblas_orvo_##entry<T, I>(ORVO_SPBLAS_NAMES(list));              \
  }
#define ORVO_SPBLAS_EXPORT_FORM(prefix, name, list) ORVO_SPBLAS_FOR_EACH_TYPE(ORVO_SPBLAS_EXPORT, prefix, name, list)
