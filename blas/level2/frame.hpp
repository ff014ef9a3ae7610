// What every matrix-vector driver asks before it opens a region.
#pragma once

#include <algorithm>

#include "core/blas/refused.hpp"
#include "core/serv/processor_codes.hpp"
#include "core/serv/services.hpp"
#include "orvo/serv.h"
#include "services/budget.hpp"
#include "services/reproducibility.hpp"

namespace orvo::level2 {

/// Threads for a call that reads, or changes, so many elements of a matrix; 1 on processors that the drivers are not
/// tuned for.
template <class T>
int64_t level2_budget(int64_t elements) {
  constexpr double bytes_a_microsecond = 70000;  // of one thread, from its cache
  if (orvo_serv_cpu_detect() < cpu_ssse3 || !orvo_serv_tavrin_cpu()) return 1;
  return thread_budget(ORVO_DOMAIN_BLAS, static_cast<double>(elements) * sizeof(T) / bytes_a_microsecond);
}

/// The same for operations that also keep to one thread while the results of an older instruction set are asked for.
template <class T>
int64_t reproducible_thread_budget(int64_t elements) {
  return reproduces_before_avx() ? 1 : level2_budget<T>(elements);
}

/// Whether a call may be divided. One with a refused argument goes to the sequential kernel whole
/// (core/blas/refused.hpp says why).
constexpr bool sound(int64_t rows, int64_t ld, int64_t incx, int64_t incy = 1) {
  return rows >= 0 && !is_short(ld, rows) && incx != 0 && incy != 0;
}

}  // namespace orvo::level2
