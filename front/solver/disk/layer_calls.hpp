// The layer's routines for a factor on disk, by value and index type. For real values Hermitian is symmetric.
#pragma once

#include "core/types.hpp"
#include "orvo/pds_disk.h"

namespace orvo::solver {

// Has no general definition, so a pair of types without routines fails to compile.
template <class T, class I>
struct disk_calls;

// Pastes the routines' names together. `c` and `ch` are the prefixes for general and Hermitian
// routines, both empty for real values. The symmetric names come in whole, because the complex
// ones don't follow the Hermitian pattern: `c_blkl` stands beside `ch_blkldl`.
#define ORVO_DISK_ROUTINES_OF(copy, c, ch, symmetric, symmetric_sweeps, T, I)                    \
  template <>                                                                                    \
  struct disk_calls<T, I> {                                                                      \
    static constexpr auto cholesky = orvo_pds_##copy##ch##blkl_ooc_omp_zovuvod;                  \
    static constexpr auto hermitian_ldl = orvo_pds_##copy##ch##blkldl_ooc_omp_zovuvod;           \
    static constexpr auto symmetric_ldl = orvo_pds_##copy##symmetric##_ooc_omp_zovuvod;          \
    static constexpr auto lu = orvo_pds_##copy##c##blklu_ooc_omp_zovuvod;                        \
    static constexpr auto unsymmetric_lu = orvo_pds_##copy##c##blklu_unsym_ooc_omp_zovuvod;      \
    static constexpr auto cholesky_solve = orvo_pds_##copy##ch##blkslvs_ooc_zovuvod;             \
    static constexpr auto hermitian_ldl_solve = orvo_pds_##copy##ch##blkldlslvs_ooc_zovuvod;     \
    static constexpr auto symmetric_ldl_solve = orvo_pds_##copy##symmetric_sweeps##_ooc_zovuvod; \
    static constexpr auto lu_solve = orvo_pds_##copy##c##blkslv_ooc_zovuvod;                     \
    static constexpr auto unsymmetric_lu_solve = orvo_pds_##copy##c##blkslv_unsym_ooc_zovuvod;   \
  };
// One real and one complex set for an index type. In the real set hermitian_ldl and symmetric_ldl
// both become `blkldl`, so either member calls the same routine.
#define ORVO_DISK_ROUTINES(copy, R, C, I)                   \
  ORVO_DISK_ROUTINES_OF(copy, , , blkldl, blkldlslvs, R, I) \
  ORVO_DISK_ROUTINES_OF(copy, c_, ch_, c_blkl, c_blkslvs, C, I)
// The #undefs must follow this line, which is where the macros are expanded.
ORVO_PDS_FOR_EACH_COPY(ORVO_DISK_ROUTINES)
#undef ORVO_DISK_ROUTINES
#undef ORVO_DISK_ROUTINES_OF

}  // namespace orvo::solver
