// The layer's exported routines by value and index type.
#pragma once

#include "core/types.hpp"
#include "orvo/pds_factor.h"
#include "orvo/pds_refine.h"

namespace orvo::solver {

// Only declared: a pair of types without a specialization below fails to compile where it is used.
template <class T, class I>
struct layer_calls;

// Pastes `copy` and `kind` into the routines' names, so a routine that the headers don't declare
// is an error at compile time.
#define ORVO_SOLVER_SCHEMES(copy, kind)                                     \
  static constexpr auto queue = orvo_pds_##copy##blkl_ll_##kind;            \
  static constexpr auto queue_vbsr = orvo_pds_##copy##blkl_ll_vbsr_##kind;  \
  static constexpr auto tree_levels = orvo_pds_##copy##blkl_omp_zep_##kind; \
  static constexpr auto tree_levels_vbsr = orvo_pds_##copy##blkl_omp_zep_vbsr_##kind;

// Makes the specializations for R and C with the same I. `product` stays outside the shared macro,
// because its complex name has a c_ in the middle and no ending for the kind.
#define ORVO_SOLVER_ROUTINES(copy, R, C, I)                           \
  template <>                                                         \
  struct layer_calls<R, I> {                                          \
    ORVO_SOLVER_SCHEMES(copy, real)                                   \
    static constexpr auto product = orvo_pds_##copy##amuxy_zovuvod;   \
  };                                                                  \
  template <>                                                         \
  struct layer_calls<C, I> {                                          \
    ORVO_SOLVER_SCHEMES(copy, cmplx)                                  \
    static constexpr auto product = orvo_pds_##copy##c_amuxy_zovuvod; \
  };
// The macros are undefined afterwards, as they would otherwise reach every file that includes this
// header.
ORVO_PDS_FOR_EACH_COPY(ORVO_SOLVER_ROUTINES)
#undef ORVO_SOLVER_ROUTINES
#undef ORVO_SOLVER_SCHEMES

}  // namespace orvo::solver
