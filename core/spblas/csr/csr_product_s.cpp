/*
 * Instantiates the sparse product for float, with 32-bit and 64-bit indices.
 */
#include "core/spblas/csr/csr_product.hpp"

ORVO_INSTANTIATE_CSR_PRODUCT(float, int32_t)
ORVO_INSTANTIATE_CSR_PRODUCT(float, int64_t)
