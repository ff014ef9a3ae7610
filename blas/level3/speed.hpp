// How long one thread takes for an operation on matrices: what the thread budget asks before it grants a team.
#pragma once

#include "core/blas/gemm/kernel/kernel.hpp"

/// Multiply-adds of doubles that one thread does in a microsecond, on matrices worth a team, with registers of 64 bytes
inline constexpr double gemm_speed = 52000, rank_k_speed = 38000, symmetric_speed = 45000, triangular_speed = 36000;

/// The microseconds for so many multiply-adds of T; 0 for tiny operations, which take no longer than to ask for a
/// kernel
template <class T>
double level3_microseconds(double speed, double multiply_adds) {
  constexpr double tiny = 8000;
  if (multiply_adds < tiny) return 0;
  const orvo::gemm_kernel<T>* const kernel = orvo::choose_gemm_kernel<T>();
  const int64_t register_bytes = kernel ? kernel->register_bytes : 32;
  const double doubles = (orvo::is_complex<T> ? 4 : 1) * sizeof(orvo::real_of<T>) / 8.0;
  return doubles * multiply_adds / (speed * static_cast<double>(register_bytes) / 64);
}
