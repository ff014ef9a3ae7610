// How the matrix-matrix operations share large calls with coprocessor cards.
#pragma once

#include "core/types.hpp"

/// Offers a call to the cards; the operation is named without its precision:   orvo_blas_offload<T>("GEMM")
/// True when the call is finished; otherwise the host computes all of it. No card is driven yet, so the framework
/// declines every call.
template <class T>
bool orvo_blas_offload(const char* operation);
