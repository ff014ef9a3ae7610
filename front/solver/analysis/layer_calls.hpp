// The copies of the layer's routines that the analysis calls, chosen by type.
#pragma once

#include "orvo/pds_analysis.h"

namespace orvo::solver {

// Only declared, so that an index type without a specialization below fails to compile.
template <class I>
struct symbolic_calls;
// The copy's prefix is pasted into each routine's name. As these are constants, the choice is made
// at compile time and callers need only name the index type.
#define ORVO_SYMBOLIC_CALLS(copy, I)                                            \
  template <>                                                                   \
  struct symbolic_calls<I> {                                                    \
    static constexpr auto adjacency = orvo_pds_##copy##ladj_mod_zovuvod;        \
    static constexpr auto ordering = orvo_pds_##copy##metis_nodend_zovuvod_zep; \
    static constexpr auto counts = orvo_pds_##copy##lnnt_zovuvod;               \
    static constexpr auto value_map = orvo_pds_##copy##invs_perm_mod_zovuvod;   \
  };
ORVO_PDS_FOR_EACH_INDEX(ORVO_SYMBOLIC_CALLS)
#undef ORVO_SYMBOLIC_CALLS

template <class R, class I>
struct block_calls;
// C goes unused here, but the list of copies hands over four arguments, so the macro has to accept
// it.
#define ORVO_BLOCK_CALLS(copy, R, C, I)                               \
  template <>                                                         \
  struct block_calls<R, I> {                                          \
    static constexpr auto convert = orvo_pds_##copy##convert_to_vbsr; \
  };
ORVO_PDS_FOR_EACH_COPY(ORVO_BLOCK_CALLS)
#undef ORVO_BLOCK_CALLS

}  // namespace orvo::solver
