/*
 * Finds a kernel by exact name, scanning the five lists in a fixed order, so the first match wins.
 */
#include "core/offload/kernels/table.hpp"

namespace orvo::offload {

const card_kernel* find_kernel(const char* name) {
  for (const std::span<const card_kernel> list :
       {band_kernels(), front_kernels(), blas_kernels(), lu_qr_kernels(), accumulating_kernels()})
    for (const card_kernel& kernel : list)
      if (strcmp(kernel.name, name) == 0) return &kernel;
  return nullptr;
}

}  // namespace orvo::offload
