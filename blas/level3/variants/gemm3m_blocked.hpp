// The complex product by three real ones, on packed real panels
#pragma once

#include "blas/level3/other_cores/gemm_v1.hpp"

/// The whole product on `threads` threads, for sound arguments. Returns false, with a warning and nothing done, when
/// there is no memory for what the threads share.
template <class T>
bool gemm3m_blocked(const gemm_call<T>& call, int64_t threads);
