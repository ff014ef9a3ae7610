/*
 * Instantiates the sparse product for complex double, where conjugating an entry matters.
 */
#include "core/spblas/csr/csr_product.hpp"

ORVO_INSTANTIATE_CSR_PRODUCT(std::complex<double>, int32_t)
ORVO_INSTANTIATE_CSR_PRODUCT(std::complex<double>, int64_t)
