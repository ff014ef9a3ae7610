// The steps of CGS for real values; whoever calls them owns the iteration.
#include "direct_solver/refine/cgs.hpp"
#include "orvo/pds_refine.h"

namespace orvo::pds {

// The steps only read r.
#define STATE(R, threads)                                                                                         \
  cgs_state<R> {                                                                                                  \
    *nrhs, *n, const_cast<R*>(r), x, q, p, v, shadow, reinterpret_cast<orvo_pds_cgs_record<R>*>(records), threads \
  }
// The caller drives the loop: cgs_i once, then in each round cgs_a, v = B p, cgs_b, and r -= B v,
// before which the update left in v is still at hand. Only cgs_a advances `iterations`, so its
// first call runs as 1 and takes p = r; cgs_b reads the same count and tests for breakdowns from 2
// on. cgs_i does not clear x, which cgs_b adds to. A nonzero status means that a column broke down
// and that the columns after it missed the rest of that step.
#define EXPORT(copy, R, C, I)                                                                                         \
  extern "C" ORVO_API void orvo_pds_##copy##cgs_i(const I* nrhs, const I* n, const R* r, R* x, R* q, R* p, R* v,      \
                                                  const R* shadow, I* status, I* iterations, R* records) {            \
    *status = no_breakdown;                                                                                           \
    *iterations = 0;                                                                                                  \
    cgs_start(STATE(R, 1));                                                                                           \
  }                                                                                                                   \
  extern "C" ORVO_API void orvo_pds_##copy##cgs_a(const I* nrhs, const I* n, const R* r, R* x, R* q, R* p, R* v,      \
                                                  const R* shadow, I* status, I* iterations, R* records, const void*, \
                                                  const void*, const void*, const I* threads) {                       \
    *status = cgs_direction(STATE(R, *threads), ++*iterations);                                                       \
  }                                                                                                                   \
  extern "C" ORVO_API void orvo_pds_##copy##cgs_b(const I* nrhs, const I* n, const R* r, R* x, R* q, R* p, R* v,      \
                                                  const R* shadow, I* status, I* iterations, R* records, const void*, \
                                                  const void*, const void*, const I* threads) {                       \
    *status = cgs_update(STATE(R, *threads), *iterations);                                                            \
  }
// EXPORT leaves the complex type C aside, so these functions take real values only. The records
// are seen as structs of 7 values, so the caller provides 7 * nrhs reals and keeps them unchanged
// between calls.
ORVO_PDS_FOR_EACH_COPY(EXPORT)

}  // namespace orvo::pds
