// The layer's routines for a factor in memory, by value and index type.
#pragma once

#include "core/types.hpp"
#include "orvo/pds_factor.h"

namespace orvo::solver {

template <class T, class I>
struct memory_calls;

// Token pasting builds the four routine names from copy and values, so a name that doesn't exist
// fails at compile time. With auto each member is a function pointer of its routine's own type, as
// the vbsr variants take more arguments.
#define ORVO_MEMORY_ROUTINES_OF(copy, values, T, I)                                       \
  template <>                                                                             \
  struct memory_calls<T, I> {                                                             \
    static constexpr auto queue = orvo_pds_##copy##blkl_ll_##values;                      \
    static constexpr auto queue_vbsr = orvo_pds_##copy##blkl_ll_vbsr_##values;            \
    static constexpr auto tree_levels = orvo_pds_##copy##blkl_omp_zep_##values;           \
    static constexpr auto tree_levels_vbsr = orvo_pds_##copy##blkl_omp_zep_vbsr_##values; \
  };
// One copy serves one index type and yields two specializations, R with the real routines and C
// with the cmplx ones.
#define ORVO_MEMORY_ROUTINES(copy, R, C, I) \
  ORVO_MEMORY_ROUTINES_OF(copy, real, R, I) ORVO_MEMORY_ROUTINES_OF(copy, cmplx, C, I)
ORVO_PDS_FOR_EACH_COPY(ORVO_MEMORY_ROUTINES)
#undef ORVO_MEMORY_ROUTINES
#undef ORVO_MEMORY_ROUTINES_OF

}  // namespace orvo::solver
