#include "core/spblas/csr/csr_solve.hpp"

#define ORVO_INSTANTIATE_CSR_SOLVE(T, I)                                                                \
  template void orvo_spblas_csr_smout_par(orvo_spblas_kernel_code, const orvo_spblas_csr_arrays<T, I>&, \
                                          orvo::spblas::dense<T>, int64_t);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE_CSR_SOLVE)
