// Division by the diagonal in a triangular solve.
#pragma once

#include <cmath>

#include "core/types.hpp"

namespace orvo::spblas {

/// x / d, where x comes late and d early: the processor has 1 / d by then. Unless that is a normal number, it has lost
/// digits.
template <class T>
[[gnu::always_inline]] inline T late_quotient(T x, T d) {
  if constexpr (is_complex<T>) {
    return x / d;
  } else {
    const T inverse = 1 / d;
    return std::isnormal(inverse) ? x * inverse : x / d;
  }
}

}  // namespace orvo::spblas
