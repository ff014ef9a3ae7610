/* The threaded pieces of the direct solver, for those who prepare its arrays themselves; orvo/solver.h is the way in
 * for everybody else. Some take records that are declared here but not defined (struct orvo_pds_solver_struct, struct
 * orvo_pds_ooc_control, the control and graph of mlevelnesteddissection): these serve liborvo.so alone.
 *
 * Most routines come in four copies: orvo_pds_ (double precision, 64-bit indices), orvo_pds_sp_ (single precision),
 * orvo_pds_lp64_ (32-bit indices) and orvo_pds_lp64_sp_ (both). Arguments are passed by address, and index arrays count
 * from 1. Positions that are not read may be null. */
#ifndef ORVO_PDS_H
#define ORVO_PDS_H

#include "orvo/pds_analysis.h"
#include "orvo/pds_copies.h"
#include "orvo/pds_disk.h"
#include "orvo/pds_factor.h"
#include "orvo/pds_refine.h"
#include "orvo/pds_solve.h"

ORVO_BEGIN_DECLS

/* Whether thread counts are adjusted dynamically: 0 or 1. The 32-bit copy stands in orvo/serv.h. */
ORVO_API int64_t orvo_pds_get_dynamic_zovuvod(void);

/* Stores the solver's thread budget; the two names of each width do the same. */
ORVO_API void orvo_pds_get_proc_zovuvod(int64_t* threads);
ORVO_API void orvo_pds_get_proc_zovuvod_omp_kvx(int64_t* threads);
ORVO_API void orvo_pds_lp64_get_proc_zovuvod(int32_t* threads);
ORVO_API void orvo_pds_lp64_get_proc_zovuvod_omp_kvx(int32_t* threads);

/* Cores per processor times processors, whatever the thread settings say */
ORVO_API int32_t orvo_pds_zovuvod_max_threads(void);
ORVO_API int32_t orvo_pds_lp64_zovuvod_max_threads(void);

ORVO_END_DECLS

#endif
