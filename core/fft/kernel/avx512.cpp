// Compiled for processors with AVX-512, whatever the rest of the library is compiled for
#include "core/fft/kernel/passes.hpp"

#define DEFINE(p, R)                                                      \
  template <>                                                             \
  const orvo::fft::line_kernels<R>* orvo::fft::line_kernels_avx512<R>() { \
    return &kernels::passes<R, 64>::set;                                  \
  }
ORVO_FOR_EACH_REAL(DEFINE)
