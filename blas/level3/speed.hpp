// How long one thread takes for an operation on matrices: what the thread budget asks before it grants a team.
#pragma once

#include "core/blas/gemm/kernel/kernel.hpp"
#include "services/speed.hpp"

// Multiply-adds, with registers of 64 bytes
inline constexpr orvo::speed_alone gemm_speed = orvo::speed_by_doubles(52000);
inline constexpr orvo::speed_alone rank_k_speed = orvo::speed_by_doubles(38000);
inline constexpr orvo::speed_alone symmetric_speed = orvo::speed_by_doubles(45000);
inline constexpr orvo::speed_alone triangular_speed = orvo::speed_by_doubles(36000);

/// The microseconds for so many multiply-adds of T; 0 for tiny operations, which take no longer than to ask for a
/// kernel
template <class T>
double level3_microseconds(const orvo::speed_alone& speed, double multiply_adds) {
  constexpr double tiny = 8000;
  if (multiply_adds < tiny) return 0;
  const orvo::gemm_kernel<T>* const kernel = orvo::choose_gemm_kernel<T>();
  const int64_t register_bytes = kernel ? kernel->register_bytes : 32;
  return multiply_adds / (speed.of<T>() * static_cast<double>(register_bytes) / 64);
}
