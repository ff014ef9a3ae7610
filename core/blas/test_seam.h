// What the kernel services of the matrix product answer; see core/test_seam.h.
#pragma once

#include <cstdint>

#include "core/types.hpp"

struct orvo_blas_answers {
  int api_version = 2;                                   // orvo_blas_get_kernel_api_version
  int api_support = 0;                                   // orvo_blas_<p>gemm_api_support
  bool packed_modes = false;                             // let threads share packed panels where the plan asks for it
  int64_t panel_m = 512, panel_n = 512, panel_k = 1024;  // largest packed panel
};

extern ORVO_CORE_API orvo_blas_answers orvo_blas_seam;
