// What every matrix-vector driver asks before it opens a region.
#pragma once

#include <algorithm>

#include "core/blas/refused.hpp"
#include "core/serv/processor_codes.hpp"
#include "core/serv/services.hpp"
#include "orvo/serv.h"
#include "services/budget.hpp"
#include "services/reproducibility.hpp"
#include "services/speed.hpp"

namespace orvo::level2 {

/// Threads for a call that reads, or changes, so many elements of a matrix; 1 on processors that the drivers are not
/// tuned for.
template <class T>
int64_t level2_budget(int64_t elements, const speed_alone& speed) {
  const double count = static_cast<double>(elements);
  const double microseconds = count / speed.of<T>() + microseconds_from_memory(count * sizeof(T));
  if (!worth_a_team(microseconds) || orvo_serv_cpu_detect() < cpu_ssse3 || !orvo_serv_tavrin_cpu()) return 1;
  return thread_budget(ORVO_DOMAIN_BLAS, microseconds);
}

/// The same for operations that also keep to one thread while the results of an older instruction set are asked for.
template <class T>
int64_t reproducible_thread_budget(int64_t elements, const speed_alone& speed) {
  const int64_t budget = level2_budget<T>(elements, speed);
  return budget > 1 && reproduces_before_avx() ? 1 : budget;
}

/// How many elements of its first cache line precede a vector that the threads divide. In the reproducibility modes no
/// address may decide who computes what.
template <class T>
int64_t elements_before(const T* y) {
  return must_reproduce() ? 0 : reinterpret_cast<uintptr_t>(y) % 64 / sizeof(T);
}

/// Whether a call may be divided. One with a refused argument goes to the sequential kernel whole
/// (core/blas/refused.hpp says why).
constexpr bool sound(int64_t rows, int64_t ld, int64_t incx, int64_t incy = 1) {
  return rows >= 0 && !is_short(ld, rows) && incx != 0 && incy != 0;
}

}  // namespace orvo::level2
